// Whether official charts hold a point or meet a box. A row covers its footprint exactly, or without one its bounds.
import { type Bbox, bboxIntersects, unwrapLon } from "../../geo.ts";
import { type PolygonSet, polygonsMeetBbox, polysHold, prepared } from "../../rings.ts";
import { type AreaGeometry, isArea, polygonsOf, validGeometry } from "../geojson.ts";

export interface OfficialArea {
  readonly bounds: Bbox;
  /** With longitudes in the range of the bounds. */
  readonly footprint?: AreaGeometry;
}

/** How far beyond its bounds, in degrees, a row with a footprint is still looked at. */
export const FOOTPRINT_PAD = 1e-6;
const MIN_RING = 4;

/** An area whose rings are closed and have at least three corners. */
export function validFootprint(value: unknown): value is AreaGeometry {
  return validGeometry(value) && isArea(value) && polygonsOf(value).every((rings) => rings.every(isClosed));
}

function isClosed(ring: PolygonSet[number][number]): boolean {
  const first = ring[0];
  const last = ring.at(-1);
  return ring.length >= MIN_RING && first?.[0] === last?.[0] && first?.[1] === last?.[1];
}

function holds({ bounds: [west, south, east, north], footprint }: OfficialArea, lon: number, lat: number): boolean {
  const pad = footprint ? FOOTPRINT_PAD : 0;
  const x = unwrapLon(lon, west - pad);
  if (!(south - pad <= lat && lat <= north + pad && x <= east + pad)) return false;
  return !footprint || polysHold(polygonsOf(footprint), x, lat);
}

export function officialAt(rows: readonly OfficialArea[], lon: number, lat: number): boolean {
  return rows.some((row) => holds(row, lon, lat));
}

export function officialIn(rows: readonly OfficialArea[], box: Bbox): boolean {
  return rows.some(
    ({ bounds, footprint }) =>
      bboxIntersects(bounds, box) && (!footprint || polygonsMeetBbox(prepared(polygonsOf(footprint)), box)),
  );
}
