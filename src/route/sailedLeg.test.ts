import { expect, it } from "vitest";
import { type LatLon, offsetMetres } from "../geo.ts";
import { activePath } from "./activePath.ts";
import { linearGraph } from "./planEdits.ts";
import { legEnd, legTo, type SailedLeg, sailedLeg } from "./sailedLeg.ts";

const HOME = { lat: 46.83, lon: -30 };
/** Metres east and north of home. */
type Spot = readonly [east: number, north: number];
const at = ([east, north]: Spot): LatLon => offsetMetres(HOME, east, north);
const route = (...spots: readonly Spot[]) =>
  activePath({ graph: linearGraph(spots.map((spot, i) => ({ id: `${i}`, name: "", ...at(spot) }))) });

const BAY: Spot = [-9000, 0];
const OUT_AND_HOME = route([0, 0], BAY, [0, 0]);
const ROUND = route([0, 0], [-6000, 2000], [-6000, -3000], [0, 0]);
/** A hairpin round a cape. */
const HAIRPIN = route([0, 0], [0, 5000], [2000, 0], [6000, 0]);

/** The waypoints that are steered for, one after the other, with a position every 25 m that is some metres off. */
function steeredFor(way: ReturnType<typeof route>, sailed: readonly Spot[]): readonly number[] {
  const ends: number[] = [];
  let leg: SailedLeg | null = null;
  let count = 0;
  for (const [i, [east, north]] of sailed.entries()) {
    const [fromEast, fromNorth] = sailed[i - 1] ?? [east, north];
    const steps = Math.max(1, Math.ceil(Math.hypot(east - fromEast, north - fromNorth) / 25));
    for (let step = 1; step <= steps; step++) {
      const [part, off] = [step / steps, (count++ * 7) % 11];
      const spot: Spot = [
        fromEast + (east - fromEast) * part + off - 5,
        fromNorth + (north - fromNorth) * part + 5 - off,
      ];
      leg = sailedLeg(way, at(spot), leg);
      const end = leg ? legEnd(way, leg) : 0;
      if (ends.at(-1) !== end) ends.push(end);
    }
  }
  return ends;
}

it.each<[string, ReturnType<typeof route>, Spot[], number[]]>([
  ["out and home the same way", OUT_AND_HOME, [[-100, 20], BAY, [-100, -20]], [1, 2]],
  [
    "she anchored a little before the waypoint",
    OUT_AND_HOME,
    [
      [0, 0],
      [-8700, 150],
      [-8000, 0],
    ],
    [1, 2],
  ],
  [
    "she turned half way",
    OUT_AND_HOME,
    [
      [0, 0],
      [-4500, 0],
      [-3900, 0],
    ],
    [1, 2],
  ],
  [
    "back for a lost hat, then on",
    OUT_AND_HOME,
    [
      [0, 0],
      [-4500, 0],
      [-4200, 0],
      [-8000, 0],
    ],
    [1],
  ],
  [
    "out of the harbour the other way first",
    OUT_AND_HOME,
    [
      [0, 0],
      [800, 100],
      [800, 400],
      [-5000, 0],
    ],
    [1],
  ],
  [
    "beating out",
    OUT_AND_HOME,
    [
      [0, 0],
      [-1000, 1200],
      [-2000, -1200],
      [-3000, 1200],
      [-4000, 0],
    ],
    [1],
  ],
  [
    "round, from a berth beside the last leg",
    ROUND,
    [
      [-300, -140],
      [-6000, 2000],
      [-6000, -3000],
      [-100, 0],
    ],
    [1, 2, 3],
  ],
  [
    "past the waypoints at some distance",
    ROUND,
    [
      [0, 0],
      [-6300, 2200],
      [-6300, -3200],
      [0, 0],
    ],
    [1, 2, 3],
  ],
  [
    "one is left aside",
    HAIRPIN,
    [
      [0, 0],
      [0, 3000],
      [1200, 2000],
      [2000, 0],
      [5000, 0],
    ],
    [1, 2, 3],
  ],
  [
    "followed from the middle",
    ROUND,
    [
      [-6050, 0],
      [-6000, -3000],
      [-3000, -1500],
    ],
    [2, 3],
  ],
])("%s", (_, way, sailed, ends) => {
  expect(steeredFor(way, sailed)).toEqual(ends);
});

it.each([
  ["out", -3, 1],
  ["home", 3, 2],
  ["nowhere, at anchor", 0.3, 1],
])("followed only half way, she is led where she sails: %s", (_, ve, end) => {
  const leg = sailedLeg(OUT_AND_HOME, at([-4500, 10]), null, { ve, vn: 0 });
  expect(leg && legEnd(OUT_AND_HOME, leg)).toBe(end);
});

it("sent back to a waypoint that she came past, she is led there until she has been there", () => {
  const here = at([-5800, 1700]);
  const back = legTo(ROUND, 1, here);
  const still = sailedLeg(ROUND, at([-5900, 1650]), back);
  expect(still).toMatchObject({ from: "0", to: "1" });
  expect(sailedLeg(ROUND, at([-5950, 1950]), still)).toMatchObject({ from: "1", to: "2" });
});

it("a waypoint that comes in or goes leaves her on her way home", () => {
  const home = legTo(OUT_AND_HOME, 2, at([-5000, 0]));
  const spot = { id: "new", name: "", ...at([-2000, 500]) };
  const [start, bay, end] = OUT_AND_HOME.points;
  if (!home || !start || !bay || !end) throw new Error("no route");
  const named = (...stops: readonly (typeof spot)[]) => {
    const way = activePath({ graph: linearGraph(stops) });
    return way.points[legEnd(way, home)]?.id;
  };
  expect(named(start, bay, spot, end)).toBe("new");
  expect(named(start, spot, end)).toBe(end.id);
});
