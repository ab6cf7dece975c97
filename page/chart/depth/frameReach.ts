// How far a chart picture reaches beyond the view, and what it therefore serves.
import { frameZoom } from "../../../src/chart/frame/cameraPlan.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import { coversScreen, imageHeight, imageWidth, placeImage } from "./imagePlacement.ts";

/** How far the surroundings reach beyond the view on two sides together, in widths or heights of the screen. */
export const SURROUND = 1;
/** The surroundings' picture has as many pixels as the view's, each of them so many zooms coarser. */
const SURROUND_ZOOMS = 1.5;

/** Pixels that a picture of the view has beyond it on every side: whole blocks, so that a small pan meets no edge. */
export const imageMargin = ({ width, height }: ChartCamera): number =>
  8 * Math.max(1, Math.round(Math.min(width, height) / 128));

export const surroundCamera = (cam: ChartCamera): ChartCamera => ({ ...cam, zoom: cam.zoom - SURROUND_ZOOMS });

/** The zoom of the depths that a view is made of. */
export const zoomSetOf = (registry: BathyRegistry | null, { zoom }: ChartCamera): number | null =>
  registry && frameZoom(registry, zoom);

export const sameStyle = (a: ChartStyle | null, b: ChartStyle | null): boolean =>
  a === b || JSON.stringify(a) === JSON.stringify(b);

/** Whether the surroundings made for one camera still lie about the view of another. */
export function surroundServes(surround: ChartCamera, view: ChartCamera): boolean {
  const wanted = surroundCamera(view);
  for (const field of ["zoom", "bearing", "width", "height", "dpr"] as const) {
    if (surround[field] !== wanted[field]) return false;
  }
  const beyondX = Math.round((SURROUND / 2) * view.width);
  const beyondY = Math.round((SURROUND / 2) * view.height);
  return cameraCovers(surround, 0, view, beyondX, beyondY);
}

/** Whether what was made for one camera and so many pixels beyond it covers another camera and its margin. */
export function cameraCovers(
  made: ChartCamera,
  ext: number,
  view: ChartCamera,
  beyondX: number,
  beyondY = beyondX,
): boolean {
  const image = { cam: made, ext };
  return coversScreen(placeImage(image, grown(view, beyondX, beyondY)), imageWidth(image), imageHeight(image), {
    ...view,
    width: view.width + 2 * beyondX,
    height: view.height + 2 * beyondY,
  });
}

/** A camera with a larger canvas about the same middle. */
function grown(cam: ChartCamera, beyondX: number, beyondY: number): ChartCamera {
  const width = cam.width + 2 * beyondX;
  const height = cam.height + 2 * beyondY;
  return {
    ...cam,
    width,
    height,
    cssWidth: (cam.cssWidth * width) / cam.width,
    cssHeight: (cam.cssHeight * height) / cam.height,
  };
}
