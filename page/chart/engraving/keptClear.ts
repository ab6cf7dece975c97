// What rose and title never hide, by the layers of the chart that draw it.
import { isShallowSounding } from "../../../src/chart/labels/selectSoundings.ts";
import type { Properties } from "../../../src/data/features/feature.ts";

const SOUNDINGS = /^(official|charted)-sounding-/;
const THINGS =
  /^(names-|lettering$|feat-.*(-pt|-mark-label|-lane)$|limit-.*-symbol$|hazard-|destination-|posts$|route-)/;
/** Leading lines, cables, limits, and what is built into the water. */
const LINES = /^(feat-.*(area-line|struct-(edge|line))|limit-.*-(line|danger))$/;

export const isKeptClear = (layerId: string): boolean => THINGS.test(layerId) || SOUNDINGS.test(layerId);
export const isLine = (layerId: string): boolean => LINES.test(layerId);

/** Deep soundings stand all over open water. A shallow one may be all that tells of a rock. */
export const isInTheWay = (layerId: string, properties: Properties, shallowM: number): boolean =>
  !SOUNDINGS.test(layerId) || isShallowSounding({ properties }, shallowM);

const SAME_ZOOM = 0.1;

/**
 * Zoomed out, the same paper lies over more than was looked at when it was put there. A level nearer, the title names
 * another chart.
 */
export const isOfOtherView = (placedZoom: number, zoom: number): boolean =>
  zoom < placedZoom - SAME_ZOOM || Math.floor(zoom) > Math.floor(placedZoom);
