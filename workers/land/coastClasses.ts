// Land and water for every texel of a box. The land map is exact only to its error: where that is large, the shore is
// smoothed, slivers of land go, and what is left is roughened, everywhere in the same way.
import { emptyBytes, letArraysGo, usedFloat32 } from "../../src/chart/depth/spareArrays.ts";
import { squaredDistance } from "../../src/compute/squaredDistance.ts";
import { landPatches } from "./landPatches.ts";
import { coastRaster, type HeldLand, LAND_CLASS, landClassRaster, shoreErrors, WATER_CLASS } from "./landRaster.ts";
import { LAND_GATE_Z } from "./landTiles.ts";
import { type TexelBox, texelM } from "./texelBox.ts";
import { valueNoise } from "./valueNoise.ts";

/** Stands for "none" in squared distances. */
export const NONE = 1e18;

/** A shore that may be off by so many metres has slivers, and too smooth a line. */
export const ROUGH_ERR_M = 30;
const ROUGHNESS_M = 10;
const NOISE_Z = 17;
/** So many texels side by side are first looked at together. */
const RUN = 64;

export interface CoastPlanes {
  readonly classes: Uint8Array;
  /** Metres that the shore may be off. */
  readonly errors: Uint8Array;
  /** 1 where the land map answered itself. */
  readonly held: Uint8Array;
}

/** `z`: of the frame that is built. */
export function coastClasses(land: HeldLand, z: number, box: TexelBox): CoastPlanes {
  const length = box.w * box.h;
  const classes = emptyBytes(length);
  const errors = emptyBytes(length);
  if (z >= LAND_GATE_Z) landClassRaster(land.tiles, box, classes, errors);
  const held = emptyBytes(length);
  if (classes.includes(0)) {
    for (let at = 0; at < length; at += 1) held[at] = classes[at] === 0 ? 0 : 1;
    fillFromCoast(land, box, classes);
  } else held.fill(1);
  if (z >= LAND_GATE_Z) shapeShore(box, classes, errors, shoreErrors(land.tiles, box).most);
  return { classes, errors, held };
}

/** Draws the shore as sure as it is. `worst`: no error is greater. */
export function shapeShore(box: TexelBox, classes: Uint8Array, errors: Uint8Array, worst: number): void {
  if (worst < 1) return;
  const before = classes.slice();
  smoothByMajority(box, classes, errors, worst);
  if (worst >= ROUGH_ERR_M) dropSlivers(box, classes, errors);
  keepLongLand(box, before, classes);
  if (worst >= ROUGH_ERR_M) roughen(box, classes, errors);
  keepIslets(box, before, classes);
}

/**
 * An islet that would lose more than half of itself stays as the map has it: it may lie elsewhere, but it is there. Of one
 * that goes on beyond the box, the part in sight counts.
 */
function keepIslets({ w, h }: TexelBox, before: Uint8Array, classes: Uint8Array): void {
  const { runs, patchOf, count, sizes } = landPatches(before, w, h);
  const left = new Int32Array(count);
  const eachRun = (visit: (patch: number, from: number, to: number) => void) => {
    for (let run = 0; run < patchOf.length; run += 1) {
      const row = (runs[3 * run] as number) * w;
      visit(patchOf[run] as number, row + (runs[3 * run + 1] as number), row + (runs[3 * run + 2] as number));
    }
  };
  eachRun((patch, from, to) => {
    for (let at = from; at < to; at += 1) if (classes[at] === LAND_CLASS) left[patch] = (left[patch] as number) + 1;
  });
  eachRun((patch, from, to) => {
    if (2 * (left[patch] as number) < (sizes[patch] as number)) classes.fill(LAND_CLASS, from, to);
  });
}

/** Thin land that goes as far as the box's edge is longer than a sliver, and stays: it may be most of a long islet. */
function keepLongLand({ w, h }: TexelBox, before: Uint8Array, classes: Uint8Array): void {
  const waiting: number[] = [];
  const keep = (at: number) => {
    if (before[at] !== LAND_CLASS || classes[at] === LAND_CLASS) return;
    classes[at] = LAND_CLASS;
    waiting.push(at);
  };
  for (let i = 0; i < w; i += 1) for (const at of [i, (h - 1) * w + i]) keep(at);
  for (let j = 0; j < h; j += 1) for (const at of [j * w, j * w + w - 1]) keep(at);
  for (let at = waiting.pop(); at !== undefined; at = waiting.pop()) {
    const i = at % w;
    if (i > 0) keep(at - 1);
    if (i < w - 1) keep(at + 1);
    if (at >= w) keep(at - w);
    if (at < w * (h - 1)) keep(at + w);
  }
}

function fillFromCoast({ coast }: HeldLand, box: TexelBox, classes: Uint8Array): void {
  const raster = coastRaster(coast, box);
  for (let at = 0; at < classes.length; at += 1) {
    if (classes[at] === 0) classes[at] = raster?.[at] === 1 ? LAND_CLASS : WATER_CLASS;
  }
}

/** How many texels off others still tell a texel's class, where the shore may be off by so many metres. */
export function majorityReach({ zs, y0, h }: Pick<TexelBox, "zs" | "y0" | "h">, errorM: number): number {
  return Math.round((0.7 * errorM) / Math.min(texelM(zs, y0 + 0.5), texelM(zs, y0 + h - 0.5)));
}

/** Each texel takes the class that most texels have as far round it as the shore may be off, at most `worst` metres. */
function smoothByMajority({ zs, y0, w, h }: TexelBox, classes: Uint8Array, errors: Uint8Array, worst: number): void {
  const perM = (row: number) => 0.7 / texelM(zs, y0 + row + 0.5);
  const widest = majorityReach({ zs, y0, h }, worst);
  if (widest === 0) return;
  // Land texels above and to the left of each corner, of no more rows than one texel looks at.
  const side = w + 1;
  const kept = 2 * widest + 2;
  const sums = new Int32Array(side * kept);
  const rowAt = (row: number) => (row % kept) * side;
  let summed = 0;
  for (let j = 0; j < h; j += 1) {
    for (; summed < Math.min(h, j + widest + 1); summed += 1) {
      const [above, here] = [rowAt(summed), rowAt(summed + 1)];
      let row = 0;
      for (let i = 0; i < w; i += 1) {
        row += (classes[summed * w + i] as number) >> 1;
        sums[here + i + 1] = (sums[above + i + 1] as number) + row;
      }
    }
    const ownPerM = perM(j);
    const north = Math.max(0, j - widest);
    const south = Math.min(h, j + widest + 1);
    for (let start = 0; start < w; start += RUN) {
      const end = Math.min(w, start + RUN);
      const first = Math.max(0, start - widest);
      const last = Math.min(w, end + widest);
      const near = landIn(sums, first, last, rowAt(north), rowAt(south));
      // Far from a shore all stays as it is.
      if (near === 0 || near === (last - first) * (south - north)) continue;
      for (let i = start; i < end; i += 1) {
        const at = j * w + i;
        const reach = Math.round((errors[at] as number) * ownPerM);
        if (reach === 0) continue;
        const left = Math.max(0, i - reach);
        const right = Math.min(w, i + reach + 1);
        const top = Math.max(0, j - reach);
        const bottom = Math.min(h, j + reach + 1);
        const land = landIn(sums, left, right, rowAt(top), rowAt(bottom));
        classes[at] = 2 * land > (right - left) * (bottom - top) ? LAND_CLASS : WATER_CLASS;
      }
    }
  }
}

/** The ends are left out; `top` and `bottom` are where their rows of sums begin. */
const landIn = (sums: Int32Array, left: number, right: number, top: number, bottom: number): number =>
  (sums[bottom + right] as number) -
  (sums[bottom + left] as number) -
  (sums[top + right] as number) +
  (sums[top + left] as number);

/**
 * Land so narrow that the error may have made it becomes water, but never the heart of a patch. All land loses its shore
 * first, and gets it back where the land behind it is left.
 */
function dropSlivers({ zs, y0, w, h }: TexelBox, classes: Uint8Array, errors: Uint8Array): void {
  const inland = squaredDistance(classes, w, h, WATER_CLASS, NONE);
  const { runs, patchOf, count, onEdge } = landPatches(classes, w, h);
  const widest = new Float64Array(count);
  for (let run = 0; run < patchOf.length; run += 1) {
    const patch = patchOf[run] as number;
    const row = (runs[3 * run] as number) * w;
    for (let i = runs[3 * run + 1] as number; i < (runs[3 * run + 2] as number); i += 1) {
      if ((inland[row + i] as number) > (widest[patch] as number)) widest[patch] = inland[row + i] as number;
    }
  }
  const narrow = usedFloat32(classes.length).fill(0);
  for (let run = 0; run < patchOf.length; run += 1) {
    const patch = patchOf[run] as number;
    const row = runs[3 * run] as number;
    const perM = 0.5 / texelM(zs, y0 + row + 0.5);
    const limit = onEdge[patch] === 1 ? Number.POSITIVE_INFINITY : Math.sqrt(widest[patch] as number) / 2;
    for (let i = runs[3 * run + 1] as number; i < (runs[3 * run + 2] as number); i += 1) {
      const at = row * w + i;
      const error = errors[at] as number;
      const distance = inland[at] as number;
      if (error < ROUGH_ERR_M || distance === NONE) continue;
      const reach = Math.min(error * perM, limit);
      if (Math.sqrt(distance) - 0.5 >= reach) continue;
      classes[at] = WATER_CLASS;
      narrow[at] = reach;
    }
  }
  const toLeft = squaredDistance(classes, w, h, LAND_CLASS, NONE);
  for (let at = 0; at < narrow.length; at += 1) {
    const reach = narrow[at] as number;
    if (reach > 0 && Math.sqrt(toLeft[at] as number) - 0.5 <= reach) classes[at] = LAND_CLASS;
  }
  letArraysGo([inland, narrow, toLeft]);
}

function roughen({ zs, x0, y0, w, h }: TexelBox, classes: Uint8Array, errors: Uint8Array): void {
  if (ROUGHNESS_M / texelM(zs, y0 + h / 2) < 1) return;
  const before = classes.slice();
  const toWater = squaredDistance(before, w, h, WATER_CLASS, NONE);
  const toLand = squaredDistance(before, w, h, LAND_CLASS, NONE);
  const toNoise = 2 ** (NOISE_Z - zs);
  for (let j = 0; j < h; j += 1) {
    const reach = ROUGHNESS_M / texelM(zs, y0 + j + 0.5);
    for (let i = 0; i < w; i += 1) {
      const at = j * w + i;
      if ((errors[at] as number) < ROUGH_ERR_M) continue;
      const isLand = before[at] === LAND_CLASS;
      const squared = (isLand ? toWater[at] : toLand[at]) as number;
      const distance = Math.sqrt(squared) - 0.5;
      if (distance >= reach || (isLand && isRidge(toWater, w, h, i, j))) continue;
      const [x, y] = [(x0 + i + 0.5) * toNoise, (y0 + j + 0.5) * toNoise];
      const noise = 0.65 * valueNoise(x / 40, y / 40, 40503) + 0.35 * valueNoise(x / 17.2, y / 17.2, 34283);
      const shift = reach * Math.min(1, Math.max(-1, 2.2 * noise));
      const inland = isLand ? distance + 0.5 : -(distance + 0.5);
      classes[at] = inland + shift > 0 ? LAND_CLASS : WATER_CLASS;
    }
  }
  letArraysGo([toWater, toLand]);
}

/** Land that may not go: on the edge of what is seen, or as far from water as its neighbours. */
function isRidge(toWater: Float64Array, w: number, h: number, i: number, j: number): boolean {
  if (i === 0 || j === 0 || i === w - 1 || j === h - 1) return true;
  const at = j * w + i;
  const own = toWater[at] as number;
  return (
    own >= (toWater[at - 1] as number) &&
    own >= (toWater[at + 1] as number) &&
    own >= (toWater[at - w] as number) &&
    own >= (toWater[at + w] as number)
  );
}
