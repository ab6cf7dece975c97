/*
 * Runs a `LandMap` inside a made host and compares its answers with the ground that the tiles were
 * made from. `landAbout` ties the two together: each host step goes through `land.step`, which
 * asks for blocks about the focus points, and `ground` and `coarse` then answer from what has
 * arrived. The tests therefore run the host before they ask. One group shares a loaded sample
 * release, and the other builds a small one by hand around the antimeridian, whose store is later
 * copied and damaged.
 */
import { beforeAll, describe, expect, it, test } from "vitest";
import { heightAt, OBJECTS, STEEPEST } from "../../../standin/data/area.ts";
import { encodeLandDetail, encodeLandIndex } from "../../../standin/data/encoders/landEncoder.ts";
import { sampleData } from "../../../standin/data/sampleData.ts";
import { MadeDataHost, type ServedFiles } from "../../../test/made/madeDataHost.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { servedRelease } from "../../../test/made/servedRelease.ts";
import { WORLD_CELLS } from "../../data/land/landDisc.ts";
import { LAND, SIDE, WATER } from "../../data/land/landTile.ts";
import { type LatLon, latOfMercY, lonOfMercX } from "../../geo.ts";
import { LandMap } from "./landMap.ts";

/** A core that knows the land about some points. */
function landAbout(files: ServedFiles, focus: readonly LatLon[], store?: Map<string, string>) {
  // A store handed in stands for what an earlier run left behind; with empty `files` it is the
  // only place that land can come from.
  const host = new MadeDataHost(files, store);
  const land = new LandMap(host.release);
  host.reader = (context, input) => land.step(context, input, focus);
  return { host, land };
}

describe("in a whole release", () => {
  let files: ServedFiles;
  let found: ReturnType<typeof landAbout>;
  // Loaded once for the group, as the tests only read from it; `found.host.store` is also the
  // store that the restart test begins with.
  beforeAll(() => {
    files = sampleData();
    found = landAbout(files, [OBJECTS.westBay, OBJECTS.southBay]);
    found.host.run(60_000);
  }, 120_000);

  it("the land lies where the ground is above the water", () => {
    const random = new SeededRandom(1);
    const seen = { land: 0, water: 0, coast: 0, null: 0 };
    for (let i = 0; i < 4_000; i += 1) {
      const [lon, lat] = [random.between(-30.01, -29.92), random.between(46.79, 46.87)];
      const marginM = random.between(0, 60);
      const height = heightAt(lon, lat);
      const ground = found.land.ground(lat, lon, marginM);
      // The template turns a null answer into the key "null", so unknown points are counted too.
      seen[`${ground}`] += 1;
      // The shore is drawn to a cell.
      const nearM = marginM + 10;
      // A shore up to 10 m out of place can be wrong in height by 10 m times the steepest slope.
      // For coast the margin is added: with a margin of 20 m the height must be within 30 *
      // STEEPEST + 1 of the water.
      if (ground === "land") expect(height).toBeGreaterThan(-10 * STEEPEST);
      if (ground === "water") expect(height).toBeLessThan(10 * STEEPEST);
      if (ground === "coast") expect(Math.abs(height)).toBeLessThan(nearM * STEEPEST + 1);
    }
    // The counts keep the checks above from passing idly: no point may be unknown, and each of the
    // three answers must have come up often enough.
    expect([seen.null, seen.land > 400, seen.water > 400, seen.coast > 20]).toEqual([0, true, true, true]);
  });

  it("a second point is read about too, and the rest of the world is not known", () => {
    const { lat, lon } = OBJECTS.pellIsland;
    expect(found.land.ground(lat, lon, 20)).toBe("land");
    // No focus point is near it, so its index tile was never asked for and its code stays UNKNOWN.
    expect(found.land.ground(46.9, 10, 0)).toBeNull();
  });

  it("is known again from the store alone", () => {
    const again = landAbout(new Map(), [], found.host.store);
    const { lat, lon } = OBJECTS.hollinIsland;
    // This early question also leaves a miss among the decoded tiles. The step has to make them
    // look again, or the next answer would still be null.
    expect(again.land.ground(lat, lon, 20)).toBeNull();
    again.host.step();
    expect(again.land.ground(lat, lon, 20)).toBe("land");
    expect(again.host.asked).toEqual([]);
  });

  it.each([
    ["no place", Number.NaN, 0, 10],
    ["no longitude", 46.83, Number.NaN, 10],
    ["an endless margin", 46.83, -29.99, Number.POSITIVE_INFINITY],
    ["half the world", 46.83, -29.99, 5e6],
    ["the south pole", -90, 0, 10],
  ])("%s has no answer", (_, lat, lon, marginM) => {
    // In these cases the radius is not a number or above the limit, or the cell is not finite. The
    // disc then has no tiles: `classes` turns that into unknown, and `coarse` finds nothing to be
    // true of.
    expect(found.land.ground(lat, lon, marginM)).toBeNull();
    expect(found.land.coarse(lat, lon, marginM)).toBe(false);
  });
});

describe("tiles across the antimeridian", () => {
  /** The last column has a shore down its middle, drawn to 20 m; the first has one drawn to 10 m. */
  const shore = (x: number, errM: number) =>
    `${encodeLandDetail(x, 700, errM, (cx, _, side) => {
      const middle = x * SIDE + SIDE / 2;
      return cx + side <= middle ? LAND : cx >= middle ? WATER : undefined;
    })}`;
  const hash = "0123456789ab";
  // An index tile at zoom 6 covers 32 by 32 detail tiles at zoom 11. Row 700 lies in index row 21,
  // as 700 / 32 is 21.9, and the last detail column is 63 * 32 + 31 = 2047, next to column 0
  // across the line.
  const files = servedRelease({ version: "1", cadence: "land" }, [
    ...[0, 63].map((x) => ({
      tile: [6, x, 21] as const,
      band: [6, 6] as const,
      source: "land/v1/i",
      words: {
        [`6/${x}/21`]: encodeLandIndex(x, 21, [
          { x: x * 32 + (x === 0 ? 0 : 31), y: 700, is: { hash } },
          { x: x * 32 + 5, y: 700, is: LAND },
          // It names no tile, so nobody knows.
          { x: x * 32 + 7, y: 700, is: { hash: "" } },
        ]),
      },
    })),
    { tile: [11, 0, 700], band: [11, 11], source: "land/v1/c", words: { "11/0/700": shore(0, 10) } },
    { tile: [11, 2047, 700], band: [11, 11], source: "land/v1/c", words: { "11/2047/700": shore(2047, 20) } },
  ]);
  // `x` counts detail tiles and may be a fraction: 0.5 is the middle of column 0, where its shore
  // runs. The latitude is that of the middle of row 700.
  const at = (x: number): [lat: number, lon: number] => [
    latOfMercY((700.5 * SIDE) / WORLD_CELLS),
    lonOfMercX((x * SIDE) / WORLD_CELLS),
  ];
  const [lat, lon] = at(0);
  // The focus lies on the line itself, so the tiles read about it are on both sides. The run must
  // be long enough for the index tiles to come first and the details after them.
  const { host, land } = landAbout(files, [{ lat, lon }]);
  host.run(60_000);

  test.each([
    ["east of the line is land", 0.2, 10, "land", false],
    ["beyond its shore water", 0.8, 10, "water", false],
    ["on the shore it is both", 0.5, 0, "coast", false],
    ["west of the line is water", 2047.9, 10, "water", false],
    ["and coarse land farther on", 2047.2, 10, "land", true],
    ["a disc across the line meets both sides", 2047.999, 100, "coast", false],
    ["a tile that is land all over", 5.5, 10, "land", true],
    ["a tile that should have a shore and names none", 7.5, 10, null, false],
  ])("%s", (_, x, marginM, ground, coarse) => {
    const place = at(x);
    // Coarse needs land within the disc as well as a rough shore. At 2047.2 the error of 20 m is
    // above the 15 m allowed and there is land; at 2047.9 the same tile shows only water, so it is
    // false.
    expect([land.ground(...place, marginM), land.coarse(...place, marginM)]).toEqual([ground, coarse]);
  });

  test("a shore that was damaged in the store is known again once its block is back", () => {
    // Only blocks with detail tiles are spoilt, by one character near their end, and in a copy of
    // the store. The index stays readable and still tells that a detail tile exists.
    const damaged = [...host.store].map(([key, text]): [string, string] => {
      return [key, key.startsWith("land.b.") && text.includes("land/v1/c") ? text.replace(/.(..)$/, "~$1") : text];
    });
    const again = landAbout(files, [{ lat, lon }], new Map(damaged));
    again.host.step();
    // Asking now records the miss. It must not be tied to the block's id, since the block returns
    // under the same id and the miss would then be taken as still valid.
    expect(again.land.ground(...at(0.2), 10)).toBeNull();
    again.host.run(60_000);
    expect(again.land.ground(...at(0.2), 10)).toBe("land");
  });
});

test("nothing is read about a point beyond 85 degrees", () => {
  // The latitude is filtered out before tiles are worked out, which leaves an empty list to ask
  // for.
  const { host } = landAbout(servedRelease({ version: "1", cadence: "land" }, []), [{ lat: 86, lon: 0 }]);
  host.run(10_000);
  expect(host.asked).toEqual([]);
});
