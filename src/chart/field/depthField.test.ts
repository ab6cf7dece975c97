/*
 * Builds small made-up charts and compares the depth of each pixel with a rule or a plain number.
 * Rough ground is checked against `plainField`, uniform ground by `fieldAt` at the frame's centre,
 * and lone texels are written straight into a finished mosaic. Those writes must come before the
 * field is computed, since a scratch keeps what it finds out about the texels. Heights go in
 * upwards and depths come out downwards, so -700 reads back as 700.
 */
import { expect, test } from "vitest";
import { officialRow, surveyRow } from "../../../test/made/madeChart.ts";
import { madeCamera, madeFrame, madeStyle } from "../../../test/made/madeFrame.ts";
import { plainField } from "../../../test/made/plainField.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { FREE_CLEAR_Q, FREE_E0, FREE_LAND, FREE_OCEAN_Q } from "../depthCodes.ts";
import { marginOf } from "../frame/frameGeometry.ts";
import { fieldLevels } from "../style/paintRecord.ts";
import { subFrame } from "./cameraGeometry.ts";
import { cropMosaicRows } from "./cropMosaics.ts";
import { fieldAt, referenceField } from "./depthField.ts";
import { LOADING, OUTSIDE, UNKNOWN } from "./fieldCodes.ts";
import { PainterScratch } from "./painterScratch.ts";

const BAY = [12, 1706, 1443] as const;

/** A rough shore with rocks, holes, unsurveyed and cleared water, and land without heights. */
function roughFrame(seed: number, zoom: number, bearing: number) {
  const random = new SeededRandom(seed);
  const rows = [surveyRow([9, 213, 180], { maxzoom: 13 }), officialRow(BAY, 1, { maxzoom: 14, complete: false })];
  const cam = madeCamera({ width: 46, height: 34, zoom, bearing, lon: -30.0587, lat: 46.8 });
  return madeFrame(
    cam,
    madeStyle({ shiftM: 0.7 }),
    (lon, lat, zs) => {
      // Degrees are scaled by the zoom, so hills and shores keep about the same size in pixels at
      // each zoom tested.
      const [east, north] = [(lon + 30.0587) * 2 ** zoom, (lat - 46.8) * 2 ** zoom];
      const chance = random.next();
      // Both random numbers are drawn before the first return: a texel uses two whichever branch
      // it takes, so changing one branch leaves the ground elsewhere as it was.
      const height = 350 * Math.sin(east / 7 + north / 11) + (random.next() - 0.5) * 200;
      if (chance < 0.01) return UNKNOWN;
      if (chance > 0.99) return height + 900;
      if (north < -0.3 * 40 && height < -50) {
        return FREE_E0 - Math.round(-9 * height) - (east > 3 ? FREE_CLEAR_Q : 0) - (zs < 9 ? FREE_OCEAN_Q : 0);
      }
      return north < -12 && height > 100 ? FREE_LAND : height;
    },
    { rows },
  );
}

test.each([
  [1, 13, 0],
  [2, 12.4, 0],
  [3, 13.2, 33],
  [4, 15.3, -140],
  [5, 14.1, 90],
  [6, 16, 0],
])("the field of rough ground follows its rule (seed %d, zoom %d, turned by %d)", (seed, zoom, bearing) => {
  const { frame, mosaics } = roughFrame(seed, zoom, bearing);
  const levels = [...fieldLevels(frame.paint)];
  for (const line of [false, true]) {
    // Eight pixels of margin on each side make 62 * 50 = 3100 flags, one for each value of the
    // field.
    const held = new Uint8Array((46 + 16) * (34 + 16));
    const expected = plainField(frame, mosaics, levels, line);
    expect(referenceField(frame, mosaics, held, line)).toEqual(expected.field);
    expect(held).toEqual(expected.held);
  }
});

const SPAN = 2 ** 30;
const EVERYWHERE = Int32Array.of(0, SPAN, 0, SPAN);
const CORNERS = [
  [0, 0],
  [SPAN, 0],
  [SPAN, SPAN],
  [0, SPAN],
] as const;
const WORLD = [[[CORNERS]]];
/**
 * 499 from the shore is stored as a nominal depth of one more, so the field should hold 2 ** 28 +
 * 500.
 */
const FREE = FREE_E0 - 499;

// The rows with holes pin down an order: a real depth stays, then loading wins over failed, and
// failed over what is left to the official chart.
test.each([
  ["a hole in complete data stays one", UNKNOWN, {}, UNKNOWN],
  ["elsewhere the base layer fills it", UNKNOWN, { cores: Int32Array.of() }, 2000],
  ["in part of a tile, point by point", UNKNOWN, { cores: Int32Array.of(0, 1, 0, 1) }, 2000],
  ["unsurveyed water", FREE, {}, 2 ** 28 + 500],
  ["is not shown while tiles are loading", FREE, { loading: EVERYWHERE, failed: EVERYWHERE }, LOADING],
  ["nor where they failed", FREE, { failed: EVERYWHERE }, UNKNOWN],
  ["a depth is", -700, { loading: EVERYWHERE, failed: EVERYWHERE }, 700],
  ["a hole is left to the official chart", UNKNOWN, { clears: WORLD }, OUTSIDE],
  ["but not where reads failed", UNKNOWN, { clears: WORLD, failed: EVERYWHERE }, UNKNOWN],
  ["the world ends", -700, { worldY: [-1, 0] as const }, OUTSIDE],
])("%s", (_, texel, data, expected) => {
  // Only mosaics of zoom 8 and less hold -2000, so an expected 2000 shows that the base layer was
  // read.
  const { frame, mosaics } = madeFrame(madeCamera(), madeStyle(), (_lon, _lat, zs) => (zs > 8 ? texel : -2000), {
    data,
  });
  const { cx, cy } = frame.geo;
  expect(fieldAt(new PainterScratch(frame, mosaics), cx, cy)).toBe(expected);
});

test("the world's first row is sampled, the first one beyond it is not", () => {
  const { frame, mosaics } = madeFrame(madeCamera(), madeStyle(), () => -700);
  const { cx, cy } = frame.geo;
  // The world's range includes its start but not its end: one row of 4096 quanta reaches from `cy`
  // to `cy + 4095`.
  const scratch = new PainterScratch({ ...frame, data: { ...frame.data, worldY: [cy, cy + 4096] } }, mosaics);
  expect([cy - 1, cy, cy + 4095, cy + 4096].map((y) => fieldAt(scratch, cx, y))).toEqual([OUTSIDE, 700, 700, OUTSIDE]);
});

test("parts of a frame, cut out with the texels that they need, have the depths of the whole", () => {
  for (const bearing of [0, 40]) {
    const { frame, mosaics } = roughFrame(7, 14.2, bearing);
    const across = frame.geo.width + 2 * marginOf(frame.geo);
    const whole = referenceField(frame, mosaics);
    // Odd sizes in an even frame get widened: columns 3 to 20 become 3 to 21, and 9 to 46 become 8
    // to 46 as there is no room on the right. Hence `x` and `y` are used below, not `x0` and `y0`.
    for (const [x0, x1, y0, y1] of [
      [0, 46, 8, 16],
      [3, 20, 0, 11],
      [9, 46, 21, 34],
    ] as const) {
      const cropped = cropMosaicRows(frame, mosaics, y0, y1);
      const { frame: part, x, y } = subFrame(cropped.frame, x0, x1, y0, y1);
      const field = referenceField(part, cropped.mosaics);
      const partAcross = part.geo.width + 16;
      // Part and whole have the same margin, so it cancels out and shifting by `x` and `y` alone
      // finds the same pixel in both.
      const expected = field.map(
        (_, at) => whole[(y + Math.floor(at / partAcross)) * across + x + (at % partAcross)] ?? 0,
      );
      expect(field).toEqual(expected);
    }
  }
});

// At zoom 12 in a frame of zoom 14 a pixel steps 2 ** (14 - 12 - 1) = 2 pixels of the frame's
// zoom, so plain sampling could step past the rock.
test("a rock that no texel about it overtops keeps its own depth, however small it is drawn", () => {
  const { frame, mosaics } = madeFrame(madeCamera({ zoom: 12, width: 64, height: 48 }), madeStyle(), () => -3000, {
    z: 14,
  });
  const { w = 0, h = 0 } = frame.data.mosaics[0] ?? {};
  mosaics[0]?.fill(-150, (h / 2) * w + w / 2, (h / 2) * w + w / 2 + 1);
  const held = new Uint8Array((64 + 16) * (48 + 16));
  const field = referenceField(frame, mosaics, held);
  // Blending with the -3000 around it would give something deeper than 150, so an exact 150 marks
  // a pixel where the rock was held.
  const shoal = [...field.keys()].filter((at) => field[at] === 150);
  expect(shoal.length).toBeGreaterThan(0);
  expect(shoal.every((at) => held[at] === 1)).toBe(true);
});

test.each([
  ["a dry rock", 100],
  ["one just under water", -20],
])("%s keeps its whole texel, however closely one looks", (_, height) => {
  const cam = madeCamera({ zoom: 17, width: 64, height: 64 });
  const isRock = (lon: number, lat: number, zs: number) => {
    // Half a texel of the mosaic's own zoom; a degree of latitude spans more of the map than one
    // of longitude, hence the cosine below.
    const halfLon = 180 / (256 * 2 ** zs);
    const halfLat = halfLon * Math.cos((cam.lat * Math.PI) / 180);
    return Math.abs(lon - cam.lon) < halfLon && Math.abs(lat - cam.lat) < halfLat;
  };
  const { frame, mosaics } = madeFrame(cam, madeStyle(), (...place) => (isRock(...place) ? height : -3000), { z: 14 });
  const own = referenceField(frame, mosaics).filter((depth) => depth <= -height).length;
  // Sixteen pixels to a texel's side.
  expect(own).toBeGreaterThan(240);
  expect(own).toBeLessThan(300);
});

test("a reef of which the survey knows a single texel is drawn over the coarse layer's deep water", () => {
  const cam = madeCamera({ zoom: 15, width: 64, height: 64 });
  const { frame, mosaics } = madeFrame(cam, madeStyle(), (_lon, _lat, zs) => (zs > 8 ? UNKNOWN : -4000), {
    data: { cores: Int32Array.of() },
  });
  const own = frame.data.tileMosaic[0] ?? 0;
  const { w = 0, h = 0 } = frame.data.mosaics[own] ?? {};
  // The shifts keep row and column whole even for odd sides; half a row would move the index
  // sideways by half the width.
  mosaics[own]?.fill(-20, (h >> 1) * w + (w >> 1), (h >> 1) * w + (w >> 1) + 1);
  const field = referenceField(frame, mosaics);
  // Just two depths may appear: a value between them would mean that the reef had been blended
  // with the base layer.
  expect([...new Set(field)].toSorted((a, b) => a - b)).toEqual([20, 4000]);
  expect(field).toEqual(plainField(frame, mosaics, []).field);
});

test("a height among land without heights keeps its own", () => {
  const { frame, mosaics } = madeFrame(madeCamera({ width: 32, height: 32 }), madeStyle(), () => FREE_LAND);
  const { w = 0, h = 0 } = frame.data.mosaics[0] ?? {};
  mosaics[0]?.fill(2500, (h / 2) * w + w / 2, (h / 2) * w + w / 2 + 1);
  const field = referenceField(frame, mosaics);
  // Land counts as negative depth, so the highest ground is the smallest value.
  expect(Math.min(...field)).toBe(-2500);
  expect(field).toEqual(plainField(frame, mosaics, []).field);
});
