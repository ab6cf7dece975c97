/*
 * Paints small made charts and checks the pixels against something found by another way: an
 * independent contour tracer, the same picture painted whole, the picture with each pixel's depth
 * worked out, or the palette's own colours. A function of longitude and latitude gives the texels,
 * `madeFrame` turns them into a frame and its mosaics, and `paintStrip` paints these. Colours are
 * compared as packed 32-bit words. Lines are found by painting twice, with and without them, and
 * taking the pixels that differ. The tests share helpers but no changing state, so their order
 * does not matter.
 */
import { contours } from "d3-contour";
import { expect, test } from "vitest";
import { madeCamera, madeFrame, madeStyle } from "../../../test/made/madeFrame.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import type { Ring } from "../../rings.ts";
import { FREE_CLEAR_Q, FREE_E0, FREE_LAND, FREE_OCEAN_Q, FREE_Q_MAX, UNKNOWN } from "../depthCodes.ts";
import { subFrame } from "../field/cameraGeometry.ts";
import type { ChartFrame } from "../field/chartFrame.ts";
import { referenceField } from "../field/depthField.ts";
import { FREE_OCEAN_V } from "../field/fieldCodes.ts";
import { marginOf } from "../frame/frameGeometry.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import type { ChartStyle } from "../style/chartStyle.ts";
import type { PaintRecord } from "../style/paintRecord.ts";
import type { Rgb, Rgba } from "../style/palettes.ts";
import type { PaintedStrip } from "./bandPainter.ts";
import { paintStrip } from "./paintStrip.ts";
import { packed } from "./strokes.ts";
import { waterLevels } from "./waterLines.ts";

const ENGRAVED: Partial<ChartStyle> = { engraved: true, lines: { intervalM: 5 } };
/**
 * An alpha of 0 turns the ruling off. Its faint lines would otherwise count as ink or as further
 * colours wherever a test sorts pixels by colour.
 */
const NO_RULING = { rule: [0, 0, 0, 0] } as const;

/** Its memory may be larger. */
const wordsOf = ({ rgba }: PaintedStrip): Int32Array => new Int32Array(rgba.buffer, 0, rgba.length / 4);

/**
 * Paints the frame from top to bottom with some of its paint replaced, in a copy, so a test can
 * paint one frame in several ways. It asks for no depth field, which leaves the painter free to
 * let one depth stand for many pixels.
 */
function pixelsOf(frame: ChartFrame, mosaics: readonly Mosaic[], paint: Partial<PaintRecord> = {}): Int32Array {
  const strip = paintStrip({ ...frame, paint: { ...frame.paint, ...paint } }, mosaics, 0, frame.geo.height);
  return wordsOf(strip);
}

/**
 * Heights in centimetres between -3300 and 500, so the coast and the contours at 500, 1500 and
 * 2000 all have places to run.
 */
const swells = (lon: number, lat: number): number =>
  -1400 + 1900 * Math.sin((lon + 29.993) * 700) * Math.cos((lat - 46.83) * 900 + 0.4);

/** The lines of a level as an independent tracer finds them, in pixels. */
function traced(frame: ChartFrame, field: Int32Array, level: number): (readonly [number, number])[] {
  const margin = marginOf(frame.geo);
  const size: [number, number] = [frame.geo.width + 2 * margin, frame.geo.height + 2 * margin];
  const { coordinates } = contours()
    .size(size)
    .contour([...field], level);
  // The tracer puts the middle of the first field pixel at 0.5, while the frame counts from the
  // middle of its own first pixel. With a margin of 4, a traced 4.5 becomes 0.
  return coordinates.flat(2).map(([x = 0, y = 0]) => [x - 0.5 - margin, y - 0.5 - margin] as const);
}

/**
 * How far ink may lie from a traced point, in pixels along each axis.
 */
const NEAR = 3;

test.each<[string, Partial<ChartStyle>, number]>([
  ["the coast", {}, 1],
  ["a contour", {}, 500],
  ["a major contour", {}, 2000],
  ["the engraved coast", ENGRAVED, 1],
  ["an engraved contour", ENGRAVED, 1500],
])("%s runs where a tracer finds it, and nowhere else", (_, style, level) => {
  const { frame, mosaics } = madeFrame(madeCamera({ bearing: 20 }), madeStyle(style), swells);
  const { width, height } = frame.geo;
  // Level 1 is the coast, the bound between land at 0 or less and water, and so needs no contour.
  // The 2000 of the table is the one marked as major.
  const lines = { levels: level === 1 ? [] : [level], major: [level === 2000 ? 1 : 0] };
  const paint = { ...frame.paint, ...NO_RULING, lines: lines.levels, linesMajor: lines.major };
  const nothing: Rgba = [0, 0, 0, 0];
  // The line that a case is not about is made transparent, or its ink would be counted as stray.
  const coast = level === 1 ? frame.paint.coast : nothing;
  const inkCoast = level === 1 ? ([0, 0, 0, 255] as const) : nothing;
  const drawn = { ...paint, coast, ...(paint.eng && { eng: { ...paint.eng, ...lines, inkCoast } }) };
  const bare = {
    ...paint,
    lines: [],
    coast: nothing,
    ...(paint.eng && { eng: { ...paint.eng, levels: [], inkCoast: nothing } }),
  };
  const ground = pixelsOf(frame, mosaics, bare);
  // A pixel is inked where the picture with the line differs from the one without; comparing with
  // a fixed ink would miss the half-covered edges.
  const isInked = pixelsOf(frame, mosaics, drawn).map((pixel, at) => (pixel === ground[at] ? 0 : 1));

  const line = traced(frame, referenceField(frame, mosaics), level);
  const isNearLine = new Uint8Array(width * height);
  let missing = 0;
  // Two checks in one walk: the square about each traced point is marked as a place where ink may
  // lie, and the same square is searched for ink.
  for (const [x, y] of line) {
    let hasInk = false;
    for (let py = Math.max(0, Math.ceil(y - NEAR)); py <= Math.min(height - 1, y + NEAR); py += 1) {
      for (let px = Math.max(0, Math.ceil(x - NEAR)); px <= Math.min(width - 1, x + NEAR); px += 1) {
        isNearLine[py * width + px] = 1;
        hasInk ||= isInked[py * width + px] === 1;
      }
    }
    // Close to the frame's edge the ink for a point may fall outside the picture, so a point at x
    // = 2.5 is not asked for any.
    const isInside = x > NEAR && y > NEAR && x < width - NEAR && y < height - NEAR;
    if (isInside && !hasInk) missing += 1;
  }
  const stray = isInked.filter((inked, at) => inked === 1 && isNearLine[at] === 0).length;
  // Without a line both counts would be 0 and prove nothing, so the tracer must have found a long
  // one.
  expect(line.length).toBeGreaterThan(200);
  expect({ missing, stray }).toEqual({ missing: 0, stray: 0 });
});

test.each<[string, Partial<ChartStyle>]>([
  ["standard", {}],
  ["engraved", ENGRAVED],
])("strips and parts join to the whole picture: %s", (_, style) => {
  const ground = (lon: number, lat: number) => {
    const cm = swells(lon, lat);
    if (lat < 46.8295 && lon < -29.9935) return UNKNOWN;
    return lat > 46.8305 && cm < 0 ? FREE_E0 + Math.round(3 * cm) : cm;
  };
  // The ground brings missing data, unsurveyed water, land and surveyed water into one small
  // picture, so that joins run through all of them.
  const made = madeFrame(
    madeCamera({ width: 150, height: 100 }),
    madeStyle({ ...style, contours: { intervalM: 2 } }),
    ground,
  );
  const frame = { ...made.frame, geo: { ...made.frame.geo, ext: 3, hatch: 4, rule: 5 } };
  const whole = paintStrip(frame, made.mosaics, 0, 100, true);
  const colours = wordsOf(whole);
  // Guards against a picture too plain to show a bad join.
  expect(new Set(colours).size).toBeGreaterThan(20);
  expect(whole.field).toEqual(referenceField(frame, made.mosaics));
  // The strips start at multiples of 8 because `bits` has a row for each 8 pixel rows. Strips
  // meeting at row 44 would both report the blocks of rows 40 to 47, and the joined list would be
  // too long.
  const strips = [
    [0, 40],
    [40, 48],
    [48, 100],
  ].map(([row0 = 0, row1 = 0]) => paintStrip(frame, made.mosaics, row0, row1, true));
  for (const key of ["rgba", "bits", "field", "land"] as const) {
    expect(strips.flatMap((strip) => [...(strip[key] ?? [])])).toEqual([...(whole[key] ?? [])]);
  }
  const part = subFrame(frame, 31, 97, 20, 61);
  const { width, height } = part.frame.geo;
  const cut = wordsOf(paintStrip(part.frame, made.mosaics, 0, height));
  // Finds the same pixel in the whole picture: with a part 66 wide, `at` = 68 is row 1, column 2,
  // to which the part's own corner is added.
  const expected = cut.map(
    (_pixel, at) => colours[(part.y + Math.floor(at / width)) * 150 + part.x + (at % width)] ?? 0,
  );
  expect(cut).toEqual(expected);
});

/** A picture for which each pixel's own depth was told, and what is not the same where one may stand for many. */
function withEachDepth(frame: ChartFrame, mosaics: readonly Mosaic[]) {
  // Asking for the field makes the painter work out each pixel's depth, and leaving it out lets it
  // take the short way. Colours, missing blocks and land must agree, and what is returned of them
  // is the values that do not.
  const [painted = [], plain = []] = [true, false].map((withField) => {
    const strip = paintStrip(frame, mosaics, 0, frame.geo.height, withField);
    return [wordsOf(strip), Int32Array.from(strip.bits), Int32Array.from(strip.land ?? [])];
  });
  const differing = painted.flatMap((values, k) => [...values.filter((value, at) => value !== plain[k]?.[at])]);
  return { colours: new Set(painted[0]), differing };
}

test.each<[string, Partial<ChartStyle>, number, number]>([
  ["standard", { shiftM: 0.7 }, 13, 0],
  ["standard, turned", {}, 13.6, 50],
  ["standard, over imagery", { cover: "all" }, 12.3, 0],
  ["engraved", ENGRAVED, 13, 0],
  ["engraved, turned", { ...ENGRAVED, freeShelf: true }, 14.2, -20],
])("where nothing changes one depth stands for all, and the picture is the same: %s", (_, style, zoom, bearing) => {
  // Keeps the pattern the same size on screen at each zoom: at 14 the offsets are doubled, since a
  // degree takes up twice the pixels.
  const scale = 2 ** (zoom - 13);
  const ground = (lon: number, lat: number) => {
    const [east, north] = [(lon + 29.993) * scale, (lat - 46.83) * scale];
    // A third of the offset stretches the swells threefold, which leaves wide stretches where
    // nothing changes and the short way can be taken.
    const cm = swells(-29.993 + east / 3, 46.83 + north / 3);
    if (east > 0.017 && north > 0.004) return UNKNOWN;
    if (east < -0.01)
      return cm > 100 ? FREE_LAND : FREE_E0 + Math.round(6 * Math.min(0, cm - 100)) - (north > 0 ? 0 : FREE_CLEAR_Q);
    // Quays, with deep water beside them.
    return north < -0.002 ? (Math.sin(lon * 1500) * Math.cos(lat * 2500) > 0.1 ? 300 : -12_500) : cm;
  };
  const cam = madeCamera({ width: 420, height: 260, zoom, bearing });
  const { frame, mosaics } = madeFrame(cam, madeStyle({ ...style, contours: { intervalM: 2 } }), ground);
  // Painted first with one set of mosaics, then with a second set in which the texels from -900 up
  // lie 40 lower, so contours come from other values than depths.
  for (const texels of [
    mosaics,
    [...mosaics, ...mosaics.map((mosaic) => mosaic.map((texel) => (texel < -900 ? texel : texel - 40)))],
  ]) {
    const { colours, differing } = withEachDepth(frame, texels);
    // A picture of few colours could agree by chance of being empty, so variety is asked for
    // first.
    expect(colours.size).toBeGreaterThan(20);
    expect(differing).toEqual([]);
  }
});

test.each<[string, Partial<ChartStyle>, number, number]>([
  ["standard", { shiftM: 0.7 }, 13, 0],
  ["standard, turned", { freeShelf: true }, 15.3, 3],
  ["engraved", ENGRAVED, 12, 0],
  ["engraved, turned", { ...ENGRAVED, freeShelf: true }, 14.6, -20],
])("where one depth stands for all, no single texel is overlooked: %s", (_, style, zoom, bearing) => {
  // Seeded with the zoom, so a failing case fails again with the same texels.
  const random = new SeededRandom(zoom);
  const cam = madeCamera({ width: 160, height: 100, zoom, bearing });
  const made = madeFrame(cam, madeStyle({ ...style, contours: { intervalM: 2 } }), () => 0);
  const { geo, data, paint } = made.frame;
  // About a dozen in view.
  const rare = 0.0005 * 4 ** Math.max(0, zoom - 13);
  const half = Int32Array.of(0, geo.cx, 0, 2 ** 30);
  // The values at which a colour or a line changes; a texel wrongly overlooked shows only where it
  // crosses one of them.
  const depths = [1, paint.vs, paint.shallow, ...(paint.eng?.levels ?? paint.lines).slice(0, 3)];
  const distances = [FREE_OCEAN_V, ...(paint.eng ? waterLevels(geo, paint.eng) : [])].filter((level) => level > 0);
  // The highest texels that are still so deep, or so far from land.
  const turning = [...depths.map((depth) => paint.shift - depth), ...distances.map((level) => FREE_E0 + 1 - level)];
  // Pairs each turning texel with a calm ground one below it, equal to it and one above it. With
  // no shift and a contour at 500, a calm -499 is just too shoal, and a single texel of -500 must
  // bring the line in.
  const grounds = [-1, 0, 1].flatMap((step) => turning.map((texel) => [texel, texel + step] as const));
  for (const [n, [texel, calm]] of grounds.entries()) {
    const odd = [texel, texel + 1, texel + 900, UNKNOWN, FREE_LAND, FREE_E0 - 300] as const;
    // Each call draws afresh, so a second set of mosaics has its odd texels in other places.
    const fill = () => made.mosaics.map((mosaic) => mosaic.map(() => (random.chance(rare) ? random.pick(odd) : calm)));
    // Goes round by three while the second set of mosaics comes at even `n`, so all six pairings
    // turn up: `n` = 4 has a loading area and two sets, `n` = 5 a failed area and one.
    const holes = [{}, { loading: half }, { failed: half }][n % 3];
    const frame = { ...made.frame, data: { ...data, ...holes } };
    const mosaics = [...fill(), ...(n % 2 === 0 ? fill() : [])];
    // The calm texel stands on both sides so that a failure tells which ground it was.
    expect([calm, withEachDepth(frame, mosaics).differing]).toEqual([calm, []]);
  }
});

/** Everywhere in the frame. */
function squareAbout({ data: { range } }: ChartFrame): Ring {
  // Reaches 9 beyond the range on each side, so that no edge of the cleared area comes into view.
  const [x0, x1, y0, y1] = range;
  return [
    [x0 - 9, y0 - 9],
    [x1 + 9, y0 - 9],
    [x1 + 9, y1 + 9],
    [x0 - 9, y1 + 9],
  ];
}

/**
 * Picks the expected colour from the frame's own paint, so the tests hold no copy of the palette.
 */
type Colour = (paint: PaintRecord) => Rgba | Rgb | undefined;

// The texels -199 and -200 lie on either side of a bound: a depth equal to `vs` is no longer very
// shallow.
test.each<[string, number, Colour, Colour]>([
  ["land", 300, ({ land }) => land, ({ eng }) => eng?.land],
  ["very shallow water", -199, ({ very }) => very, ({ eng }) => eng?.washVery],
  ["shallow water", -200, ({ shallowC }) => shallowC, ({ eng }) => eng?.washShallow],
  ["deep water", -500, ({ deep }) => deep, ({ eng }) => eng?.paper],
  ["unsurveyed water", FREE_E0 - FREE_Q_MAX, ({ free }) => free, ({ eng }) => eng?.free],
  ["open ocean", FREE_E0 - FREE_Q_MAX - FREE_OCEAN_Q, ({ freeOcean }) => freeOcean, ({ eng }) => eng?.freeOcean],
  ["cleared water", FREE_E0 - FREE_Q_MAX - FREE_CLEAR_Q, () => [0, 0, 0, 0], () => [0, 0, 0, 0]],
])("%s has its colour in both looks", (_, texel, standard, engraved) => {
  for (const [style, colour] of [
    [{ freeShelf: true }, standard],
    [{ ...ENGRAVED, freeShelf: true }, engraved],
  ] as const) {
    const { frame, mosaics } = madeFrame(madeCamera({ width: 16, height: 16 }), madeStyle(style), () => texel);
    const pixels = new Set(pixelsOf(frame, mosaics, NO_RULING));
    // One colour for the whole picture, which also shows that even ground draws no stray line.
    expect([...pixels]).toEqual([packed(colour(frame.paint) ?? [])]);
  }
});

test.each<[string, Partial<ChartStyle>, Colour, Colour]>([
  ["standard", {}, ({ shallowC }) => shallowC, ({ deep }) => deep],
  ["engraved", ENGRAVED, ({ eng }) => eng?.washShallow, ({ eng }) => eng?.paper],
])("shallow water has its colour up to its smoothed contour: %s", (_, style, shallow, deep) => {
  // Deeper from west to east, in bends.
  const slope = (lon: number, lat: number) => -500 - 50_000 * (lon + 29.993) - 60 * Math.sin(lat * 5000);
  const { frame, mosaics } = madeFrame(madeCamera({ width: 96, height: 64 }), madeStyle(style), slope);
  // Smoothed depths are 110 less than the real ones, so their contour lies further out. Water 50
  // deeper than the shallow bound is 60 short of it when smoothed, and must still get the shallow
  // colour.
  const smoothed = mosaics.map((mosaic) => mosaic.map((texel) => texel + 110));
  const pixels = pixelsOf(frame, [...mosaics, ...smoothed], NO_RULING);
  const names = new Map(
    [shallow, deep].map((colour, k) => [packed(colour(frame.paint) ?? []), ["shallow", "deep"][k]]),
  );
  // Shortens each row to its runs of colour, with anything that is neither fill named a line. A
  // strip of deep colour before the contour would give "shallow deep line deep".
  const rows = Array.from({ length: 64 }, (_row, y) => {
    const row = Array.from(pixels.subarray(96 * y, 96 * (y + 1)), (pixel) => names.get(pixel) ?? "line");
    return row.filter((name, x) => name !== row[x - 1]).join(" ");
  });
  expect([...new Set(rows)]).toEqual(["shallow line deep"]);
});

/** Surveyed water of one depth, and beside it another texel. */
function border(style: Partial<ChartStyle>, beside: number, depth = -3000) {
  const isWest = (lon: number) => lon < -29.993;
  return madeFrame(madeCamera({ width: 96, height: 64 }), madeStyle(style), (lon) => (isWest(lon) ? depth : beside));
}

test("surveyed water ends in a dashed seam, and its contours end before it", () => {
  const { frame, mosaics } = border({}, FREE_E0 - 400);
  const pixels = pixelsOf(frame, mosaics, NO_RULING);
  const { deep, free } = frame.paint;
  // What is neither of the two fills must be the seam, as the ruling is off.
  const others = [...pixels.keys()].filter((at) => ![packed(deep), packed(free)].includes(pixels[at] ?? 0));
  expect(new Set(others.map((at) => at % 96)).size).toBe(1);
  expect(new Set(others.map((at) => pixels[at])).size).toBe(1);
  // Dashes of 7 pixels and gaps of 5.
  expect(others.length).toBeGreaterThan(64 / 2);
  // Seven pixels in twelve over 64 rows make about 37, well between the bounds of 32 and 44.8,
  // wherever the first dash begins.
  expect(others.length).toBeLessThan(64 * 0.7);
  // Without the seam just the two fills remain, so no contour was drawn along the sudden change of
  // values.
  expect(new Set(pixelsOf(frame, mosaics, { ...NO_RULING, seamR: 0 })).size).toBe(2);
});

test.each([
  ["surveyed", -3000, [96 / 7, 0]],
  ["unsurveyed", FREE_E0 - 400, [96 / 7, 96 / 7]],
])("%s water is ruled; official charts that clear an area cover it themselves", (_, texel, perRow) => {
  for (const bearing of [0, 40]) {
    const { frame, mosaics } = madeFrame(madeCamera({ width: 96, height: 64, bearing }), madeStyle(), () => texel);
    // The same water is painted with and without an area cleared by official charts that covers
    // the whole frame.
    const clears = [[[squareAbout(frame)]]];
    const [open, cleared] = [frame, { ...frame, data: { ...frame.data, clears } }].map((each) => {
      const pixels = pixelsOf(each, mosaics);
      const bare = pixelsOf(each, mosaics, NO_RULING);
      return pixels.filter((pixel, at) => pixel !== bare[at]).length / 64;
    });
    expect(open).toBeCloseTo(perRow[0] ?? 0, 0);
    expect(cleared).toBeCloseTo(perRow[1] ?? 0, 0);
  }
});

test("missing data is hatched, and takes no line", () => {
  const { frame, mosaics } = border({}, UNKNOWN);
  const strip = paintStrip(frame, mosaics, 0, 64);
  const pixels = wordsOf(strip);
  const stripe = (x: number, y: number) => pixels[y * 96 + x] === packed(frame.paint.hatchStripe);
  expect([60, 61, 62, 63, 64, 65, 66, 67, 68, 69].filter((x) => stripe(x, 9))).toHaveLength(frame.paint.hatchS);
  // Stripes move one column to the right with each row down, as the pattern depends on `x` - `y`.
  for (const x of [60, 65, 69]) expect(stripe(x + 1, 10)).toBe(stripe(x, 9));
  // Twelve blocks span the 96 pixels. The sixth, columns 40 to 47, is already marked, since one
  // pixel without data is enough.
  expect([...strip.bits.subarray(0, 12)]).toEqual([0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1]);
  expect(strip.hasUnknown).toBe(true);
});

test("engraved contours run on to where the data ends, and leave out what is smaller than a pencil's point", () => {
  const cases = [
    ["a shoal within the ring", 1.2, false],
    ["a larger one", 12, true],
  ] as const;
  for (const [name, radius, isDrawn] of cases) {
    const { frame, mosaics } = madeFrame(madeCamera({ width: 64, height: 64 }), madeStyle(ENGRAVED), () => -1200);
    const { w = 0, h = 0 } = frame.data.mosaics[0] ?? {};
    for (let at = 0; at < w * h; at += 1) {
      // Raises a round shoal from -1200 to -900 in the middle of the mosaic, so that the contour
      // at 1000 passes round it. A radius of 1.2 takes in little more than the middle texel.
      const distance = Math.hypot((at % w) - w / 2, Math.floor(at / w) - h / 2);
      if (distance < radius && mosaics[0]) mosaics[0][at] = -900;
    }
    const colours = new Set(pixelsOf(frame, mosaics, NO_RULING));
    expect([name, colours.size > 1]).toEqual([name, isDrawn]);
  }
});

test("the engraver's lines follow the shore of unsurveyed water at their distances", () => {
  // Gives pixels for this test's use: the world is 2 ** 14 * 256 of them wide, so 0.001 degrees is
  // about 11.7.
  const metres = (lon: number) => ((lon + 29.993) * 2 ** 14 * 256) / 360;
  // Land lies to the east and unsurveyed water to the west, its texels falling by 64 for each
  // pixel from the shore until `FREE_Q_MAX`: ten pixels out is `FREE_E0` - 640.
  const ground = (lon: number) =>
    metres(lon) > 0 ? 300 : FREE_E0 - Math.min(FREE_Q_MAX, Math.round(-64 * metres(lon)));
  const { frame, mosaics } = madeFrame(madeCamera({ width: 128, height: 40 }), madeStyle(ENGRAVED), ground);
  const row = pixelsOf(frame, mosaics, NO_RULING).subarray(20 * 128, 21 * 128);
  const paper = packed(frame.paint.eng?.paper ?? []);
  // The shore lies between columns 63 and 64, so column 60 is 3.5 pixels away. Nearer columns are
  // left out because the coast has its own ink there.
  const inked = [...row.keys()].filter((x) => x <= 60 && row[x] !== paper).map((x) => 63.5 - x);
  const { waterPx = [] } = frame.paint.eng ?? {};
  // Checked both ways: each distance of the paint has ink within a pixel of it, and no ink lies
  // more than two pixels from such a distance.
  for (const distance of waterPx) expect(inked.some((at) => Math.abs(at - distance) <= 1)).toBe(true);
  for (const at of inked) expect(waterPx.some((distance) => Math.abs(at - distance) <= 2)).toBe(true);
});
