/*
 * Checks what is carried over when the chart moves or its data change: the strips left to paint,
 * the pixels moved in place, the new frame laid on the old one's pixels, and the mosaic blocks to
 * upload. One sign rule runs through all of it: (x, y) in the new is (x + dx, y + dy) in the old.
 * The memo test depends on the order of its calls, as each answer is compared with the copy kept
 * from the one before.
 */
import { describe, expect, test } from "vitest";
import { madeCamera, madeFrame, madeStyle } from "../../../test/made/madeFrame.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { samplePos } from "../frame/frameGeometry.ts";
import type { SampledFrame } from "../frame/plannedFrame.ts";
import { DataShiftMemo, diffMosaic, type PlacedMosaic } from "./dataShift.ts";
import { movePixels, reuseKey, shiftOnto, uncoveredStrips } from "./frameShift.ts";

const strips = (width: number, height: number, dx: number, dy: number) =>
  uncoveredStrips({ width, height }, dx, dy).map(({ x0, x1, y0, y1 }) => [x0, x1, y0, y1]);

// By 10, -3 the old picture covers x 0 to 990 and y 3 to 800, which leaves three full rows on top
// and ten columns beside. By 1000 nothing is covered, so the whole picture comes back as one
// rectangle.
test.each([
  [
    10,
    -3,
    [
      [0, 1000, 0, 3],
      [990, 1000, 3, 800],
    ],
  ],
  [
    -4,
    5,
    [
      [0, 1000, 795, 800],
      [0, 4, 0, 795],
    ],
  ],
  [0, 0, []],
  [1000, 0, [[0, 1000, 0, 800]]],
])("after a pan by %d, %d the strips that came into view are left to paint", (dx, dy, expected) => {
  expect(strips(1000, 800, dx, dy)).toEqual(expected);
});

// Both signs of dy are needed because rows are copied downwards for one and upwards for the other;
// the wrong order would read rows already overwritten.
test.each([
  [3, 2],
  [-3, 2],
  [3, -2],
  [-3, -2],
  [0, -1],
])("pixels move in place by %d, %d", (dx, dy) => {
  const [w, h] = [11, 9];
  // 198 bytes, so no value repeats and a byte from the wrong place shows.
  const pixels = Uint8Array.from({ length: w * h * 2 }, (_, i) => i);
  const before = pixels.slice();
  movePixels(pixels, 2, w, h, dx, dy);
  for (let y = 0; y < h; y += 1) {
    for (let x = 0; x < w; x += 1) {
      const [fromX, fromY] = [x + dx, y + dy];
      // A pixel whose source lies outside the old picture keeps what it had.
      const from = fromX >= 0 && fromX < w && fromY >= 0 && fromY < h ? fromY * w + fromX : y * w + x;
      expect(pixels[2 * (y * w + x) + 1]).toBe(before[2 * from + 1]);
    }
  }
});

describe("a picture follows the last one", () => {
  const frameAt = (fields: Parameters<typeof madeCamera>[0], style = {}) =>
    madeFrame(madeCamera(fields), madeStyle(style), () => -1000).frame;
  const old = frameAt({ bearing: 20 });
  const placeOf = ({ geo, data: { vx, vy } }: typeof old) => ({ geo, vx, vy });

  test("on the old one's pixels, with its hatching", () => {
    const next = frameAt({ bearing: 20, lon: -29.9935, lat: 46.8303 });
    expect(reuseKey(next)).toBe(reuseKey(old));
    const shift = shiftOnto(placeOf(old), next);
    if (!shift) throw new Error("not moved");
    const { geo, dx, dy } = shift;
    // Each frame counts positions from its own vx and vy, so their difference must be added before
    // samples can be compared.
    const [kx, ky] = [next.data.vx - old.data.vx, next.data.vy - old.data.vy].map((texels) => texels * 4096);
    const [x, y] = samplePos(geo, 40, 50);
    expect([x + (kx ?? 0), y + (ky ?? 0)]).toEqual(samplePos(old.geo, 40 + dx, 50 + dy));
    expect(Math.hypot(geo.cx - next.geo.cx, geo.cy - next.geo.cy)).toBeLessThan(Math.hypot(geo.a, geo.c));
    const { hatchP, ruleP } = next.paint;
    // In JavaScript the remainder of a negative number is negative, hence the second remainder.
    expect([geo.hatch, geo.rule]).toEqual([
      (((dx - dy) % hatchP) + hatchP) % hatchP,
      (((dx + dy) % ruleP) + ruleP) % ruleP,
    ]);
  });

  test("but not when half of it is gone, nor in another style, zoom or release", () => {
    expect(shiftOnto(placeOf(old), frameAt({ bearing: 20, lon: -29.96 }))).toBeNull();
    const others = [frameAt({ bearing: 20 }, { night: true }), frameAt({ bearing: 20, zoom: 13.1 }), frameAt({})];
    const release = { ...old, data: { ...old.data, version: "next" } };
    for (const other of [...others, release]) expect(reuseKey(other)).not.toBe(reuseKey(old));
  });
});

const rough = (w: number, h: number, seed = 1) => {
  const random = new SeededRandom(seed);
  return Int32Array.from({ length: w * h }, () => random.whole(-5000, 0));
};

test("a moved mosaic lists the blocks that came into view, and those that changed", () => {
  const ground = rough(320, 200);
  // Cuts a window 256 texels wide from ground 320 wide, so two cuts agree wherever they overlap.
  const cut = (x: number): PlacedMosaic => {
    const texels = Int32Array.from(
      { length: 256 * 200 },
      (_, i) => ground[Math.floor(i / 256) * 320 + x + (i % 256)] ?? 0,
    );
    return { zs: 12, x, y: 0, w: 256, h: 200, texels };
  };
  const next = cut(64);
  // Four blocks to a row: the last column would need old texels 256 to 320, which the old mosaic
  // lacks.
  expect(diffMosaic(next, cut(0))).toEqual({ dx: 64, dy: 0, blocks: [3, 7, 11, 15] });
  // Column 130 and row 70 lie in block 1 * 4 + 2 = 6.
  next.texels[70 * 256 + 130] = 1;
  expect(diffMosaic(next, cut(0)).blocks).toEqual([3, 6, 7, 11, 15]);
  // What is known to be the same is not compared.
  expect(diffMosaic(next, cut(0), () => true).blocks).toEqual([3, 7, 11, 15]);
});

test("each data set tells what it builds on; what is lent is not written over", () => {
  const memo = new DataShiftMemo(40);
  const mosaics = [{ zs: 12, x0: 0, y0: 0, w: 128, h: 64 }];
  const frame = { z: 12, vx: 0, vy: 0, mosaics } as unknown as SampledFrame;
  const built = { of: "chart", mosaics: [] };
  const texels = rough(128, 64);
  expect(memo.lend()).toBeNull();
  // The number is raised before it is given out, so 40 yields 41.
  expect(memo.next(frame, { mosaics: [texels], built }, null)).toEqual({ base: null, seq: 41, mosaics: [null] });

  // Never given back, so the next call must leave these arrays alone.
  const lent = memo.lend();
  const other = rough(128, 64, 2);
  expect(memo.next(frame, { mosaics: [other], built }, null)).toEqual({
    base: 41,
    seq: 42,
    mosaics: [{ dx: 0, dy: 0, blocks: [0, 1] }],
  });
  // The next build ended the loan's validity, yet its texels are still the first ones.
  expect([lent?.current(), lent?.mosaics[0]]).toEqual([false, texels]);
  memo.reset();
  expect(memo.next(frame, { mosaics: [texels] }, null)).toMatchObject({ base: null, mosaics: [null] });
});
