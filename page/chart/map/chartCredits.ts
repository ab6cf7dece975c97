// Whom the chart thanks for what it shows now.
import type { Map as MapRenderer } from "maplibre-gl";

/** `depths`: the depth data's own credit, which no source of the map carries. */
export function attributionCredits(map: MapRenderer, depths: string | null): string[] {
  const credits = new Set<string>();
  for (const id of map.getLayersOrder()) {
    const source = map.getLayer(id)?.source;
    const credit = source && map.getSource(source)?.attribution;
    if (credit && map.getLayoutProperty(id, "visibility") !== "none") credits.add(credit);
  }
  if (depths) credits.add(depths);
  return [...credits];
}
