// What the bottom is charted as, at a spot or near it.
import { codesOf } from "../../chart/marks/s57Attributes.ts";
import { collectShapes, structureDistanceM } from "../../compute/anchoring/areaObstacles.ts";
import { ringArea } from "../../rings.ts";
import type { ChartFeature } from "../features/feature.ts";
import { areaHolds, polygonsOf } from "../geojson.ts";

/** Features that tell what the bottom is: `nat` holds the chart's codes of its kinds, `natq` those of what they are like. */
export const SEABED_CLASS = "seabed";
/** Farther away a sample of the bottom says little about the spot. */
export const SEABED_REACH_M = 500;

export interface SeabedNature {
  /** By the chart's codes; at least one. */
  readonly natures: readonly number[];
  /** Null where none is charted, or several. */
  readonly qualifier: number | null;
  /** Whole metres; 0 within an area. */
  readonly distanceM: number;
}

/** An area about the spot before anything beside it, the smallest first; else the nearest. */
export function seabedNatureAt(features: readonly ChartFeature[], lon: number, lat: number): SeabedNature | null {
  let best: { readonly feature: ChartFeature; readonly distanceM: number; readonly area: number } | null = null;
  for (const feature of features) {
    const { geometry, properties } = feature;
    if (properties.cls !== SEABED_CLASS || codesOf(properties.nat).length === 0) continue;
    const isWithin = areaHolds(geometry, lon, lat);
    const { rings, lines } = collectShapes(geometry);
    const outlines = { rings: [], lines: [...rings, ...lines], bufferM: 0 };
    const distanceM = isWithin ? 0 : structureDistanceM(outlines, lon, lat);
    if (distanceM > SEABED_REACH_M) continue;
    const area = isWithin ? outerArea(geometry) : Number.POSITIVE_INFINITY;
    if (best && (area > best.area || (area === best.area && distanceM >= best.distanceM))) continue;
    best = { feature, distanceM, area };
  }
  if (!best) return null;
  const { nat, natq } = best.feature.properties;
  const [qualifier = null, ...others] = codesOf(natq);
  return {
    natures: codesOf(nat),
    qualifier: others.length === 0 ? qualifier : null,
    distanceM: Math.round(best.distanceM),
  };
}

function outerArea(geometry: ChartFeature["geometry"]): number {
  if (geometry.type !== "Polygon" && geometry.type !== "MultiPolygon") return Number.POSITIVE_INFINITY;
  return polygonsOf(geometry).reduce((sum, [outer = []]) => sum + ringArea(outer), 0);
}
