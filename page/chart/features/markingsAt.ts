// What is charted at a spot of the map, the best answer first.
import type { Map as MapRenderer } from "maplibre-gl";
import type { ChartedFeatures } from "../../../src/chart/marks/chartedFeatures.ts";
import type { MarkFeature } from "../../../src/chart/marks/markFeature.ts";
import { hazardSymbolZoom } from "../../../src/chart/marks/symbolZoom.ts";
import { MARK_ZOOMS } from "../../../src/chart/markTiles/markTileUrl.ts";
import { HAZARD_CLASSES } from "../../../src/data/features/chartedHazards.ts";
import { areaHolds, type Geometry, isArea, type Position } from "../../../src/data/geojson.ts";
import type { Bbox, LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { SpotFeature } from "../../model/spot/spotStatus.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import { featureCard, isHazardFeature } from "../marks/featureCard.ts";

/** CSS pixels from the tap within which a thing was meant. */
const REACH = { point: 19, structure: 15, line: 8 } as const;
/**
 * Lower comes first, before any distance counts: a buoy 15 px away precedes an area that holds the
 * tap at 0 px.
 */
const RANK = { point: 0, line: 1, area: 2 } as const;

interface Found {
  readonly feature: MarkFeature;
  readonly shape: keyof typeof RANK;
  readonly apartPx: number;
}

interface MarkingsSource {
  featuresIn(box: Bbox, zoom: number): Promise<ChartedFeatures | null>;
}

/** `keelM`: how deep the boat reaches decides which hazards are drawn. */
export async function markingsAt(
  source: MarkingsSource,
  map: Pick<MapRenderer, "getZoom" | "project" | "unproject">,
  at: LatLon,
  keelM: number,
): Promise<readonly SpotFeature[]> {
  const zoom = map.getZoom();
  const point = map.project([at.lon, at.lat]);
  // Too far out for marks the answer is empty, without a warning row, and the source is not asked.
  if (zoom < MARK_ZOOMS.marks) return [];
  const found = await source.featuresIn(boxAbout(map, point), zoom);
  // Null means that nothing could be read, which must not look like an empty spot.
  if (!found) return [unreadRow()];
  const project = ([lon, lat]: Position): ScreenPoint => map.project([lon, lat]);
  const hits = [...found.official, ...found.osm]
    .filter((feature) => isShown(feature, zoom, keelM))
    .flatMap((feature) => hitOf(feature, at, point, project) ?? []);
  // Shape decides first, then hazards go before the rest, and only then the distance. The order
  // matters below too, since of equal cards the first one stays.
  hits.sort((a, b) => RANK[a.shape] - RANK[b.shape] || hazardRank(a) - hazardRank(b) || a.apartPx - b.apartPx);
  const cards = hits.map(({ feature: { properties } }) => featureCard(properties, found.srcNames));
  const seen = new Set<string>();
  // Cards that read the same are told once. The icon is left out of the comparison, so two cards
  // that differ only in their picture count as one.
  const single = cards.filter(({ icon: _, ...texts }) => {
    const text = JSON.stringify(texts);
    return !seen.has(text) && seen.add(text);
  });
  return found.covered ? single : [...single, unreadRow()];
}

/** Nobody may take a card for whole that lacks what could not be read. */
function unreadRow(): SpotFeature {
  const title = t("chart.setHazardsIncomplete");
  const flags = { isNoAnchoring: false, isHazard: false, notMaintained: false, object: null };
  return { ...flags, title, line: title, alert: title, icon: null, name: "", rows: [], info: "", source: "" };
}

const hazardRank = ({ feature }: Found): number => (isHazardFeature(feature.properties) ? 0 : 1);

/**
 * The widest reach, 19 px, sets the box, so it also holds whatever the narrower reaches of 15 and
 * 8 px could hit. All four corners are needed: on a turned map the square lies aslant, and two
 * opposite corners would not bound it.
 */
function boxAbout(map: Pick<MapRenderer, "unproject">, { x, y }: ScreenPoint): Bbox {
  const reach = REACH.point;
  const corners = [-reach, reach].flatMap((dx) => [-reach, reach].map((dy) => map.unproject([x + dx, y + dy])));
  const [lons, lats] = [corners.map(({ lng }) => lng), corners.map(({ lat }) => lat)];
  return [Math.min(...lons), Math.min(...lats), Math.max(...lons), Math.max(...lats)];
}

/** The map shows each tile's marks from a whole zoom on. */
function isShown({ geometry, properties }: MarkFeature, zoom: number, keelM: number): boolean {
  const { cls, depth, sc, _sz = 0 } = properties;
  // Anything but a point hazard carries its own least zoom in _sz, and without one it counts as
  // shown from the start.
  if (geometry.type !== "Point" || !HAZARD_CLASSES.has(cls)) return _sz <= Math.floor(zoom);
  // For a point hazard the zoom is worked out from its depth and the keel. At zoom 13.9 the floor
  // is 13, so a symbol due from 14 is not yet found.
  return hazardSymbolZoom({ lat: geometry.coordinates[1], depth, sc }, keelM) <= Math.floor(zoom);
}

function hitOf(
  feature: MarkFeature,
  { lon, lat }: LatLon,
  point: ScreenPoint,
  project: (at: Position) => ScreenPoint,
): Found | null {
  const { geometry, properties } = feature;
  const isStructure = properties.cls === "structure";
  // An area is hit only from inside, and its distance is then 0. A tap just beside its edge finds
  // nothing here, whatever the reach.
  if (isArea(geometry)) return areaHolds(geometry, lon, lat) ? { feature, shape: "area", apartPx: 0 } : null;
  const isPoint = geometry.type === "Point" || geometry.type === "MultiPoint";
  // A geometry that yields no lines gives a minimum of Infinity, which fails the reach test and
  // ends as null.
  const apartPx = Math.min(...linesOf(geometry).map((line) => distanceTo(line.map(project), point)));
  const reach = isStructure ? REACH.structure : isPoint ? REACH.point : REACH.line;
  return apartPx <= reach ? { feature, shape: isPoint ? "point" : "line", apartPx } : null;
}

/**
 * A point becomes a line of one position, so that distanceTo serves points and lines alike. Areas
 * inside a collection add nothing.
 */
function linesOf(geometry: Geometry): readonly (readonly Position[])[] {
  switch (geometry.type) {
    case "Point":
      return [[geometry.coordinates]];
    case "MultiPoint":
      return geometry.coordinates.map((at) => [at]);
    case "LineString":
      return [geometry.coordinates];
    case "MultiLineString":
      return geometry.coordinates;
    case "GeometryCollection":
      return geometry.geometries.flatMap(linesOf);
    default:
      return [];
  }
}

function distanceTo(line: readonly ScreenPoint[], { x, y }: ScreenPoint): number {
  const [first] = line;
  // Starting from the first position gives a lone point its distance, as the loop skips an entry
  // that has none before it.
  let least = first ? Math.hypot(first.x - x, first.y - y) : Number.POSITIVE_INFINITY;
  for (const [i, to] of line.entries()) {
    const from = line[i - 1];
    if (!from) continue;
    const [dx, dy] = [to.x - from.x, to.y - from.y];
    const length2 = dx * dx + dy * dy;
    // How far along the segment the nearest place lies, held between its ends. From (0, 0) to (10,
    // 0), a tap at (4, 3) gives 0.4 and 3 px; one at (14, 3) gives 1.4, held to 1, and 5 px. Two
    // equal positions would divide by zero, hence the 0.
    const part = length2 === 0 ? 0 : Math.max(0, Math.min(1, ((x - from.x) * dx + (y - from.y) * dy) / length2));
    least = Math.min(least, Math.hypot(from.x + part * dx - x, from.y + part * dy - y));
  }
  return least;
}
