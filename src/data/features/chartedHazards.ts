// The charted hazards of a box, picked out of chart features.
import { type Bbox, bboxIntersects, lonInBbox } from "../../geo.ts";
import type { AreaGeometry, Geometry, LineGeometry, Position } from "../geojson.ts";
import { type ChartFeature, type GeoJsonFeature, isMeasured, type Properties } from "./feature.ts";

/** One code or several, as the chart's source wrote them. */
export type ChartCode = string | number;

export interface ChartedHazard {
  /** The feature's source, ":" and its id. */
  readonly id?: string;
  /** The mean of all vertices. */
  readonly lon: number;
  readonly lat: number;
  /** Lines and areas only. */
  readonly geometry?: LineGeometry | AreaGeometry;
  readonly kind: string;
  readonly cat?: string;
  readonly name?: string;
  /** Metres of water over it, below `datum`. */
  readonly depth?: number;
  /** Only from official charts, and only where they agree. */
  readonly datum?: string;
  readonly elev?: number;
  readonly q?: ChartCode;
  readonly wl?: ChartCode;
  readonly scamin?: number;
  readonly src: string;
  readonly notEnc?: true;
  readonly desc?: string;
  readonly inf?: string;
  readonly st?: ChartCode;
  /** The period in which it stands there. */
  readonly persta?: ChartCode;
  readonly perend?: ChartCode;
  readonly dst?: ChartCode;
  readonly den?: ChartCode;
  readonly positionUncertaintyM?: number;
}

export const HAZARD_CLASSES: ReadonlySet<string> = new Set([
  "wreck",
  "rock",
  "obstruction",
  "reef",
  "pile",
  "platform",
  "hulk",
  "fishing_facility",
  "marine_farm",
  "submerged_structure",
]);

/** The features of the two layers that carry hazards. */
export interface MarkFeatures {
  readonly official: readonly ChartFeature[];
  readonly osm: readonly ChartFeature[];
}

/** A line or an area; nothing for points. */
export function hazardGeometry(geometry: Geometry): LineGeometry | AreaGeometry | undefined {
  switch (geometry.type) {
    case "LineString":
    case "MultiLineString":
    case "Polygon":
    case "MultiPolygon":
      return geometry;
    default:
      return undefined;
  }
}

function eachPosition(geometry: Geometry, visit: (position: Position) => void): void {
  switch (geometry.type) {
    case "Point":
      visit(geometry.coordinates);
      break;
    case "MultiPoint":
    case "LineString":
      for (const position of geometry.coordinates) visit(position);
      break;
    case "MultiLineString":
    case "Polygon":
      for (const line of geometry.coordinates) for (const position of line) visit(position);
      break;
    case "MultiPolygon":
      for (const rings of geometry.coordinates) for (const ring of rings) for (const position of ring) visit(position);
      break;
    case "GeometryCollection":
      for (const part of geometry.geometries) eachPosition(part, visit);
  }
}

const boxes = new WeakMap<GeoJsonFeature, Bbox>();

/** The box of all its vertices. */
export function featureBbox(feature: GeoJsonFeature): Bbox {
  let box = boxes.get(feature);
  if (!box) {
    let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity];
    eachPosition(feature.geometry, ([lon, lat]) => {
      west = Math.min(west, lon);
      south = Math.min(south, lat);
      east = Math.max(east, lon);
      north = Math.max(north, lat);
    });
    box = [west, south, east, north];
    boxes.set(feature, box);
  }
  return box;
}

function centreOf(geometry: Geometry): Position {
  let [lon, lat, count] = [0, 0, 0];
  eachPosition(geometry, (position) => {
    lon += position[0];
    lat += position[1];
    count += 1;
  });
  return [lon / count, lat / count];
}

function isHazard({ cls, cat }: ChartFeature["properties"]): boolean {
  return HAZARD_CLASSES.has(cls) || ((cls === "buoy" || cls === "beacon") && cat === "isolated_danger");
}

// A property of another kind than its name calls for counts as not given.
const TEXTS = ["cat", "name", "desc", "inf"] as const;
const NUMBERS = ["depth", "elev", "positionUncertaintyM"] as const;
const CODES = ["q", "wl", "st", "persta", "perend", "dst", "den"] as const;

function givenProperties(properties: Properties): Partial<ChartedHazard> {
  const given: Partial<Record<(typeof TEXTS)[number], string>> &
    Partial<Record<(typeof NUMBERS)[number], number>> &
    Partial<Record<(typeof CODES)[number], ChartCode>> = {};
  for (const name of TEXTS) {
    const value = properties[name];
    if (typeof value === "string") given[name] = value;
  }
  for (const name of NUMBERS) {
    const value = properties[name];
    if (isMeasured(value)) given[name] = value;
  }
  for (const name of CODES) {
    const value = properties[name];
    if (typeof value === "string" || typeof value === "number") given[name] = value;
  }
  return given;
}

/** The hazards that lie in the box, official ones first. `datumAt` tells the sounding datum of official depths. */
export function noticeHazardPoints(
  { official, osm }: MarkFeatures,
  bbox: Bbox,
  datumAt?: (lon: number, lat: number) => string | undefined,
): ChartedHazard[] {
  return [
    ...official.flatMap((feature) => hazardIn(feature, bbox, datumAt)),
    ...osm.flatMap((feature) => hazardIn(feature, bbox)),
  ];
}

function hazardIn(
  feature: ChartFeature,
  bbox: Bbox,
  datumAt?: (lon: number, lat: number) => string | undefined,
): ChartedHazard[] {
  const { id, properties, geometry: whole } = feature;
  if (!isHazard(properties)) return [];
  const geometry = hazardGeometry(whole);
  const [lon, lat] = centreOf(whole);
  const inside = geometry
    ? bboxIntersects(featureBbox(feature), bbox)
    : bbox[1] <= lat && lat <= bbox[3] && lonInBbox(lon, bbox);
  if (!inside) return [];
  const datum = datumAt?.(lon, lat);
  const { cls: kind, src, sc } = properties;
  return [
    {
      id: `${src}:${id}`,
      lon,
      lat,
      ...(geometry ? { geometry } : {}),
      kind,
      ...givenProperties(properties),
      ...(typeof sc === "number" ? { scamin: sc } : {}),
      src,
      ...(datum === undefined ? {} : { datum }),
      ...(properties._ne ? { notEnc: true } : {}),
    },
  ];
}
