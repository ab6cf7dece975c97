// A crowded strait: what judging 512 moving vessels costs, beside only adding up the points of their danger regions.
import { bench, describe } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import type { AisTarget } from "../../data/ais/aisTarget.ts";
import { localDestination, offsetMetres } from "../../geo.ts";
import { KNOT_MPS } from "../../units.ts";
import { type CollisionFacts, CoreCollision } from "./coreCollision.ts";
import { region } from "./judge/convexRegion.ts";
import { dangerShape } from "./judge/dangerRegion.ts";
import { ownHull } from "./judge/vesselHull.ts";

const VESSELS = 512;
const START = Date.UTC(2026, 5, 1, 12);
const HOME = { lat: 51, lon: 1.5 };
const WITHIN_M = 4000;

/**
 * The fixed seed gives the same vessels in each run, so that two measurements can be compared.
 */
const random = new SeededRandom(1);
const vessels = Array.from({ length: VESSELS }, (_, i) => ({
  mmsi: 211_000_000 + i,
  east: random.between(-WITHIN_M, WITHIN_M),
  north: random.between(-WITHIN_M, WITHIN_M),
  sog: random.between(3, 20),
  cog: random.between(0, 360),
  cls: random.pick(["A", "A", "B"]),
  type: random.pick([30, 36, 37, 52, 60, 70, 70, 80]),
  dim: random.pick([null, [100, 20, 10, 10], [200, 50, 15, 15], [6, 6, 2, 2]] as const),
  rot: random.pick([0, 0, 0, 0, 15]),
}));

/** They stay in the strait: who leaves it comes in again on the other side. */
const wrapped = (metres: number) =>
  ((((metres + WITHIN_M) % (2 * WITHIN_M)) + 2 * WITHIN_M) % (2 * WITHIN_M)) - WITHIN_M;

function reportAt(vessel: (typeof vessels)[number], second: number): AisTarget {
  const { mmsi, east, north, cog, sog, cls, type, dim, rot } = vessel;
  // Each vessel reports once in ten seconds, and her MMSI shifts the moment, so the reports are
  // spread over the rounds. At second 7 the first vessel (MMSI ending in 0) was last heard at 7 -
  // 7 = 0, the fifth at 7 - 1 = 6. In the first rounds t can be negative: she is then put a little
  // behind her start.
  const t = second - ((second + mmsi) % 10);
  const way = localDestination(0, 0, sog * KNOT_MPS * t, cog);
  // The way is laid out from latitude and longitude zero, where one factor for each axis turns
  // degrees into metres; only then is it added to the start and wrapped.
  const [dx, dy] = [way.lon * 111_319, way.lat * 110_574];
  const place = offsetMetres(HOME, wrapped(east + dx), wrapped(north + dy));
  const times = { t: START / 1000 + t, observedAt: START + t * 1000, uncertaintyMs: 5 };
  return {
    mmsi,
    cog,
    sog,
    type,
    dim,
    rot,
    cls: cls as "A" | "B",
    name: null,
    callsign: null,
    source: "local",
    ...place,
    ...times,
  };
}

function factsAt(second: number): CollisionFacts {
  const time = START + second * 1000;
  const targets = vessels.map((vessel) => reportAt(vessel, second));
  return {
    clock: { gpsTime: time, uncertaintyMs: 5 },
    fix: { ...HOME, time, accuracy: 4, speed: 3, heading: 40 },
    motion: { ve: 1.9, vn: 2.3, shown: true },
    anchored: false,
    loaM: 12,
    local: { now: time / 1000, receivedAt: time, targets, own: [] },
    crew: [],
    fresh: true,
  };
}

describe(`${VESSELS} moving vessels within ${(2 * WITHIN_M) / 1000} km`, () => {
  // Built ahead, so that making the reports is not timed.
  const rounds = Array.from({ length: 600 }, (_, second) => factsAt(second));
  const collision = new CoreCollision({ on: true });
  let second = 0;

  bench("a round of the collision watch", () => {
    const facts = rounds[second % rounds.length];
    if (facts === undefined) return;
    // When the rounds start over, the report times jump back by ten minutes while the monotonic
    // clock runs on. A command without `on` switches the part off and clears its watch; the next
    // command switches it on again.
    if (second % rounds.length === 0) collision.command({ type: "ais.picture" });
    collision.command({ type: "ais.picture", on: true });
    const { gpsTime } = facts.clock;
    const { view } = collision.step({ t: gpsTime, m: second * 1000 }, facts);
    // Without this, a round that judged next to nothing would pass for a fast one.
    if ((view?.judging.length ?? 0) < VESSELS / 2) throw new Error("vessels are missing");
    second += 1;
  });

  const own = ownHull(12, 3.75, null);
  bench("the hull of all summed points for each vessel, alone", () => {
    for (const vessel of vessels) {
      const { shape } = dangerShape(vessel as never, 5);
      // Both lists hold two numbers for a point: four points and four points need 8 * 8 / 2 = 32
      // numbers, for 16 sums.
      const sums = new Float64Array((shape.length * own.length) / 2);
      let at = 0;
      for (let i = 0; i < shape.length; i += 2) {
        for (let j = 0; j < own.length; j += 2) {
          sums[at++] = (shape[i] as number) + (own[j] as number);
          sums[at++] = (shape[i + 1] as number) + (own[j + 1] as number);
        }
      }
      region(sums);
    }
  });
});
