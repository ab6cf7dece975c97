// What the map draws of a thing at its place.
import type { MapGeoJSONFeature, Map as MapRenderer } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import { rankOf } from "../map/layerOrder.ts";
import { project } from "../map/project.ts";
import { type IconPart, iconPartOf } from "./symbolIcon.ts";

const REACH_PX = 4;
/** For what is drawn in a way of its own. */
const DOT: IconPart = {
  ...{ kind: "circle", r: 6, color: "#0a5877", opacity: 1 },
  ...{ stroke: "#ffffff", strokeWidth: 2, strokeOpacity: 1 },
};

/** Points of the layers within so many pixels, the uppermost first. */
export function pointsAt(
  map: MapRenderer,
  { x, y }: ScreenPoint,
  reachPx: number,
  isWanted: (layerId: string) => boolean,
): readonly MapGeoJSONFeature[] {
  const isPlain = (id: string) => ["symbol", "circle"].includes(map.getLayer(id)?.type ?? "");
  const layers = map.getLayersOrder().filter((id) => isWanted(id) && isPlain(id));
  if (layers.length === 0) return [];
  const box: [[number, number], [number, number]] = [
    [x - reachPx, y - reachPx],
    [x + reachPx, y + reachPx],
  ];
  return map.queryRenderedFeatures(box, { layers }).filter(({ geometry }) => geometry.type === "Point");
}

export const placeOf = ({ geometry }: MapGeoJSONFeature): string =>
  geometry.type === "Point" ? geometry.coordinates.slice(0, 2).join() : "";

/** All that is drawn at the place of one of them, the lowest first. */
export function partsAt(features: readonly MapGeoJSONFeature[], place: string, bearingDeg: number): IconPart[] {
  return features.flatMap((one) => (placeOf(one) === place ? (iconPartOf(one, bearingDeg) ?? []) : [])).reverse();
}

/** `rank`: of the layers that show such things. */
export function drawnSymbol(map: MapRenderer, { lon, lat }: LatLon, rank: number): readonly IconPart[] {
  const drawn = pointsAt(map, project(map, lon, lat), REACH_PX, (id) => rankOf(id) === rank);
  const bearingDeg = map.getBearing();
  const first = drawn.find((one) => iconPartOf(one, bearingDeg) !== null);
  return first ? partsAt(drawn, placeOf(first), bearingDeg) : [DOT];
}
