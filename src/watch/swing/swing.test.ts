/*
 * Feeds made-up positions round one fixed anchor through the hexagon grid, through the heat that
 * adds up time in it, and through the reading of grids from outside. Positions enter by `fix`,
 * `take` turns them into packed grids, and the tests unpack these to compare times. An anchor must
 * be set before a position counts, and the `m` given to `take` is a clock of its own, apart from
 * the positions' times.
 */
import { describe, expect, it, test } from "vitest";
import { b64url } from "../../bytes.ts";
import { localDestination } from "../../geo.ts";
import type { SharedAnchor } from "../anchor/sharedAnchor.ts";
import { codeTime, hexCentre, hexOf, packHexes, timeCode, unpackGrid, unpackHexes } from "./hexGrid.ts";
import { parseSwingGrids, type SwingGrid, swingSources } from "./swingGrids.ts";
import { SwingHeat } from "./swingHeat.ts";

const T0 = Date.UTC(2026, 6, 1, 22);
const ANCHOR: SharedAnchor = { lat: 50, lon: -1, radiusM: 30, setAt: T0 };

/**
 * Seconds after the anchor was set, then metres and degrees from it. By default each position lies
 * on the same spot, so a test changes only what it is about.
 */
const fix = (s: number, distance = 10, bearing = 0, acc: number | null = null) => ({
  t: T0 + s * 1000,
  ...localDestination(ANCHOR.lat, ANCHOR.lon, distance, bearing),
  acc,
});

function heatOf(...fixes: ReturnType<typeof fix>[]): SwingHeat {
  const heat = new SwingHeat();
  heat.setAnchor(ANCHOR);
  for (const one of fixes) heat.fix("own", one);
  return heat;
}

describe("hexagons", () => {
  it("hold their own centres, at any size and on both sides of the origin", () => {
    for (const m of [1, 4, 1024]) {
      for (const hex of [
        { q: 0, r: 0 },
        { q: 3, r: -2 },
        { q: -29_000, r: 17 },
      ]) {
        const { x, y } = hexCentre(hex, m);
        expect(hexOf(x, y, m)).toEqual(hex);
        // Centres lie m apart, so the nearest edge is m / 2 away: 0.49 m in any direction must
        // stay inside.
        expect(hexOf(x + 0.49 * m, y, m)).toEqual(hex);
      }
    }
  });

  it("keep every time code", () => {
    for (let code = 1; code <= 255; code += 1) expect(timeCode(codeTime(code))).toBe(code);
    // Times beyond either end are clamped: 0 ms still gets code 1, and 1e12 ms gets 255, which
    // reads back as 48 hours.
    expect([codeTime(1), codeTime(255), timeCode(0), timeCode(1e12)]).toEqual([1000, 172_800_000, 1, 255]);
  });

  const cells = [
    { q: 0, r: 0, ms: codeTime(5) },
    { q: 1, r: 0, ms: codeTime(6) },
    { q: 3, r: 0, ms: codeTime(7) },
    { q: -1, r: 2, ms: codeTime(8) },
  ];
  it("pack into rows and runs", () => {
    // Handed over backwards, the cells must still come back sorted by row and then by column.
    const packed = packHexes(cells.toReversed());
    expect([...packed]).toEqual([2, 0, 0, 1, 5, 6, 0, 0, 7, 1, 4, 1, 0, 8]);
    expect(unpackHexes(packed)).toEqual(cells);
    const far = [
      { q: -30_000, r: -30_000, ms: 1000 },
      { q: 30_000, r: 30_000, ms: 1000 },
    ];
    expect(unpackHexes(packHexes(far))).toEqual(far);
  });

  it.each([
    ["no run", [0, 0]],
    ["no time", [1, 0, 0, 0, 0]],
    ["a number of six bytes", [1, 255, 255, 255, 255, 255, 1, 0, 0, 5]],
    ["too many", [1, 0, 0, 128, 64, ...Array<number>(8193).fill(1)]],
    ["a torn run", [1, 0, 0, 3, 1, 1]],
    ["a place off the grid", [1, 0, 226, 212, 3, 0, 1]],
  ])("refuse %s", (_, bytes) => {
    expect(unpackHexes(Uint8Array.from(bytes))).toBeUndefined();
  });
});

describe("the heat", () => {
  it("credits each position with the time until the next", () => {
    const [grid] = heatOf(...Array.from({ length: 30 }, (_, i) => fix(i * 10))).take(0) ?? [];
    // Thirty positions make 29 intervals of 10 s. The last one is still pending, so its time is
    // missing from `cov`.
    expect(grid).toMatchObject({ src: "own", set: T0, cov: 290_000, run: 290_000, long: 290_000, m: 1, acc: null });
    expect(unpackGrid(grid?.h ?? "")).toHaveLength(1);
  });

  // In the first row 45 s counts as 30 s, which stays in `long`, and the run restarts with the 5 s
  // after it. Reach is 3 × 30 m = 90 m, so 91 m is outside: it closes the first 10 s but earns
  // nothing itself. The mean accuracy is (4 × 10 + 8 × 30) / 40 = 7.
  it.each([
    ["a gap longer than 30 s ends the run", [fix(0), fix(45), fix(50)], { cov: 35_000, run: 5000, long: 30_000 }],
    ["a position out of reach ends it", [fix(0), fix(10, 91), fix(20), fix(25)], { cov: 15_000, run: 5000 }],
    ["positions of an earlier set or out of order are none", [fix(-9), fix(5), fix(3), fix(9)], { cov: 4000 }],
    ["accuracies are weighted by time", [fix(0, 10, 0, 4), fix(10, 10, 0, 8), fix(40)], { acc: 7 }],
  ])("%s", (_, fixes, expected) => {
    expect(heatOf(...fixes).take(0)).toMatchObject([expected]);
  });

  it("is said at once, then once a minute while it changes", () => {
    const heat = heatOf(fix(0));
    expect(heat.take(500)).toHaveLength(1);
    heat.fix("own", fix(10));
    // Last said at 500, so 60,499 is 1 ms short of the minute.
    expect(heat.take(60_499)).toBeUndefined();
    const said = heat.take(60_500);
    expect(said).toHaveLength(1);
    expect(heat.take(200_000)).toBeUndefined();
    expect(heat.grids).toBe(said);
  });

  it("grows coarser, never larger than a kilobyte", () => {
    const night = Array.from({ length: 30_000 }, (_, i) => fix(i, 20 + 40 * Math.abs(Math.sin(i / 700)), i * 0.37));
    const [grid] = heatOf(...night).take(0) ?? [];
    const cells = unpackGrid(grid?.h ?? "") ?? [];
    // 1024 bytes become at most 1366 characters of base64url, which is also the longest text that
    // the parser takes.
    expect(grid?.h.length).toBeLessThanOrEqual(1366);
    expect(grid?.m).toBeGreaterThan(1);
    const total = cells.reduce((sum, { ms }) => sum + ms, 0);
    expect(total / (grid?.cov ?? 0)).toBeCloseTo(1, 1);
  });

  it("goes on after a restart under the same anchor, and only then", () => {
    const before = heatOf(fix(0), fix(10), fix(20)).take(0);
    const saved = JSON.parse(JSON.stringify(before));
    const heat = new SwingHeat(saved);
    // No anchor before the first one is no change, so the stored grids must survive this call.
    heat.setAnchor(null);
    heat.setAnchor(ANCHOR);
    expect(heat.grids).toEqual(before);
    expect(heat.take(0)).toBeUndefined();
    // The stored end serves as the pending position, so the 10 s from 20 to 30 are credited across
    // the restart.
    heat.fix("own", fix(30));
    expect(heat.take(0)).toMatchObject([{ cov: 30_000, run: 30_000 }]);

    const next = new SwingHeat(saved);
    next.setAnchor({ ...ANCHOR, setAt: T0 + 1 });
    expect(next.take(0)).toEqual([]);
  });

  it("is emptied by a Raise", () => {
    const heat = heatOf(fix(0));
    heat.take(0);
    heat.setAnchor(null);
    // Only 1 ms after the last word, yet the empty list goes out, because a change of anchor also
    // resets the minute's wait.
    expect(heat.take(1)).toEqual([]);
  });
});

const grid = (more: Partial<SwingGrid> = {}): SwingGrid => ({
  ...{ src: "own", set: T0, lat: 50, lon: -1, m: 1, cov: 5, long: 5, run: 0, acc: null, last: T0, end: [50, -1] },
  h: b64url(Uint8Array.of(1, 0, 0, 0, 5)),
  ...more,
});

test.each<[string, unknown, boolean]>([
  ["one of each source", [grid(), grid({ src: "boat" })], true],
  ["two of one source", [grid(), grid()], false],
  ["grids of two sets", [grid(), grid({ src: "boat", set: T0 + 1 })], false],
  ["an endless text", [grid({ h: "A".repeat(1367) })], false],
  ["a text that is no grid", [grid({ h: "AA" })], false],
  ["a size below the first", [grid({ m: 0.5 })], false],
  ["no list", grid(), false],
])("grids from outside: %s", (_, value, taken) => {
  expect(parseSwingGrids(value)).toEqual(taken ? value : undefined);
});

test("the crew's heat shows every device, and the boat's GPS once", () => {
  const member = (id: string, ...swing: SwingGrid[]) => ({ id, name: id.toUpperCase(), swing });
  const boat = (cov: number) => grid({ src: "boat", cov });
  const shown = (...members: ReturnType<typeof member>[]) =>
    swingSources(T0, members)?.sources.map(({ key, by }) => [key, by]);
  // Two members cover 9 with the boat's GPS; the tie goes to the smaller id, "a", though "b" came
  // first. The own grid of "c" belongs to another set and is dropped.
  expect(shown(member("b", grid(), boat(9)), member("a", boat(9)), member("c", grid({ set: 1 }), boat(8)))).toEqual([
    ["boat", "a"],
    ["device:b", "b"],
  ]);
  expect(swingSources(null, [])).toBeNull();
});
