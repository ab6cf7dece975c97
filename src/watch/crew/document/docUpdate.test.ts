/*
 * Applies single patches to a crew of two and checks which cells change, which stay and what is
 * refused. Each patch becomes an update with a stamp, and for a cell that is already held the
 * later stamp decides, whatever the order of arrival. Many tests therefore write with an older
 * stamp after a newer one. The last two follow the track list, which must keep a track after the
 * current cells have moved on to another.
 */
import { expect, test } from "vitest";
import { madeCrewDoc, stampAt, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import { applyCrewDocUpdate, type DocPatch, isUpdate, makeCrewDocUpdate } from "./docUpdate.ts";
import { parseCrewDoc } from "./readCrewDoc.ts";

const doc = madeCrewDoc("a", "b");
const TRACK = { id: "t1", start: 10, by: "a" };
const start = (id: string, at: number): DocPatch => ({ t: "track-start", id, start: at });

test("a change is one cell and its writer's number", () => {
  const anchor = { lat: 50, lon: -1, radiusM: 30, setAt: 9 };
  const changed = written(doc, { t: "anchor", anchor, name: "9:x", ends: [] }, 9, "b");
  const cell = { v: anchor, at: stampAt(9, "b"), by: "b" };
  // `ends` is given, if empty, so the anchor is written twice: under its name and as the single
  // `anchor`. The writer's entry in `seen` moves in the same step.
  expect(changed).toEqual({
    ...doc,
    ...{ anchors: { "9:x": cell }, anchor: cell },
    seen: { ...doc.seen, b: { seq: 9, at: stampAt(9, "b") } },
  });
  // Parts of the document that a patch does not touch stay the same objects.
  expect(changed.members).toBe(doc.members);
  // The raise stamped 8 loses to the anchor stamped 9, while the one stamped 10 wins and leaves a
  // cell whose value is null, not an absent cell.
  expect(written(changed, { t: "anchor", anchor: null }, 8).anchor).toBe(changed.anchor);
  expect(written(changed, { t: "anchor", anchor: null }, 10).anchor?.v).toBeNull();
});

// A missing anchor is refused, since only an explicit null raises it. The name is checked because
// `ends` is an array. The kind `constructor` is inherited by plain objects, so only a lookup among
// own properties refuses it.
test.each<[object, string]>([
  [{ t: "track", track: { ...TRACK, end: 9 } }, "invalid boat track"],
  [{ t: "track-start", id: "t1", start: -1 }, "invalid track start"],
  [{ t: "anchor" }, "invalid shared anchor"],
  [{ t: "anchor", anchor: { lat: 50, lon: -1, radiusM: 30, setAt: 9 }, name: "x", ends: [] }, "invalid name"],
  [{ t: "captain", id: 5 }, "invalid captain"],
  [{ t: "member" }, "invalid member"],
  [{ t: "member", id: "b", joinedAt: { wall: 2 ** 53, logical: 0, actor: "b" } }, "invalid join stamp"],
  [{ t: "captain-settings", values: [] }, "invalid captain settings"],
  [{ t: "epoch", n: 1 }, "invalid epoch"],
  [{ t: "constructor" }, "unknown crew doc patch"],
])("%j is refused: %s", (patch, words) => {
  expect(() => written(doc, patch as DocPatch, 9)).toThrow(words);
});

test("an update whose number or stamp leaves no next one is none", () => {
  const update = makeCrewDocUpdate("a", 3, stampAt(7, "a", 2), { t: "captain", id: "b" });
  expect(update.op.id).toBe("a:3:7:2");
  // 2 ** 53 - 1 is the largest integer that a number holds safely, so no next one could be counted
  // from it. The empty change in front of these shows that the unchanged update is accepted.
  const odd = [{ seq: 2 ** 53 - 1 }, { hlc: stampAt(7, "a", 2 ** 53 - 1) }, { actor: null }];
  expect([{}, ...odd].map((op) => isUpdate({ ...update, op: { ...update.op, ...op } }))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect([{ schema: 2 }, { patch: null }].some((more) => isUpdate({ ...update, ...more }))).toBe(false);
});

test("of a member's own values only those are written that any device could read again", () => {
  const odd = {
    name: 5,
    label: {},
    status: "gone",
    battery: { pct: 200 },
    watch: "x",
    camera: { cameras: 1 },
    contacts: null,
  };
  const cells = { ...odd, caps: ["call-core"] } as object;
  const changed = wrote(doc, "b", cells, 9);
  const at = { at: stampAt(9, "b"), by: "b" };
  // Name and status keep what they had, and label, battery and watch are not written at all.
  // Camera and contacts get a plain value in place of the odd one.
  expect(changed.members.b).toEqual({
    ...doc.members.b,
    ...{
      caps: { v: ["call-core"], ...at },
      camera: { v: null, ...at },
      contacts: { v: { methods: [], emergency: null }, ...at },
    },
  });
  expect(parseCrewDoc(changed)).toEqual(changed);
});

test("null is written like any other value", () => {
  // The values are set first, so the nulls below must replace something; a cell that was skipped
  // would still show the old value.
  const before = wrote(doc, "b", { alarm: {}, account: "acc", aboard: { ashore: true, spot: null } }, 9);
  const cleared = { alarm: null, account: null, aboard: null };
  const { b } = wrote(before, "b", cleared, 10).members;
  expect([b?.alarm?.v, b?.account?.v, b?.aboard?.v]).toEqual([null, null, null]);
});

test("a member that is written of before it joined has no name, and one that is given later counts", () => {
  const early = wrote(doc, "c", { trackShare: false }, 9);
  expect(early.members.c).toMatchObject({ joinedAt: { wall: 0 }, name: { v: "" }, status: { v: "active" } });
  const joined = written(early, { t: "member", id: "c", name: "Cy", joinedAt: stampAt(5), invitedBy: "b" }, 5);
  // The join is stamped 5, before the write at 9, yet its name wins, because the placeholder name
  // carries the floor stamp and not 9. The floor also stays as the join stamp, being the earlier
  // of the two.
  expect(joined.members.c).toMatchObject({ joinedAt: { wall: 0 }, name: { v: "Cy" }, invitedBy: "b" });
});

test("who joins again keeps its name and its first day", () => {
  // The patch has no name, so the held one is used, and of the join stamps 1 and 90 the earlier
  // stays.
  const again = written(doc, { t: "member", id: "b", joinedAt: stampAt(90), invitedBy: "a", status: "active" }, 90);
  expect(again.members.b).toMatchObject({ name: { v: "b" }, joinedAt: { wall: 1 }, invitedBy: "a" });
});

test("a track that ends is listed with the start given for it, also when a later one has replaced it", () => {
  const open = written(written(doc, { t: "track", track: TRACK }, 10), start("t1", 5), 11);
  const ended = written(open, { t: "track", track: { ...TRACK, end: 90 } }, 90);
  // The row takes its start from the start patch, 5 instead of the track's own 10, and keeps both
  // stamps: 90 for the track and 11 for the start.
  const row = { ...TRACK, end: 90, at: stampAt(90), start: 5, startAt: stampAt(11) };
  expect(ended.trackList).toEqual([row]);
  const replaced = written(open, { t: "track", track: { ...TRACK, id: "t2" } }, 95);
  // The end is stamped 90 and t2 95, so t2 stays the current track, but the ended t1 is listed all
  // the same.
  const late = written(replaced, { t: "track", track: { ...TRACK, end: 90 } }, 90);
  expect([late.track?.v.id, late.trackList]).toEqual(["t2", [row]]);
});

test("a start given for the current track stays in the list when another track is given one", () => {
  const open = written(written(doc, { t: "track", track: TRACK }, 10), start("t1", 5), 11);
  const other = written(open, start("t0", 1), 12);
  // The row has no end: t1 is listed because its start would otherwise be lost when the one for t0
  // takes the only cell.
  const row = { ...TRACK, at: stampAt(10), start: 5, startAt: stampAt(11) };
  expect([other.trackStart?.v.id, other.trackList]).toEqual(["t0", [row]]);
  // Stamped 9, this start loses to the one held from 11, so nothing is displaced and the list
  // stays empty.
  expect(applyCrewDocUpdate(open, makeCrewDocUpdate("b", 1, stampAt(9, "b"), start("t0", 1))).trackList).toEqual([]);
});
