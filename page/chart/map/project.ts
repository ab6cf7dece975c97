// Where a position lies on the screen.
import type { Map as MapRenderer } from "maplibre-gl";
import { deltaLon } from "../../../src/geo.ts";
import type { ScreenPoint } from "./chartHost.ts";

/** In the world that is in view: west of the antimeridian and east of it lie side by side. */
export function project(map: MapRenderer, lon: number, lat: number): ScreenPoint {
  const { lng } = map.getCenter();
  return map.project([lng + deltaLon(lng, lon), lat]);
}
