/*
 * Checks to whom a device sends its position, the boat's readings and AIS, and at which moments.
 * `sharing` builds a link whose relay takes the members' wishes from the table `known` and its
 * decision from `decision.now`, so a test sets both directly. Time moves only when a test passes
 * it on `c`; then a fix or a snapshot is fed in, and what the link sends is collected. Reading
 * that list through `news` or `to` empties it, so each expectation sees only what was sent since
 * the last look.
 */
import { describe, expect, test } from "vitest";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import { ALL_GROUPS, bit, type RelayGroup } from "../../../../crew/relayGroups.ts";
import type { InstrumentSnapshot } from "../../../../nmea/reading.ts";
import { ObservationClock } from "../../../../time/observationClock.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import type { Replica } from "../../document/replica.ts";
import type { Vault } from "../../identity/vault.ts";
import { NO_DEMAND } from "../../instruments/crewDemand.ts";
import type { InstrumentRelay } from "../../instruments/instrumentRelay.ts";
import type { MemberWants } from "../../instruments/relayAdvert.ts";
import type { RelayDecision, RelayFacts } from "../../instruments/relayFacts.ts";
import type { Transport } from "../../transport/transport.ts";
import type { SendHow } from "../linkState.ts";
import { paceFolder } from "../pace/paceFolder.ts";
import { sharingFolder } from "./sharingFolder.ts";

/**
 * Ids without a space, since `shareReadings` joins them with one and splits them there again.
 */
const [ADA, BEN, CY] = ["0a0a0a0a0a0a", "0b0b0b0b0b0b", "0c0c0c0c0c0c"];
/** A degree of latitude, near enough. */
const DEGREE_M = 111_195;

/** By itself it is aboard with a dark screen, and takes nothing. */
type Mate = Partial<MemberWants> & { readonly ashore?: true };
const LIVE: Mate = { live: true, groups: ALL_GROUPS };
/**
 * Empty on purpose: `wantsOf` fills in no live screen, no groups and no fix.
 */
const DARK: Mate = {};
const ASHORE: Mate = { ashore: true };

/** A device with GPS time, its crew, and what it sends: kind, body, and to whom. */
function sharing(mates: Readonly<Record<string, Mate>>, self: Mate = LIVE) {
  const c = new MadeStep();
  const known: Record<string, Mate> = { me: self, ...mates };
  const sent: [kind: string, body: unknown, to: string][] = [];
  const decision: { now: Omit<RelayDecision, "advert" | "wants"> } = {
    now: { send: 0, positionToQuiet: false, chosen: new Map() },
  };
  // The facts handed to each decision, the latest last.
  const asked: RelayFacts[] = [];
  // Built anew from `known` at each call, with the index as the time of joining, so members join
  // in the order of the table.
  const members = () =>
    Object.fromEntries(
      Object.entries(known).map(([id, { ashore = false }], wall) => [
        id,
        { id, joinedAt: { wall, logical: 0, actor: id }, status: { v: "active" }, aboard: { v: { ashore } } },
      ]),
    );
  // Gives fixed answers or reads `known` at the time of the call, so a changed mate counts from
  // the next question on.
  const instRelay: Partial<InstrumentRelay> = {
    wantsOf: (id) => ({ live: false, groups: 0, fix: false, ...known[id] }),
    speaks: () => true,
    quiet: (id) => !known[id]?.live,
    screenOff: (id) => !known[id]?.live,
    fedBy: () => false,
    due: () => null,
    // Decides nothing itself: it notes the facts and returns what the test has put into
    // `decision.now`.
    step: (facts) => {
      asked.push(facts);
      return { ...decision.now, advert: { have: 0, need: 0, reach: 0, use: new Map() }, wants: new Map() };
    },
  };
  const transport: Partial<Transport> = {
    link: () => ({ path: "lan", quietMs: 0, live: true }),
    ...{ reach: () => 1, heardUntil: () => null, heardNow: () => true, setQuiet: () => {} },
  };
  const { link: made } = madeLink({
    vault: { selfId: "me" } as Vault,
    replica: { crewId: "abc", doc: { members: members() } as unknown as CrewDoc } as Replica,
    ...{ clock: new ObservationClock(), instRelay: instRelay as InstrumentRelay, transport: transport as Transport },
    demand: { ...NO_DEMAND, live: self.live === true },
    // Link items and items addressed to nobody are left out. Without `to`, an item is noted as
    // going to all.
    send: (_, kind, body, how: SendHow = {}) => {
      if (kind !== "lnk" && how.to?.length !== 0)
        sent.push([kind, body, `${how.grid ? "grid " : ""}${how.to?.join() ?? "all"}`]);
      return true;
    },
  });
  const folder = sharingFolder(made);
  // Object.assign changes `made` itself, so the folder built just before works on the very link
  // that the tests drive. Operations of the same name would be taken from the sharing folder,
  // which comes last.
  const link = Object.assign(made, paceFolder(made).ops, folder.ops);
  // Gives the clock GPS time, uncertain by 10 ms. Without it no position could be stamped, and
  // none would go out.
  link.clock.discipline(c.t, c.m, 10);
  const news = () => sent.splice(0);
  return {
    ...{ c, link, folder, known, decision, asked, news },
    to: () => news().map(([kind, , to]) => `${kind} ${to}`),
    /** A fix at so many metres north of where it began. */
    fix: (northM: number, ageMs = 0) =>
      link.ownFix(c, { kind: "fix", lat: 54 + northM / DEGREE_M, lon: 10, acc: 5, fixTime: c.t - ageMs }),
    instruments: (snapshot: InstrumentSnapshot, ais: readonly unknown[] = []) =>
      link.takeInstruments(c, { kind: "instruments", snapshot, ais }),
    // The new mask is carried out by a step at once, and what that step sends is thrown away, so a
    // test starts from an empty list.
    relays: (...groups: readonly RelayGroup[]) => {
      const send = groups.reduce((mask, group) => mask | bit(group), 0);
      decision.now = { ...decision.now, send };
      link.decideSoon();
      link.shareStep(c);
      news();
    },
    join: (id: string, mate: Mate) => {
      known[id] = mate;
      // The document is a snapshot, so it has to be replaced for the new member to be in it.
      link.replica = { crewId: "abc", doc: { members: members() } as unknown as CrewDoc } as Replica;
    },
  };
}

describe("this device's position goes", () => {
  // After 900 ms nothing goes, for the pace is 1000 less 50 of slack; 60 ms later, at 960, it
  // does. The last step is in time for both, but 10 m is too short a move for the dark screen.
  test("every second to a lit screen, and on the move to a dark one", () => {
    const me = sharing({ [ADA]: LIVE, [BEN]: DARK });
    const steps: [ms: number, northM: number][] = [
      [0, 0],
      [900, 100],
      [60, 100],
      [900, 200],
      [100, 200],
      [1000, 210],
    ];
    const to = steps.map(([ms, northM]) => {
      me.c.pass(ms);
      me.fix(northM);
      return me.to().join();
    });
    const [both, ada] = [`pos ${ADA},${BEN}`, `pos ${ADA}`];
    expect(to).toEqual([both, "", both, "", both, ada]);
  });

  // Distance counts from where the member was last told, not from the start: 49 m is under the
  // limit of 50, 51 m is told, and 60 m is only 9 m further on. A device that is ashore itself
  // does not speak for the boat.
  test("to who is ashore with a dark screen each time the boat has moved away, from a device aboard", () => {
    const me = sharing({ [ADA]: ASHORE });
    const to = [0, 49, 51, 60].map((northM) => {
      me.c.pass(1000);
      me.fix(northM);
      return me.to().length;
    });
    expect(to).toEqual([1, 0, 1, 0]);
    const ashore = sharing({ [ADA]: ASHORE }, { ...LIVE, ashore: true });
    ashore.fix(0);
    expect(ashore.to()).toEqual([]);
  });

  // Exactly 3000 ms still passes. The refused fix does not use up the second, which is why the
  // next one goes without any time in between.
  test("only when it is young and the crew can be told when it was", () => {
    const me = sharing({ [ADA]: LIVE });
    me.fix(0, 3001);
    expect(me.to()).toEqual([]);
    me.fix(0, 3000);
    expect(me.news()).toMatchObject([["pos", { acc: 5, sog: null, observedAt: me.c.t - 3000 }, ADA]]);
    // It slept, and does not know GPS time any more.
    me.link.clock.step(me.c);
    // Wall time leaps by ten minutes while the monotonic clock gains two seconds. The 2000 ms
    // passed next rule out the pace as the reason for the silence.
    me.link.clock.step({ t: me.c.t + 600_000, m: me.c.m + 2000 });
    me.c.pass(2000);
    me.fix(0);
    expect(me.to()).toEqual([]);
  });

  // The owed fix also counts as told on the move, so the ordinary sending that follows in `ownFix`
  // adds no second item.
  test("after a tick of the grid that had none, with the next fix", () => {
    const me = sharing({ [BEN]: DARK });
    expect(me.link.gridFix(me.c, [BEN])).toBeNull();
    me.fix(0);
    expect(me.to()).toEqual([`pos grid ${BEN}`]);
    me.c.pass(2000);
    // `gridFix` only prepares the item; it is sent when the returned function is called.
    me.link.gridFix(me.c, [BEN])?.();
    expect(me.to()).toEqual([`pos grid ${BEN}`]);
  });

  // No time passes and no new fix comes in between, so it is the position already held that goes
  // out.
  test("at once to who takes it from now on", () => {
    const me = sharing({ [ADA]: DARK });
    me.fix(0);
    me.news();
    me.join(ADA, { fix: true });
    me.link.wantsChanged(me.c, true);
    expect(me.to()).toEqual([`pos ${ADA}`]);
  });
});

describe("the boat's readings", () => {
  const depth = (t: number) => ({ source: "DPT", talker: "SD", time: t, depthBelowTransducerM: 4 });
  const place = (t: number, northM = 0) => ({
    source: "GGA",
    talker: "GP",
    time: t,
    lat: 54 + northM / DEGREE_M,
    lon: 10,
  });

  // Position is wanted by two and depth by three, which makes two sets and so two items. Nothing
  // was measured for heading, so it makes none. After the sending at 300 ms the next is due at
  // 550, a gap of 250.
  test("go in one item to the members that want the same, four times a second at most", () => {
    const me = sharing({ [ADA]: LIVE, [BEN]: LIVE, [CY]: { groups: bit("depth") } });
    me.relays("position", "depth", "heading");
    const offer = () => {
      me.instruments({ depth: depth(me.c.t), position: place(me.c.t) });
      return me.news().map(([, body, to]) => [to, Object.keys((body as { readings: object }).readings)]);
    };
    me.c.pass(300);
    expect(offer()).toEqual([
      [`${ADA},${BEN}`, ["position"]],
      [`${ADA},${BEN},${CY}`, ["depth"]],
    ]);
    me.c.pass(100);
    expect(offer()).toEqual([]);
    expect(me.folder.due?.()).toContain(me.c.m + 150);
    me.link.shareStep(me.c.pass(150));
    expect(me.to()).toHaveLength(2);
  });

  // Who is ashore is served first, from 50 m on. The dark screen is told at 16 m, and at 52 m
  // because that is 36 m further; 14 m is too little for either.
  test("tell a dark screen aboard, and who is ashore, where the boat is when she moves", () => {
    const me = sharing({ [BEN]: DARK, [CY]: ASHORE });
    me.decision.now = { ...me.decision.now, positionToQuiet: true };
    me.relays();
    const to = [0, 14, 16, 52].map((northM) => {
      me.c.pass(1000);
      me.instruments({ position: place(me.c.t, northM) });
      return me.to().join(" ");
    });
    expect(to).toEqual([`inst ${CY} inst ${BEN}`, "", `inst ${BEN}`, `inst ${CY} inst ${BEN}`]);
    // A tick tells the dark screen even though she lies still, but not who is ashore.
    me.link.shareBoatToQuiet(me.c, true);
    expect(me.to()).toEqual([`inst grid ${BEN}`]);
    // Her GPS was silent at the next tick: she is told of as soon as it speaks.
    me.link.shareBoatToQuiet(me.c.pass(25_000), true);
    me.c.pass(1000);
    // She is still at 52 m, so the move does not count: it goes because 26 s have passed since the
    // last telling.
    me.instruments({ position: place(me.c.t, 52) });
    expect(me.to()).toEqual([`inst ${BEN}`]);
  });

  test("are relayed no longer once the crew is gone", () => {
    const me = sharing({ [ADA]: LIVE });
    me.relays("depth");
    expect(me.link.relayNow?.send).toBe(bit("depth"));
    me.folder.crewDropped?.(me.c);
    expect(me.link.relayNow).toBeNull();
  });

  // Own pressure is in the masks, yet `boatPressure` stays false because its source is the phone's
  // barometer.
  test("and what others relay are weighed in the decision until they grow old", () => {
    const me = sharing({ [ADA]: LIVE });
    const observed = { observedAt: me.c.t - 4000, uncertaintyMs: 0 };
    const inst = { readings: { heading: { ...observed, observedAt: me.c.t }, depth: observed }, attitudeHistory: [] };
    me.link.peers.set(ADA, { inst } as never);
    me.instruments({ depth: depth(me.c.t - 3000), pressure: { source: "BARO", talker: "", time: me.c.t, hpa: 1013 } });
    me.link.shareStep(me.c);
    const [mine, theirs] = [bit("depth") | bit("pressure"), bit("heading") | bit("depth")];
    expect(me.asked.at(-1)).toMatchObject({
      ...{ have: mine, local: mine, boatPressure: false, judges: true, live: true },
      members: [{ id: ADA, fresh: theirs, recent: theirs }],
    });
    // Ada's depth is the first to grow old, 10 ms earlier than by its time: so uncertain is the clock.
    expect(me.folder.due?.()).toContain(990);
    // At 990 ms the age of the depth reaches its limit, so it leaves the fresh mask. It stays in
    // the recent one, which reaches twice as far.
    me.link.shareStep(me.c.pass(990));
    expect(me.asked.at(-1)).toMatchObject({ members: [{ fresh: bit("heading"), recent: theirs }] });
  });
});

test("who turns the screen on is sent all AIS that was heard lately, and then what is new", () => {
  const me = sharing({ [ADA]: LIVE, [BEN]: ASHORE });
  // The payloads below differ in their last character, so the second is news to a member that has
  // the first.
  const ship = (payload: string) => ({
    message: { mmsi: 211000001, own: false, raw: { channel: "A", fill: 0, payload } },
    time: me.c.t,
    uncertaintyMs: 5,
  });
  me.instruments({}, [ship("13u?etPv2;0n:dDPwUM1U1Cb069D")]);
  expect(me.to()).toEqual([`ais ${ADA}`]);
  me.instruments({}, [ship("13u?etPv2;0n:dDPwUM1U1Cb069E")]);
  expect(me.to()).toEqual([`ais ${ADA}`]);
  // Replaces the whole entry, so Ben is no longer ashore either.
  me.join(BEN, LIVE);
  me.link.shareStep(me.c);
  expect(me.to()).toEqual([`ais ${BEN}`]);
  // Nothing was heard in between, and both members have been served, so the second step stays
  // silent.
  me.link.shareStep(me.c);
  expect(me.to()).toEqual([]);
});
