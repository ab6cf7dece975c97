// The marks as they are published for the zooms at which only dots show: one for those that lie close together.
import { HAZARD_CLASSES } from "../../../src/data/features/chartedHazards.ts";
import type { ChartFeature } from "../../../src/data/features/feature.ts";
import { haversine } from "../../../src/geo.ts";

const AIDS: ReadonlySet<string> = new Set(["buoy", "beacon", "light"]);

/** `apartM`: marks this near to each other share a dot, which stands where the first of them does. */
export function dotsOf(features: readonly ChartFeature[], apartM: number): ChartFeature[] {
  const dots: { feature: ChartFeature; lon: number; lat: number; isAid: boolean; count: number }[] = [];
  for (const feature of features) {
    const { geometry, properties } = feature;
    const isAid = AIDS.has(properties.cls);
    if (geometry.type !== "Point" || !(isAid || HAZARD_CLASSES.has(properties.cls))) continue;
    const [lon, lat] = geometry.coordinates;
    const near = dots.find((dot) => dot.isAid === isAid && haversine(lat, lon, dot.lat, dot.lon) < apartM);
    if (near) near.count += 1;
    else dots.push({ feature, lon, lat, isAid, count: 1 });
  }
  return dots.map(({ feature, isAid, count }) => ({
    ...feature,
    properties: { ...feature.properties, ...(isAid && { aid: 1 }), ...(count === 1 && { one: 1 }) },
  }));
}
