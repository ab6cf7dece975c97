// Whether a new view lies on the pixels of the shown picture: then that is moved, and only what came into view is painted.
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import { type FrameShift, reuseKey, shiftOnto } from "../../../src/chart/shift/frameShift.ts";

/** Pixel (x, y) of the next frame, with the geometry given back, is pixel (x + dx, y + dy) of the shown one. */
export function onLattice(shown: ChartFrame, next: ChartFrame): FrameShift | null {
  const { width, height, ext } = next.geo;
  // The one may reach further beyond the view than the other.
  const further = shown.geo.ext - ext;
  if (shown.geo.width - width !== 2 * further || shown.geo.height - height !== 2 * further) return null;
  const alike = { ...shown, geo: { ...shown.geo, width, height, ext } };
  if (reuseKey(alike) !== reuseKey(next)) return null;
  const { vx, vy } = shown.data;
  const shift = shiftOnto({ geo: alike.geo, vx, vy }, next);
  return shift && { geo: shift.geo, dx: shift.dx + further, dy: shift.dy + further };
}
