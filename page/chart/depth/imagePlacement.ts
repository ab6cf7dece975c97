// Where an image made for one camera lies under another. Positions in device pixels, x right and y down from the corner.

import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import { DEG, mercX, mercY } from "../../../src/geo.ts";
import type { Point } from "../../../src/rings.ts";
import type { Strip } from "./depthLayer.ts";

/** An image of a camera's view, and so many pixels more on every side. */
export interface CameraImage {
  readonly cam: ChartCamera;
  readonly ext: number;
}

/** A coordinate of the image is `[0]` · x + `[1]` · y + `[2]` of a place on the screen. */
export type ImageRow = readonly [perX: number, perY: number, start: number];
export type ImageRows = readonly [x: ImageRow, y: ImageRow];
const SHAPE = ["zoom", "bearing", "width", "height", "cssWidth", "cssHeight", "dpr"] as const;

/** Whether the cameras differ in their centre alone. */
export const samePan = (a: ChartCamera, b: ChartCamera): boolean => SHAPE.every((field) => a[field] === b[field]);
export const sameCamera = (a: ChartCamera, b: ChartCamera): boolean =>
  a.lon === b.lon && a.lat === b.lat && samePan(a, b);

export const imageWidth = ({ cam, ext }: CameraImage): number => cam.width + 2 * ext;
export const imageHeight = ({ cam, ext }: CameraImage): number => cam.height + 2 * ext;

export const onRow = ([perX, perY, start]: ImageRow, x: number, y: number): number => perX * x + perY * y + start;

export function imageRows(image: CameraImage, screen: ChartCamera): ImageRows {
  const { cam, ext } = image;
  if (sameCamera(cam, screen)) return rowsMoved(ext, ext);
  const start = imageAt(image, screen, 0, 0);
  // Whole pixels: those whose middles a moved image's pixels cover.
  if (samePan(cam, screen)) return rowsMoved(Math.floor(start[0] + 0.5), Math.floor(start[1] + 0.5));
  const right = imageAt(image, screen, 1, 0);
  const below = imageAt(image, screen, 0, 1);
  return [
    [right[0] - start[0], below[0] - start[0], start[0]],
    [right[1] - start[1], below[1] - start[1], start[1]],
  ];
}

const rowsMoved = (x: number, y: number): ImageRows => [
  [1, 0, x],
  [0, 1, y],
];

function imageAt({ cam, ext }: CameraImage, screen: ChartCamera, px: number, py: number): Point {
  const u = (px - screen.width / 2) * (screen.cssWidth / screen.width);
  const v = (py - screen.height / 2) * (screen.cssHeight / screen.height);
  const sin = Math.sin(screen.bearing * DEG);
  const cos = Math.cos(screen.bearing * DEG);
  const world = 512 * 2 ** cam.zoom;
  const perPixel = 2 ** (cam.zoom - screen.zoom);
  // East of the antimeridian lies beside west of it, not a world away.
  const across = mercX(screen.lon) - mercX(cam.lon);
  const f = (across - Math.round(across)) * world + perPixel * (cos * u - sin * v);
  const g = (mercY(screen.lat) - mercY(cam.lat)) * world + perPixel * (sin * u + cos * v);
  const sinA = Math.sin(cam.bearing * DEG);
  const cosA = Math.cos(cam.bearing * DEG);
  return [
    (cosA * f + sinA * g) * (cam.width / cam.cssWidth) + cam.width / 2 + ext,
    (cosA * g - sinA * f) * (cam.height / cam.cssHeight) + cam.height / 2 + ext,
  ];
}

/** Far below half a pixel, far above what is lost in the sums. */
const EDGE = 1e-3;

/** Whether a screen lies wholly on an area of so many pixels that is placed under it. */
export function coversScreen(rows: ImageRows, width: number, height: number, screen: ChartCamera): boolean {
  return cornersOf(screen.width, screen.height).every(([px, py]) => {
    const [x, y] = [onRow(rows[0], px, py), onRow(rows[1], px, py)];
    return x >= -EDGE && y >= -EDGE && x <= width + EDGE && y <= height + EDGE;
  });
}

export const imageCovers = (image: CameraImage, screen: ChartCamera): boolean =>
  coversScreen(imageRows(image, screen), imageWidth(image), imageHeight(image), screen);

export const cornersOf = (width: number, height: number): readonly Point[] => [
  [0, 0],
  [width, 0],
  [width, height],
  [0, height],
];

/** What an image leaves uncovered of a drawing buffer. Null where that is no set of rectangles. */
export function uncoveredRects(image: CameraImage, screen: ChartCamera): readonly Strip[] | null {
  if (sameCamera(image.cam, screen)) return [];
  const rows = imageRows(image, screen);
  if (!samePan(image.cam, screen)) {
    return coversScreen(rows, imageWidth(image), imageHeight(image), screen) ? [] : null;
  }
  const { width, height } = screen;
  const left = Math.max(0, -rows[0][2]);
  const top = Math.max(0, -rows[1][2]);
  const right = Math.min(width, imageWidth(image) - rows[0][2]);
  const bottom = Math.min(height, imageHeight(image) - rows[1][2]);
  if (left >= right || top >= bottom) return [[0, 0, width, height]];
  const strips: readonly Strip[] = [
    [0, height - top, width, top],
    [0, 0, width, height - bottom],
    [0, height - bottom, left, bottom - top],
    [right, height - bottom, width - right, bottom - top],
  ];
  return strips.filter(([, , across, down]) => across > 0 && down > 0);
}

/** The image's corners on the screen; nothing where it has no extent there. */
export function outlineOnScreen(image: CameraImage, screen: ChartCamera): readonly Point[] {
  const back = inverse(imageRows(image, screen));
  if (!back) return [];
  return cornersOf(imageWidth(image), imageHeight(image)).map(([x, y]) => [onRow(back[0], x, y), onRow(back[1], x, y)]);
}

/** The rows that lead back from the image to the screen. */
export function inverse([[a, b, x], [c, d, y]]: ImageRows): ImageRows | null {
  const det = a * d - b * c;
  if (det === 0) return null;
  return [
    [d / det, -b / det, (b * y - d * x) / det],
    [-c / det, a / det, (c * x - a * y) / det],
  ];
}
