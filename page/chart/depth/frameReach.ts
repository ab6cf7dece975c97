// How far a chart picture reaches beyond the view, and what it therefore serves.
import { frameZoom, plannedGeometry } from "../../../src/chart/frame/cameraPlan.ts";
import { type FrameGeometry, type FrameRange, marginOf, sampleBox } from "../../../src/chart/frame/frameGeometry.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import { meetsAny } from "../../../src/chart/masks/texelBoxes.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import { contourLevels } from "../../../src/chart/style/contourLevels.ts";
import { paintRecord } from "../../../src/chart/style/paintRecord.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import { coversScreen, imageHeight, imageRows, imageWidth } from "./imagePlacement.ts";

/** How far the surroundings reach beyond the view on two sides together, in widths or heights of the screen. */
const SURROUND = 1;
/** The surroundings' picture has as many pixels as the view's, each of them so many zooms coarser. */
const SURROUND_ZOOMS = 1.5;

/** Pixels that a picture of the view has beyond it on every side: whole blocks, so that a small pan meets no edge. */
export const imageMargin = ({ width, height }: ChartCamera): number =>
  8 * Math.max(1, Math.round(Math.min(width, height) / 128));

/** With the view's own depth lines: none ends or thickens at its edge while the map is panned. */
export const surroundCamera = (cam: ChartCamera): ChartCamera => ({
  ...cam,
  zoom: cam.zoom - SURROUND_ZOOMS,
  seenZoom: cam.zoom,
});

/** The zoom of the depths that a view is made of. */
export const zoomSetOf = (registry: BathyRegistry | null, { zoom }: ChartCamera): number | null =>
  registry && frameZoom(registry, zoom);

export const sameStyle = (a: ChartStyle | null, b: ChartStyle | null): boolean =>
  a === b || JSON.stringify(a) === JSON.stringify(b);

/** The same text for styles that give the same picture: the time of the tide alone changes none. */
export const lookKey = (cam: ChartCamera, style: ChartStyle): string =>
  JSON.stringify([paintRecord(cam, style), style.datum]);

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
  return coversScreen(imageRows(image, grown(view, beyondX, beyondY)), imageWidth(image), imageHeight(image), {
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

/** Whether a style can be painted from these depths: its datum and its contours are in them. */
export function dataSuits({ encFrame, contourBand }: PlannedFrame, style: ChartStyle): boolean {
  const { datum, engraved, lines, contours, feet } = style;
  const drawn = contourLevels(engraved ? lines : contours, feet === true);
  return (drawn.length === 0 || contourBand === true) && JSON.stringify(encFrame) === JSON.stringify(datum);
}

/** What a frame's pixels are painted from. */
function rangeOf(geo: FrameGeometry): FrameRange {
  const margin = marginOf(geo);
  return sampleBox(geo, -margin, geo.width - 1 + margin, -margin, geo.height - 1 + margin);
}

export function dataReaches({ range }: PlannedFrame, geo: FrameGeometry): boolean {
  const [x0, x1, y0, y1] = rangeOf(geo);
  const [left, right, top, bottom] = range;
  return x0 >= left && x1 <= right && y0 >= top && y1 <= bottom;
}

/** Whether depths reach over a view and so many pixels beyond it, at the view's own zoom. */
export const dataCovers = (data: PlannedFrame, cam: ChartCamera, style: ChartStyle, ext: number): boolean =>
  frameZoom(data.zoom, cam.zoom) === data.z && dataReaches(data, plannedGeometry(cam, style, data, ext));

/** Whether some of the view's depths were still to come, or could not be read. */
export function dataLacks(data: PlannedFrame, cam: ChartCamera, style: ChartStyle): boolean {
  const range = rangeOf(plannedGeometry(cam, style, data));
  return meetsAny(data.loading, range) || meetsAny(data.failed, range);
}
