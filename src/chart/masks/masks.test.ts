/*
 * Checks the masks and the no-data blocks of a frame against slower answers worked out pixel by
 * pixel. Most tests run for each of three views, on made ground whose holes come from a seeded
 * generator. The expected values come from cellKnown, referenceField and polysHold, which know
 * nothing of the blocks, rows and boxes by which the tested functions save work. Two tests at the
 * end pin down the shortcut for data in a core and the exact edge of a failed read.
 */
import { describe, expect, test } from "vitest";
import { officialRow, surveyRow } from "../../../test/made/madeChart.ts";
import { madeCamera, madeFrame, madeStyle } from "../../../test/made/madeFrame.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import type { PolygonSet } from "../../rings.ts";
import { polysHold } from "../../rings.ts";
import { FREE_E0, UNKNOWN } from "../depthCodes.ts";
import { inCore } from "../depthSample.ts";
import type { ChartFrame } from "../field/chartFrame.ts";
import { referenceField } from "../field/depthField.ts";
import { mosaicEntries } from "../field/painterScratch.ts";
import { type FrameGeometry, marginOf, samplePos } from "../frame/frameGeometry.ts";
import { areaMask, clearedRowsMask, IN_CLEAR, IN_OFFICIAL } from "./areaMask.ts";
import { cellKnown, knownRows } from "./knownMask.ts";
import { failedBlocks, noDataKey } from "./noDataKey.ts";

/**
 * Zoom and bearing. The unturned view and the turned ones take different ways through areaMask:
 * markRows for the first, markTurned for the others.
 */
const VIEWS = [
  [13, 0],
  [12.4, 33],
  [15.2, -140],
] as const;

/** Ground with holes, single ones and a large one, and unsurveyed water in the south. */
function holedFrame(zoom: number, bearing: number, data = {}) {
  // The seed depends on the zoom alone (124 for 12.4), so that a second frame of the same view can
  // have the same holes.
  const random = new SeededRandom(Math.round(zoom * 10));
  const rows = [surveyRow([9, 213, 180], { maxzoom: 13, complete: false })];
  const cam = madeCamera({ width: 150, height: 90, zoom, bearing });
  return madeFrame(
    cam,
    madeStyle(),
    (lon, lat, zs) => {
      // Scaling by the zoom keeps the pattern about as large on the screen in each view.
      const [east, north] = [(lon + 29.993) * 2 ** zoom, (lat - 46.83) * 2 ** zoom];
      // The chance is drawn first, for each texel, so the sequence does not depend on where the
      // large hole lies. With `zs` at 8 or less that hole covers only the north, which leaves
      // places in the south-east where only such data can answer.
      if (random.chance(0.002) || (east > 20 && (zs > 8 || north > 0))) return UNKNOWN;
      // This lies below FREE_E0, so allKnown takes it for a depth only when `free` is true.
      return north < -15 ? FREE_E0 - 300 : -1000;
    },
    { rows, data },
  );
}

/** A rectangle of the frame about its middle, in pixels. */
function rectOf({ geo }: ChartFrame, x0: number, x1: number, y0: number, y1: number): Int32Array {
  // Turns pixels into the frame's own units. Where `a` is 0, as in a quarter turn, `b` gives the
  // size of a step instead.
  const at = (pixels: number, step: number) => Math.round(pixels * Math.abs(step || geo.b));
  return Int32Array.of(geo.cx + at(x0, geo.a), geo.cx + at(x1, geo.a), geo.cy + at(y0, geo.a), geo.cy + at(y1, geo.a));
}

describe.each(VIEWS)("at zoom %d, turned by %d", (zoom, bearing) => {
  test("a pixel is known where its own mosaic or the base one has four texels with data", () => {
    const { frame, mosaics } = holedFrame(zoom, bearing);
    const { geo, data } = frame;
    const entries = mosaicEntries(frame, mosaics);
    const known = knownRows(frame, mosaics);
    // Each pixel is asked for itself here, so a block that knownRows wrongly fills at once would
    // show up as a difference.
    const expected = known.map((_, at) => {
      const [x, y] = samplePos(geo, at % geo.width, Math.floor(at / geo.width));
      const own = entries[data.tileMosaic[((y >> 20) - data.fty0) * data.ftw + (x >> 20) - data.ftx0] ?? 0];
      const base = entries[data.base];
      return Number((own && cellKnown(own, x, y)) || (!inCore(data, x, y) && base && cellKnown(base, x, y)));
    });
    expect(known).toEqual(expected);
    // Both values must occur, or the comparison could pass on a frame without holes or without
    // data.
    expect(new Set(known)).toEqual(new Set([0, 1]));
  });

  test("a block lacks data where one of its pixels is painted without", () => {
    // The rectangles need the geometry of a frame, so one is made first just to measure them. The
    // second has the same view and also carries the rectangles.
    const plain = holedFrame(zoom, bearing);
    const failed = rectOf(plain.frame, -60, -20, 10, 30);
    const loading = rectOf(plain.frame, 30, 60, -30, 0);
    const { frame, mosaics } = holedFrame(zoom, bearing, { failed, loading });
    const { geo } = frame;
    const margin = marginOf(geo);
    const field = referenceField(frame, mosaics);
    const key = noDataKey(frame, mosaics);
    const expected = new Uint8Array(key.bits.length);
    for (let y = 0; y < geo.height; y += 1) {
      for (let x = 0; x < geo.width; x += 1) {
        // The reference field includes the margin, so pixel (0, 0) lies `margin` rows down and
        // `margin` columns in.
        if (field[(y + margin) * (geo.width + 2 * margin) + x + margin] !== UNKNOWN) continue;
        // One pixel without data marks its whole block of 8 by 8: pixel (19, 9) falls in column 2
        // of row 1, which is entry 21.
        expected[Math.floor(y / 8) * key.cols + Math.floor(x / 8)] = 1;
      }
    }
    // 150 / 8 is 18.75 and 90 / 8 is 11.25, and the blocks cut off by the edge count too.
    expect([key.cols, key.rows]).toEqual([19, 12]);
    expect(key.bits).toEqual(expected);
    expect(new Set(key.bits)).toEqual(new Set([0, 1]));
  });

  test("official and cleared areas are told for each pixel's middle, without their holes", () => {
    const { frame } = holedFrame(zoom, bearing);
    const { geo } = frame;
    // Only x follows the zoom: a unit is 700 wide at zoom 13 and about 152 at 15.2, while it stays
    // 700 high.
    const shape = (points: readonly (readonly [number, number])[]): [number, number][] =>
      points.map(([x, y]) => [geo.cx + Math.round(x * 700 * 2 ** (13 - zoom)), geo.cy + Math.round(y * 700)]);
    // The points stop at an angle of 5.71, short of a full turn of 6.28, so the first is not
    // repeated at the end.
    const star = Array.from({ length: 11 }, (_, i): [number, number] => {
      const r = i % 2 === 0 ? 300 : 90;
      return [r * Math.sin(i * 0.571), r * Math.cos(i * 0.571)];
    });
    const hole = star.map(([x, y]): [number, number] => [x / 4 + 3, y / 4]);
    // Wrongly drawn: one lies beyond its ring, and before the next polygon; one reaches out of it.
    const stray = star.map(([x, y]): [number, number] => [x / 4 - 500, y / 4]);
    const reaching = star.map(([x, y]): [number, number] => [x / 4 + 270, y / 4 + 100]);
    // The second set fills the hole of the first, so its pixels must come out official after all.
    // Flips left over from one polygon would spoil the next.
    const official: PolygonSet[] = [
      [[shape(star), shape(hole), shape(stray), shape(reaching)]],
      [[shape(hole)]],
      [[shape(star.map(([x, y]) => [x / 2 - 450, y / 2]))]],
    ];
    const clears: PolygonSet[] = [[[shape(star.map(([x, y]) => [x + 220, y - 80]))]]];
    const data = { ...frame.data, official, clears };
    const mask = areaMask(data, geo);
    const across = geo.width + 2 * marginOf(geo);
    const at = (i: number) => samplePos(geo, (i % across) - marginOf(geo), Math.floor(i / across) - marginOf(geo));
    const bits = (i: number) => {
      const [x, y] = at(i);
      const isIn = (sets: readonly PolygonSet[]) => sets.some((set) => polysHold(set, x, y));
      return (isIn(official) ? IN_OFFICIAL : 0) | (isIn(clears) ? IN_CLEAR : 0);
    };
    expect(mask).toEqual(mask.map((_, i) => bits(i)));
    // Pixels in neither kind of area, in one, in the other and in both must all occur.
    expect(new Set(mask)).toEqual(new Set([0, 1, 2, 3]));

    // The end row is left out: 20 to 41 gives 21 rows. They must equal the same rows of the full
    // mask, cut free of the margin and of the official bit.
    const rows = clearedRowsMask({ ...frame, data }, 20, 41);
    const margin = marginOf(geo);
    const cut = (row: number) => mask.subarray((row + margin) * across + margin).subarray(0, geo.width);
    const expected = Array.from({ length: 21 }, (_, i) => [...cut(20 + i)].map((value) => value & IN_CLEAR)).flat();
    expect([...(rows ?? [])]).toEqual(expected);
  });
});

test("complete data is never searched for holes", () => {
  // One core holds the whole frame. As `complete` is not empty, noDataKey tests the frame as one
  // box first and returns at once, although the ground has holes and both mosaics are given as
  // incomplete.
  const cores = Int32Array.of(0, 2 ** 30, 0, 2 ** 30);
  const { frame, mosaics } = holedFrame(13, 0, { cores });
  expect(noDataKey(frame, mosaics, 8, [false, false]).bits.includes(1)).toBe(false);
  // The frame has no cleared areas, which gives null and not a mask of zeros.
  expect(clearedRowsMask(frame, 0, 8)).toBeNull();
});

test("a block that a failed read meets with its last column only counts as failed", () => {
  const { frame } = madeFrame(madeCamera({ width: 64, height: 16 }), madeStyle(), () => -1000, {
    rows: [officialRow([9, 213, 180])],
  });
  const geo: FrameGeometry = frame.geo;
  // Column 15 is the last of block 1, which spans columns 8 to 15.
  const [x] = samplePos(geo, 15, 0);
  const meets = (from: number) => {
    const failed = Int32Array.of(from, 2 ** 30, 0, 2 ** 30);
    return [...failedBlocks({ ...frame, data: { ...frame.data, failed } }).bits.subarray(0, 8)];
  };
  // A rectangle includes its left edge: starting just at column 15 it still meets block 1, and one
  // unit further on it begins with block 2.
  expect(meets(x)).toEqual([0, 1, 1, 1, 1, 1, 1, 1]);
  expect(meets(x + 1)).toEqual([0, 0, 1, 1, 1, 1, 1, 1]);
});
