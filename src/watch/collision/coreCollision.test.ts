/*
 * Plays encounters against CoreCollision second by second and checks what it shows, logs and keeps
 * for a restart. A Strait holds the monotonic clock, the ships, their last reports and the core
 * part; passing time moves the ships, renews the reports and steps the core, while the last view
 * and the vessels told of are gathered for the checks. Tests change single facts, or set the clock
 * by hand where the pace of judging matters. Each test gets a new Strait, because the core part
 * carries its state from step to step.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { AisSnapshot, AisTarget } from "../../data/ais/aisTarget.ts";
import { localDestination, offsetMetres } from "../../geo.ts";
import { KNOT_MPS } from "../../units.ts";
import { crewAisSnapshots } from "../ais/crewAisSnapshots.ts";
import { type CollisionFacts, type CollisionView, CoreCollision } from "./coreCollision.ts";

const HERE = { lat: 50, lon: -2 };
const WALL = 1_750_000_000_000;
const FIX = { ...HERE, time: WALL, accuracy: 4, speed: 2, heading: 0 };

/** The own boat goes north, metres per second. */
const OWN_VN = 2;

interface Ship {
  readonly mmsi: number;
  east: number;
  readonly north: number;
  readonly sog: number;
  readonly fields: object;
}

/** Ships that steer for the own boat, and a core part that judges them. */
class Strait {
  collision = new CoreCollision({ on: true });
  m = 60_000;
  private readonly ships: Ship[] = [];
  private reported: AisTarget[] = [];
  facts: Partial<CollisionFacts> = {};
  view: CollisionView | null = null;
  told: unknown[] = [];

  private get ownNorth(): number {
    return (OWN_VN * (this.m - 60_000)) / 1000;
  }

  /** A ship in the east that goes west, and meets the boat where she will be then. */
  add(mmsi: number, east: number, sog: number, fields = {}): void {
    // She needs east / speed seconds to reach the boat's line, and the boat goes north meanwhile.
    // From 4500 m at 10 knots (5.14 m/s) that is about 875 s, so she is put some 1750 m ahead.
    this.ships.push({ mmsi, east, sog, fields, north: this.ownNorth + (OWN_VN * east) / (sog * KNOT_MPS) });
  }

  /** Seconds pass; every ship reports each ten of them. */
  pass(seconds: number): this {
    for (let i = 0; i < seconds; i += 1) {
      this.m += 1000;
      for (const ship of this.ships) ship.east -= ship.sog * KNOT_MPS;
      // The count starts anew with each call, so the first second of any pass() brings a report.
      // The ships have moved by then, and the report tells their place at this second.
      if (i % 10 === 0) this.report();
      this.step(i % 10 === 0);
    }
    return this;
  }

  /**
   * A ship's own fields come last and win over the made ones, her place included.
   */
  report(): void {
    this.reported = this.ships.map(({ mmsi, east, north, sog, fields }) => ({
      mmsi,
      ...offsetMetres(HERE, east, north),
      t: (WALL + this.m) / 1000,
      source: "local",
      cls: "A",
      name: `SHIP ${mmsi}`,
      callsign: null,
      type: 70,
      dim: [100, 20, 8, 8],
      sog,
      cog: 270,
      ...fields,
    }));
  }

  step(fresh = false) {
    const t = WALL + this.m;
    const local: AisSnapshot = { now: t / 1000, receivedAt: t, targets: this.reported, own: [] };
    const out = this.collision.step(
      { t, m: this.m },
      {
        clock: { gpsTime: t, uncertaintyMs: 0 },
        fix: { ...offsetMetres(HERE, 0, this.ownNorth), time: t, accuracy: 4, speed: OWN_VN, heading: 0 },
        motion: { ve: 0, vn: OWN_VN, shown: true },
        anchored: false,
        loaM: 12,
        local,
        crew: [],
        fresh,
        ...this.facts,
      },
    );
    // A step that changed nothing returns no view; the last one then still holds.
    if (out.view) this.view = out.view;
    this.told.push(...out.logs.map(({ mmsi }) => mmsi));
    expect(out.requests).toHaveLength(out.logs.length);
    return out;
  }

  command(fields: object): void {
    this.collision.command({ type: "ais.picture", ...fields });
  }
}

let strait: Strait;
beforeEach(() => {
  strait = new Strait();
});

describe("a ship that steers for the boat", () => {
  it("is red with time to spare, and told of once", () => {
    strait.add(1, 4500, 10);
    expect(strait.pass(20).view).toMatchObject({ reds: [], judging: [1], cards: [] });
    // Ten minutes before they meet she is near enough to be marked, and some minutes before it is time to act.
    expect(strait.pass(250).view).toMatchObject({
      reds: [{ mmsi: 1, top: true }],
      cards: [{ mmsi: 1, red: true, why: "A cargo ship needs room to turn" }],
      own: { ve: 0, vn: 2 },
    });
    expect(strait.told).toEqual([]);
    // They meet after about 875 s. At 270 s she is red but not told of, at 700 s she has been told
    // of, and at 1100 s she is past and has not been told of again.
    strait.pass(430);
    expect(strait.told).toEqual([1]);
    strait.pass(400);
    expect([strait.told, strait.view?.reds]).toEqual([[1], []]);
  });

  it("is red at anchor too, but nobody is woken", () => {
    strait.facts = { anchored: true, motion: { ve: 0, vn: 0, shown: false }, fix: { ...FIX, speed: 0 } };
    // The fields pin her reported place 700 m off, while course and speed still point at the boat.
    strait.add(1, 1500, 10, { cog: 270, ...offsetMetres(HERE, 700, 0) });
    strait.pass(12);
    expect(strait.view).toMatchObject({ reds: [{ mmsi: 1 }], named: null });
    expect(strait.told).toEqual([]);
  });

  it("is told of after two reports, the worst first, and the next one later", () => {
    strait.add(1, 900, 8);
    strait.add(2, 900, 12, { status: 3 });
    strait.pass(10);
    expect(strait.told).toEqual([]);
    // The second report comes with the first second of this call.
    strait.pass(4);
    expect(strait.told).toEqual([2]);
    expect(strait.view?.named).toMatchObject({ target: { mmsi: 2 }, a: { kind: "restricted" } });
    strait.pass(2);
    expect(strait.told).toEqual([2, 1]);
    expect(strait.view?.named).toMatchObject({ target: { mmsi: 2 } });
  });

  it("has no distance that could be told while the boat's own place is not known", () => {
    strait.add(1, 900, 10);
    strait.pass(12);
    // The open card keeps her among the cards when she is no longer red. `on` must be repeated,
    // since a command without it switches the judging off.
    strait.command({ on: true, focus: 1 });
    strait.facts = { fix: null };
    // She goes on as she did for a while.
    expect(strait.pass(15).view).toMatchObject({ reds: [{ mmsi: 1 }], own: { vn: OWN_VN } });
    strait.pass(6);
    expect(strait.view).toMatchObject({
      missing: "position",
      reds: [],
      own: null,
      cards: [{ mmsi: 1, cpaM: null, red: false }],
    });
    strait.facts = { fix: { ...FIX, speed: null } };
    // Her speed comes some seconds after her place, if it comes.
    const missing = [1, 19, 1].map((seconds) => strait.pass(seconds).view?.missing);
    expect(missing).toEqual([undefined, undefined, "speed"]);
    expect(strait.view?.named?.a.cpaM).toBeNull();
  });
});

it("judges new reports at once, but not more often than four times a second, and by itself each second", () => {
  strait.add(1, 9000, 10);
  const { collision } = strait;
  const due = () => collision.due({ t: WALL + strait.m, m: strait.m });
  expect(due()).toBeNull();
  strait.report();
  expect(strait.step(true).view).toMatchObject({ judging: [1] });
  expect(due()).toBe(61_000);
  // Judged at 60,000, the next turn by itself is 61,000. Reports at 60,100 come too soon: they are
  // owed, which brings the turn forward to 60,250, and the step there judges although it has no
  // new reports itself.
  strait.m += 100;
  expect([strait.step(true).view, due()]).toEqual([null, 60_250]);
  strait.m = 60_250;
  expect(strait.step().view).not.toBeNull();
  expect(due()).toBe(61_250);
});

it("is switched by the page, and remembers that through a restart", () => {
  strait.add(1, 1500, 10);
  strait.pass(12);
  // No `on` means off.
  strait.command({});
  expect([strait.collision.takePersist(), strait.collision.armed]).toEqual(["durable", false]);
  expect(strait.step().view).toEqual({ on: false, reds: [], judging: [], named: null, cards: [], own: null });
  expect(new CoreCollision(strait.collision.snapshot()).armed).toBe(false);
  expect([new CoreCollision({ on: true }).armed, new CoreCollision({ on: 1 }).armed]).toEqual([true, false]);
});

it("judges what the internet and the crew hear, and nothing that is no vessel", () => {
  const t = (WALL + strait.m) / 1000;
  const vessel = { ...localDestination(HERE.lat, HERE.lon, 900, 90), t, sog: 10, cog: 270, cls: "A", type: 70 };
  const damaged = [
    null,
    7,
    {},
    { ...vessel, mmsi: 0 },
    { ...vessel, mmsi: 5, lat: "50" },
    { ...vessel, mmsi: 6, t: null },
  ];
  // Vessel 3 stays although her size and speed are unreadable; the damaged entries lack a usable
  // MMSI, place or time and are passed over.
  strait.command({ on: true, internet: { targets: [...damaged, { ...vessel, mmsi: 3, dim: "wide", sog: {} }] } });
  const heard = { name: null, callsign: null, dim: null, mmsi: 4, ...vessel, cls: "A" as const };
  strait.facts = { crew: [{ from: "a", name: "", targets: [heard], own: [] }] };
  expect(strait.step(true).view?.judging.toSorted()).toEqual([3, 4]);
  expect(crewAisSnapshots(strait.facts.crew ?? [], WALL)[0]?.targets).toMatchObject([{ via: "crew", source: "local" }]);
  // Null takes the internet's vessels away; a command without the field would keep them. A full
  // second must pass, as the next step brings nothing fresh.
  strait.command({ on: true, internet: null });
  strait.m += 1000;
  expect(strait.step().view?.judging).toEqual([4]);
});

it("takes the own boat's velocity up again after her clock was set back", () => {
  const { collision } = strait;
  const factsAt = (time: number): CollisionFacts => ({
    clock: { gpsTime: time, uncertaintyMs: 0 },
    fix: { ...FIX, time },
    motion: { ve: 0, vn: 2, shown: true },
    anchored: false,
    loaM: 12,
    local: null,
    crew: [],
    fresh: false,
  });
  collision.step({ t: WALL, m: strait.m }, factsAt(WALL));
  // These fixes are dated about an hour before the first, far more than the ten seconds that mark
  // a clock set back. The first of the six is therefore taken as the newest, and the others follow
  // it second by second; otherwise the spread would get no velocity until the clock had caught up.
  for (let m = 61_000; m < 67_000; m += 1000) collision.step({ t: WALL, m }, factsAt(WALL - 3_600_000 + m));
  expect(collision).toMatchObject({ own: { velSigmaMps: 0.05 } });
});
