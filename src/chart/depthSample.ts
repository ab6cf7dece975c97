// Reads one elevation out of a frame's mosaics. All in integers of 32 bits, so that every reader gets the same
// centimetre; and the top of a shoal is kept, for interpolation would smooth a rock away.
import { polysHold } from "../rings.ts";
import { BIAS, FREE_E0, FREE_LAND, FREE_LAND_ELEV, isClearFree, OUTSIDE, Q, UNKNOWN } from "./depthCodes.ts";
import { frameTileAt } from "./frame/framePlaces.ts";
import type { FrameGeo, GridSampler, Mosaic, MosaicLayout, RectTable, SampledFrame } from "./frame/plannedFrame.ts";

type GridFrame = GridSampler["frame"];

/** How far a point reading holds a high point, in quanta: half a texel's diagonal, plus one. */
export const NATIVE_TEXEL_HOLD = Math.ceil((Math.SQRT2 * Q) / 2) + 1;

const landElevation = (value: number): number => (value >= FREE_LAND ? FREE_LAND_ELEV : value);

/** Whether no texel about this one is higher than the value. */
export function highPoint(
  mosaic: Mosaic,
  { w, h }: Pick<MosaicLayout, "w" | "h">,
  i: number,
  j: number,
  value: number,
): boolean {
  const east = Math.min(i + 1, w - 1);
  const south = Math.min(j + 1, h - 1);
  for (let row = Math.max(j - 1, 0); row <= south; row++) {
    for (let col = Math.max(i - 1, 0); col <= east; col++) {
      // Codes of unknown and free water lie below every elevation.
      if (landElevation(mosaic[row * w + col] as number) > value) return false;
    }
  }
  return true;
}

/**
 * The elevation that one mosaic gives at a point: `UNKNOWN` where one of the four texels about it has none, or lies
 * outside the mosaic. Only with `freeKnown` free water is told as `FREE_E0`.
 */
export function sample(
  frame: SampledFrame,
  hold: number,
  mosaics: readonly Mosaic[],
  index: number,
  x: number,
  y: number,
  freeKnown = false,
): number {
  const layout = frame.mosaics[index];
  const mosaic = mosaics[index];
  if (!layout || !mosaic) return UNKNOWN;
  const { w, h } = layout;
  const dz = frame.z - layout.zs;
  // Half a texel back: the centres of texels now lie on whole texels.
  const xs = (x >> dz) - Q / 2;
  const ys = (y >> dz) - Q / 2;
  const i = (xs >> 12) - layout.x0;
  const j = (ys >> 12) - layout.y0;
  if (i < 0 || j < 0 || i + 1 >= w || j + 1 >= h) return UNKNOWN;

  const at = j * w + i;
  const nwCode = mosaic[at] as number;
  const neCode = mosaic[at + 1] as number;
  const swCode = mosaic[at + w] as number;
  const seCode = mosaic[at + w + 1] as number;
  const least = Math.min(nwCode, neCode, swCode, seCode);
  if (least <= FREE_E0) return freeKnown && !isClearFree(least) ? FREE_E0 : UNKNOWN;
  const nw = landElevation(nwCode);
  const ne = landElevation(neCode);
  const sw = landElevation(swCode);
  const se = landElevation(seCode);
  // Level ground, and most of an uncertainty layer: there is nothing to hold or to interpolate.
  if (nw === ne && nw === sw && nw === se) return nw;

  const ox = xs & (Q - 1);
  const oy = ys & (Q - 1);
  const reach = (hold + (1 << dz) - 1) >> dz;
  const west = ox <= reach;
  const east = Q - ox <= reach;
  const north = oy <= reach;
  const south = Q - oy <= reach;
  const peak = Math.max(nw, ne, sw, se);
  // A corner that is land has another code than the elevation it counts as.
  if (
    (north && west && nwCode === peak && highPoint(mosaic, layout, i, j, peak)) ||
    (north && east && neCode === peak && highPoint(mosaic, layout, i + 1, j, peak)) ||
    (south && west && swCode === peak && highPoint(mosaic, layout, i, j + 1, peak)) ||
    (south && east && seCode === peak && highPoint(mosaic, layout, i + 1, j + 1, peak))
  ) {
    return peak;
  }

  const fx = ox >> 4;
  const fy = oy >> 4;
  const northern = ((nw + BIAS) * (256 - fx) + (ne + BIAS) * fx + 128) >> 8;
  const southern = ((sw + BIAS) * (256 - fx) + (se + BIAS) * fx + 128) >> 8;
  return ((northern * (256 - fy) + southern * fy + 128) >> 8) - BIAS;
}

/**
 * The highest texel that a reading at the point holds although others about it are unknown; `UNKNOWN` without one. A reef
 * that lies in unsurveyed water may be a single texel.
 */
function highestKnown(
  frame: SampledFrame,
  hold: number,
  mosaics: readonly Mosaic[],
  index: number,
  x: number,
  y: number,
): number {
  const layout = frame.mosaics[index];
  const mosaic = mosaics[index];
  if (!layout || !mosaic) return UNKNOWN;
  const { w, h } = layout;
  const dz = frame.z - layout.zs;
  const xs = (x >> dz) - Q / 2;
  const ys = (y >> dz) - Q / 2;
  const reach = (hold + (1 << dz) - 1) >> dz;
  let highest = UNKNOWN;
  for (let corner = 0; corner < 4; corner++) {
    const i = (xs >> 12) + (corner & 1) - layout.x0;
    const j = (ys >> 12) + (corner >> 1) - layout.y0;
    const isHeld =
      Math.abs((corner & 1) * Q - (xs & (Q - 1))) <= reach && Math.abs((corner >> 1) * Q - (ys & (Q - 1))) <= reach;
    if (!isHeld || i < 0 || j < 0 || i >= w || j >= h) continue;
    const code = mosaic[j * w + i] as number;
    if (code > FREE_E0 && code < FREE_LAND) highest = Math.max(highest, code);
  }
  return highest;
}

export function inRects(rects: RectTable | undefined, x: number, y: number): boolean {
  if (!rects) return false;
  for (let r = 0; r + 3 < rects.length; r += 4) {
    if (
      (rects[r] as number) <= x &&
      x < (rects[r + 1] as number) &&
      (rects[r + 2] as number) < y &&
      y <= (rects[r + 3] as number)
    ) {
      return true;
    }
  }
  return false;
}

/** Whether the data served there is complete. */
export function inCore(frame: SampledFrame, x: number, y: number): boolean {
  return inRects(frame.cores, x, y) || frame.official.some((area) => polysHold(area, x, y));
}

export function inClear(frame: SampledFrame, x: number, y: number): boolean {
  return frame.clears.some((area) => polysHold(area, x, y));
}

/**
 * The elevation of a point of the frame, `UNKNOWN` or `OUTSIDE`, and with `freeKnown` also `FREE_E0`. `fill` is told
 * when the value came from the coarse base mosaic.
 */
export function elevationAt(
  frame: SampledFrame,
  hold: number,
  mosaics: readonly Mosaic[],
  x: number,
  y: number,
  fill: { base: boolean } | null,
  freeKnown = false,
): number {
  if (y < frame.worldY[0] || y >= frame.worldY[1]) return OUTSIDE;
  const tile = frameTileAt(frame, x, y);
  let value = tile < 0 ? UNKNOWN : sample(frame, hold, mosaics, frame.tileMosaic[tile] as number, x, y, freeKnown);
  if (value === UNKNOWN && !inCore(frame, x, y)) {
    value = sample(frame, hold, mosaics, frame.base, x, y, freeKnown);
    if (fill && value !== UNKNOWN) fill.base = true;
    // The coarse layer must not hide a shoal that is known.
    if (tile >= 0 && value > FREE_E0) {
      value = Math.max(value, highestKnown(frame, hold, mosaics, frame.tileMosaic[tile] as number, x, y));
    }
  }
  if (value > FREE_E0) return value;
  if (inRects(frame.loading, x, y) || inRects(frame.failed, x, y)) return UNKNOWN;
  return value === UNKNOWN && inClear(frame, x, y) ? OUTSIDE : value;
}

/** The mosaic's first texel, counted from the world's north-west corner at its own zoom. */
export function mosaicOrigin(frame: SampledFrame, { zs, x0, y0 }: MosaicLayout): { gx0: number; gy0: number } {
  const scale = 1 << (frame.z - zs);
  return { gx0: frame.vx / scale + x0, gy0: frame.vy / scale + y0 };
}

const pointX = ({ cx, a, width }: FrameGeo, col: number): number => cx + (Math.floor(a * (2 * col - width)) >> 1);
const pointY = ({ cy, d, height }: FrameGeo, row: number): number => cy + (Math.floor(d * (2 * row - height)) >> 1);

/** The frame's point at a fractional grid position: column 0 is the west edge, a cell's centre lies half a cell on. */
export function gridPointCoordinates({ geo }: GridFrame, col: number, row: number): [x: number, y: number] {
  return [pointX(geo, col), pointY(geo, row)];
}

/** Metres, or not a number where there is no depth. */
export function gridPointElevationAt(
  { geo, data }: GridFrame,
  mosaics: readonly Mosaic[],
  col: number,
  row: number,
): number {
  const value = elevationAt(data, NATIVE_TEXEL_HOLD, mosaics, pointX(geo, col), pointY(geo, row), null);
  return value <= OUTSIDE ? Number.NaN : value / 100;
}
