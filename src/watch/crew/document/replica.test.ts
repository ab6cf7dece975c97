/*
 * Plays two devices of one crew against each other: Ann, who founds it, and Ben, who joins by her
 * handoff, each with a store of its own. Before each test Ben is written into Ann's document first
 * and handed the crew afterwards, so both begin with the same document and key. Messages are plain
 * objects passed to `receive` by hand, so a test decides what reaches whom and in which order. A
 * restart is a `Replica.load` from the same store, which shows what was really written there.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { newSelf } from "../identity/selfRecord.ts";
import { CREW_KV } from "../storeKeys.ts";
import type { BoatTrack } from "./boatTrack.ts";
import { parseCrewRecord } from "./crewRecord.ts";
import { type CrewDocUpdate, makeCrewDocUpdate } from "./docUpdate.ts";
import { compareHlc, FLOOR_HLC, type Hlc } from "./hlc.ts";
import { Replica } from "./replica.ts";

const ANN = "0a0a0a0a0a0a";
const BEN = "0b0b0b0b0b0b";
const CAT = "0c0c0c0c0c0c";
const NEW = { from: null, farewellMs: 0 };
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const keyOf = (letter: string) => letter.repeat(43);

let c: MadeStep;
/** Ben's device has a store of its own, and the same clock. */
let bens: MadeStep;
let ann: Replica;
let ben: Replica;

/**
 * Minting, handing over and loading answer null on failure; throwing here ends a test at that
 * point instead of later on a missing replica.
 */
const made = <T>(value: T | null): T => {
  if (value === null) throw new Error("not stored");
  return value;
};
const mint = () => made(Replica.mint(c, newSelf(ANN), "pub", { ...NEW, vessel: { id: "v1", name: " Wild  Duck " } }));
/**
 * The function form hands over the stamp of the update itself, so that `joinedAt` is the very
 * stamp of the write.
 */
const join = (id: string) => ann.update(c, (joinedAt) => ({ t: "member", id, joinedAt, status: "active", key: "k" }));
/**
 * Both clocks move together. A test that calls `c.pass` alone leaves Ben's behind.
 */
const pass = (ms: number) => {
  c.pass(ms);
  bens.pass(ms);
};

beforeEach(() => {
  c = new MadeStep();
  bens = new MadeStep();
  ann = mint();
  pass(1000);
  join(BEN);
  // The handoff comes after the join, so Ben finds himself as an active member in the document
  // that he gets.
  ben = made(Replica.handed(bens, BEN, ann.handoff(), NEW));
});

test("a crew is the same after a restart; a record that cannot be read stays as it is", () => {
  expect(Replica.load(c, ANN)).toMatchObject({ doc: ann.doc, key: ann.key, digest: ann.digest });
  expect(ann.doc.members[ANN]).toMatchObject({ key: { v: "pub" }, vessel: { v: { id: "v1", name: "Wild Duck" } } });
  const text = c.store.get(CREW_KV.crew) ?? "";
  // An unknown field, an earlier key that does not read, and an `accountSure` without an account:
  // all three are dropped on loading. The record then differs from the stored text, so `load`
  // writes it back and the store holds the old text again.
  c.store.set(
    CREW_KV.crew,
    text.replace('"schema":1,', '"schema":1,"odd":2,"prev":{"key":"short"},"accountSure":true,'),
  );
  expect(Replica.load(c, ANN)?.record).toEqual(ann.record);
  expect(c.store.get(CREW_KV.crew)).toBe(text);
  // What does not parse at all gives no crew, but the text stays in the store.
  c.store.set(CREW_KV.crew, "{torn");
  expect([Replica.load(c, ANN), c.store.get(CREW_KV.crew)]).toEqual([null, "{torn"]);
});

test("a key that a full store refused is written once it takes it: a restart knows it", () => {
  c.storing = false;
  // The new key counts in memory at once; the failed write only sets a time for the next try.
  ann.rekey(c, keyOf("n"), 1, DAY);
  c.storing = true;
  // Too early: the next try is due 30 seconds after the refusal, so the store still has the old
  // key. A minute later it is written.
  ann.saveStep(c);
  expect(Replica.load(c, ANN)?.key).not.toBe(ann.key);
  pass(MINUTE);
  ann.saveStep(c);
  expect([Replica.load(c, ANN)?.key, ann.saveDue]).toEqual([keyOf("n"), null]);
});

test("a key is no younger for one box more: one that was made since stays the present one", () => {
  const cell = (n: number, ...ids: string[]) => ({
    ...{ t: "epoch", n },
    keys: Object.fromEntries(ids.map((id) => [id, { id, n } as never])),
  });
  ann.update(c, cell(1, ANN, BEN) as never);
  const first = ann.doc.epoch;
  pass(MINUTE);
  const second = { ...cell(2, ANN) };
  ben = made(Replica.handed(bens, BEN, ann.handoff(), NEW));
  ben.update(bens, second as never);
  pass(MINUTE);
  const { keys } = first?.v ?? { keys: {} };
  // Ann passes on the boxes that she holds and adds one for Cat. Because a held box comes back
  // unchanged, the write is stamped just after the epoch's own stamp, not with the present time.
  ann.update(c, { ...cell(1), keys: { ...keys, [CAT]: { id: CAT } } } as never);
  expect(Object.keys(ann.doc.epoch?.v.keys ?? {})).toContain(CAT);
  const [older, newer] = [ann.doc.epoch?.at, ben.doc.epoch?.at].map((at) => at ?? FLOOR_HLC);
  // Ann wrote a minute after Ben, yet her stamp is the earlier one, so Ben's newer key wins when
  // the documents meet.
  expect(compareHlc(older ?? FLOOR_HLC, newer ?? FLOOR_HLC)).toBeLessThan(0);
});

test("without a store nobody comes into a crew, and no change is made", () => {
  c.storing = false;
  expect(Replica.mint(c, newSelf(ANN), "pub", { ...NEW, vessel: null })).toBeNull();
  const { record } = ann;
  // The refused change is rolled back with its clock and number, which is why the next write below
  // still gets `record.seq + 1`.
  expect([join("0c0c0c0c0c0c"), ann.record]).toEqual([null, record]);
  c.storing = true;
  expect(ann.update(c, { t: "member", id: ANN, name: "Ann" })?.op).toMatchObject({ seq: record.seq + 1, actor: ANN });
  // The store takes writes again here, so the null comes from the change itself: an empty track
  // cannot be applied.
  expect(ann.update(c, { t: "track", track: {} as BoatTrack })).toBeNull();
});

describe("what comes from a member", () => {
  const op = (update: CrewDocUpdate | null) => ({ kind: "op", update });
  const state = (replica: Replica, more: object = {}) => ({ kind: "state", doc: replica.doc, ...more });
  // `by` is both the writer and the member written about. `at` overrides parts of the stamp.
  const named = (by: string, at: Partial<Hlc> = {}) =>
    op(makeCrewDocUpdate(by, 9, { wall: c.t, logical: 0, actor: by, ...at }, { t: "member", id: by, name: "B" }));

  test("makes both documents the same", () => {
    const written = ben.update(bens, { t: "member", id: BEN, name: "Ben" });
    // A digest changes nothing by itself; a different one only asks for this device's document.
    expect(ann.receive(c, BEN, { kind: "digest", d: ben.digest }, null)).toEqual(answered(false, true));
    expect(ann.receive(c, BEN, op(written), null)).toEqual(answered(true, false));
    // Ann got there by a single op, and yet the digests agree, as they are made from the canonical
    // text of the document.
    expect(ann.digest).toBe(ben.digest);
    // Without a digest in the message the two texts are compared instead.
    expect(ann.receive(c, BEN, state(ben), null)).toEqual(answered(false, false));
    expect(ann.receive(c, BEN, { kind: "digest", d: ben.digest }, null)).toEqual(answered(false, false));
    expect(Replica.load(c, ANN)?.doc).toEqual(ann.doc);
  });

  test("ends no anchor that was dropped after the Raise, however far ahead another clock in the crew runs", () => {
    const anchor = (radiusM: number) => ({ t: "anchor", anchor: { lat: 50, lon: -1, radiusM, setAt: c.t } }) as const;
    const ahead = { wall: c.t + 10 * MINUTE, logical: 0, actor: CAT };
    join(CAT);
    // From here on Ann's own stamps run ten minutes ahead, for they must follow all that she has
    // heard. Ben learns the same from her state.
    ann.receive(c, CAT, op(makeCrewDocUpdate(CAT, 1, ahead, anchor(30))), null);
    ben.receive(bens, ANN, state(ann), null);
    // Ben is out of reach from here on.
    const later = { ...ahead, wall: ahead.wall + MINUTE };
    ann.receive(c, CAT, op(makeCrewDocUpdate(CAT, 2, later, { t: "member", id: CAT, label: "Tablet" })), null);
    // Ann has heard Cat's later stamp and Ben has not, so this Raise is stamped eleven minutes
    // ahead.
    ann.update(c, { t: "anchor", anchor: null });
    expect(ann.doc.anchor?.v).toBeNull();
    pass(MINUTE);
    // Dropped a minute after the Raise, but stamped before it, as Ben's clock is just ten minutes
    // ahead. By stamps alone the Raise would win; the new anchor must stand on both devices.
    ben.update(bens, anchor(40));
    ann.receive(c, BEN, state(ben), null);
    ben.receive(bens, ANN, state(ann), null);
    expect([ann, ben].map(({ doc }) => doc.anchor?.v?.radiusM)).toEqual([40, 40]);
  });

  test("is answered after its last part, when this device has more", () => {
    ann.update(c, { t: "member", id: ANN, name: "Ann" });
    const d = ben.digest;
    // More parts are to come, so it is too early to tell what the sender lacks.
    expect(ann.receive(c, BEN, state(ben, { d, more: true }), null)).toEqual(answered(false, false));
    expect(ann.receive(c, BEN, state(ben, { d }), null)).toEqual(answered(false, true));
    // The digest speaks for the sender's whole document, so it decides even where the part that
    // was sent differs from Ann's.
    expect(ann.receive(c, BEN, state(ben, { d: ann.digest }), null)).toEqual(answered(false, false));
  });

  test("is refused when it is none of the crew's", () => {
    // This takes over the record in Ann's store, but `ann` goes on with the one that it holds in
    // memory.
    const other = mint();
    const { record } = ann;
    // A member may not pass on an op of somebody else, and a stranger may not send even its own. A
    // whole document is told apart further: unreadable, or of another crew.
    const bodies: readonly (readonly [from: string, body: unknown, reason: string])[] = [
      [BEN, { kind: "op" }, "bad-payload"],
      [BEN, { kind: "digest", d: "x".repeat(65) }, "bad-payload"],
      [BEN, named(BEN, { logical: 2 ** 53 - 1 }), "bad-payload"],
      [BEN, named("0c0c0c0c0c0c"), "not-member"],
      ["0c0c0c0c0c0c", named("0c0c0c0c0c0c"), "not-member"],
      [BEN, op(makeCrewDocUpdate(BEN, 9, record.clock, { t: "captain" } as never)), "bad-op"],
      [BEN, { kind: "state", doc: {} }, "bad-state-doc"],
      [BEN, state(other), "other-crew"],
    ];
    for (const [from, body, reason] of bodies) {
      expect(ann.receive(c, from, body, null)).toEqual({ taken: false, reason });
    }
    // An op under Ann's own name is taken as her own write coming back: nothing is changed and
    // nothing answered.
    expect(ann.receive(c, BEN, named(ANN), null)).toEqual(answered(false, false));
    // The very same object: no refusal has moved even the clock.
    expect(ann.record).toBe(record);
  });

  test("counts as long as it was not removed; who left may still tell the whole document", () => {
    // Having left, Ben may send no more ops, but his document is still merged. Once he is removed,
    // both are refused.
    ann.update(c, { t: "member", id: BEN, status: "left" });
    expect(ann.receive(c, BEN, named(BEN), null)).toMatchObject({ reason: "not-member" });
    expect(ann.receive(c, BEN, state(ben), null)).toMatchObject({ taken: true });
    ann.update(c, { t: "member", id: BEN, status: "removed" });
    expect(ann.receive(c, BEN, state(ben), null)).toMatchObject({ reason: "not-member" });
  });

  test("leaves a record that can be read again, whatever numbers it holds", () => {
    // Far beyond any real time, but still accepted. Ann's clock follows it, and the stamps made
    // from it must be readable after a restart.
    const max = 2 ** 52;
    expect(ann.receive(c, BEN, named(BEN, { wall: max, logical: max }), null)).toMatchObject({ changed: true });
    expect(Replica.load(c, ANN)?.doc).toEqual(ann.doc);
    const crew = ann.handoff();
    // Ben is told that his last number was already this high. `nextSeq` stays at a number if the
    // next one would not be readable, so his write must load again.
    const seen = { ...crew.doc.seen, [BEN]: { seq: max, at: ann.record.clock } };
    ben = made(Replica.handed(bens, BEN, { ...crew, doc: { ...crew.doc, seen } }, NEW));
    ben.update(bens, { t: "member", id: BEN, label: "Tablet" });
    expect(Replica.load(bens, BEN)?.doc).toEqual(ben.doc);
  });

  // Declared below its uses, which works because the tests run after the whole `describe` body has
  // been gone through.
  const answered = (changed: boolean, answer: boolean) => ({ taken: true, changed, answer });
});

describe("the boat's track", () => {
  const track = (id: string, more: Partial<BoatTrack> = {}): BoatTrack => ({ id, start: c.t, by: ANN, ...more });
  const write = (replica: Replica, at: MadeStep, next: BoatTrack, ends = false) =>
    replica.update(at, { t: "track", track: next }, ends);

  // The two times lie on either side of two minutes: a track replaced sooner counts as begun by
  // mistake and leaves no row.
  test.each([
    [119_000, []],
    [121_000, ["t1"]],
  ])("that this device replaces after %d ms is listed: %j", (ms, listed) => {
    write(ann, c, track("t1"));
    pass(ms);
    // The last argument asks for the replaced track to be ended and listed. The row ends at the
    // moment of the change.
    write(ann, c, track("t2"), true);
    expect(ann.doc.trackList.map(({ id }) => id)).toEqual(listed);
    expect(ann.doc.trackList.map(({ end }) => end)).toEqual(listed.map(() => c.t));
  });

  test("that a member replaces or ended long ago keeps what was recorded here", () => {
    const first = track("t1");
    write(ann, c, first);
    ben.receive(bens, ANN, { kind: "state", doc: ann.doc }, null);
    pass(10 * MINUTE);
    // Ann's last fix aboard is half a second old, so she was still recording when the word from
    // Ben arrives.
    const aboard = { id: "t1", t: c.t - 500 };
    // Each case starts from the same state: the writer is loaded from a copy of Ben's record, and
    // Ann's store is put back afterwards. `atMs` moves Ben's clock for the write alone, so that
    // the change bears an earlier stamp.
    const taken = (next: BoatTrack, atMs: number) => {
      const before = c.store.get(CREW_KV.crew) ?? "";
      bens.store.set(CREW_KV.crew, JSON.stringify(ben.record));
      const writer = made(Replica.load(bens, BEN));
      bens.t += atMs;
      write(writer, bens, next);
      bens.t -= atMs;
      const reader = made(Replica.load(c, ANN));
      const receipt = reader.receive(c, BEN, { kind: "state", doc: writer.doc }, aboard);
      c.store.set(CREW_KV.crew, before);
      return { receipt, rows: reader.doc.trackList.map(({ id, end }) => ({ id, end })) };
    };
    const kept = [{ id: "t1", end: aboard.t }];
    // The answer is wanted because Ann's list now has a row that Ben's document lacks.
    expect(taken(track("t2"), 0)).toEqual({ receipt: { taken: true, changed: true, answer: true }, rows: kept });
    // An end three minutes back would cut off what Ann recorded since, so the row runs to her last
    // fix. An end one minute back, below, is left as it is.
    expect(taken({ ...first, end: c.t - 3 * MINUTE, endBy: BEN }, -3 * MINUTE).rows).toEqual(kept);
    expect(taken({ ...first, end: c.t - MINUTE }, -MINUTE).rows).toEqual([{ id: "t1", end: c.t - MINUTE }]);
  });
});

describe("keys", () => {
  test("stay open for their own time each, whatever their numbers", () => {
    const first = ann.key;
    expect(ann.rekey(c, keyOf("A"), 1, DAY)).toBe(true);
    c.pass(DAY / 2);
    // It is the key that is compared, not its number: A is refused even with a new number, and B
    // is taken with the number that A has.
    expect([ann.rekey(c, keyOf("A"), 2, DAY), ann.rekey(c, keyOf("B"), 1, DAY)]).toEqual([false, true]);
    const open = () => ann.epochKeys(c.t).map(({ key }) => key);
    expect(open()).toEqual([keyOf("B"), keyOf("A"), first]);
    expect(Replica.load(c, ANN)?.record).toEqual(ann.record);
    expect(parseCrewRecord(ann.record)?.older).toHaveLength(1);
    expect(ann.dropPrevious(c)).toBe(false);
    // A full day after the first change the first key is over, as its time must lie strictly
    // ahead. A was replaced half a day later and stays open for another half.
    c.pass(DAY / 2);
    expect([open(), ann.dropPrevious(c), ann.record.older]).toEqual([[keyOf("B"), keyOf("A")], true, undefined]);
    for (const letter of "CDEFGHIJKL") ann.rekey(c, keyOf(letter), 3, DAY);
    // The current key and eight earlier ones. C, B and A are still within their time, but the list
    // has no room for them.
    expect(open()).toEqual([..."LKJIHGFED"].map(keyOf));
  });

  test("are handed over with the earlier ones", () => {
    ann.rekey(c, keyOf("A"), 1, DAY);
    // Ann's clock alone decides how long the earlier keys last, since `until` is handed over with
    // each.
    const joined = made(Replica.handed(bens, BEN, ann.handoff(), { from: ben, farewellMs: 5000 }));
    expect(joined.epochKeys(c.t)).toEqual(ann.epochKeys(c.t));
  });
});

test("whoever joins again keeps what it wrote, and counts on; another crew is told farewell", () => {
  const seq = () => ben.record.seq;
  ben.update(bens, { t: "member", id: BEN, label: "Phone" });
  const before = seq();
  // Ann has never heard of the label. It survives because a handoff of the same crew is merged
  // with what the device had, and the number goes on from the higher of the two.
  ben = made(Replica.handed(bens, BEN, ann.handoff(), { from: ben, farewellMs: 5000 }));
  expect(ben.doc.members[BEN]?.label?.v).toBe("Phone");
  expect([seq(), ben.record.farewell]).toEqual([before, undefined]);

  const old = ben;
  const next = mint();
  const moved = made(Replica.handed(bens, BEN, next.handoff(), { from: old, farewellMs: 5000 }));
  expect(moved.record.farewell).toMatchObject({ crew: { crewId: old.crewId, key: old.key }, until: bens.t + 5000 });
  // The farewell carries a copy of the old document in which Ben has left; the old replica itself
  // still has him active.
  expect(moved.record.farewell?.crew.doc.members[BEN]?.status.v).toBe("left");
  expect(old.doc.members[BEN]?.status.v).toBe("active");
  expect(Replica.load(bens, BEN)?.record).toEqual(moved.record);
  moved.clearFarewell(bens);
  // The farewell is gone from the store too, so a restart does not begin it again.
  expect(Replica.load(bens, BEN)?.record.farewell).toBeUndefined();
});
