/*
 * Small made-up grids are put through the land and depth steps, and the results are held against a
 * slow direct calculation or against numbers worked out by hand. Most tests build their classes
 * with `classesOf`, which is the one helper they share; random grids come from a fixed seed, so a
 * failure repeats. `shapeShore` and `sketchPublicDepth` write into the arrays they are given, so
 * what a test needs from before must be taken before the call. Land is counted with `code >> 1`,
 * which turns water's 1 into 0 and land's 2 into 1.
 */
import { expect, test } from "vitest";
import { FREE_Q_MAX, FREE_STEP, UNKNOWN } from "../../src/chart/depthCodes.ts";
import { planGrid } from "../../src/compute/depthWindow/gridPlan.ts";
import { tileBoundsAt } from "../../src/geo.ts";
import { madeRegistry, surveyRow } from "../../test/made/madeChart.ts";
import { SeededRandom } from "../../test/made/seededRandom.ts";
import { shapeShore } from "./coastClasses.ts";
import { FieldTileMemo, rectanglesOf, squaresOver } from "./coastTileMemo.ts";
import { DROPPED_LAND, distancesToLand, smoothed } from "./freeWaterField.ts";
import { landPatches } from "./landPatches.ts";
import { LAND_CLASS, WATER_CLASS } from "./landRaster.ts";
import { sketchPublicDepth } from "./publicDepth.ts";
import { texelM } from "./texelBox.ts";
import { valueNoise } from "./valueNoise.ts";

/** Land where the test holds. */
function classesOf(w: number, h: number, isLand: (i: number, j: number) => boolean): Uint8Array {
  // The test is asked once for each texel, row by row, so one that ignores its arguments and draws
  // random numbers still gives the same grid each time.
  return Uint8Array.from({ length: w * h }, (_, at) => (isLand(at % w, Math.floor(at / w)) ? LAND_CLASS : WATER_CLASS));
}

test("patches are the land that hangs together by its sides", () => {
  const [w, h] = [40, 30];
  const { next: random } = new SeededRandom(7);
  const classes = classesOf(w, h, () => random() < 0.55);
  const { runs, patchOf, count, sizes, onEdge } = landPatches(classes, w, h);
  // Water keeps -1, which the sign check and the final count both rely on.
  const patchAt = new Int32Array(w * h).fill(-1);
  patchOf.forEach((patch, run) => {
    // A run is three numbers: its row, its first column, and the column after its last.
    const [row = 0, from = 0, to = 0] = runs.subarray(3 * run, 3 * run + 3);
    patchAt.fill(patch, row * w + from, row * w + to);
  });
  const seen = new Set<number>();
  for (let start = 0; start < w * h; start += 1) {
    expect((patchAt[start] ?? 0) >= 0).toBe(classes[start] === LAND_CLASS);
    if (classes[start] !== LAND_CLASS || seen.has(start)) continue;
    const patch = patchAt[start] ?? -1;
    const flood = [start];
    seen.add(start);
    let edge = false;
    // The loop also visits what is pushed while it runs, so the array serves as the queue of the
    // flood fill.
    for (const at of flood) {
      const [i, j] = [at % w, Math.floor(at / w)];
      edge ||= i === 0 || j === 0 || i === w - 1 || j === h - 1;
      expect(patchAt[at]).toBe(patch);
      // Columns need a guard, since `at - 1` at a row's start is the end of the row above. Rows
      // need none: outside the grid `classes` gives undefined, which is not land.
      const beside = [i > 0 ? at - 1 : -1, i < w - 1 ? at + 1 : -1, at - w, at + w];
      for (const next of beside) {
        if (classes[next] !== LAND_CLASS || seen.has(next)) continue;
        seen.add(next);
        flood.push(next);
      }
    }
    expect([sizes[patch], onEdge[patch] === 1]).toEqual([flood.length, edge]);
  }
  // One less for the -1 of water, so the grid must hold some.
  expect(count).toBe(new Set(patchAt).size - 1);
});

test("a small island goes where it would be a speck, and its texels are marked", () => {
  const [w, h] = [120, 100];
  const island = (i: number, j: number) => i >= 50 && i < 65 && j >= 40 && j < 60;
  const classes = classesOf(w, h, (i, j) => island(i, j) || i < 4);
  const at = (i: number, j: number) => j * w + i;
  // 300 texels: less than 314 frame pixels at a scale of 1, and more at 2.
  const far = distancesToLand(classes, w, h, 1, true);
  // The first texel lies in the dropped island and bears the mark; the second is water right
  // beside it and does not.
  expect([far[at(57, 50)] ?? 0, far[at(49, 50)] ?? 0].map((value) => value >= DROPPED_LAND)).toEqual([true, false]);
  expect(distancesToLand(classes, w, h, 2, true)[at(57, 50)]).toBe(0);
  const plain = distancesToLand(classes, w, h, 1, false);
  // Distances run from a texel's centre to the edge of the land. The island's last column is 64,
  // so column 70 is 6 - 0.5 = 5.5 texels away, and column 110 is 45.5.
  expect([plain[at(57, 50)], plain[at(70, 50)], plain[at(110, 50)]]).toEqual([0, 5.5 * FREE_STEP, 45.5 * FREE_STEP]);
  expect(Math.max(...distancesToLand(classes, w, h, 8, false))).toBe(FREE_Q_MAX);
  expect(distancesToLand(new Uint8Array(w * h).fill(WATER_CLASS), w, h, 1, false)[0]).toBe(FREE_Q_MAX);
});

test("smoothing weighs a texel's surroundings as one sum over both directions", () => {
  const [w, h] = [24, 20];
  const { next: random } = new SeededRandom(3);
  const classes = classesOf(w, h, () => random() < 0.5);
  const weights = [1, 3, 6, 7, 6, 3, 1];
  const expected = classes.map((own, at) => {
    const [i, j] = [at % w, Math.floor(at / w)];
    // The seven weights do not fit within three texels of the border, where a texel keeps its own
    // class.
    if (i < 3 || j < 3 || i >= w - 3 || j >= h - 3) return own;
    let land = 0;
    weights.forEach((down, y) => {
      weights.forEach((across, x) => {
        if (classes[(j + y - 3) * w + i + x - 3] === LAND_CLASS) land += down * across;
      });
    });
    // The weights add up to 27, and 27 x 27 = 729. As that is odd, land and water cannot tie.
    return 2 * land > 729 ? LAND_CLASS : WATER_CLASS;
  });
  expect(smoothed(classes, w, h)).toEqual(expected);
});

test("an uncertain shore is the same in every box that holds it, and a sure one is left alone", () => {
  const [zs, x0, y0, w, h] = [15, 3_494_000, 2_949_000, 500, 400];
  // The shore follows world columns, not those of the box, so two boxes see the same one.
  const isLand = (x: number, y: number) => y - y0 > 200 + 40 * Math.sin((x - x0) / 30);
  const shaped = (left: number, error: number) => {
    const classes = classesOf(w, h, (i, j) => isLand(left + i, y0 + j));
    const before = classes.slice();
    shapeShore({ zs, x0: left, y0, w, h }, classes, new Uint8Array(w * h).fill(error), error);
    return { classes, changed: classes.filter((code, at) => code !== before[at]).length };
  };
  expect(shaped(x0, 0).changed).toBe(0);
  const [one, other] = [shaped(x0, 40), shaped(x0 + 100, 40)];
  // Without this, a shore that did not move at all would pass the comparison below.
  expect(one.changed).toBeGreaterThan(300);
  let differing = 0;
  for (let j = 60; j < h - 60; j += 1) {
    // Column i of the first box is column i - 100 of the second. Starting at 160 keeps 60 texels
    // clear of the left edge in both.
    for (let i = 160; i < w - 60; i += 1) if (one.classes[j * w + i] !== other.classes[j * w + i - 100]) differing += 1;
  }
  expect(differing).toBe(0);
  expect(texelM(zs, y0)).toBeLessThan(10);
});

test("where the shore may be off, islets stay, a coast stays where it is, and a sliver goes", () => {
  const [zs, x0, y0, w, h] = [15, 3_494_000, 2_949_000, 400, 300];
  const perM = 1 / texelM(zs, y0);
  // Corners are in texels, sides in metres.
  const square = (i: number, j: number, left: number, top: number, sideM: number) =>
    i >= left && i < left + sideM * perM && j >= top && j < top + sideM * perM;
  const isCoast = (j: number) => j >= 240;
  const isSliver = (i: number, j: number) => i >= 300 && i < 300 + 15 * perM && j >= 140 && j < 240;
  const classes = classesOf(w, h, (i, j) => {
    const islets = [20, 50, 100].some((sideM, n) => square(i, j, 60 + 70 * n, 110, sideM));
    return islets || isCoast(j) || isSliver(i, j);
  });
  shapeShore({ zs, x0, y0, w, h }, classes, new Uint8Array(w * h).fill(60), 60);
  const landIn = (left: number, top: number, right: number, bottom: number) => {
    let land = 0;
    for (let j = top; j < bottom; j += 1) for (let i = left; i < right; i += 1) land += (classes[j * w + i] ?? 0) >> 1;
    return land;
  };
  // The root of an islet's area is the side of a square as large, so its outline may change as
  // long as its size holds.
  const sidesM = [0, 1, 2].map((n) => Math.sqrt(landIn(40 + 70 * n, 90, 110 + 70 * n, 170)) / perM);
  expect(sidesM.map((side, n) => side / ([20, 50, 100][n] ?? 0) > 0.75)).toEqual([true, true, true]);
  // Land per column, averaged over 150 columns: 60 rows before shaping, from 240 to 300.
  const shore = landIn(100, 200, 250, 300) / 150;
  expect(Math.abs(shore - 60) / perM).toBeLessThan(3);
  expect(landIn(290, 140, 320, 200)).toBe(0);
});

test("wherever it lies, an islet keeps half of itself where the shore may be off", () => {
  const [zs, x0, y0, w, h, cell] = [15, 3_494_000, 2_949_000, 480, 480, 60];
  const perM = 1 / texelM(zs, y0);
  const isLand = (i: number, j: number) =>
    i % cell >= 20 && i % cell < 20 + 40 * perM && j % cell >= 20 && j % cell < 20 + 25 * perM;
  for (const error of [30, 60, 120]) {
    const classes = classesOf(w, h, isLand);
    const landOf = () => {
      const land = new Array<number>((w / cell) * (h / cell)).fill(0);
      classes.forEach((code, at) => {
        // Cells are numbered along the rows, eight to a row: texel (130, 70) is in cell 2 + 8 x 1
        // = 10.
        const islet = Math.floor((at % w) / cell) + (w / cell) * Math.floor(at / w / cell);
        land[islet] = (land[islet] ?? 0) + (code >> 1);
      });
      return land;
    };
    // The islets start out alike, so the first one's count serves for all.
    const [before = 0] = landOf();
    shapeShore({ zs, x0, y0, w, h }, classes, new Uint8Array(w * h).fill(error), error);
    expect(Math.min(...landOf()) / before, `${error} m`).toBeGreaterThanOrEqual(0.5);
  }
});

test("an islet longer than the boxes in which its shore is worked out stays in all of them", () => {
  const [zs, x0, y0, side, margin] = [15, 3_494_016, 2_949_120, 128, 97];
  const perM = 1 / texelM(zs, y0);
  const w = side + 2 * margin;
  const leftIn = (column: number, wideM: number) => {
    const left = x0 + column * side - margin;
    const isLand = (i: number, j: number) =>
      left + i >= x0 + 20 && left + i < x0 + 1200 * perM && j >= 150 && j < 150 + wideM * perM;
    const classes = classesOf(w, w, isLand);
    const inSquare = () =>
      classes.reduce((sum, code, at) => {
        // Only the middle square counts, without the margin: column 97 of the box is column 0 of
        // the square.
        const [i, j] = [(at % w) - margin, Math.floor(at / w) - margin];
        return i >= 0 && i < side && j >= 0 && j < side ? sum + (code >> 1) : sum;
      }, 0);
    const before = inSquare();
    shapeShore({ zs, x0: left, y0: y0 - margin, w, h: w }, classes, new Uint8Array(w * w).fill(60), 60);
    return inSquare() / before;
  };
  for (const wideM of [20, 50]) {
    for (const column of [0, 1, 2]) expect(leftIn(column, wideM), `${wideM} m, square ${column}`).toBeGreaterThan(0.6);
  }
});

test("the noise is smooth, and stays within one", () => {
  const values = Array.from({ length: 2000 }, (_, i) => valueNoise(i / 37 - 20, i / 91, 40503));
  expect(Math.max(...values.map(Math.abs))).toBeLessThanOrEqual(1);
  expect(Math.max(...values.slice(1).map((value, i) => Math.abs(value - (values[i] ?? 0))))).toBeLessThan(0.12);
  // A constant would pass both checks above, but not this one.
  expect(Math.max(...values) - Math.min(...values)).toBeGreaterThan(1);
});

test("missing squares are joined to rectangles", () => {
  const grid = squaresOver({ zs: 12, x0: 0, y0: 0, w: 4 * 128, h: 3 * 128 });
  // Four squares to a row: 1101, 1100, 0101. The lone square under the 2 x 2 block is narrower
  // than it, and stays apart.
  const missing = Uint8Array.of(1, 1, 0, 1, 1, 1, 0, 0, 0, 1, 0, 1);
  expect(rectanglesOf(missing, grid)).toEqual([
    { column: 0, row: 0, columns: 2, rows: 2 },
    { column: 3, row: 0, columns: 1, rows: 1 },
    { column: 1, row: 2, columns: 1, rows: 1 },
    { column: 3, row: 2, columns: 1, rows: 1 },
  ]);
});

test("a public release's depths are averaged over its native texels, and far inland nothing is water", () => {
  const { data } = planGrid(madeRegistry([surveyRow([9, 213, 180], { maxzoom: 14 })]), {
    bbox: tileBoundsAt(14, 6824, 5768),
    width: 256,
    height: 256,
  });
  const [layout = { zs: 0, x0: 0, y0: 0, w: 0, h: 0 }] = data.mosaics;
  const { w, h } = layout;
  const values = new Int32Array(w * h).fill(-1000);
  // A single spike 6561 deeper. Averaging leaves 81 of it in the middle, and half of the step of
  // 50 adds 25.
  values[100 * w + 100] = -1000 - 9 ** 4;
  values[0] = UNKNOWN;
  sketchPublicDepth(data, [values], 12, 50, 100, () => null);
  // Radius 4: the middle of two passes each way counts 9 x 9 of 9^4.
  expect([values[100 * w + 100], values[0], values[200 * w + 200]]).toEqual([-1000 - 81 + 25, UNKNOWN, -975]);

  const ground = new Int32Array(w * h).fill(-300);
  sketchPublicDepth(data, [ground], 14, 0, 100, (mosaic) => {
    // The land is asked for over a box widened by the reach on both sides, so the mosaic's column
    // 0 is column `reach` here.
    const reach = (mosaic.w - w) / 2;
    return classesOf(mosaic.w, mosaic.h, (i) => i < reach + 150).map((code) => code >> 1);
  });
  // Land ends at column 150, so only columns a full reach before it are lifted. Softening with
  // radius 1, twice, blurs two columns to either side, and four away the values are pure.
  const inland = 150 - Math.ceil(500 / texelM(14, layout.y0 + data.vy + h / 2));
  expect([ground[50 * w + inland - 4], ground[50 * w + inland + 4]]).toEqual([100, -300]);
});

test("the memo tells what was made since it was last asked, and where", () => {
  const memo = new FieldTileMemo();
  for (const key of ["g1/13/5/7", "c13/5/7", "g1/13/-1/9"]) memo.noteMade(key);
  // Asking empties the memo, so the second answer is blank. The two g1/13 places join into one
  // span, x from -1 to 5 and y from 7 to 9.
  expect([memo.summary(), memo.summary()]).toEqual(["g1/13:2@-1-5,7-9 c13:1@5-5,7-7", ""]);
});
