/*
 * Counts the requests that a `PublicBoatTrack` sends to a faked backend while its view drifts.
 * Small moves must ask for nothing, and a move out of the box that was read must ask once.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import type { Bbox } from "../../../src/geo.ts";
import { recordOf } from "../../../src/json.ts";
import { PublicBoatTrack } from "./publicBoatTrack.ts";

test("a chart that goes along with the boat asks for nothing until it shows other water", async () => {
  let lon = -30;
  const asked: unknown[] = [];
  const track = new PublicBoatTrack({
    view: (): Bbox => [lon, 46, lon + 0.1, 46.1],
    call: async (_, args) => {
      const { mode } = recordOf(recordOf(args).p_request);
      asked.push(mode);
      return {
        data: { start: 1, since: 2, ...(mode === "overview" ? { overview: [] } : { chunks: [] }) },
        problem: null,
      };
    },
    pagesOf: () => ({ get: async () => null, put: async () => {}, clear: async () => {} }),
  });
  const moved = async (by: number) => {
    lon += by;
    track.viewChanged();
    await new Promise((done) => setTimeout(done, 5));
    return asked.length;
  };
  track.setAccount("ann");
  track.watch("tern");
  await expect.poll(() => asked).toEqual(["overview", "manifest"]);
  // The first view, 0.1 degrees wide from -30, is read as a box from -30.0625 to -29.84375, so
  // steps of 0.001 stay within it.
  for (let i = 0; i < 20; i++) expect(await moved(i % 2 ? 0.001 : -0.001)).toBe(2);
  expect(await moved(0.3)).toBe(3);
  track.watch(null);
});
