// The arrow that shows the apparent wind on the own ship: it points at her from where the wind comes.
import type { Map as MapRenderer } from "maplibre-gl";
import type { VesselPalette } from "../map/chartHost.ts";
import { drawnImage } from "../overlays/drawnImage.ts";

export const WIND_MARK = "vessel-awa-mark";
/** Clear of the smallest boat drawn. */
export const WIND_MARK_OFFSET_PX = 34;
const SIZE = { width: 18, height: 26 } as const;

/** How far from the boat's middle its far end lies. */
export const WIND_MARK_REACH_PX = WIND_MARK_OFFSET_PX + SIZE.height / 2;

export function drawWindMark(map: MapRenderer, { core, casing }: VesselPalette): void {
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
