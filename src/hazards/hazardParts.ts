// Which charted hazard is which from one read of the chart to the next, and its parts that are judged one by one.
import type { ChartedHazard } from "../data/features/chartedHazards.ts";
import type { AreaGeometry, LineGeometry } from "../data/geojson.ts";

export function hazardNoticeId({ id, kind, cat = "", lon, lat, name = "" }: ChartedHazard): string {
  return id ?? `${kind}:${cat}:${lon.toFixed(7)},${lat.toFixed(7)}:${name}`;
}

const partsOf = new WeakMap<ChartedHazard, readonly ChartedHazard[]>();

/** The members of a multiple line or area, each with an identity of its own; any other hazard alone. Made once for each record. */
export function hazardNoticeParts(hazard: ChartedHazard): readonly ChartedHazard[] {
  let parts = partsOf.get(hazard);
  if (!parts) {
    const members = membersOf(hazard.geometry);
    const id = hazardNoticeId(hazard);
    parts = members.length < 2 ? [hazard] : members.map((geometry, i) => ({ ...hazard, id: `${id}#${i}`, geometry }));
    partsOf.set(hazard, parts);
  }
  return parts;
}

function membersOf(geometry: ChartedHazard["geometry"]): (LineGeometry | AreaGeometry)[] {
  if (geometry?.type === "MultiPolygon") {
    return geometry.coordinates.map((coordinates) => ({ type: "Polygon", coordinates }));
  }
  if (geometry?.type === "MultiLineString") {
    return geometry.coordinates.map((coordinates) => ({ type: "LineString", coordinates }));
  }
  return [];
}
