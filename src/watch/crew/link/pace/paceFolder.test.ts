/*
 * Runs the operations of a pace folder on a made link and checks what they ask of the rest of the
 * device. `paced` builds the crew from a table of members, and its relay and transport answer from
 * that same table, so a test that changes the table changes what the next step sees. What the code
 * asks of others is logged in `calls`, which is emptied whenever it is read, so an expectation
 * covers what happened since the last reading. Time stands still unless a test moves it with
 * `c.pass`, and the expected times are counted from 0.
 */
import { describe, expect, it } from "vitest";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import { ALL_GROUPS, bit } from "../../../../crew/relayGroups.ts";
import { ObservationClock } from "../../../../time/observationClock.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import type { Replica } from "../../document/replica.ts";
import type { Vault } from "../../identity/vault.ts";
import { type CrewDemand, NO_DEMAND } from "../../instruments/crewDemand.ts";
import type { InstrumentRelay } from "../../instruments/instrumentRelay.ts";
import type { RelayDecision } from "../../instruments/relayFacts.ts";
import type { Transport } from "../../transport/transport.ts";
import { gridPhase } from "./crewGrid.ts";
import { paceFolder } from "./paceFolder.ts";

const DARK: CrewDemand = { ...NO_DEMAND, live: false };
/**
 * ADA sorts before BEN: the stand-by test names BEN first and still expects the sorted order.
 */
const [ADA, BEN] = ["0a0a0a0a0a0a", "0b0b0b0b0b0b"];

/** A member as this device knows it. Unless told otherwise its build speaks of its wants, and its screen is off. */
interface Mate {
  readonly speaks?: false;
  readonly live?: true;
  readonly groups?: number;
  readonly fix?: true;
  readonly ashore?: true;
  /**
   * Null or left out means that nothing was heard from it yet, which is not the same as a long
   * silence.
   */
  readonly quietMs?: number | null;
}

/** The pace of a device whose crew are those. What it asks of others is in `calls`. */
function paced(mates: Readonly<Record<string, Mate>>, demand = DARK, self: Mate = {}) {
  const c = new MadeStep();
  // Tests and `observe` write into this table later. The functions below look it up at each call,
  // so a change counts from the next step on.
  const known: Record<string, Mate> = { me: self, ...mates };
  const mate = (id: string) => known[id] ?? {};
  const members = Object.fromEntries(
    Object.entries(known).map(([id, { ashore = false }], wall) => [
      id,
      { id, joinedAt: { wall, logical: 0, actor: id }, status: { v: "active" }, aboard: { v: { ashore } } },
    ]),
  );
  const wantsOf = (id: string) => {
    // The defaults build on each other from left to right. A member with `speaks: false` comes out
    // as lit, with all groups and the GPS wanted; `{ live: true }` gives all groups without the
    // GPS; `{ fix: true }` gives a dark screen that takes the GPS alone.
    const { speaks = true, live = !speaks, groups = speaks ? 0 : ALL_GROUPS, fix = !speaks } = mate(id);
    return { live, groups: live ? ALL_GROUPS : groups, fix };
  };
  const instRelay: Partial<InstrumentRelay> = {
    wantsOf,
    speaks: (id) => mate(id).speaks ?? true,
    screenOff: (id) => !wantsOf(id).live,
    quiet: (id) => !wantsOf(id).live && !wantsOf(id).fix && wantsOf(id).groups === 0,
    fedBy: () => false,
    // Replaces the whole entry, so traits such as `ashore` are gone after an advert. A need of 0
    // leaves a member that wants nothing, any other need one that takes the GPS.
    observe: (id, { need }) => {
      known[id] = need === 0 ? {} : { fix: true };
    },
  };
  const quiet: unknown[] = [];
  const transport: Partial<Transport> = {
    link: (_, id) => ({ path: "lan", quietMs: mate(id).quietMs ?? null, live: true }),
    // The ids are copied, so that the log keeps them as they were at the call.
    setQuiet: (ids, own) => quiet.push([[...ids], own]),
  };
  const made = madeLink({
    vault: { selfId: "me" } as Vault,
    replica: { crewId: "abc", doc: { members } as unknown as CrewDoc } as Replica,
    ...{ clock: new ObservationClock(), instRelay: instRelay as InstrumentRelay, transport: transport as Transport },
    demand,
    // Logged before `run`, so what is sent within the frame stands after "frame" in `calls`.
    inGridFrame: (_, run) => {
      made.calls.push(["frame"]);
      run();
    },
  });
  const folder = paceFolder(made.link);
  // The operations go onto the same object that the folder works on. A test can therefore set a
  // field or replace a function of `link`, and the pace code meets it.
  const link = Object.assign(made.link, folder.ops);
  // Empties the log. Requests for a new decision are left out here; tests that care for them read
  // `calls` itself.
  const asked = () => made.calls.splice(0).filter(([op]) => op !== "decideSoon");
  return { c, link, folder, known, quiet, asked, calls: made.calls };
}

describe("the grid", () => {
  it("has a moment of its own for each crew", () => {
    // Pinned as a number because devices that derived different phases from one crew id would tick
    // at different instants.
    expect(gridPhase("abc")).toBe(20_331);
  });

  it("ticks at one instant of GPS time, whatever a device's own clocks say", () => {
    const gpsTime = 1_750_000_000_000;
    const ticks = [0, 12_345.5, 7_000_000].map((m) => {
      const { c, link } = paced({});
      // Each device has run for a different time, and its wall clock is moved by a different
      // amount, so agreement can come from GPS time alone.
      c.pass(m).t += m;
      link.clock.discipline(gpsTime, c.m, 1);
      link.alignGrid(c);
      const tick = link.gridTickAfter(c.m);
      expect(link.gridTickAfter(tick) - tick).toBe(25_000);
      return [tick - c.m, link.gridIndex(c)];
    });
    expect(ticks).toEqual([ticks[0], ticks[0], ticks[0]]);
    // `gpsTime` is a whole multiple of 25 000, so the phase alone decides: 25 000 - 20 331 leaves
    // 4669 ms to a tick, give or take whole periods.
    expect((gpsTime + 20_331 + Number(ticks[0]?.[0])) % 25_000).toBe(0);
  });

  it("brings all that is owed to quiet members in one frame, and each second one more than the others", () => {
    const { c, link, folder, asked } = paced({ [ADA]: {}, [BEN]: {} });
    const body = { have: 0, need: 4096, reach: 2, use: new Map() };
    link.advertise(c, body);
    // Drops what the advert sent at once, so that the frames below hold just what the ticks bring.
    asked();
    const frames = [0, 1, 2].map(() => {
      link.alignGrid(c);
      link.gridStep(c);
      link.beat(c);
      // `due` is given no clock, so the time of this step is left on the link before it is asked.
      link.lastM = c.m;
      // Both members are dark and on the grid, so the first entry is the next tick. With members
      // off the grid the heartbeats would stand first.
      const [tick] = folder.due?.() ?? [];
      c.pass(Number(tick) - c.m);
      return asked().map(([op, ...args]) => (op === "send" ? args[0] : op));
    });
    const light = ["gridFix", "frame", "lnk", "hb", "shareBoatToQuiet"];
    const heavy = ["gridFix", "frame", "askClock", "gridDigest", "lnk", "hb", "shareBoatToQuiet"];
    // Whether the first tick is an even or an odd one depends on the clock of the made step.
    // Either will do, as long as the two kinds take turns.
    const isHeavyFirst = frames[0]?.length === heavy.length;
    expect(frames).toEqual(isHeavyFirst ? [heavy, light, heavy] : [light, heavy, light]);
    link.gridStep(c);
    // Time has not moved since the line above, so this second step must not tick again.
    link.gridStep(c);
    expect(asked().filter(([op]) => op === "frame")).toHaveLength(1);
  });

  it("is not ticked again by a clock that is set back a little", () => {
    const { c, link, calls } = paced({ [ADA]: {} });
    const ticks = () => calls.splice(0).filter(([op]) => op === "frame").length;
    link.gridStep(c);
    // Two whole periods back. The step 1 ms later stays silent, though by the wall clock the grid
    // is now at an earlier place.
    c.t -= 50_000;
    link.gridStep(c.pass(1));
    expect(ticks()).toBe(1);
    // Now 12 500 ms have passed since the first tick, half a period, and a tick is let through
    // again.
    link.gridStep(c.pass(12_499));
    expect(ticks()).toBe(1);
  });

  it("gives the position to those who take it seldom", () => {
    const sent: unknown[] = [];
    // ADA is dark and wants nothing, so it gets the position here. BEN takes the GPS anyway, and
    // cy is ashore.
    const { c, link } = paced({ [ADA]: {}, [BEN]: { fix: true }, cy: { ashore: true } });
    link.gridFix = (_, takers) => {
      sent.push(takers);
      return () => sent.push("sent");
    };
    link.gridStep(c);
    expect(sent).toEqual([[ADA], "sent"]);
  });
});

describe("who is on the grid", () => {
  const awake: CrewDemand = { ...NO_DEMAND };
  // Each row has a name, whether the member is on the grid, that member, and the demand of this
  // device. The member asked about is ADA, so `fixFrom: [ADA]` names it and `fixFrom: [BEN]` names
  // another.
  it.each<[string, boolean, Mate, CrewDemand]>([
    ["two dark screens", true, {}, DARK],
    ["a lit one looks at this device", true, { live: true }, DARK],
    ["this device looks at a dark one aboard", false, {}, awake],
    ["or ashore", true, { ashore: true }, awake],
    ["both look", false, { live: true }, awake],
    ["an older build", false, { speaks: false }, DARK],
    ["this device judges on its GPS", false, {}, { ...DARK, fixFrom: [ADA] }],
    ["this device judges on others, and that one takes something", false, { fix: true }, { ...DARK, fixFrom: [BEN] }],
  ])("%s: %s", (_, isOnGrid, mate, demand) => {
    expect(paced({ [ADA]: mate }, demand).link.onGrid(ADA)).toBe(isOnGrid);
  });

  it("the source of a group is not", () => {
    const { link } = paced({ [ADA]: {} }, { ...DARK, groups: bit("depth") });
    expect(link.onGrid(ADA)).toBe(true);
    // Wanting depth did not take ADA off the grid; being the chosen source of it does.
    link.relayNow = { chosen: new Map([["depth", ADA]]) } as unknown as RelayDecision;
    expect(link.onGrid(ADA)).toBe(false);
  });
});

describe("heartbeats", () => {
  it("go to whom nothing went for two seconds", () => {
    const { c, link, folder, asked } = paced({ [ADA]: {}, [BEN]: {}, cy: { ashore: true } }, NO_DEMAND);
    // The made link does not note when something was sent, so the test does. At 0 ADA had
    // something 500 ms ago and is passed over, while BEN gets its heartbeat.
    link.lastToM.set(ADA, -500);
    link.beat(c);
    link.lastToM.set(BEN, c.m);
    // Two seconds after the last sending: -500 + 2000 for ADA and 0 + 2000 for BEN. The step at
    // 1500 therefore reaches ADA alone.
    expect(folder.due?.().slice(0, 2)).toEqual([1500, 2000]);
    link.beat(c.pass(1500));
    expect(asked()).toEqual([
      ["send", "hb", null, { to: [BEN] }],
      ["send", "hb", null, { to: [ADA] }],
    ]);
  });

  it("are given up for a member that this device feeds, once it was silent for two minutes", () => {
    const { c, link, asked, known } = paced({ [ADA]: { fix: true, quietMs: 119_999 } }, NO_DEMAND);
    link.beat(c);
    expect(asked()).toHaveLength(1);
    // One millisecond more of silence ends it. No time passed and no sending was noted, so without
    // that limit a second heartbeat would go out here.
    known[ADA] = { fix: true, quietMs: 120_000 };
    link.beat(c);
    expect([asked(), link.wanting(c)]).toEqual([[], []]);
  });
});

it("a silent member wants nothing until it speaks again", () => {
  const { c, link } = paced({
    ...{ fresh: { live: true, quietMs: 59_999 }, gone: { live: true, quietMs: 60_000 }, unheard: { live: true } },
    ...{ fed: { fix: true, quietMs: 60_000 }, old: { speaks: false, quietMs: 999_999 } },
  });
  // The limit is 60 000 ms and counts as reached at exactly that. It spares a member never heard,
  // one that is fed, whose limit is two minutes, and an older build, which cannot tell its wants.
  expect(link.wanting(c).map(({ id }) => id)).toEqual(["fresh", "unheard", "fed", "old"]);
});

it("a lit screen takes the whole stream, unless this device lies dark ashore", () => {
  const lit = { live: true, groups: ALL_GROUPS, fix: false };
  const takes = (demand: CrewDemand, self: Mate) => paced({}, demand, self).link.takesFull(lit);
  expect([takes(DARK, {}), takes(NO_DEMAND, { ashore: true }), takes(DARK, { ashore: true })]).toEqual([
    ...[true, true, false],
  ]);
});

describe("the advert", () => {
  const advert = { have: 0, need: 4096, reach: 1, use: new Map() };
  const mates = { [ADA]: { live: true }, [BEN]: { ashore: true } } as const;
  const everybody = undefined;

  /** When it goes and how, while a decision is made each quarter of a second. */
  function sent({ c, link, asked }: ReturnType<typeof paced>, forMs: number) {
    const all: unknown[] = [];
    for (let ms = 0; ms <= forMs; ms += 250) {
      link.advertise(c, advert);
      for (const [, , , how] of asked()) all.push([ms, how]);
      c.pass(250);
    }
    return all;
  }
  const atFirst = [0, 1000, 2000].map((ms) => [ms, everybody]);

  it("goes at once when it changed, twice more, and then only now and then", () => {
    const off = { to: [ADA], urgent: false };
    // The third sending was at 2000, and the next follows 30 000 ms later, to ADA alone and not
    // urgent.
    expect(sent(paced({ [ADA]: { live: true } }, NO_DEMAND), 35_000)).toEqual([...atFirst, [32_000, off]]);
    // While something is judged here, also those are told often who keep to the grid with others.
    const judging = { ...NO_DEMAND, groups: bit("depth") };
    // While depth is judged here the gap is 10 000 ms: 2000, 12 000, 22 000. BEN is ashore and on
    // the grid, so it is not among the receivers.
    expect(sent(paced(mates, judging), 23_000)).toEqual([...atFirst, [12_000, off], [22_000, off]]);
    expect(sent(paced(mates, NO_DEMAND), 60_000)).toEqual(atFirst);
  });

  it("is decided upon again when it is due", () => {
    const { c, link } = paced({ [ADA]: { live: true } }, NO_DEMAND);
    // The steps fall at 0, 1000, 2000 and 32 000, and each answer is the time of the next sending.
    const next = [0, 1000, 1000, 30_000].map((ms) => link.advertise(c.pass(ms), advert));
    expect(next).toEqual([1000, 2000, 32_000, 62_000]);
    expect(paced({}).link.advertise(c, advert)).toBeNull();
  });

  it("goes anew to a member that was away", () => {
    const all = paced(mates, NO_DEMAND);
    const { c, link, calls } = all;
    // Uses up the first three sendings, so that what follows is owed to `readvertise`.
    sent(all, 3000);
    // ADA counts as away after more than 20 000 ms, BEN, who keeps to the grid, after more than 60
    // 000. Both limits themselves are still no absence. Infinity is a member not heard before.
    for (const [id, quietMs, isNew] of [
      [ADA, 20_000, false],
      [ADA, 20_001, true],
      [BEN, 60_000, false],
      [BEN, Number.POSITIVE_INFINITY, true],
    ] as const) {
      link.readvertise(c, id, quietMs);
      expect([id, calls.splice(0)]).toEqual([id, isNew ? [["decideSoon"]] : []]);
      expect(sent(all, 0)).toHaveLength(isNew ? 1 : 0);
      sent(all, 3000);
    }
  });

  it("of another tells what that one wants from now on", () => {
    const { c, link, quiet, calls } = paced(mates);
    const heard = (need: number) => {
      const head = { sender: BEN, dev: "d", seq: 1, hlc: c.t };
      link.takeAdvert(c, { ...head, kind: "lnk", body: { have: 0, need, reach: 1, use: [] } });
      return calls.splice(0);
    };
    // True because the wants of BEN differ from before; the same advert again gives false but
    // still asks for a decision.
    expect(heard(1)).toEqual([["wantsChanged", true], ["decideSoon"]]);
    expect(heard(1)).toEqual([["wantsChanged", false], ["decideSoon"]]);
    // A need below 0 is dropped whole: nothing is decided, and the transport is not told either,
    // which is why four adverts leave three entries in `quiet`.
    expect(heard(-1)).toEqual([]);
    expect(heard(0)).toHaveLength(2);
    expect(quiet).toEqual([
      [[], true],
      [[], true],
      [[BEN], true],
    ]);
  });
});

describe("a new demand", () => {
  it("is decided upon at once, and a lit screen asks for everything", () => {
    const { c, link, quiet, calls } = paced({ [ADA]: {} });
    link.setDemand(c, { ...DARK });
    // An equal demand in a new object is no change.
    expect([calls.splice(0), quiet]).toEqual([[], []]);
    link.setDemand(c, { ...DARK, fixFrom: [ADA] });
    // The second value turns false because this device now wants the GPS of another, though its
    // screen is still dark.
    expect([calls.splice(0), quiet.splice(0)]).toEqual([[["decideSoon"]], [[[ADA], false]]]);
    link.setDemand(c, NO_DEMAND);
    // Lighting up also asks for the clock; going dark below does not.
    expect(calls.splice(0)).toEqual([["decideSoon"], ["screenChanged"], ["askClockSoon"]]);
    link.setDemand(c, DARK);
    expect(calls.splice(0)).toEqual([["decideSoon"], ["screenChanged"]]);
    link.replica = null;
    link.setDemand(c, NO_DEMAND);
    // Without a crew nobody is told, but the demand is kept.
    expect([calls, link.demand]).toEqual([[], NO_DEMAND]);
  });
});

describe("stand-by", () => {
  const [depth, position] = [bit("depth"), bit("position")];

  it("asks the crew while an own reading grows old, and for a while after", () => {
    const { c, link } = paced({ [ADA]: {} }, { ...DARK, standby: depth | position });
    const step = (ms: number, steady: number) => link.standbyStep(c.pass(ms), steady);
    expect(step(0, depth | position)).toEqual({ groups: 0, fixFrom: [], dueM: null });
    expect(link.onGrid(ADA)).toBe(true);
    // Depth is no longer steady, so it is asked for until 1000 + 10 000. The next step, at 2000,
    // moves that to 12 000.
    expect(step(1000, position)).toEqual({ groups: depth, fixFrom: [], dueM: 11_000 });
    expect(step(1000, position).dueM).toBe(12_000);
    // At 11 999 the own reading is steady again, but the hold still runs. It ends at exactly 12
    // 000, when nothing is left to wait for.
    expect(step(9999, depth | position).groups).toBe(depth);
    expect(step(1, depth | position)).toEqual({ groups: 0, fixFrom: [], dueM: null });
  });

  it("asks all others aboard for their GPS when the own one fails", () => {
    const demand = { ...DARK, standbyFix: true, fixFrom: [BEN] };
    const { c, link } = paced({ [BEN]: {}, [ADA]: {}, cy: { ashore: true } }, demand);
    // No own fix yet, so the GPS of all others aboard is asked for, held until 10 000. BEN is
    // named twice but appears once, and cy is ashore.
    expect(link.standbyStep(c, 0)).toEqual({ groups: 0, fixFrom: [ADA, BEN], dueM: 10_000 });
    link.lastOwnFix = { lat: 0, lon: 0, fixTime: 0, acc: null, sog: null, cog: null, atM: 9000 };
    // At 10 000 the hold has just ended, and the fix of 9000 counts as steady for 2500 ms. Just
    // the demanded BEN remains until 11 500, when the own fix is too old again.
    expect(link.standbyStep(c.pass(10_000), 0)).toEqual({ groups: 0, fixFrom: [BEN], dueM: 11_500 });
    expect(link.standbyStep(c.pass(1500), 0).fixFrom).toEqual([ADA, BEN]);
  });
});
