// The chart frame of a camera. Whoever draws it, asks for it or keeps it goes by the same zoom and plan.
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { clamp } from "../../numbers.ts";
import { cameraGeometry } from "../field/cameraGeometry.ts";
import type { ChartCamera, ChartStyle } from "../style/chartStyle.ts";
import { contourLevels } from "../style/contourLevels.ts";
import { frameMargin } from "../style/paintRecord.ts";
import type { FrameGeometry } from "./frameGeometry.ts";
import { type PlannedFrame, planOver } from "./framePlan.ts";

/** So many zooms below the base layer's last a view always lies within the span of a frame's positions. */
const MOST_BELOW_BASE = 9;

/** The zoom whose texels come nearest to the size of a CSS pixel. The map's tiles are twice as wide as the chart's. */
export function frameZoom({ minzoom, baseMaxzoom }: Pick<BathyRegistry, "minzoom" | "baseMaxzoom">, zoom: number) {
  return clamp(Math.round(zoom) + 1, minzoom, baseMaxzoom + MOST_BELOW_BASE);
}

/** The geometry of a planned frame, `ext` pixels beyond the view on every side. */
export function plannedGeometry(cam: ChartCamera, style: ChartStyle, plan: FrameOrigin, ext = 0): FrameGeometry {
  return cameraGeometry(cam, plan.z, plan.vx, plan.vy, ext, frameMargin(style));
}

type FrameOrigin = Pick<PlannedFrame, "z" | "vx" | "vy">;

/** What a display shows for a camera, and `ext` pixels beyond it. */
export function planCamera(registry: BathyRegistry, cam: ChartCamera, style: ChartStyle, ext = 0): PlannedFrame {
  const z = frameZoom(registry, cam.zoom);
  const geoAt = (vx: number, vy: number) => plannedGeometry(cam, style, { z, vx, vy });
  // Shores are shaped by texels beyond those that a pixel lies between.
  const plan = planOver(registry, z, geoAt, ext, ext, frameMargin(style), true);
  const contours = contourLevels(style.engraved ? style.lines : style.contours, style.feet === true);
  return {
    ...plan,
    ...(style.datum && { encFrame: style.datum }),
    ...(contours.length > 0 && { contourBand: true as const }),
  };
}

/** What tells for each pixel of a camera's view whether the chart is known there, and no more. */
export function planKnown(registry: BathyRegistry, cam: ChartCamera, style: ChartStyle): PlannedFrame {
  const z = frameZoom(registry, cam.zoom);
  const geoAt = (vx: number, vy: number) => plannedGeometry(cam, style, { z, vx, vy });
  const margin = frameMargin(style);
  const plan = planOver(registry, z, geoAt, -margin, -margin, -1);
  return { ...plan, ...(style.datum && { encFrame: style.datum }) };
}
