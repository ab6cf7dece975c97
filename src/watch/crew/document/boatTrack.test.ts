/*
 * Checks how boat tracks are read, merged and listed. Plain objects go through the parsers, which
 * must drop unknown fields and refuse malformed ones, while rows with made stamps go through the
 * merge, whose result may not depend on which side comes first. The tests share one minimal open
 * track and a row builder, and override only the fields in question.
 */
import { expect, test } from "vitest";
import { stampAt } from "../../../../test/made/madeCrewDoc.ts";
import {
  endedTrack,
  mergeTrackList,
  parseBoatTrack,
  parseTrackSession,
  shortReplacedTrack,
  type TrackRow,
  trackGaps,
} from "./boatTrack.ts";
import { cell } from "./cell.ts";

const TRACK = { id: "t1", start: 10, by: "m1" };

// Sorted, the gaps are [1, 5], [5, 9], [12, 14]. The second starts where the first ends and so
// joins it, while 12 lies beyond 9 and opens a new one. The undefined list counts as empty.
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

// An end equal to the start is accepted, and gaps are not held against the span: [11, 12] is kept
// although the track ends at 10. An empty list of gaps is left out of the result.
test("a track is read with what it may have, and nothing else", () => {
  const track = { ...TRACK, end: 10, endBy: "m2", gaps: [[11, 12]], vessel: "v" };
  expect(parseBoatTrack({ ...track, extra: 1 })).toEqual(track);
  expect(parseBoatTrack({ ...TRACK, gaps: [] })).toEqual(TRACK);
});

// Each row spoils one field of a track that is otherwise valid: an end of 9 lies before the start
// of 10, and the gap [3, 3] has no length.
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

/**
 * `by` differs with the stamp, so a merged row shows whose writer was kept.
 */
const row = (at: number, more: Partial<TrackRow> = {}): TrackRow => ({
  ...{ id: "t1", start: 10, by: `m${at}`, at: stampAt(at) },
  ...more,
});

// `open` has the later stamp and gives `by` and `vessel`. The end comes from the only row that has
// one, and the start is 15 because only `open` says when it was set. The gaps touch at 30 and
// become [20, 40].
test("two rows of one track give each fact as the one knows it that knows it better", () => {
  const ended = row(1, { end: 90, endBy: "m9", vessel: "old", gaps: [[20, 30]] });
  const open = row(2, { start: 15, startAt: stampAt(2), vessel: "new", gaps: [[30, 40]] });
  const joined = { ...open, end: 90, endBy: "m9", gaps: [[20, 40]] };
  expect(mergeTrackList([ended], [open])).toEqual([joined]);
  expect(mergeTrackList([open], [ended])).toEqual([joined]);
});

// `t0` has the oldest stamp and falls off. Merging the copies brings it in again and cuts it
// again, and for equal rows the object already held is kept, so the first list itself comes back.
test("the list holds the ten latest tracks, and is the same list when nothing is new", () => {
  const rows = Array.from({ length: 11 }, (_, i) => row(i, { id: `t${i}`, end: 20 }));
  const list = mergeTrackList(rows);
  expect(list.map(({ id }) => id)).toEqual(["t10", "t9", "t8", "t7", "t6", "t5", "t4", "t3", "t2", "t1"]);
  expect(mergeTrackList(list, structuredClone(rows))).toBe(list);
});

// A start of 60 is cut to the end, 50. One given for `t2` leaves the row as it was, without
// `startAt`.
test("an ended track is listed with the start that was given for it, which never lies after its end", () => {
  const track = cell({ ...TRACK, end: 50 }, stampAt(3));
  const listed = (start: number, id = "t1") => endedTrack(track, cell({ id, start }, stampAt(4)));
  expect(listed(5)).toEqual({ ...TRACK, end: 50, at: stampAt(3), start: 5, startAt: stampAt(4) });
  expect(listed(60)?.start).toBe(50);
  expect(listed(5, "t2")).toEqual({ ...TRACK, end: 50, at: stampAt(3) });
  expect(endedTrack(cell(TRACK, stampAt(3)), undefined)).toBeNull();
});

test("a row is read when it has ended or says who set its start", () => {
  const rows = [row(1), row(1, { end: 20 }), row(1, { startAt: stampAt(1) }), { ...row(1), end: 20, at: {} }];
  expect(rows.map(parseTrackSession)).toEqual([null, rows[1], rows[2], null]);
});

// The limit is exclusive: 119999 ms is short, 120000 ms is not.
test("a track replaced within two minutes was short", () => {
  expect([shortReplacedTrack(10, 120_009), shortReplacedTrack(10, 120_010)]).toEqual([true, false]);
});
