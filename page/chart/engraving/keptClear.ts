// What rose and title never hide, by the layers of the chart that draw it.
import { offsetPx } from "../../../src/chart/labels/labelOffset.ts";
import { isShallowSounding } from "../../../src/chart/labels/selectSoundings.ts";
import type { ScreenBox } from "../../../src/chart/markTiles/decoration.ts";
import type { Properties } from "../../../src/data/features/feature.ts";
import { DEG } from "../../../src/geo.ts";
import type { ScreenPoint } from "../map/chartHost.ts";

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

/** Half of one. */
const MARK_PX = 12;

export function around({ x, y }: { readonly x: number; readonly y: number }, across: number, up = across): ScreenBox {
  return { x0: x - across, y0: y - up, x1: x + across, y1: y + up };
}

/** Of a mark or a word that is fixed at a point of the screen. `bearing`: the chart's, where the word turns with it. */
export function boxOfThing({ x, y }: ScreenPoint, properties: Properties, bearing = 0): ScreenBox {
  const { dx, dy } = offsetPx(properties);
  const [w, h] = [Number(properties.w), Number(properties.h)];
  const [sin, cos] = [Math.sin(-bearing * DEG), Math.cos(bearing * DEG)];
  const middle = { x: x + dx * cos - dy * sin, y: y + dx * sin + dy * cos };
  if (!(w > 0 && h > 0)) return around(middle, MARK_PX);
  const [across, up] = [Math.abs(cos), Math.abs(sin)];
  return around(middle, (w * across + h * up) / 2, (w * up + h * across) / 2);
}

const SAME_ZOOM = 0.1;

/**
 * Zoomed out, the same paper lies over more than was looked at when it was put there. A level nearer, the title names
 * another chart.
 */
export const isOfOtherView = (placedZoom: number, zoom: number): boolean =>
  zoom < placedZoom - SAME_ZOOM || Math.floor(zoom) > Math.floor(placedZoom);
