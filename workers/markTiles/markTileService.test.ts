/*
 * Sends one tile message to a service whose builder and painter are stubs, and collects what it
 * posts in a plain array. The cast lets the options leave out the rest, so a message that needs
 * another option cannot be taken here.
 */
import { expect, test, vi } from "vitest";
import type { MarkTileAnswer } from "../../src/chart/markTiles/markTileMessage.ts";
import { MarkTileService, type MarkTileServiceOptions } from "./markTileService.ts";

test("a tile brings its lettering in the look that it is asked for in, but for what cannot be drawn", async () => {
  const answers: MarkTileAnswer[] = [];
  const service = new MarkTileService({
    post: (answer) => answers.push(answer),
    build: async () => ({ bytes: new Uint8Array(3), letterings: ["bay", "broken", "cape"] }),
    picture: async (name) => {
      if (name.endsWith("broken")) return null;
      return { width: 1, height: 1, data: new Uint8ClampedArray(4) };
    },
  } as Partial<MarkTileServiceOptions> as MarkTileServiceOptions);
  service.take({
    type: "tile",
    id: 1,
    url: "qmtile://names/lettering/9/1/2.mvt?e=0",
    look: { theme: "night", dpr: 2 },
  });
  // `take` returns before the tile is built, so the answer has to be waited for.
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  const [answer] = answers;
  expect(answer).toMatchObject({ type: "tile", ok: true });
  const pictures = answer?.type === "tile" && answer.ok ? answer.pictures : [];
  expect(pictures?.map(({ name }) => name)).toEqual(["lettering-night~bay", "lettering-night~cape"]);
});
