// What stands on the chart besides what is charted, such as places and the anchor's circle: names make room for it.
import { type LatLon, metresPerPx } from "../../geo.ts";
import { type PixelBox, toWorldPixels } from "../shapes/worldPixels.ts";

export interface StandingSign extends LatLon {
  /** Half its width and height on the screen. */
  readonly halfPx: number;
  /** So far above its place lies its middle. */
  readonly risePx?: number;
  /** And so far to the right of it. */
  readonly asidePx?: number;
  /** It reaches so far over the water. */
  readonly radiusM?: number;
}

export function signBox(
  { lon, lat, halfPx, risePx = 0, asidePx = 0, radiusM = 0 }: StandingSign,
  zoom: number,
): PixelBox {
  const [x, y] = toWorldPixels(lon, lat, zoom);
  const half = Math.max(halfPx, radiusM / metresPerPx(lat, zoom));
  return { x: x + asidePx, y: y - risePx, hw: half, hh: half };
}
