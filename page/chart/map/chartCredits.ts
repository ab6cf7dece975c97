// Whom the chart thanks for what it shows now.
import type { Map as MapRenderer } from "maplibre-gl";

/** `data`: the credits of data whose sources on the map carry none. */
export function attributionCredits(map: MapRenderer, data: readonly string[]): string[] {
  const credits = new Set<string>();
  for (const id of map.getLayersOrder()) {
    const source = map.getLayer(id)?.source;
    const credit = source && map.getSource(source)?.attribution;
    if (credit && map.getLayoutProperty(id, "visibility") !== "none") credits.add(credit);
  }
  return [...new Set([...credits, ...data])];
}
