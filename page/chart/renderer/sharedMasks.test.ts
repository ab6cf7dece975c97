/*
 * Runs a fake painter, wrapped by shareTileMasks, through a row of draws and lists the masks that
 * it really makes. Seven draws leave four entries.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { shareTileMasks } from "./sharedMasks.ts";

test("the masks of tiles are made anew for other tiles, and after they were wiped", () => {
  const made: string[] = [];
  class Painter {
    currentStencilSource: string | undefined;
    _renderTileClippingMasks({ source }: { source: string }, tiles: readonly { key: string }[]): void {
      // An early return leaves currentStencilSource as it was, by which the wrapper knows that no
      // masks were made.
      if (this.currentStencilSource === source || tiles.length === 0) return;
      this.currentStencilSource = source;
      made.push(`${source}: ${tiles.map(({ key }) => key).join()}`);
    }
  }
  const painter = new Painter();
  expect(shareTileMasks({ painter } as unknown as MapRenderer)).toBe(true);
  const draw = (source: string, ...keys: string[]) => {
    const layer = { source, isTileClipped: () => true };
    painter._renderTileClippingMasks(
      layer,
      keys.map((key) => ({ key })),
    );
  };
  // Only the very first draw makes masks; the next three find the same keys, a and b.
  for (let i = 0; i < 2; i += 1) {
    draw("official", "a", "b");
    draw("survey", "a", "b");
  }
  draw("coarse", "c");
  draw("official", "a", "b");
  // The tiles are still a and b, but without a source the remembered masks must not be used.
  painter.currentStencilSource = undefined;
  draw("survey", "a", "b");
  expect(made).toEqual(["official: a,b", "coarse: c", "official: a,b", "survey: a,b"]);
});
