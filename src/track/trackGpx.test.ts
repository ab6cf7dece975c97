/*
 * Feeds `writeTrackGpx` batches of made-up positions and parses the result back, to check the
 * name, the segments and the coordinates.
 */
import { expect, test } from "vitest";
import { parseXml } from "../route/xml.ts";
import { writeTrackGpx } from "./trackGpx.ts";

const START = Date.parse("2026-05-01T12:00:00Z");
const fix = (minute: number) => ({ t: START + minute * 60_000, lat: 46 + minute / 1e7, lon: -30 });
async function* batches(...minutes: number[][]) {
  for (const batch of minutes) yield batch.map(fix);
}

test("a track has a segment for each stretch, also over the ends of batches; without positions there is no file", async () => {
  const gaps = [[START + 11 * 60_000, START + 12 * 60_000]] as const;
  const text = await writeTrackGpx(batches([0, 1], [2, 10, 11], [12]), { name: "<Home & back>", gaps });
  const [track] = parseXml(text ?? "").children[0]?.children ?? [];
  expect(track?.children[0]?.text).toBe("<Home & back>");
  const segments = track?.children.filter(({ name }) => name === "trkseg") ?? [];
  // Minutes 0, 1 and 2 stay together although a batch ends after 1. The eight minutes from 2 to 10
  // exceed `BREAK_MS`, and the step from 11 to 12 covers the whole gap, so each of them begins a
  // segment.
  expect(segments.map(({ children }) => children.length)).toEqual([3, 2, 1]);
  expect(text).toContain('<trkpt lat="46.0000001" lon="-30"><time>2026-05-01T12:01:00.000Z</time></trkpt>');
  expect(await writeTrackGpx(batches([]), { name: "" })).toBeNull();
});
