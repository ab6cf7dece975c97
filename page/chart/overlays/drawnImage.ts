// Pictures for the map's symbols, drawn finely enough for any screen.
import type { Map as MapRenderer } from "maplibre-gl";

/** Pixels of an image for each CSS pixel: the map is told it with the image. */
export const IMAGE_RATIO = 2;

/** Draws in CSS pixels, with round joins and caps. */
export function drawImage(
  width: number,
  height: number,
  draw: (canvas: OffscreenCanvasRenderingContext2D) => void,
): ImageData {
  return drawPixels(Math.ceil(width * IMAGE_RATIO), Math.ceil(height * IMAGE_RATIO), (canvas) => {
    canvas.scale(IMAGE_RATIO, IMAGE_RATIO);
    canvas.lineJoin = "round";
    canvas.lineCap = "round";
    draw(canvas);
  });
}

/** Draws in the image's own pixels. */
export function drawPixels(
  width: number,
  height: number,
  draw: (canvas: OffscreenCanvasRenderingContext2D) => void,
): ImageData {
  const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("no canvas to draw on");
  draw(context);
  return context.getImageData(0, 0, width, height);
}

/** Adds a drawing under an id, or puts it in the place of an equally large one. */
export function drawnImage(
  map: MapRenderer,
  id: string,
  width: number,
  height: number,
  draw: (canvas: OffscreenCanvasRenderingContext2D) => void,
): void {
  const image = drawImage(width, height, draw);
  if (map.hasImage(id)) map.updateImage(id, image);
  else map.addImage(id, image, { pixelRatio: IMAGE_RATIO });
}
