// The one order of everything drawn on the chart, bottom up, whenever a layer is added.
import type { CustomLayerInterface, LayerSpecification, Map as MapRenderer } from "maplibre-gl";

/**
 * Layer ids from the bottom to the top. `*` stands for any ending: of the layers that such an entry takes, one added
 * later draws above one added earlier.
 */
export const LAYER_ORDER: readonly string[] = [
  // The ground.
  "bg",
  "land",
  "imagery",
  "depth-chart",
  // Official charts and soundings.
  "official-*",
  "charted-*",
  "soundings",
  // The engraved look.
  "rhumb-lines",
  "relief",
  "paper",
  "ornament-*",
  // What is charted on land and in the water.
  "land-*",
  "feat-osm-area-fill",
  "feat-area-fill",
  "feat-osm-area-line",
  "feat-area-line",
  "limit-*",
  // A figure breaks the limit that it stands on.
  "official-sounding-*",
  "charted-sounding-*",
  "feat-osm-struct-*",
  "feat-struct-*",
  // Words, the more important above.
  "feat-osm-navline-label",
  "feat-navline-label",
  "feat-osm-area-label",
  "feat-area-label",
  "feat-osm-mark-label",
  "names-r3",
  "names-r2",
  "names-r1",
  "names-r0",
  "lettering",
  // A wash over lines and words, and under the colours of marks.
  "heat",
  "feat-osm-*",
  "feat-*",
  "aid-dot",
  "hazard-*",
  // All above it changes with the boats, the hour or the user's finger.
  "kept-chart",
  "radar-img-*",
  "radar-core-line",
  "radar-path",
  "radar-flash",
  "radar-window",
  "current-*",
  "wind",
  // Ways sailed.
  "social-track-case",
  "social-track",
  "viewed-track-case",
  "viewed-track",
  "viewed-track-*",
  "track-anchor",
  "crew-trail-case",
  "crew-trail",
  "vessel-trail-case",
  "vessel-trail",
  "vessel-trail-tail-case",
  "vessel-trail-tail",
  // A spot that is looked at.
  "probe-fill",
  "probe-line-case",
  "probe-line",
  "probe-ghost*",
  "probe-rode-case",
  "probe-rode",
  "probe-anchor",
  "probe-point",
  "tap-pin-*",
  // Anchoring.
  "swing-heat*",
  "ops-*",
  "move-*",
  "marks-*",
  "stern-*",
  "measure-line-case",
  "measure-line",
  "measure-leader",
  // Places.
  "destination-*",
  "posts",
  "user-mark-*",
  "route-*",
  "save-area-*",
  // Vessels, the own one above all others.
  "ais-sel",
  "ais-pass",
  "ais-marks",
  "ais-names",
  "ais-red",
  "peer-*",
  "social-cog-line",
  "social-boat",
  "social-*",
  "anchor-dot",
  "anchor-pin",
  "phone-cog-line",
  "vessel-predictor",
  "vessel-awa",
  "vessel-boat",
  "vessel-dot",
  "search-*",
];

/** Above every layer of the table. */
const TOP = LAYER_ORDER.length;

const EXACT = new Map(LAYER_ORDER.flatMap((id, rank) => (id.endsWith("*") ? [] : [[id, rank] as const])));
/** The longest beginning first: it says most about the layer. */
const BEGINNINGS = LAYER_ORDER.flatMap((id, rank) => (id.endsWith("*") ? [{ start: id.slice(0, -1), rank }] : [])).sort(
  (a, b) => b.start.length - a.start.length,
);

export function rankOf(layerId: string): number {
  return EXACT.get(layerId) ?? BEGINNINGS.find(({ start }) => layerId.startsWith(start))?.rank ?? TOP;
}

/**
 * Adds a layer beneath the first one that ranks above it. The renderer does not check it: for each it would write out all
 * layers that there are.
 */
export function addInOrder(map: MapRenderer, layer: LayerSpecification | CustomLayerInterface): void {
  const rank = rankOf(layer.id);
  map.style.addLayer(layer, undefined, { validate: false });
  map.moveLayer(
    layer.id,
    map.getLayersOrder().find((id) => rankOf(id) > rank),
  );
}
