// The map's camera as the chart's pictures are made for it.
import type { Map as MapRenderer } from "maplibre-gl";
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import { DEG, latOfMercY, lonOfMercX, mercX, mercY, wrapLon } from "../../../src/geo.ts";
import { round } from "../../../src/numbers.ts";
import { insideOf } from "../renderer/rendererInside.ts";

/** No screen shows less: what a panel moves aside and back ends a billionth beside its place, and is the same view. */
const DECIMALS = 9;

/** Panels may push the map's own centre aside; a picture is made about the middle of the canvas. */
export function mapCamera(map: MapRenderer): ChartCamera {
  const { lng, lat } = map.getCenter();
  const canvas = map.getCanvas();
  const zoom = map.getZoom();
  const bearing = map.getBearing();
  const {
    width: cssWidth,
    height: cssHeight,
    centerOffset: { x, y },
  } = insideOf(map).transform;
  const size = { width: canvas.width, height: canvas.height, cssWidth, cssHeight, dpr: map.getPixelRatio() };
  if (x === 0 && y === 0)
    return { lon: round(wrapLon(lng), DECIMALS), lat: round(lat, DECIMALS), zoom, bearing, ...size };
  const world = 512 * 2 ** zoom;
  const cos = Math.cos(bearing * DEG);
  const sin = Math.sin(bearing * DEG);
  return {
    lon: round(wrapLon(lonOfMercX(mercX(lng) - (cos * x - sin * y) / world)), DECIMALS),
    lat: round(latOfMercY(mercY(lat) - (sin * x + cos * y) / world), DECIMALS),
    zoom,
    bearing,
    ...size,
  };
}

/** The camera that sees one tile of the map and nothing else. */
export function tileCamera(z: number, x: number, y: number, dpr = 1): ChartCamera {
  const size = Math.round(512 * dpr);
  const [lon, lat] = [lonOfMercX((x + 0.5) / 2 ** z), latOfMercY((y + 0.5) / 2 ** z)];
  return { lon, lat, zoom: z, bearing: 0, width: size, height: size, cssWidth: 512, cssHeight: 512, dpr: size / 512 };
}
