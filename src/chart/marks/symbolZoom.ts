// From which zoom on a mark shows its symbol. Until then a dot stands for it.
import { HAZARD_CLASSES } from "../../data/features/chartedHazards.ts";
import type { ChartFeature } from "../../data/features/feature.ts";
import { DEG, EARTH_RADIUS_M } from "../../geo.ts";
import { clamp, isFiniteNumber, isPositiveNumber, round } from "../../numbers.ts";
import { MARK_ZOOMS } from "../markTiles/markTileUrl.ts";

/** Ground metres to a pixel at the equator, with the whole world in one tile. */
export const METRES_PER_PX0 = (2 * Math.PI * EARTH_RADIUS_M) / 512;

/** How large a pixel is on paper, for the scales that charts are made for. */
const PIXEL_M = 0.0005;

/** Where the chart gives no scale. */
const USUAL_ZOOM = 11;
const USUAL_HAZARD_ZOOM = 12;
/** Slipways and pumps lie side by side: they show once a harbour fills the screen. */
const SMALL_CRAFT_ZOOM = 14;
/** A hazard that the keel may touch shows as early as the marks about it. */
const DANGER_ZOOM = 11;
/** So much deeper than the keel it is no danger, whatever the waves do. */
const CLEAR_M = 3;

function scaleZoom(scale: unknown, lat: number): number | null {
  if (!isPositiveNumber(scale)) return null;
  return clamp(Math.log2((METRES_PER_PX0 * Math.cos(lat * DEG)) / (scale * PIXEL_M)), 0, MARK_ZOOMS.marksMax);
}

/** 0: from the start. Lines and areas are as large as they are. */
export function symbolZoom({ geometry, properties }: ChartFeature, lat: number): number {
  if (geometry.type !== "Point" && geometry.type !== "MultiPoint") return 0;
  const { cls } = properties;
  const usual = HAZARD_CLASSES.has(cls) ? USUAL_HAZARD_ZOOM : cls === "small_craft" ? SMALL_CRAFT_ZOOM : USUAL_ZOOM;
  return round(scaleZoom(properties.sc, lat) ?? usual, 2);
}

/** What a boat's keel makes of a hazard. */
export interface HazardFacts {
  readonly lat: number;
  readonly depth?: unknown;
  readonly sc?: unknown;
}

export function hazardSymbolZoom({ lat, depth, sc }: HazardFacts, keelM: number): number {
  const own = scaleZoom(sc, lat) ?? USUAL_HAZARD_ZOOM;
  const isClear = isFiniteNumber(depth) && depth > keelM + CLEAR_M;
  return round(isClear ? own : Math.min(own, DANGER_ZOOM), 2);
}
