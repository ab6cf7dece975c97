// The depth field by its rule alone, one pixel after the other: no run, no flag and no shortcut. Slow, and so a witness
// for the one that paints.
import { BIAS, FREE_CLEAR_Q, FREE_E0, FREE_LAND, UNKNOWN } from "../../src/chart/depthCodes.ts";
import { inClear, inCore, inRects } from "../../src/chart/depthSample.ts";
import type { ChartFrame } from "../../src/chart/field/chartFrame.ts";
import { marginOf, samplePos } from "../../src/chart/frame/frameGeometry.ts";
import type { Mosaic } from "../../src/chart/frame/plannedFrame.ts";

const LOADING = UNKNOWN + 2;
const OUTSIDE = UNKNOWN + 1;
/**
 * A binomial row with the sum 64, used both across and down, so a full window of 7 by 7 weighs
 * 4096.
 */
const SHORE = [1, 6, 15, 20, 15, 6, 1];

interface Place {
  readonly value: number;
  readonly held: boolean;
}

const nothing: Place = { value: UNKNOWN, held: false };
const isPlain = (texel: number): boolean => texel > FREE_E0 && texel < FREE_LAND;
/**
 * Both ends are included: range(-1, 2) has four numbers.
 */
const range = (from: number, to: number): number[] => Array.from({ length: to - from + 1 }, (_, k) => from + k);
const sum = (values: readonly number[]): number => values.reduce((total, value) => total + value, 0);

/**
 * Weights of four neighbours for a place f / 256 of the way from the second to the third. The
 * third weight is what the others leave, so the sum is exactly 256 despite rounding: f = 0 gives
 * 43, 171, 42, 0.
 */
function cubicSpline(f: number): number[] {
  const b0 = Math.floor(((256 - f) ** 3 + 196608) / 393216);
  const b3 = Math.floor((f ** 3 + 196608) / 393216);
  const b1 = Math.floor((3 * f ** 3 - 1536 * f ** 2 + 67108864 + 196608) / 393216);
  return [b0, b1, 256 - b0 - b1 - b3, b3];
}

/**
 * Unlike the spline above, this passes through its samples: f = 0 gives 0, 256, 0, 0. Halfway it
 * gives -16, 144, 144, -16, and the negative ends can overshoot.
 */
function catmullRom(f: number): number[] {
  const c0 = -Math.floor((f * (f - 256) ** 2 + 65536) / 131072);
  const c3 = -Math.floor((f ** 2 * (256 - f) + 65536) / 131072);
  const c1 = Math.floor((3 * f ** 3 - 1280 * f ** 2 + 33554432 + 65536) / 131072);
  return [c0, c1, 256 - c0 - c1 - c3, c3];
}

/**
 * Here q counts from the middle sample, from -128 to 127. At q = 0 the weights are 32, 192, 32.
 */
function quadraticSpline(q: number): number[] {
  const w0 = Math.floor(((128 - q) ** 2 + 256) / 512);
  const w2 = Math.floor(((128 + q) ** 2 + 256) / 512);
  return [w0, 256 - w0 - w2, w2];
}

/**
 * Both arrays run row by row over the frame and its margin on all sides. `texels` goes by the same
 * index as `data.mosaics`. With `line` the surface is smoothed otherwise and nothing is held.
 */
export function plainField(
  frame: ChartFrame,
  texels: readonly Mosaic[],
  levels: readonly number[],
  line = false,
): { field: Int32Array; held: Uint8Array } {
  const { geo, data, paint } = frame;
  const { shift } = paint;
  const signs = texels.map(() => new Map<number, number | null>());

  const sample = (k: number, x: number, y: number): Place => {
    const mosaic = texels[k] ?? new Int32Array();
    const { zs = 0, x0 = 0, y0 = 0, w = 0, h = 0 } = data.mosaics[k] ?? {};
    const isInside = (i: number, j: number) => i >= 0 && j >= 0 && i < w && j < h;
    const at = (i: number, j: number) => (isInside(i, j) ? (mosaic[j * w + i] ?? UNKNOWN) : UNKNOWN);
    // Codes become elevations that can be blended. Land counts as 2000; a code 3 below FREE_E0
    // becomes shift - 4, which is a depth of 4.
    const elevation = (v: number) => (v >= FREE_LAND ? 2000 : v <= FREE_E0 ? shift - 1 - (FREE_E0 - v) : v);
    const hold = Math.ceil(geo.hold / 2 ** (data.z - zs));

    const shoreSign = (i: number, j: number): number | null => {
      const told = signs[k]?.get(j * w + i);
      if (told !== undefined) return told;
      const sign = at(i, j) === UNKNOWN ? null : signOf(i, j);
      signs[k]?.set(j * w + i, sign);
      return sign;
    };
    // Runs from -256, all land, to 256, all water. Unknown neighbours drop out of both sums; m
    // can't be zero because the middle texel is known. Rounding the size apart from the sign
    // treats both sides alike.
    const signOf = (i: number, j: number): number => {
      let g = 0;
      let m = 0;
      for (const r of range(-3, 3)) {
        for (const c of range(-3, 3)) {
          const v = at(i + c, j + r);
          if (v === UNKNOWN) continue;
          const weight = (SHORE[r + 3] ?? 0) * (SHORE[c + 3] ?? 0);
          m += weight;
          g += shift - v > 0 ? weight : -weight;
        }
      }
      return Math.sign(g) * Math.floor((Math.abs(g) * 512 + m) / (2 * m));
    };

    // Taking off half a texel measures from texel centres. A place 1.5 texels in gives 4096, so it
    // lies exactly on the centre of texel 1.
    const px = Math.floor(x / 2 ** (data.z - zs)) - 2048;
    const py = Math.floor(y / 2 ** (data.z - zs)) - 2048;
    const i = Math.floor(px / 4096) - x0;
    const j = Math.floor(py / 4096) - y0;
    // In the index of a corner, bit 0 means right and bit 1 means below; `isNear` and `isHigh`
    // rely on this order.
    const corners = [at(i, j), at(i + 1, j), at(i, j + 1), at(i + 1, j + 1)];
    if (!isInside(i, j) || !isInside(i + 1, j + 1)) return nothing;
    const [ox, oy] = [px & 4095, py & 4095];
    const isRock = (own: number) => shift - own < Math.max(paint.vs, 1);
    const isNear = (own: number, corner: number) => {
      const reach = isRock(own) ? Math.max(hold, 2048) : hold;
      return (corner & 1 ? 4096 - ox : ox) <= reach && (corner >> 1 ? 4096 - oy : oy) <= reach;
    };
    // Nothing is blended with an unknown corner. Only a shallow corner close by still speaks, and
    // the shallowest of them wins.
    if (corners.includes(UNKNOWN)) {
      const rocks = corners.filter((own, k) => !line && isPlain(own) && isRock(own) && isNear(own, k));
      return rocks.length > 0 ? { value: shift - Math.max(...rocks), held: true } : nothing;
    }
    const [fx, fy] = [ox >> 4, oy >> 4];
    const isCoded = !corners.every(isPlain);
    const [e00 = 0, e10 = 0, e01 = 0, e11 = 0] = corners.map(elevation);

    // The result is 16 times the scale of the signs. At 4096 either way the whole window is on one
    // side, so there is no shore to shape and null is given.
    const smoothedSign = (): number | null => {
      const window = range(-1, 2).map((r) => range(-1, 2).map((c) => shoreSign(i + c, j + r)));
      if (i < 1 || j < 1 || i + 2 >= w || j + 2 >= h || window.flat().includes(null)) return null;
      const rows = window.map((row) => sum(row.map((sign, c) => (cubicSpline(fx)[c] ?? 0) * ((sign ?? 0) + 256))));
      const s = Math.floor((sum(rows.map((row, r) => (cubicSpline(fy)[r] ?? 0) * row)) + 2048) / 4096) - 4096;
      return Math.abs(s) >= 4096 ? null : s;
    };
    // Keeps the depth on the side that s tells, between two bounds that depend on s. For s = 2048
    // the depth is held between 128 and 512; for s = 0 it becomes 0.
    const ramp = (t: number, s: number): number => {
      if (s > 0) return Math.max(Math.min(t, Math.floor((512 * s) / (4096 - s))), (s * (4096 - s)) >> 15);
      return Math.min(Math.max(t, -Math.floor((-32 * s * (16 - s)) / (4096 + s))), -((-s * (4096 + s)) >> 15));
    };
    // Marks positive depths that rest on coded corners. The added 2 ** 28 lifts them above the
    // limit by which `pixel` knows them.
    const tag = (t: number): number => {
      if (!isCoded || t <= 0) return t;
      return t + 2 ** 28 + (Math.min(...corners) <= FREE_E0 - FREE_CLEAR_Q ? 2 ** 29 : 0);
    };
    const mix = (a: number, b: number, f: number) => Math.floor((a * (256 - f) + b * f + 128) / 256);
    const between = mix(mix(e00 + BIAS, e10 + BIAS, fx), mix(e01 + BIAS, e11 + BIAS, fx), fy) - BIAS;

    if (line) {
      if (isCoded) return { value: tag(shift - between), held: false };
      const [a, b] = [i + (fx < 128 ? 0 : 1), j + (fy < 128 ? 0 : 1)];
      const nine = range(b - 1, b + 1).map((r) => range(a - 1, a + 1).map((c) => at(c, r)));
      let e = between;
      // Both sums round up and one is added, so the error makes the water shallower, not deeper.
      if (hold <= 2048 && nine.flat().every(isPlain)) {
        const across = quadraticSpline(fx - (a - i) * 256);
        const rows = nine.map((row) => Math.ceil(sum(row.map((v, c) => (across[c] ?? 0) * (v + BIAS))) / 256));
        const down = quadraticSpline(fy - (b - j) * 256);
        e = Math.ceil(sum(rows.map((row, r) => (down[r] ?? 0) * row)) / 256) - BIAS + 1;
      }
      const p = shift - e;
      const s = smoothedSign();
      if (s === null) return { value: p, held: false };
      return { value: Math.min(p, s > 0 ? Math.floor((512 * s) / (4096 - s)) : ramp(p, s)), held: false };
    }

    let z = between;
    const sixteen = range(j - 1, j + 2).map((r) => range(i - 1, i + 2).map((c) => at(c, r)));
    // Looks at the cell and its eight neighbours. With depths from 3 to 7, a level of 7 crosses
    // but one of 3 does not.
    const isCrossed = range(-1, 1).some((v) =>
      range(-1, 1).some((u) => {
        const cell = [at(i + u, j + v), at(i + u + 1, j + v), at(i + u, j + v + 1), at(i + u + 1, j + v + 1)];
        return levels.some((level) => shift - Math.max(...cell) < level && level <= shift - Math.min(...cell));
      }),
    );
    if (hold <= 2048 && sixteen.flat().every(isPlain) && isCrossed) {
      const rows = sixteen.map((row) =>
        Math.floor((sum(row.map((v, c) => (catmullRom(fx)[c] ?? 0) * (v + BIAS))) + 128) / 256),
      );
      const curved = Math.floor((sum(rows.map((row, r) => (catmullRom(fy)[r] ?? 0) * row)) + 128) / 256) - BIAS;
      // The curve may overshoot, so it is kept within the four corners.
      z = Math.min(Math.max(curved, Math.min(...corners)), Math.max(...corners));
    }
    const isHigh = (u: number, v: number, own: number) =>
      range(-1, 1).every((r) =>
        range(-1, 1).every((c) => {
          const other = at(i + u + c, j + v + r);
          return (other >= FREE_LAND ? 2000 : other) <= own;
        }),
      );
    // A near corner that no neighbour tops keeps its full height, which blending would have worn
    // down. Equal neighbours don't disqualify it.
    const high = corners.filter((own, k) => {
      return isNear(own, k) && isPlain(own) && own >= z && isHigh(k & 1, k >> 1, own);
    });
    const depth = shift - Math.max(z, ...high);
    const s = smoothedSign();
    const shaped = s === null ? depth : ramp(depth, s);
    // The ramp may make a held place shallower but never deeper.
    return { value: tag(high.length > 0 ? Math.min(depth, shaped) : shaped), held: high.length > 0 };
  };

  const pixel = (px: number, py: number): Place => {
    const [x, y] = samplePos(geo, px, py);
    if (y < data.worldY[0] || y >= data.worldY[1]) return { value: OUTSIDE, held: false };
    const [tx, ty] = [Math.floor(x / 2 ** 20) - data.ftx0, Math.floor(y / 2 ** 20) - data.fty0];
    const isServed = tx >= 0 && ty >= 0 && tx < data.ftw && ty < data.fth;
    let place = isServed ? sample(data.tileMosaic[ty * data.ftw + tx] ?? 0, x, y) : nothing;
    // The base mosaic fills in only outside the core.
    if (place.value === UNKNOWN && !inCore(data, x, y)) place = sample(data.base, x, y);
    // Only a known, unmarked depth is final here. Unknown and marked ones first give way to
    // loading and failed areas.
    if (place.value !== UNKNOWN && place.value < 2 ** 27) return place;
    if (inRects(data.loading, x, y)) return { value: LOADING, held: false };
    if (inRects(data.failed, x, y)) return nothing;
    return place.value === UNKNOWN && inClear(data, x, y) ? { value: OUTSIDE, held: false } : place;
  };

  const margin = marginOf(geo);
  // Index 0 is the pixel at (-margin, -margin).
  const across = geo.width + 2 * margin;
  const places = Array.from({ length: across * (geo.height + 2 * margin) }, (_, at) =>
    pixel((at % across) - margin, Math.floor(at / across) - margin),
  );
  return {
    field: Int32Array.from(places, ({ value }) => value),
    held: Uint8Array.from(places, ({ held }) => (held ? 1 : 0)),
  };
}
