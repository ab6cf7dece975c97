// How far free water is from land: what its colours and its lines go by where no depth is known.
import { emptyUint16, letArraysGo, usedBytes } from "../../src/chart/depth/spareArrays.ts";
import { FREE_Q_MAX, FREE_STEP } from "../../src/chart/depthCodes.ts";
import { squaredDistance } from "../../src/compute/squaredDistance.ts";
import { NONE } from "./coastClasses.ts";
import { coastClassTiles, copyTexels, throughMemo, type WorkedLand } from "./coastTileMemo.ts";
import { landPatches } from "./landPatches.ts";
import { LAND_CLASS, WATER_CLASS } from "./landRaster.ts";
import { grown, type TexelBox } from "./texelBox.ts";

/** Set in a value where a small patch of land was smoothed away. */
export const DROPPED_LAND = 32768;
/** So many frame pixels from land all water is alike. */
const REACH_PX = FREE_Q_MAX / FREE_STEP;
/** A disc of ten frame pixels' radius: smaller islands go. */
const LEAST_ISLAND_PX = 314;

/** So many texels about a square its distances depend on. `scale`: frame pixels to a texel. */
export const fieldReach = (scale: number): number => Math.ceil(REACH_PX / scale) + 1;

/**
 * Distances in 64ths of a frame pixel, for each square over the box or only for those in `wanted`. `gate`: small islands are
 * left out and marked.
 */
export function eachFreeWater(
  land: WorkedLand,
  z: number,
  box: TexelBox,
  wanted: Uint8Array | undefined,
  scale: number,
  gate: boolean,
  take: (values: Uint16Array, square: TexelBox) => void,
): void {
  const reach = fieldReach(scale);
  const used: Uint16Array[] = [];
  const plain = (size: number, code: number) => new Uint16Array(size).fill(code === LAND_CLASS ? 0 : FREE_Q_MAX);
  const kind = `${gate ? "g" : "w"}${z < 9 ? "~" : ""}${scale}/${box.zs}`;
  throughMemo<Uint16Array>(land, kind, z, box, wanted, reach, take, plain, (rect) => {
    const around = grown(rect, reach);
    const { classes, errors, held, whole } = coastClassTiles(land, z, around);
    const values = distancesToLand(classes, around.w, around.h, scale, gate);
    letArraysGo([classes, errors, held]);
    used.push(values);
    return (square) => {
      const own = new Uint16Array(square.w * square.h);
      copyTexels(values, around, own, square);
      return { values: own, isWhole: whole };
    };
  });
  letArraysGo(used);
}

export function distancesToLand(classes: Uint8Array, w: number, h: number, scale: number, gate: boolean): Uint16Array {
  const smooth = smoothed(classes, w, h);
  if (gate) dropIslands(smooth, w, h, LEAST_ISLAND_PX / scale ** 2);
  const squared = squaredDistance(smooth, w, h, LAND_CLASS, NONE);
  const field = emptyUint16(w * h);
  for (let start = 0; start < field.length; start += w)
    codeDistances(squared, start, start + w, scale * FREE_STEP, field);
  if (gate) markDropped(classes, smooth, w, h, field);
  letArraysGo([smooth, squared]);
  return field;
}

function codeDistances(squared: Float64Array, from: number, to: number, perTexel: number, field: Uint16Array): void {
  const far = (FREE_Q_MAX / perTexel + 0.5) ** 2;
  for (let at = from; at < to; at += 1) {
    const distance = squared[at] as number;
    if (distance === 0) continue;
    field[at] = distance >= far ? FREE_Q_MAX : Math.round((Math.sqrt(distance) - 0.5) * perTexel);
  }
}

/** Land where most is land about a texel, near ones counting more. The three outermost texels stay. */
export function smoothed(classes: Uint8Array, w: number, h: number): Uint8Array {
  const out = usedBytes(w * h);
  out.set(classes);
  if (w < 7 || h < 7) return out;
  // Seven weights, 1 3 6 7 6 3 1, along the rows and then down the columns.
  const rows = usedBytes(w * h);
  for (let j = 0; j < h; j += 1) weighAcross(classes, j * w + 3, (j + 1) * w - 3, rows);
  for (let j = 3; j < h - 3; j += 1) weighDown(rows, w, j * w + 3, (j + 1) * w - 3, out);
  letArraysGo([rows]);
  return out;
}

function weighAcross(classes: Uint8Array, from: number, to: number, rows: Uint8Array): void {
  for (let at = from; at < to; at += 1) {
    const far = ((classes[at - 3] as number) >> 1) + ((classes[at + 3] as number) >> 1);
    const mid = ((classes[at - 2] as number) >> 1) + ((classes[at + 2] as number) >> 1);
    const near = ((classes[at - 1] as number) >> 1) + ((classes[at + 1] as number) >> 1);
    rows[at] = far + 3 * mid + 6 * near + 7 * ((classes[at] as number) >> 1);
  }
}

function weighDown(rows: Uint8Array, w: number, from: number, to: number, out: Uint8Array): void {
  const [w2, w3] = [2 * w, 3 * w];
  for (let at = from; at < to; at += 1) {
    const far = (rows[at - w3] as number) + (rows[at + w3] as number);
    const mid = (rows[at - w2] as number) + (rows[at + w2] as number);
    const near = (rows[at - w] as number) + (rows[at + w] as number);
    out[at] = 2 * (far + 3 * mid + 6 * near + 7 * (rows[at] as number)) > 729 ? LAND_CLASS : WATER_CLASS;
  }
}

function dropIslands(classes: Uint8Array, w: number, h: number, least: number): void {
  const { runs, patchOf, sizes, onEdge } = landPatches(classes, w, h);
  for (let run = 0; run < patchOf.length; run += 1) {
    const patch = patchOf[run] as number;
    if (onEdge[patch] === 1 || (sizes[patch] as number) >= least) continue;
    const row = (runs[3 * run] as number) * w;
    classes.fill(WATER_CLASS, row + (runs[3 * run + 1] as number), row + (runs[3 * run + 2] as number));
  }
}

/** Marks every patch of land of which nothing is left. */
function markDropped(classes: Uint8Array, left: Uint8Array, w: number, h: number, field: Uint16Array): void {
  const { runs, patchOf, count } = landPatches(classes, w, h);
  const stands = new Uint8Array(count);
  const each = (visit: (from: number, to: number, patch: number) => void) => {
    for (let run = 0; run < patchOf.length; run += 1) {
      const row = (runs[3 * run] as number) * w;
      visit(row + (runs[3 * run + 1] as number), row + (runs[3 * run + 2] as number), patchOf[run] as number);
    }
  };
  each((from, to, patch) => {
    for (let at = from; at < to && stands[patch] === 0; at += 1) if (left[at] === LAND_CLASS) stands[patch] = 1;
  });
  each((from, to, patch) => {
    if (stands[patch] === 1) return;
    for (let at = from; at < to; at += 1) field[at] = (field[at] as number) | DROPPED_LAND;
  });
}
