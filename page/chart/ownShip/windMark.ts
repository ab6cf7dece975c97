// The arrow that shows the apparent wind on the own ship: it points at her from where the wind comes.
import type { ExpressionSpecification, Map as MapRenderer } from "maplibre-gl";
import { metresPerPx } from "../../../src/geo.ts";
import type { LinePalette } from "../map/chartHost.ts";
import { drawnImage } from "../overlays/drawnImage.ts";

export const WIND_MARK = "vessel-awa-mark";
/** From the bow to the arrow's middle. */
const GAP_PX = 20;
/** Of the smallest boat drawn. */
const LEAST_HALF_PX = 14;
const MAX_ZOOM = 22;
const SIZE = { width: 18, height: 26 } as const;

/** How far from the boat's middle its far end lies. */
export const WIND_MARK_REACH_PX = LEAST_HALF_PX + GAP_PX + SIZE.height / 2;

/** Clear of her bow at every zoom: from some zoom on she is drawn to size. */
export function windMarkOffset(loaM: number, lat: number): ExpressionSpecification {
  const halfPxAtZoom0 = loaM / 2 / metresPerPx(lat, 0);
  const from = Math.log2(LEAST_HALF_PX / halfPxAtZoom0);
  const offset = (halfPx: number): ExpressionSpecification => ["literal", [0, -halfPx - GAP_PX]];
  const farthest = halfPxAtZoom0 * 2 ** MAX_ZOOM;
  return ["interpolate", ["exponential", 2], ["zoom"], from, offset(LEAST_HALF_PX), MAX_ZOOM, offset(farthest)];
}

export function drawWindMark(map: MapRenderer, { core, casing }: LinePalette): void {
  const { width, height } = SIZE;
  drawnImage(map, WIND_MARK, width, height, (canvas) => {
    canvas.beginPath();
    canvas.moveTo(width / 2, height - 3);
    canvas.lineTo(width - 4, 4);
    canvas.lineTo(width / 2, 9);
    canvas.lineTo(4, 4);
    canvas.closePath();
    canvas.lineWidth = 4;
    canvas.strokeStyle = casing;
    canvas.stroke();
    canvas.fillStyle = core;
    canvas.fill();
  });
}
