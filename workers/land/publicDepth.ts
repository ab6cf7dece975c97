// Softens the coarse depths of a public release, and lifts what lies well inland.
import type { LandRaster } from "../../src/chart/depth/depthPorts.ts";
import { UNKNOWN } from "../../src/chart/depthCodes.ts";
import type { PlannedFrame } from "../../src/chart/frame/framePlan.ts";
import type { Mosaic, MosaicLayout } from "../../src/chart/frame/plannedFrame.ts";
import { mosaicBox, texelM } from "./texelBox.ts";

/** So far inland nothing is water. */
const INLAND_M = 500;

export function sketchPublicDepth(
  d: PlannedFrame,
  mosaics: readonly Mosaic[],
  nativeMaxzoom: number,
  stepCm: number,
  landFloorCm: number,
  land: (mosaic: MosaicLayout) => LandRaster,
): void {
  for (const [k, layout] of d.mosaics.entries()) {
    const values = mosaics[k];
    if (!values) continue;
    const { y0 } = mosaicBox(d, layout);
    liftInland(values, layout, Math.ceil(INLAND_M / texelM(layout.zs, y0 + layout.h / 2)), landFloorCm, land);
    soften(values, layout, Math.max(1, 2 ** (layout.zs - nativeMaxzoom)), stepCm >> 1);
  }
}

/** Texels with nothing but land within `reach` stand at least as high as the floor. */
function liftInland(
  values: Mosaic,
  { zs, x0, y0, w, h }: MosaicLayout,
  reach: number,
  floorCm: number,
  land: (mosaic: MosaicLayout) => LandRaster,
): void {
  const raster = land({ zs, x0: x0 - reach, y0: y0 - reach, w: w + 2 * reach, h: h + 2 * reach });
  if (!raster) return;
  const wide = w + 2 * reach;
  const window = 2 * reach + 1;
  // How many rows above, each with land all through the window, lie below one another.
  const depth = new Int32Array(w);
  for (let j = 0; j < h + 2 * reach; j += 1) {
    let run = 0;
    for (let i = 0; i < wide; i += 1) {
      run = raster[j * wide + i] === 1 ? run + 1 : 0;
      const column = i - 2 * reach;
      if (column < 0) continue;
      depth[column] = run >= window ? (depth[column] as number) + 1 : 0;
      if ((depth[column] as number) < window) continue;
      const at = (j - 2 * reach) * w + column;
      if ((values[at] as number) < floorCm) values[at] = floorCm;
    }
  }
}

/** Averages the known depths about each texel, twice along the rows and twice down the columns. */
function soften(values: Mosaic, { w, h }: MosaicLayout, radius: number, addCm: number): void {
  const sums = new Float64Array(values.length);
  const weights = new Float64Array(values.length);
  for (let at = 0; at < values.length; at += 1) {
    if (values[at] === UNKNOWN) continue;
    sums[at] = values[at] as number;
    weights[at] = 1;
  }
  for (const plane of [sums, weights]) {
    for (let pass = 0; pass < 2; pass += 1) boxSums(plane, h, w, w, 1, radius);
    for (let pass = 0; pass < 2; pass += 1) boxSums(plane, w, h, 1, w, radius);
  }
  for (let at = 0; at < values.length; at += 1) {
    if (values[at] !== UNKNOWN) values[at] = Math.round((sums[at] as number) / (weights[at] as number)) + addCm;
  }
}

/** Each item becomes the sum of those within `radius` of it in its line. */
function boxSums(
  plane: Float64Array,
  lines: number,
  length: number,
  lineStep: number,
  step: number,
  radius: number,
): void {
  const line = new Float64Array(length);
  for (let l = 0; l < lines; l += 1) {
    const start = l * lineStep;
    for (let i = 0; i < length; i += 1) line[i] = plane[start + i * step] as number;
    let sum = 0;
    for (let i = 0; i < Math.min(radius, length); i += 1) sum += line[i] as number;
    for (let i = 0; i < length; i += 1) {
      if (i + radius < length) sum += line[i + radius] as number;
      if (i > radius) sum -= line[i - radius - 1] as number;
      plane[start + i * step] = sum;
    }
  }
}
