// The anchor as a small picture on the chart.
import type { Map as MapRenderer } from "maplibre-gl";
import { drawnImage } from "./drawnImage.ts";

export const ANCHOR_ICON = "anchor-icon";
/** CSS pixels across. */
const SIZE = 26;

const RING = "M12 2.6a2.4 2.4 0 100 4.8 2.4 2.4 0 000-4.8z";
const SHANK = "M12 7.4V21M7.6 10.4h8.8M4 14.2c.6 4 3.8 6.8 8 6.8s7.4-2.8 8-6.8";
/** In a square of 24. */
export const ANCHOR_SHAPE = RING + SHANK;

/** Adds it unless the map has it. Its width in the style at size 1 is 26 pixels. */
export function addAnchorIcon(map: MapRenderer, id = ANCHOR_ICON, ink = "#14222b", halo = "#ffffff"): void {
  drawnImage(map, id, SIZE, SIZE, (canvas) => {
    canvas.scale(SIZE / 24, SIZE / 24);
    const shape = new Path2D(ANCHOR_SHAPE);
    for (const [width, colour] of [
      [5, halo],
      [2.2, ink],
    ] as const) {
      canvas.lineWidth = width;
      canvas.strokeStyle = colour;
      canvas.stroke(shape);
    }
  });
}
