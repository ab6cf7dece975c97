// Vessels that come by, some of them too close. Their reports are late, missing, doubled, and now and then plainly wrong.

import { DEG, localDestination, metresFrom, signedDeg } from "../../../src/geo.ts";
import { encodeAisMessage } from "../../../src/nmea/ais/aisEncode.ts";
import type { AisDimensions } from "../../../src/nmea/aisRecord.ts";
import { KNOT_MPS } from "../../../src/units.ts";
import { clearanceWithin } from "../../../src/watch/collision/judge/convexRegion.ts";
import { dangerRegion } from "../../../src/watch/collision/judge/dangerRegion.ts";
import { aisSentences, type BoatState, MadeBoat } from "../../made/madeBoat.ts";
import type { Invariant, Scenario, SimulatedStep, World } from "../world.ts";

/** What the collision watch takes the own boat for until a page says otherwise. */
const OWN_M = [12, 3.75] as const;
/** After faults the boat's position must be back by then; the vessel reports once more. */
const BACK_MS = 45_000;
/** Both boats hold course and speed, or nobody could have known. */
const STEADY_MS = 45_000;
/** A vessel that just passed may be white again while she is still near. */
const RED_MS = 60_000;
/** Positions come a little late. */
const EDGE_M = 15;
/** A boat at anchor is taken to lie still. */
const SWING_MPS = 1.6;

interface Kind {
  readonly cls: "A" | "B";
  readonly type: number;
  readonly dim: AisDimensions;
  readonly everyMs: number;
}

const KINDS: readonly [Kind, ...Kind[]] = [
  { cls: "A", type: 70, dim: [120, 30, 12, 12], everyMs: 10_000 },
  { cls: "A", type: 36, dim: [10, 8, 3, 3], everyMs: 10_000 },
  { cls: "B", type: 37, dim: [6, 6, 2, 2], everyMs: 30_000 },
];

export const traffic: Scenario = {
  name: "traffic",
  start(world) {
    const { clock, random } = world;
    const vessels = Array.from({ length: random.whole(1, 4) }, (_, i) => new PassingVessel(world, 211_000_001 + i));
    const show = () => {
      world.command({ type: "ais.picture", on: true });
      clock.set(show, 20_000);
    };
    show();
    return { invariants: [redBefore(world, vessels)] };
  },
};

class PassingVessel {
  readonly mmsi: number;
  readonly kind: Kind;
  sinceM = 0;
  private track = new MadeBoat({ lat: 0, lon: 0 }, 0);
  private readonly world: World;

  constructor(world: World, mmsi: number) {
    this.world = world;
    this.mmsi = mmsi;
    this.kind = world.random.pick(KINDS);
    this.come();
    this.report();
  }

  at(m: number): BoatState {
    return this.track.at(m);
  }

  /** Steers for where the boat will be, or for somewhere near; later she comes again from elsewhere. */
  private come(): void {
    const { clock, random, boat } = this.world;
    const speedMps = random.between(2.5, 12);
    // Far enough off at first: a long ship needs room.
    const [bowM, sternM] = this.kind.dim;
    const meetS = random.whole(60, 110) + Math.round((8 * (bowM + sternM)) / speedMps);
    const courseDeg = random.between(0, 360);
    const own = boat.at(clock.m + meetS * 1000);
    const aim = localDestination(own.lat, own.lon, random.between(0, 400), random.between(0, 360));
    const { lat, lon } = localDestination(aim.lat, aim.lon, speedMps * meetS, courseDeg + 180);
    this.track = new MadeBoat({ lat, lon }, 0);
    this.track.sail(clock.m, speedMps, courseDeg);
    this.sinceM = clock.m;
    clock.set(() => this.come(), (meetS + 20) * 1000);
  }

  private report(): void {
    const { clock, random } = this.world;
    const { cls, type, dim, everyMs } = this.kind;
    const { lat, lon, speedMps, courseDeg } = this.at(clock.m);
    // Two vessels with one number, or a receiver that dreams.
    const place = random.chance(0.02) ? localDestination(lat, lon, 30_000, 90) : { lat, lon };
    const position = { cls, ...place, sog: speedMps / KNOT_MPS, cog: courseDeg };
    const utcSecond = Math.floor(this.world.gpsTime() / 1000) % 60;
    const says = { mmsi: this.mmsi, own: false, utcSecond, position, static: { type, dim } };
    for (const { payload, fill } of encodeAisMessage({ messageType: 1, ...says })) {
      for (const sentence of aisSentences(payload, fill, this.mmsi % 10)) {
        this.world.hear({ kind: "nmea", sentence, source: "tcp" });
      }
    }
    clock.set(() => this.report(), everyMs + random.whole(-500, 500));
  }
}

function redBefore(world: World, vessels: readonly PassingVessel[]): Invariant {
  const { clock, boat, calmMs } = world;
  const redAtM = new Map<number, number>();
  const within = new Set<number>();
  let anchored = false;
  let before = boat.at(0);
  let steadySinceM = 0;
  let missed = "";
  const look = () => {
    const own = boat.at(clock.m);
    const isSame = Math.abs(own.speedMps - before.speedMps) < 0.3;
    if (!isSame || (own.speedMps > SWING_MPS && Math.abs(signedDeg(own.courseDeg - before.courseDeg)) > 3))
      steadySinceM = clock.m;
    before = own;
    for (const vessel of vessels) {
      const { mmsi, sinceM } = vessel;
      if (!isWithin(vessel, own, clock.m)) within.delete(mmsi);
      else if (!within.has(mmsi)) {
        within.add(mmsi);
        const knownMs = Math.min(calmMs(), clock.m - sinceM);
        const couldKnow = knownMs > BACK_MS + vessel.kind.everyMs && clock.m - steadySinceM > STEADY_MS;
        const isRed = clock.m - (redAtM.get(mmsi) ?? Number.NEGATIVE_INFINITY) < RED_MS;
        if (couldKnow && !(anchored && own.speedMps > SWING_MPS) && !isRed)
          missed = `${mmsi} came too close, and was not red`;
      }
    }
    clock.set(look, 1000);
  };
  look();
  return {
    name: "a vessel that comes too close was red before",
    afterStep: ({ state }: SimulatedStep) => {
      anchored = state.drag?.anchor != null;
      for (const { mmsi } of state.collision?.reds ?? []) redAtM.set(mmsi, clock.m);
      if (missed !== "") throw new Error(missed);
    },
  };
}

/** Whether the own boat truly lies in the water that she must keep out of. */
function isWithin(vessel: PassingVessel, own: BoatState, m: number): boolean {
  const other = vessel.at(m);
  const course = own.speedMps > SWING_MPS ? own.courseDeg - other.courseDeg : null;
  const { region } = dangerRegion(vessel.kind, other.speedMps, ...OWN_M, course);
  const [e, n] = metresFrom(other, own);
  const [sin, cos] = [Math.sin(other.courseDeg * DEG), Math.cos(other.courseDeg * DEG)];
  return clearanceWithin(region, e * sin + n * cos, e * cos - n * sin) > EDGE_M;
}
