/*
 * Checks that trimming past 600 tiles drops the one used longest ago; without coverage no texture
 * is made, so empty objects do for the renderer.
 */
import { expect, it } from "vitest";
import { ReliefTextures } from "./reliefTextures.ts";

it("gives up the tiles that were not shown for the longest time, however early the others were made", () => {
  const textures = new ReliefTextures({} as never, {} as never);
  for (let i = 0; i < 601; i += 1) {
    textures.frame = i;
    textures.takeLevel(`${i}`, "", 0, null, 0);
  }
  textures.frame = 700;
  expect(textures.whole("0")).toBeDefined();
  textures.frame = 702;
  textures.trim(new Set(), new Set());
  // One of 601 goes: `whole` moved tile 0 to frame 700, which leaves 1 the oldest.
  expect(["0", "1", "2"].map((base) => textures.whole(base) !== undefined)).toEqual([true, false, true]);
});
