import { expect, test } from "vitest";
import { parseBoatTrack, trackGaps } from "./boatTrack.ts";

const TRACK = { id: "t1", start: 10, by: "m1" };

test("gaps that overlap or touch become one", () => {
  const joined = trackGaps([[5, 9]], undefined, [
    [1, 5],
    [12, 14],
  ]);
  expect(joined).toEqual([
    [1, 9],
    [12, 14],
  ]);
});

test("a track is read with what it may have, and nothing else", () => {
  const track = { ...TRACK, end: 10, endBy: "m2", gaps: [[11, 12]], vessel: "v" };
  expect(parseBoatTrack({ ...track, extra: 1 })).toEqual(track);
  expect(parseBoatTrack({ ...TRACK, gaps: [] })).toEqual(TRACK);
});

test.each([
  { end: 9 },
  { gaps: [[3, 3]] },
  { gaps: [[3, 4, 5]] },
  { endBy: "" },
  { vessel: "" },
  { start: 1.5 },
  { by: undefined },
])("one with %o is none", (fault) => {
  expect(parseBoatTrack({ ...TRACK, ...fault })).toBeNull();
});
