/*
 * Sails simulated boats along small routes and checks which waypoint `sailedLeg` steers her for,
 * and in what order. Each trip in the table is a list of spots that `positionsOn` turns into
 * slightly wrong positions. `steeredFor` hands these to `wayMade` first and then to `sailedLeg`,
 * feeding each judged leg into the next call, and notes the leg's end whenever it changes. The
 * trips share one running clock, so time goes on from one run to the next. Two tests at the end
 * call `sailedLeg` and `legEnd` directly, for cases that need a leg set by hand.
 */
import { expect, it } from "vitest";
import { type LatLon, offsetMetres } from "../geo.ts";
import { activePath } from "./activePath.ts";
import { linearGraph } from "./planEdits.ts";
import { legEnd, legTo, type SailedLeg, type SeenBoat, sailedLeg, type WayMade, wayMade } from "./sailedLeg.ts";

const HOME = { lat: 46.83, lon: -30 };
/** Metres east and north of home. */
type Spot = readonly [east: number, north: number];
const at = ([east, north]: Spot): LatLon => offsetMetres(HOME, east, north);
/**
 * The ids are the places in the list, so the berth at both ends of a route is "0" at the start and
 * "2" or more at the end. Legs are told apart by these ids, not by where they lie.
 */
const route = (...spots: readonly Spot[]) =>
  activePath({ graph: linearGraph(spots.map((spot, i) => ({ id: `${i}`, name: "", ...at(spot) }))) });

const [BERTH, BAY, HALF_WAY]: readonly Spot[] = [
  [0, 0],
  [-9000, 0],
  [-4500, 0],
] as const;
/**
 * Both legs lie on the same 9000 m, so being near one always means being near the other. End 1 is
 * the way out, end 2 the way home.
 */
const OUT_AND_HOME = route(BERTH, BAY, BERTH);
const ROUND = route(BERTH, [-6000, 2000], [-6000, -3000], BERTH);
/** A hairpin round a cape. */
const HAIRPIN = route(BERTH, [0, 5000], [2000, 0], [6000, 0]);
/** The way of its first leg was found, and ends in a piece of some metres. */
const found = (...last: Spot): ReturnType<typeof route> => {
  const stops = [BERTH, [2000, 0] as const, [3000, 3000] as const].map((spot, i) => ({
    id: `${i}`,
    name: "",
    ...at(spot),
  }));
  // With (2004, 3) the way overshoots the stop by 4 m, and its last piece of 5 m leads back to it,
  // against the course she sails.
  const path = [BERTH, last, [2000, 0] as const].map(at).map(({ lat, lon }) => [lat, lon] as const);
  return activePath({ graph: linearGraph(stops, [{ from: "0", to: "1", path }]) });
};
/**
 * The first and third legs cross at (3000, 3000), where a position lies on two legs that do not
 * follow each other.
 */
const EIGHT = route(BERTH, [6000, 6000], [6000, 0], [0, 6000], BERTH);

/**
 * Played in this order: `before` only builds up the way made, `sailed` is judged, then each entry
 * of `turned` is sailed after the points were reversed once more.
 */
interface Trip {
  readonly way: ReturnType<typeof route>;
  /** Where she sails after she began to follow. */
  readonly sailed: readonly Spot[];
  /** Where she came from, with the page open. */
  readonly before?: readonly Spot[];
  /** The page opens anew after so many positions, again and again. */
  readonly reloadAfter?: number;
  /** The phone sleeps on these pieces of the way. */
  readonly asleep?: readonly number[];
  /** Where she sails each time that the route is turned round. */
  readonly turned?: readonly (readonly Spot[])[];
}

/**
 * No leg end can be mistaken for it, as `legEnd` gives 0 at the least.
 */
const TURNED = -1;

/**
 * Clock and source of the error at once. It is not reset between trips, so the same trip meets
 * other errors when it is run again.
 */
let count = 0;

/** A position every 25 m that is some metres off, in ten seconds each. */
function* positionsOn(spots: readonly Spot[], asleep: readonly number[] = []): Generator<SeenBoat> {
  for (const [i, [east, north]] of spots.entries()) {
    const [fromEast, fromNorth] = spots[i - 1] ?? [east, north];
    // At least one step, so a spot that repeats still gives a position. The 90 equal spots of
    // `lying` thus last 900 s, longer than the 600 s that make a rest.
    const steps = Math.max(1, Math.ceil(Math.hypot(east - fromEast, north - fromNorth) / 25));
    for (let step = 1; step <= steps; step++) {
      // Counted before the sleep is looked at: time passes unseen. Asleep from (-400, 0) to the
      // bay and half way home, she misses 344 + 180 positions, or 5240 s, time enough to have been
      // at the waypoint at 10 m/s.
      count += 1;
      if (asleep.includes(i)) continue;
      // `off` runs through 0 to 10, which puts the position up to 5 m off on each axis, about 7 m
      // in all.
      const [part, off] = [step / steps, (count * 7) % 11];
      const spot = at([
        fromEast + (east - fromEast) * part + off - 5,
        fromNorth + (north - fromNorth) * part + 5 - off,
      ]);
      yield { ...spot, time: count * 10_000 };
    }
  }
}

/** The waypoints that are steered for, one after the other; `TURNED` where the route is turned round. */
function steeredFor({
  way,
  sailed,
  before = [],
  reloadAfter = Number.POSITIVE_INFINITY,
  asleep,
  turned = [],
}: Trip): readonly number[] {
  const ends: number[] = [];
  let leg: SailedLeg | null = null;
  let made: WayMade | null = null;
  // No leg is judged here: following begins with a known course but with `leg` still null.
  for (const position of positionsOn(before)) made = wayMade(made, position);
  let heard = 0;
  let active = way;
  const sail = (spots: readonly Spot[]) => {
    for (const position of positionsOn(spots, asleep)) {
      // A new page forgets the way made but keeps the judged leg. By default this never happens,
      // since a count modulo infinity is the count itself.
      if (++heard % reloadAfter === 0) made = null;
      made = wayMade(made, position);
      leg = sailedLeg(active, position, made.from, leg);
      const end = leg ? legEnd(active, leg) : 0;
      // After `TURNED` even the same number is noted again, which is how 1, `TURNED`, 1 comes
      // about.
      if (ends.at(-1) !== end) ends.push(end);
    }
  };
  sail(sailed);
  for (const back of turned) {
    // The points keep their ids and the old leg is handed on, so its two ends are now found in
    // reverse order. That is how `sailedLeg` notices the turn.
    active = activePath({ graph: linearGraph(active.points.toReversed()) });
    ends.push(TURNED);
    sail(back);
  }
  return ends;
}

const tacking = (from: number, to: number): readonly Spot[] => {
  const boards: Spot[] = [];
  const sign = Math.sign(to - from);
  // `to` itself is left out: from -500 to -8200 the boards end at -7100. The sign lets it run
  // either way.
  for (let east = from, i = 0; (to - east) * sign > 0; east += 1100 * sign, i++)
    boards.push([east, i % 2 ? -600 : 600]);
  return boards;
};

/** For a quarter of an hour. */
const lying = (spot: Spot): readonly Spot[] => Array.from({ length: 90 }, () => spot);

/**
 * Name, trip and expected ends. Rest counts as having been in the bay within 2000 m of the
 * waypoint here, a quarter of the leg being 2250 m. At rest 1400 m before it, she has turned back
 * only with more than 1400 + 750 m left, so going back to 2000 m keeps her on the way out; at rest
 * half way, 4500 m off, never counts.
 */
const TRIPS: readonly (readonly [string, Trip, readonly number[]])[] = [
  ["out and home the same way", { way: OUT_AND_HOME, sailed: [[-100, 20], BAY, [-100, -20]] }, [1, 2]],
  ["beating out", { way: OUT_AND_HOME, sailed: [BERTH, ...tacking(-500, -8200)] }, [1]],
  [
    "a phone that sleeps from the berth until half way home",
    { way: OUT_AND_HOME, sailed: [BERTH, [-400, 0], BAY, HALF_WAY, [-100, 0]], asleep: [2, 3] },
    [1, 2],
  ],
  [
    "one that sleeps for ten minutes on the way out, and she turns into the wind as it wakes",
    { way: OUT_AND_HOME, sailed: [BERTH, [-1500, 0], [-3000, 0], [-2800, 0], [-8000, 0]], asleep: [2] },
    [1],
  ],
  ["anchored a little before the waypoint", { way: OUT_AND_HOME, sailed: [BERTH, [-8700, 150], [-8000, 0]] }, [1, 2]],
  [
    "anchored 600 m before the waypoint of a large bay",
    { way: OUT_AND_HOME, sailed: [BERTH, ...lying([-8400, 0]), [-100, 0]] },
    [1, 2],
  ],
  [
    "anchored 700 m beside it",
    { way: OUT_AND_HOME, sailed: [BERTH, [-8000, 300], ...lying([-9000, 700]), [-100, 0]] },
    [1, 2],
  ],
  [
    "at rest before the bay, back for 600 m, then on",
    { way: OUT_AND_HOME, sailed: [BERTH, ...lying([-7600, 0]), [-7000, 0], [-8400, 0]] },
    [1],
  ],
  [
    "at rest in a cove before a cape, and on to the cape",
    {
      way: route([0, 0], [-9000, 0], [-9000, 9000]),
      sailed: [BERTH, [-6600, 0], [-6600, -1000], ...lying([-7500, -1000]), [-6600, -1000], [-6600, 0], [-8000, 0]],
    },
    [1],
  ],
  ["at rest half way, then back", { way: OUT_AND_HOME, sailed: [BERTH, ...lying(HALF_WAY), [-100, 0]] }, [1]],
  [
    "back for 600 m, then on",
    { way: OUT_AND_HOME, sailed: [BERTH, HALF_WAY, [-3900, 0], [-8000, 0], [-7400, 0], [-8400, 0]] },
    [1],
  ],
  ["back to the berth for a passport", { way: OUT_AND_HOME, sailed: [BERTH, [-3000, 0], BERTH, [-8000, 0]] }, [1]],
  [
    "out of the harbour the other way first",
    { way: OUT_AND_HOME, sailed: [BERTH, [800, 100], [800, 400], [-5000, 0]] },
    [1],
  ],
  [
    "followed half way out, while she turns into the wind",
    {
      way: OUT_AND_HOME,
      before: [BERTH, HALF_WAY, [-4400, 0]],
      sailed: [
        [-4400, 0],
        [-4300, 0],
        [-8000, 0],
      ],
    },
    [1],
  ],
  [
    "followed half way out, then back for 600 m",
    { way: OUT_AND_HOME, before: [BERTH, HALF_WAY], sailed: [HALF_WAY, [-5000, 0], [-4400, 0], [-8000, 0]] },
    [1],
  ],
  ["followed half way home", { way: OUT_AND_HOME, before: [BAY, HALF_WAY], sailed: [HALF_WAY, BERTH] }, [2]],
  [
    "followed before the first position of another receiver, which knows her half way home",
    { way: OUT_AND_HOME, before: [[-14000, 3000]], sailed: [HALF_WAY, [-4400, 0]] },
    [1, 2],
  ],
  ["followed half way home by a page that just opened", { way: OUT_AND_HOME, sailed: [HALF_WAY, BERTH] }, [1, 2]],
  [
    "beating home, followed half way",
    { way: OUT_AND_HOME, before: tacking(-9000, -4500), sailed: [...tacking(-4600, -500), BERTH] },
    [2],
  ],
  [
    "round, from a berth beside the last leg",
    { way: ROUND, sailed: [[-300, -140], [-6000, 2000], [-6000, -3000], BERTH] },
    [1, 2, 3],
  ],
  [
    "past the waypoints at some distance",
    { way: ROUND, sailed: [BERTH, [-6300, 2200], [-6300, -3200], BERTH] },
    [1, 2, 3],
  ],
  [
    "round, followed from the middle",
    {
      way: ROUND,
      sailed: [
        [-6050, 0],
        [-6000, -3000],
        [-3000, -1500],
      ],
    },
    [2, 3],
  ],
  ["one is left aside", { way: HAIRPIN, sailed: [BERTH, [0, 3000], [1200, 2000], [2000, 0], [5000, 0]] }, [1, 2, 3]],
  [
    "turned round 700 m out",
    { way: OUT_AND_HOME, sailed: [BERTH, [-700, 0]], turned: [[[-700, 0], BERTH]] },
    [1, TURNED, 2],
  ],
  [
    "turned round where it was followed half way out, and then once more",
    {
      ...{ way: OUT_AND_HOME, before: [BERTH, HALF_WAY], sailed: [HALF_WAY, [-4600, 0]] },
      turned: [
        [[-4600, 0], HALF_WAY, [-3000, 0]],
        [
          [-3000, 0],
          [-8000, 0],
        ],
      ],
    },
    [1, TURNED, 2, TURNED, 1],
  ],
  [
    "a round that is turned in the berth, to sail it the other way",
    { way: ROUND, before: [[-3000, 1000], BERTH], sailed: [BERTH], turned: [[BERTH, [-6000, -3000], [-6000, 1000]]] },
    [1, TURNED, 1, 2],
  ],
  [
    "past the end of a found way, which leads back",
    {
      way: found(2004, 3),
      sailed: [
        [0, 150],
        [2200, 150],
      ],
    },
    [1, 2],
  ],
  [
    "past one that leads back for 30 m",
    {
      way: found(2030, 0),
      sailed: [
        [0, -150],
        [2200, -150],
      ],
    },
    [1, 2],
  ],
  [
    "beside one, still before its end",
    {
      way: found(2004, 3),
      sailed: [
        [0, -150],
        [1950, -150],
      ],
    },
    [1],
  ],
  [
    "a figure of eight, beating where its legs cross",
    {
      way: EIGHT,
      sailed: [
        BERTH,
        [2000, 2000],
        [2000, 4000],
        [4000, 4000],
        [6000, 6000],
        [6000, 0],
        [3000, 3000],
        [0, 6000],
        BERTH,
      ],
    },
    [1, 2, 3, 4],
  ],
];

it.each(TRIPS)("%s", (_, trip, ends) => {
  expect(steeredFor(trip)).toEqual(ends);
  // The answer must not hang on a long memory. Opened anew every 7 positions, the page knows at
  // most some 150 m of her way, far less than the 750 m after which `wayMade` moves its start on.
  for (const reloadAfter of [7, 40, 101]) expect(steeredFor({ ...trip, reloadAfter })).toEqual(ends);
});

it("sent back to a waypoint that she came past, she is led there until she has been there", () => {
  // About 360 m from the waypoint, and the next position about as far: inside the 500 m in which
  // it could count as passed, yet the leg has to stay.
  const here = at([-5800, 1700]);
  const back = legTo(ROUND, 1);
  const still = sailedLeg(ROUND, { ...at([-5900, 1650]), time: 0 }, here, back);
  expect(still).toMatchObject({ from: "0", to: "1" });
  // Now some 70 m from the waypoint, she has been there and the next leg begins.
  expect(sailedLeg(ROUND, { ...at([-5950, 1950]), time: 60_000 }, here, still)).toMatchObject({ from: "1", to: "2" });
});

it("a waypoint that comes in or goes leaves her on her way home", () => {
  const home = legTo(OUT_AND_HOME, 2);
  const spot = { id: "new", name: "", ...at([-2000, 500]) };
  const [start, bay, end] = OUT_AND_HOME.points;
  if (!home || !start || !bay || !end) throw new Error("no route");
  const named = (...stops: readonly (typeof spot)[]) => {
    const way = activePath({ graph: linearGraph(stops) });
    return way.points[legEnd(way, home)]?.id;
  };
  // The leg's start is still in the route, so whatever now follows it is steered for.
  expect(named(start, bay, spot, end)).toBe("new");
  // With the bay gone the leg's start is no longer found, and its end decides.
  expect(named(start, spot, end)).toBe(end.id);
});
