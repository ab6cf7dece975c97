// A planned chart frame over ground that a function tells, without tiles.
import { UNKNOWN } from "../../src/chart/depthCodes.ts";
import { mosaicOrigin } from "../../src/chart/depthSample.ts";
import { cameraGeometry } from "../../src/chart/field/cameraGeometry.ts";
import type { ChartFrame } from "../../src/chart/field/chartFrame.ts";
import { type PlannedFrame, planOver } from "../../src/chart/frame/framePlan.ts";
import type { Mosaic } from "../../src/chart/frame/plannedFrame.ts";
import type { ChartCamera, ChartStyle } from "../../src/chart/style/chartStyle.ts";
import { frameMargin, paintRecord } from "../../src/chart/style/paintRecord.ts";
import type { BathyRow } from "../../src/data/bathymetry/registryRow.ts";
import { latOfMercY, lonOfMercX } from "../../src/geo.ts";
import { madeRegistry, surveyRow } from "./madeChart.ts";

/** Looks at West Bay in the sample waters. */
export function madeCamera(fields: Partial<ChartCamera> = {}): ChartCamera {
  const { width = 320, height = 200, dpr = 1 } = fields;
  // Width, height and dpr are read out first so that the CSS size follows them: a width of 640 at
  // a dpr of 2 gives 320. A cssWidth that is given still wins.
  return {
    lon: -29.993,
    lat: 46.83,
    zoom: 13,
    bearing: 0,
    width,
    height,
    cssWidth: width / dpr,
    cssHeight: height / dpr,
    dpr,
    ...fields,
  };
}

export function madeStyle(fields: Partial<ChartStyle> = {}): ChartStyle {
  // Fields replace whole values, so contours that are given take the place of the entire default
  // object.
  return { night: false, cover: "chart", shiftM: 0, shallowM: 5, draftM: 2, contours: { intervalM: 5 }, ...fields };
}

/** Centimetres above mean water, or a code of a mosaic. */
export type TexelAt = (lon: number, lat: number, zs: number) => number;

interface Options {
  readonly rows?: readonly BathyRow[];
  /**
   * The tile zoom of the plan. Left out, it is one above the camera's, rounded up: 14 for a camera
   * at 13.
   */
  readonly z?: number;
  /**
   * Laid over the finished plan. The mosaics are already filled by then and do not follow it.
   */
  readonly data?: Partial<PlannedFrame>;
}

export function madeFrame(
  cam: ChartCamera,
  style: ChartStyle,
  texelAt: TexelAt,
  { rows = [surveyRow([9, 213, 180], { maxzoom: 14 })], z = Math.ceil(cam.zoom) + 1, data = {} }: Options = {},
): { frame: ChartFrame; mosaics: Mosaic[] } {
  const margin = frameMargin(style);
  const geoAt = (vx: number, vy: number) => cameraGeometry(cam, z, vx, vy, 0, margin);
  const plan = planOver(madeRegistry(rows), z, geoAt, 0, 0, margin, true);
  const mosaics = plan.mosaics.map((layout) => {
    // The mosaic's first texel, counted in texels of the whole world at zoom zs. The half that is
    // added below asks for the ground at a texel's centre, not at its corner.
    const { gx0, gy0 } = mosaicOrigin(plan, layout);
    const world = 256 * 2 ** layout.zs;
    const lons = Array.from({ length: layout.w }, (_, x) => lonOfMercX((gx0 + x + 0.5) / world));
    const lats = Array.from({ length: layout.h }, (_, y) => latOfMercY((gy0 + y + 0.5) / world));
    return new Int32Array(layout.w * layout.h).map((_, at) => {
      // Texels run row by row: in a mosaic 4 wide, number 9 is column 1 of row 2.
      const value = texelAt(lons[at % layout.w] ?? 0, lats[Math.floor(at / layout.w)] ?? 0, layout.zs);
      // An Int32Array cuts fractions off, so depths are rounded before: 149.6 becomes 150, not
      // 149.
      return value === UNKNOWN ? value : Math.round(value);
    });
  });
  const frame = { geo: geoAt(plan.vx, plan.vy), data: { ...plan, ...data }, paint: paintRecord(cam, style) };
  return { frame, mosaics };
}
