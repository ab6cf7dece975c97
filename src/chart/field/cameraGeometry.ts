// The whole numbers that place a camera's pixels in a frame, and frames cut out of frames.
import { type Bbox, DEG, latOfMercY, lonOfMercX, mercX, mercY, wrap } from "../../geo.ts";
import { Q } from "../depthCodes.ts";
import { type FrameGeometry, MARGIN } from "../frame/frameGeometry.ts";
import type { ChartCamera } from "../style/chartStyle.ts";
import type { ChartFrame } from "./chartFrame.ts";

const TILE = 256;
const halfUp = (value: number): number => Math.floor(value + 0.5);

/** `originX` and `originY`: the frame's origin in pixels of its zoom. */
export function cameraGeometry(
  cam: ChartCamera,
  z: number,
  originX: number,
  originY: number,
  ext = 0,
  margin = MARGIN,
): FrameGeometry {
  const angle = cam.bearing * DEG;
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  // The map's tiles are twice as wide as the frame's.
  const scale = Q * 2 ** (z - cam.zoom - 1);
  const across = (scale * cam.cssWidth) / cam.width;
  const down = (scale * cam.cssHeight) / cam.height;
  const [a, b, c, d] = [across * cos, -down * sin, across * sin, down * cos].map(halfUp) as [
    number,
    number,
    number,
    number,
  ];
  const world = 2 ** z * TILE;
  return {
    width: cam.width + 2 * ext,
    height: cam.height + 2 * ext,
    ext,
    ...(margin !== MARGIN && { margin }),
    z,
    hold: Math.ceil(Math.sqrt(a * a + b * b + c * c + d * d) / 2) + 1,
    cx: halfUp(Q * (mercX(cam.lon) * world - originX)),
    cy: halfUp(Q * (mercY(cam.lat) * world - originY)),
    a,
    b,
    c,
    d,
  };
}

/** What a turned view reaches. Across the antimeridian longitudes run on beyond 180. */
export function viewBounds({ lon, lat, zoom, bearing, cssWidth, cssHeight }: ChartCamera): Bbox {
  const cos = Math.cos(bearing * DEG) / (512 * 2 ** zoom);
  const sin = Math.sin(bearing * DEG) / (512 * 2 ** zoom);
  const reachX = (Math.abs(cos) * cssWidth + Math.abs(sin) * cssHeight) / 2;
  const reachY = (Math.abs(sin) * cssWidth + Math.abs(cos) * cssHeight) / 2;
  const [x, y] = [mercX(lon), mercY(lat)];
  return [lonOfMercX(x - reachX), latOfMercY(y + reachY), lonOfMercX(x + reachX), latOfMercY(y - reachY)];
}

/** A part of a frame, and the pixel of the frame that it begins at. */
interface SubFrame {
  readonly frame: ChartFrame;
  readonly x: number;
  readonly y: number;
}

/**
 * Cuts columns `x0` to `x1` - 1 and rows `y0` to `y1` - 1 out of a frame. A part that would have its centre between two
 * pixels of the frame's grid is made one pixel larger.
 */
export function subFrame({ geo, data, paint }: ChartFrame, x0: number, x1: number, y0: number, y1: number): SubFrame {
  const [left, right] = evenCut(x0, x1, geo.width);
  const [top, bottom] = evenCut(y0, y1, geo.height);
  const width = right - left;
  const height = bottom - top;
  const l = (2 * left + width - geo.width) / 2;
  const m = (2 * top + height - geo.height) / 2;
  return {
    frame: {
      data,
      paint,
      geo: {
        ...geo,
        width,
        height,
        ext: 0,
        cx: geo.cx + geo.a * l + geo.b * m,
        cy: geo.cy + geo.c * l + geo.d * m,
        hatch: wrap((geo.hatch ?? 0) + left - top, paint.hatchP),
        rule: wrap((geo.rule ?? 0) + left + top - 2 * geo.ext, paint.ruleP),
      },
    },
    x: left,
    y: top,
  };
}

function evenCut(from: number, to: number, size: number): [from: number, to: number] {
  if ((to - from - size) % 2 === 0) return [from, to];
  return to < size ? [from, to + 1] : [from - 1, to];
}

/** Where the ruling begins in a frame: it is counted from the view's corner, not from the frame's. */
export const rulePhase = ({ rule = 0, ext }: FrameGeometry, pitch: number): number => wrap(rule - 2 * ext, pitch);
export const hatchPhase = ({ hatch = 0 }: FrameGeometry, pitch: number): number => wrap(hatch, pitch);
