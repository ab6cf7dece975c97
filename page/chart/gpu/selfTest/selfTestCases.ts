// Made-up chart frames, rough enough that every rule of the painters decides some pixel of them.
import { lineDilate } from "../../../../src/chart/contourBand.ts";
import {
  FREE_CLEAR_Q,
  FREE_E0,
  FREE_LAND,
  FREE_OCEAN_Q,
  FREE_Q_MAX,
  Q,
  UNKNOWN,
} from "../../../../src/chart/depthCodes.ts";
import { inRects } from "../../../../src/chart/depthSample.ts";
import { cameraGeometry } from "../../../../src/chart/field/cameraGeometry.ts";
import type { ChartFrame } from "../../../../src/chart/field/chartFrame.ts";
import { type FrameGeometry, marginOf, SPAN, sampleBox } from "../../../../src/chart/frame/frameGeometry.ts";
import type { PlannedFrame } from "../../../../src/chart/frame/framePlan.ts";
import type { Mosaic, MosaicLayout } from "../../../../src/chart/frame/plannedFrame.ts";
import type { ChartCamera, ChartStyle } from "../../../../src/chart/style/chartStyle.ts";
import { frameMargin, paintRecord } from "../../../../src/chart/style/paintRecord.ts";
import type { PolygonSet } from "../../../../src/rings.ts";
import { onLattice } from "../chartLattice.ts";

/**
 * Mosaics stand in the order of `data.mosaics`, those for the contour lines after them in the same
 * order, so mosaic k has the layout k modulo the number of layouts.
 */
export interface SelfTestCase {
  readonly name: string;
  readonly frame: ChartFrame;
  /** The depth mosaics, and as many for the contour lines where they are drawn from others. */
  readonly mosaics: readonly Mosaic[];
}

/** In device pixels, and how many of them make a CSS pixel. */
type CaseSize = readonly [width: number, height: number, ratio: number];
/**
 * A size's place here goes into the seed, the hatch and the rule, so another order makes other
 * frames.
 */
export const SIZES: readonly CaseSize[] = [
  [61, 47, 1],
  [80, 64, 2],
  [45, 70, 3],
];

const DAY: ChartStyle = { night: false, cover: "chart", shiftM: 0, shallowM: 5, draftM: 2 };
const NIGHT: ChartStyle = { ...DAY, night: true, shiftM: 1.37, draftM: 1.5 };
const contours = { intervalM: 5 };
const inFeet = { feet: true, shallowM: 5.4864 } as const;

/** Those whose names begin with "free-" have unsurveyed water; what else they have goes by their places in this list. */
const STYLES: readonly (readonly [name: string, style: ChartStyle])[] = [
  // As many contours as can be drawn.
  ["standard-day-m", { ...DAY, contours: { intervalM: 0.5 } }],
  ["standard-night-ft", { ...NIGHT, ...inFeet, contours: { intervalM: 3.048 } }],
  ["free-standard-day-m", { ...DAY, contours, freeShelf: true }],
  ["engraved-day-m", { ...DAY, engraved: true, lines: contours, landShade: 70 }],
  ["engraved-night-ft", { ...NIGHT, ...inFeet, engraved: true, lines: { intervalM: 3.048 } }],
  ["free-engraved-day-m", { ...DAY, engraved: true, lines: contours, freeShelf: true }],
  ["free-engraved-night-m", { ...NIGHT, engraved: true, lines: { intervalM: 2 } }],
  ["free-imagery-night-m", { ...NIGHT, cover: "all", contours }],
  ["imagery-land-day-m", { ...DAY, cover: "land", shiftM: -0.6, contours: { intervalM: 10, maxM: 20 } }],
];
/**
 * Places in STYLES: 1, 2 and 6 are standard-night-ft, free-standard-day-m and
 * free-engraved-night-m. A style put in before them would hand the cleared water and the cuts
 * below to others, while FAR_OUT goes by name.
 */
const CLEARED = [1, 2, 6];
const CUT_ABOVE = 3;
const CUT_BELOW = 4;
const FAR_OUT = "engraved-night-ft";

const FRAME_ZOOM = 13;
const MOSAIC_ZOOMS = [13, 12, 8] as const;
/**
 * The place of zoom 8 in MOSAIC_ZOOMS.
 */
const BASE = 2;

/** The same numbers for the same seed. */
function randomFrom(seed: number): () => number {
  // The state stays a 32-bit integer and the results lie from 0 up to, but not including, 1. Each
  // call moves the state on, so one draw more or less changes the numbers after it.
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** `firstSeed`: others make other frames. */
export function* selfTestCases(sizes: readonly CaseSize[] = SIZES, firstSeed = 1): Generator<SelfTestCase> {
  for (const [s, size] of sizes.entries()) {
    // Each case has a seed of its own: size 1 with style 2 gets 1 + 1000 + 2 = 1003, so a case can
    // be made again without those before it.
    for (const c of STYLES.keys()) yield madeCase(size, s, c, randomFrom(firstSeed + 1000 * s + c));
  }
}

function madeCase([width, height, dpr]: CaseSize, s: number, c: number, random: () => number): SelfTestCase {
  const [name, style] = STYLES[c] as (typeof STYLES)[number];
  const cam: ChartCamera = {
    lon: 0,
    lat: 0,
    zoom: name === FAR_OUT ? 10.4 + random() : 12.3 + 3 * random(),
    bearing: 360 * random() - 180,
    width,
    height,
    cssWidth: width / dpr,
    cssHeight: height / dpr,
    dpr,
  };
  // Called once for each axis, so the two get separate offsets, from -2000 to 1999.
  const middle = () => 2 ** 20 + Math.floor(4000 * random()) - 2000 + 3 * 256 * Q;
  // For a given engraved style the three sizes give the hatches 1, 2 and 3 in some order, while
  // the rule runs from 0 to 3. With s = 1 and c = 4 the hatch is 3 and the rule 1.
  const geo: FrameGeometry = {
    ...cameraGeometry(cam, FRAME_ZOOM, 0, 0, 0, frameMargin(style)),
    cx: middle(),
    cy: middle(),
    ...(style.engraved && { hatch: 1 + ((s + c) % 3) }),
    rule: (s + 2 * c) % 4,
  };
  const data = madePlan(geo, c);
  const isFree = name.startsWith("free-");
  const depths = madeMosaics(data, c, isFree, random);
  const lines = CLEARED.includes(c) ? depths.map((texels, k) => madeLines(texels, data.mosaics[k])) : [];
  return {
    name: `${name}-${width}x${height}@${dpr}`,
    frame: { geo, data, paint: paintRecord(cam, style) },
    mosaics: [...depths, ...lines],
  };
}

function madePlan(geo: FrameGeometry, c: number): PlannedFrame {
  const margin = marginOf(geo);
  // The range takes in the margin on all sides, and its last pixel is counted in, hence the - 1.
  const range = sampleBox(geo, -margin, geo.width + margin - 1, -margin, geo.height + margin - 1);
  const [left, right, top, bottom] = range;
  const [ftx0, ftx1, fty0, fty1] = [left >> 20, right >> 20, top >> 20, bottom >> 20];
  // Both end tiles count, hence the + 1. The last tile is given 1 and the others 0, so two by two
  // tiles make 0, 0, 0, 1.
  const tiles = (ftx1 - ftx0 + 1) * (fty1 - fty0 + 1);
  const [middleX, middleY] = [(left + right) >> 1, (top + bottom) >> 1];
  // A closed ring about the upper right quarter, 5 quanta beyond the range. The cores take the
  // left half, so the lower right quarter is in neither.
  const cleared: PolygonSet = [
    [
      [
        [middleX, top - 5],
        [right + 5, top - 5],
        [right + 5, middleY],
        [middleX, middleY],
        [middleX, top - 5],
      ],
    ],
  ];
  // Moves one end of `worldY` into the range: style 3 gets its lower limit an eighth below the
  // top, style 4 its upper limit an eighth above the bottom.
  const eighth = Math.floor((bottom - top) / 8);
  return {
    version: "selftest",
    zoom: { minzoom: 0, maxzoom: FRAME_ZOOM, baseMaxzoom: 8, regions: [] },
    z: FRAME_ZOOM,
    vx: 0,
    vy: 0,
    range,
    ftx0,
    fty0,
    ftw: ftx1 - ftx0 + 1,
    fth: fty1 - fty0 + 1,
    tileMosaic: Int32Array.from({ length: tiles }, (_, tile) => (tile === tiles - 1 ? 1 : 0)),
    mosaics: MOSAIC_ZOOMS.map((zs) => {
      const texel = (quanta: number) => ((quanta >> (FRAME_ZOOM - zs)) - Q / 2) >> 12;
      // One texel is added before the first and two after the last: texels 100 to 160 give x0 = 99
      // and w = 163 - 99 = 64, which ends at 162.
      const [x0, y0] = [texel(left) - 1, texel(top) - 1];
      return { zs, x0, y0, w: texel(right) + 3 - x0, h: texel(bottom) + 3 - y0 };
    }),
    base: BASE,
    cores: Int32Array.of(left - 5, middleX, top - 5, bottom + 5),
    official: [],
    clears: CLEARED.includes(c) ? [cleared] : [],
    worldY: [c === CUT_ABOVE ? top + eighth : -1, c === CUT_BELOW ? bottom - eighth : SPAN],
  };
}

/** Waves on a slope, with rocks, pits, holes and, where `isFree`, unsurveyed water and land in the lower two thirds. */
function madeMosaics({ range, mosaics }: PlannedFrame, c: number, isFree: boolean, random: () => number): Mosaic[] {
  const amplitude = 400 + 3000 * random();
  const slope = c % 2 === 1 ? 0.05 : 1;
  const middleX = (range[0] + range[1]) / 2 / Q;
  const middleY = (range[2] + range[3]) / 2 / Q;
  return mosaics.map(({ zs, x0, y0, w, h }, k) => {
    // Brings texels to the pixels of zoom 13, so that all the mosaics sample the same waves: at
    // zoom 8 the scale is 32, and texel 10 lies at 320.
    const scale = 2 ** (FRAME_ZOOM - zs);
    return Int32Array.from({ length: w * h }, (_, at) => {
      const [i, j] = [at % w, Math.floor(at / w)];
      const [x, y] = [(x0 + i) * scale, (y0 + j) * scale];
      const plane = ((x - middleX) * 37 + (y - middleY) * 11) * slope;
      const waves = amplitude * Math.sin(x / 3.1) * Math.cos(y / 4.7);
      let cm = Math.floor(-plane - waves + (random() - 0.5) * 300 + 0.5);
      const spike = random();
      // Of a thousand texels about six rise by 900 and three sink by as much.
      if (spike < 0.009) cm += spike < 0.006 ? 900 : -900;
      // The draw comes before the stripes are tested, so each texel takes three draws whether or
      // not it is a hole. With the two sides of the `||` swapped, the stripes would skip draws and
      // change what follows.
      const isHole = k === BASE ? random() < 0.02 : random() < 0.04 || (7 * i + 3 * j) % 97 < 6;
      if (isHole) return UNKNOWN;
      cm = Math.max(-1048576, Math.min(1048575, cm));
      // With h = 30, rows 11 to 29 are unsurveyed, and from row 21 on six columns of every 17 are
      // cleared.
      return isFree && 3 * j > h ? unsurveyed(cm, 3 * j > 2 * h && i % 17 < 6) : cm;
    });
  });
}

/**
 * Elevations from -40 to 40 and from 700 up stay as surveyed. Land has to be tested first, for 41
 * to 699 would pass the second test too. From -41 down to -2600 nine tenths of the depth is coded,
 * so -1000 counts as 900 where FREE_Q_MAX allows it; anything deeper gets the ocean's code.
 */
function unsurveyed(cm: number, isCleared: boolean): number {
  if (cm > 40 && cm < 700) return FREE_LAND;
  if (cm >= -40) return cm;
  if (cm < -2600) return FREE_E0 - FREE_Q_MAX - FREE_OCEAN_Q;
  return FREE_E0 - Math.min(FREE_Q_MAX, Math.floor(-0.9 * cm + 0.5)) - (isCleared ? FREE_CLEAR_Q : 0);
}

function madeLines(texels: Mosaic, layout: MosaicLayout | undefined): Mosaic {
  // Makes the contour lines' mosaic differ from the depths: it has gaps of its own, and elevations
  // above FREE_E0 are raised to at least -900, so -2000 becomes -900 and -300 stays. Codes at or
  // below FREE_E0 are kept, as raising them would turn them into depths.
  const shoal = texels.map((texel, at) => (at % 89 < 4 ? UNKNOWN : texel > FREE_E0 ? Math.max(-900, texel) : texel));
  return lineDilate(shoal, layout?.w ?? 0, layout?.h ?? 0);
}

/** Frames with areas that are loading or could not be read: those of the first size with cleared or unsurveyed water. */
export function* holeCases(cases: Iterable<SelfTestCase> = selfTestCases(SIZES.slice(0, 1))): Generator<SelfTestCase> {
  for (const made of cases) {
    const isFree = made.name.startsWith("free-");
    if (isFree || made.frame.data.clears.length > 0) yield withHoles(made, isFree);
  }
}

function withHoles({ name, frame, mosaics }: SelfTestCase, isFree: boolean): SelfTestCase {
  const { data } = frame;
  const [left, right, top, bottom] = data.range;
  const quarter = (right - left) >> 2;
  const middleY = (top + bottom) >> 1;
  const loading = Int32Array.from([
    ...[left - 5, left + quarter, top - 5, bottom + 5],
    ...[left + 2 * quarter, left + 3 * quarter, top - 5, middleY],
  ]);
  // Each rectangle is left, right, top, bottom. The first one here begins 7 quanta inside the
  // first loading one, so the two kinds overlap: a range from 0 to 4000 has loading up to 1000 and
  // failed from 993.
  const failed = Int32Array.from([
    ...[left + quarter - 7, left + 2 * quarter, top - 5, bottom + 5],
    ...[left + 3 * quarter, right + 5, middleY, bottom + 5],
  ]);
  const isInHole = (x: number, y: number) => inRects(loading, x, y) || inRects(failed, x, y);
  return {
    name: `${name} holes`,
    frame: {
      ...frame,
      data: { ...data, loading, failed, cores: Int32Array.of(left - 5, right + 5, top - 5, bottom + 5) },
    },
    mosaics: mosaics.map((texels, k) => {
      const { zs, x0, y0, w } = data.mosaics[k % data.mosaics.length] as MosaicLayout;
      const quanta = 2 ** (FRAME_ZOOM - zs) * Q;
      // Unsurveyed cases keep their texels, so there the holes are told by `loading` and `failed`
      // alone.
      return texels.map((texel, at) =>
        !isFree && isInHole((x0 + (at % w)) * quanta, (y0 + Math.floor(at / w)) * quanta) ? UNKNOWN : texel,
      );
    }),
  };
}

/** The case seen so many pixels further, and so many more on every side. Throws where it is not found to be the same. */
export function movedCase(
  { name, frame, mosaics }: SelfTestCase,
  dx: number,
  dy: number,
  growth: number,
): SelfTestCase & { readonly dx: number; readonly dy: number } {
  const { geo } = frame;
  const moved: ChartFrame = {
    ...frame,
    geo: {
      ...geo,
      width: geo.width + 2 * growth,
      height: geo.height + 2 * growth,
      ext: geo.ext + growth,
      cx: geo.cx + geo.a * dx + geo.b * dy,
      cy: geo.cy + geo.c * dx + geo.d * dy,
    },
  };
  // Growth moves the first pixel outwards, so it is taken off the move: -5, 4 grown by 4 must be
  // found as -9, 0. A missing shift fails the comparison as well and throws.
  const shift = onLattice(frame, moved);
  if (shift?.dx !== dx - growth || shift.dy !== dy - growth) {
    throw new Error(`self-test: ${name} cannot be moved by ${dx}, ${dy} (grown ${growth})`);
  }
  // The geometry is the one `onLattice` gives back, not the one worked out above.
  const found = { frame: { ...moved, geo: shift.geo }, mosaics, dx: shift.dx, dy: shift.dy };
  return { name: `${name} moved ${dx},${dy} grown ${growth}`, ...found };
}
