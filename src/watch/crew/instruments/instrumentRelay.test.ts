/*
 * Simulates a crew of relays that learn of one another only through adverts and readings, and
 * checks which of them ends up sending. Each pass moves a shared clock in steps: every relay
 * decides from what the step before left behind, and then the adverts are handed round. So a
 * change takes some steps to settle, and the tests let time pass before they look. The last tests
 * feed a relay or the missing-group tracker by hand, where exact times or frame numbers matter.
 */
import { describe, expect, it, test } from "vitest";
import { ALL_GROUPS, BOAT_PRESSURE, bit, SPEAKS_WANTS, WANT_FIX, WANT_LIVE } from "../../../crew/relayGroups.ts";
import { InstrumentRelay } from "./instrumentRelay.ts";
import { MissingGroups } from "./missingGroups.ts";
import type { RelayAdvert } from "./relayAdvert.ts";
import type { RelayDecision, RelayFacts } from "./relayFacts.ts";

const DEPTH = bit("depth");
const PRESSURE = bit("pressure");
const STEP_MS = 250;

interface Device {
  readonly id: string;
  readonly relay: InstrumentRelay;
  /** What its own instruments give. */
  have: number;
  boatPressure: boolean;
  live: boolean;
  fixFrom: readonly string[];
  /** Devices that it does not hear. */
  deafTo: readonly string[];
  decision: RelayDecision | null;
}

/** Devices that tell each other their adverts and readings in each step, 250 ms apart. */
class Crew {
  m = 0;
  readonly devices: readonly Device[];

  constructor(...haves: readonly number[]) {
    this.devices = haves.map((have, i) => ({
      ...{ id: "abcd"[i] ?? "", relay: new InstrumentRelay(), have, boatPressure: false, live: true },
      ...{ fixFrom: [], deafTo: [], decision: null },
    }));
  }

  device(i: number): Device {
    return this.devices[i] as Device;
  }

  pass(ms: number): this {
    for (const endM = this.m + ms; this.m < endM; ) {
      this.m += STEP_MS;
      // A group that was decided on in the step before counts only while the instruments still
      // give it, so clearing `have` silences a device at once.
      const sent = new Map(this.devices.map(({ id, have, decision }) => [id, have & (decision?.send ?? 0)]));
      // All decide before any advert is handed on; otherwise a later device would know more than
      // an earlier one in the same step.
      for (const device of this.devices) device.decision = device.relay.step(this.facts(device, sent), this.m);
      for (const to of this.devices) {
        for (const { id, decision } of this.devices) {
          const isHeard = id !== to.id && !to.deafTo.includes(id);
          // The clock serves as the frame number: it rises with each step, so no advert is dropped
          // as older.
          if (decision && isHeard) to.relay.observe(id, decision.advert, this.m, { dev: id, seq: this.m });
        }
      }
    }
    return this;
  }

  private facts(self: Device, sent: ReadonlyMap<string, number>): RelayFacts {
    const { id: selfId, have, boatPressure, live, fixFrom, deafTo } = self;
    const members = this.devices
      .filter(({ id }) => id !== selfId)
      .map(({ id }) => {
        const heard = !deafTo.includes(id);
        const fresh = heard ? (sent.get(id) ?? 0) : 0;
        return { id, heard, fresh, recent: fresh };
      });
    const own = { have, local: have, haveRecent: have, localRecent: have };
    const wants = { live, fixFrom, alarmGroups: 0, standby: 0, judges: true };
    return { selfId, ...own, ...wants, boatPressure, reach: members.length - deafTo.length, members };
  }

  /** Who sends any of these groups. */
  senders(groups = ALL_GROUPS): string {
    return this.devices.map(({ id, decision }) => ((decision?.send ?? 0) & groups ? id : "")).join("");
  }

  /** From whom each device takes the group. */
  takers(group: "depth" | "pressure"): (string | undefined)[] {
    return this.devices.map(({ decision }) => decision?.chosen.get(group));
  }
}

describe("a crew", () => {
  it("comes to one source for a group, and to the next when that one is gone", () => {
    const crew = new Crew(0, DEPTH, DEPTH, DEPTH).pass(15_000);
    expect([crew.senders(), crew.takers("depth")]).toEqual(["b", ["b", undefined, "b", "b"]]);
    crew.device(1).have = 0;
    crew.pass(3000);
    expect([crew.senders(), crew.takers("depth")[0]]).toEqual(["c", "c"]);
    // The first one is back, and nobody moves.
    crew.device(1).have = DEPTH;
    // Within a tier the relay prefers contenders that send already, so c goes on; b sends nothing
    // when it returns.
    crew.pass(60_000);
    expect(crew.senders()).toBe("c");
  });

  it("takes the pressure from the boat's barometer, whoever was there before", () => {
    const crew = new Crew(PRESSURE, 0, PRESSURE).pass(15_000);
    expect(crew.senders()).toBe("a");
    // The boat's barometer puts c in a higher tier, and the tier is settled before it counts who
    // sends already.
    crew.device(2).boatPressure = true;
    crew.pass(30_000);
    expect([crew.senders(), crew.takers("pressure")[1]]).toEqual(["c", "c"]);
  });

  it("comes to the source that everybody hears", () => {
    const crew = new Crew(0, DEPTH, DEPTH);
    // b and c both have the depth, but a's need stays unmet while only b sends. c then answers it,
    // and a's use of c counts as a claim on c.
    crew.device(0).deafTo = ["b"];
    crew.pass(15_000);
    expect([crew.senders(), crew.takers("depth")[0]]).toEqual(["c", "c"]);
  });

  it("sends nothing that nobody takes, and is quiet with all screens off", () => {
    const crew = new Crew(DEPTH | bit("position"), 0);
    for (const device of crew.devices) device.live = false;
    crew.pass(5000);
    const [a, b] = [crew.device(0), crew.device(1)];
    expect([a.decision?.send, a.decision?.positionToQuiet, a.relay.quiet("b"), a.relay.screenOff("b")]).toEqual([
      ...[0, true, true, true],
    ]);
    b.fixFrom = ["a"];
    // Two steps: b's wish goes out at the end of the first, and a's decision takes it in with the
    // second.
    crew.pass(500);
    expect(a.decision?.wants.get("b")).toEqual({ live: false, groups: 0, fix: true });
    expect([a.relay.quiet("b"), a.relay.fedBy("b", "a")]).toEqual([false, true]);
  });
});

it("a device alone sends nothing", () => {
  const crew = new Crew(ALL_GROUPS).pass(5000);
  expect(crew.device(0).decision).toMatchObject({ send: 0, positionToQuiet: false });
});

it("tells no more of instruments that went silent; one group that pauses stays told", () => {
  const crew = new Crew(DEPTH | bit("heading"), 0).pass(5000);
  const { relay } = crew.device(0);
  const told = (have: number) => {
    const member = { id: "b", heard: true, fresh: 0, recent: 0 };
    const both = DEPTH | bit("heading");
    const own = { have, local: have, haveRecent: both, localRecent: both, boatPressure: false, reach: 1 };
    const wants = { live: true, fixFrom: [], alarmGroups: 0, standby: 0, judges: true };
    crew.m += STEP_MS;
    return relay.step({ selfId: "a", ...own, ...wants, members: [member] }, crew.m).advert.have;
  };
  // At first only the heading pauses while the depth goes on, so it is still told as recent. With
  // the depth gone too, nothing that was sent is left, and both count as lost although they are
  // still recent.
  expect([told(DEPTH), told(0)]).toEqual([DEPTH | bit("heading"), 0]);
});

const advert = (need: number, more: Partial<RelayAdvert> = {}): RelayAdvert => ({
  ...{ have: 0, need, reach: 1, use: new Map() },
  ...more,
});

test("a member that does not say what it wants is sent everything; an older advert changes nothing", () => {
  const relay = new InstrumentRelay();
  const everything = { live: true, groups: ALL_GROUPS, fix: true };
  expect(relay.wantsOf("b", "a")).toEqual(everything);
  relay.observe("b", advert(DEPTH), 0, { dev: "x", seq: 5 });
  expect([relay.wantsOf("b", "a"), relay.speaks("b")]).toEqual([everything, false]);
  relay.observe("b", advert(SPEAKS_WANTS, { use: new Map([["a", DEPTH | WANT_FIX]]) }), 0, { dev: "x", seq: 6 });
  // Frame 4 comes after frame 6 of the same device and is dropped; frame 1 below counts, since it
  // is from another device.
  relay.observe("b", advert(SPEAKS_WANTS | WANT_LIVE), 0, { dev: "x", seq: 4 });
  expect(relay.wantsOf("b", "a")).toEqual({ live: false, groups: DEPTH, fix: true });
  relay.observe("b", advert(SPEAKS_WANTS | WANT_LIVE, { have: BOAT_PRESSURE }), 0, { dev: "y", seq: 1 });
  expect(relay.wantsOf("b", "a")).toEqual({ live: true, groups: ALL_GROUPS, fix: false });
});

test("a group that was missing for a second within ten is needed, until it stays for one", () => {
  const missing = new MissingGroups();
  // The depth is gone from 1000 to 1400 and again from 2000, which makes 400 + 600 = 1000 ms at
  // 2600, so it is needed there. It is back at 2650, and so still needed at 3600, after 950 ms,
  // but not at 3650.
  const steps: readonly (readonly [m: number, isThere: boolean])[] = [
    ...([
      [0, true],
      [1000, false],
      [1400, true],
      [2000, false],
    ] as const),
    ...([
      [2600, false],
      [2650, true],
      [3600, true],
      [3650, true],
    ] as const),
  ];
  const needed = steps.map(([m, isThere]) => missing.step(isThere ? ALL_GROUPS : ALL_GROUPS & ~DEPTH, m) !== 0);
  expect(needed).toEqual([false, false, false, false, true, true, true, false]);
});
