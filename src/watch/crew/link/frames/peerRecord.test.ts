/*
 * Gives items from one member to `takePosition`, `takeInstruments` and `takeAis` and looks at
 * where they end up. What is kept of the member is read through `peer`, what the judges get is in
 * `c.facts`, and history rows are in `rows`. The helpers stamp each item relative to the present
 * time of `c`, so `c.pass` decides how old an earlier one has become.
 */
import { expect, it } from "vitest";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import { ObservationClock } from "../../../../time/observationClock.ts";
import type { CrewDoc, CrewMember } from "../../document/crewDoc.ts";
import type { Replica } from "../../document/replica.ts";
import type { HistoryRelay, NewHistoryRow } from "../../history/historyRelay.ts";
import type { HeardItem } from "../../wire/crewItem.ts";
import { peer, takeAis, takeInstruments, takePosition } from "./peerRecord.ts";

const ADA = "0a0a0a0a0a0a";

/** GPS time is the wall time, to 10 ms. */
function heard(trackShare?: boolean) {
  const c = new MadeStep();
  const clock = new ObservationClock();
  clock.discipline(c.t, c.m, 10);
  const rows: NewHistoryRow[] = [];
  // Without an argument the field is absent altogether, which is a different case from a member
  // that has set it to false.
  const member = { id: ADA, ...(trackShare !== undefined && { trackShare: { v: trackShare } }) } as CrewMember;
  const { link, calls } = madeLink({
    clock,
    replica: { doc: { members: { [ADA]: member } } as unknown as CrewDoc } as Replica,
    hist: { addFix: (_, row) => rows.push(row) } as Partial<HistoryRelay> as HistoryRelay,
  });
  const item = (kind: string, body: object): HeardItem => ({ sender: ADA, dev: "", seq: 1, hlc: c.t, kind, body });
  const position = (more: object = {}) => {
    const body = { lat: 54, lon: -9, acc: 3, observedAt: c.t - 100, uncertaintyMs: 10, ...more };
    takePosition(link, c, item("pos", body));
  };
  const instruments = (readings: object, attitudeHistory: readonly object[] = []) =>
    takeInstruments(link, c, item("inst", { readings, attitudeHistory }));
  return { c, link, calls, rows, position, instruments, item };
}

it("gives a member's position to the judges once a second, and to the history", () => {
  const { c, link, rows, position } = heard();
  position();
  c.pass(500);
  position({ lat: 54.1 });
  c.pass(500);
  position({ lat: 54.2 });
  // The position at 500 ms comes too soon after the first and is left out here, while the history
  // below has all three. The age is 120 ms: 100 since the fix, plus 10 of uncertainty from the
  // sender and 10 from this clock.
  expect(c.facts).toEqual([
    expect.objectContaining({ from: ADA, source: "device", lat: 54, lon: -9, acc: 3, sog: null, ageMs: 120 }),
    expect.objectContaining({ lat: 54.2 }),
  ]);
  // By now `c.t` is 1000 ms further on, so the first fix, taken 100 ms before the start, lies 1100
  // ms back.
  expect(rows.map(({ kind, member, lat, fixTime }) => [kind, member, lat, fixTime])).toEqual([
    [0, ADA, 54, c.t - 1100],
    [0, ADA, 54.1, c.t - 600],
    [0, ADA, 54.2, c.t - 100],
  ]);
  c.pass(5000);
  // Taken 100 ms after the last kept fix, so it replaces that one, but it is too old to become a
  // fact: the count stays at 2.
  position({ observedAt: c.t - 5000 });
  expect([c.facts.length, peer(link, ADA).fix?.lat]).toEqual([2, 54]);
  // One that came before the kept one, one from the future, one from nowhere and one without a time change nothing.
  position({ lat: 1, observedAt: c.t - 5001 });
  // 60 ms ahead is more than the 20 ms of uncertainty on both sides could explain.
  position({ lat: 1, observedAt: c.t + 60 });
  position({ lat: 91 });
  position({ lat: 1, observedAt: null });
  expect(peer(link, ADA).fix?.lat).toBe(54);
});

it("keeps no history of a member that shares no track, and needs none for its position", () => {
  const { c, rows, position } = heard(false);
  // Only the history depends on `trackShare`; the judges get the position either way.
  position();
  expect([rows.length, c.facts.length]).toEqual([0, 1]);
  const broken = heard();
  broken.link.hist.addFix = () => {
    throw new Error("full");
  };
  broken.position();
  // The error is logged and goes no further, so a full history does not cost the crew a member's
  // position.
  expect([broken.c.facts.length, broken.c.logs[0]?.kind]).toEqual([1, "crew-history-error"]);
});

it("joins the instruments of several items, each reading the newest", () => {
  const { c, link, calls, instruments } = heard();
  // `c.t` is read at each call, so the same `agoMs` means a later time after `c.pass`.
  const stamp = (agoMs: number) => ({ observedAt: c.t - agoMs, uncertaintyMs: 5 });
  const boat = { ...stamp(50), lat: 54, lon: -9 };
  instruments({
    position: boat,
    depth: { ...stamp(100), depthBelowTransducerM: 4 },
    heading: { ...stamp(50), trueDeg: 270 },
  });
  c.pass(1000);
  // A second later, 1101 ms ago is 1 ms before the depth already kept, so the 9 m must not replace
  // the 4 m.
  const old = { ...stamp(1101), depthBelowTransducerM: 9 };
  // "stw" has no time and "strange" is no known reading, so neither is kept. "pressure" is new and
  // joins what was there.
  instruments({ depth: old, stw: { speedKt: 5 }, pressure: { ...stamp(0), hpa: 1013 }, strange: stamp(0) });
  const { readings } = peer(link, ADA).inst ?? {};
  expect(Object.keys(readings ?? {}).sort()).toEqual(["depth", "heading", "position", "pressure"]);
  expect(readings?.depth).toMatchObject({ depthBelowTransducerM: 4 });
  // The kept position is given again, a second older.
  expect(c.facts).toMatchObject([
    { source: "boat", lat: 54, hdg: 270, ageMs: 65 },
    { source: "boat", lat: 54, hdg: 270 },
  ]);
  // 50 ms since the fix, 5 of uncertainty from the sender and 10 from this clock make 65. A second
  // later it is 1065, compared to within half a millisecond.
  expect(calls).toEqual([
    ["keepBoat", ADA, boat, 65],
    ["keepBoat", ADA, boat, expect.closeTo(1065, 0)],
  ]);
});

it("keeps the last 32 attitudes, each once", () => {
  const { c, link, instruments } = heard();
  const attitude = (i: number) => ({ source: "XDR", heelDeg: i, time: i, observedAt: c.t + i, uncertaintyMs: 5 });
  // Out of order, and the last one has no time and is dropped.
  instruments({}, [attitude(3), attitude(1), { source: "XDR" }]);
  instruments(
    {},
    Array.from({ length: 40 }, (_, i) => attitude(i)),
  );
  const heels = peer(link, ADA).inst?.attitudeHistory.map(({ heelDeg }) => heelDeg);
  // Times 1 and 3 come a second time among the 40. Joined and in order of time there are 40
  // different ones, 0 to 39, and the newest 32 start at 8.
  expect(heels).toEqual(Array.from({ length: 32 }, (_, i) => i + 8));
});

it("builds up the ships that a member hears", () => {
  const { c, link, item } = heard();
  takeAis(link, item("ais", { m: [{ t: c.t, u: 5, o: false, c: "A", f: 0, p: "13u?etPv2;0n:dDPwUM1U1Cb069D" }] }));
  // A body whose `m` is no list is passed over and leaves the ship from the item before in place.
  takeAis(link, item("ais", { m: "nonsense" }));
  expect(peer(link, ADA).ais?.view(c.m, link.clock)).toHaveLength(1);
});
