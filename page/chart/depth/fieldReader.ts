// Depths and possible land at points of the screen, out of the frame that is shown there.
import type { SourceMosaic } from "../../../src/chart/depth/officialOverlay.ts";
import { inRects } from "../../../src/chart/depthSample.ts";
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import { cropMosaicBox } from "../../../src/chart/field/cropMosaics.ts";
import { fieldAt } from "../../../src/chart/field/depthField.ts";
import { UNKNOWN } from "../../../src/chart/field/fieldCodes.ts";
import { PainterScratch } from "../../../src/chart/field/painterScratch.ts";
import { type FrameRange, sampleBox, samplePos } from "../../../src/chart/frame/frameGeometry.ts";
import { frameTileAt, TILE_BITS, texelBefore } from "../../../src/chart/frame/framePlaces.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import type { Mosaic } from "../../../src/chart/frame/plannedFrame.ts";
import { liesInOne } from "../../../src/chart/masks/texelBoxes.ts";
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import { clamp } from "../../../src/numbers.ts";
import type { Point } from "../../../src/rings.ts";
import type { FrameField } from "./depthLayer.ts";
import { type CameraImage, imageHeight, imageRows, imageWidth, onRow, sameCamera } from "./imagePlacement.ts";

/**
 * `mosaics` and `sourceMosaics` run parallel to `frame.data.mosaics`: the number that `tileMosaic`
 * gives for a tile picks the entry in each of them, so none may be reordered or filtered alone.
 */
interface ReadableImage extends CameraImage {
  readonly frame: ChartFrame;
  readonly mosaics: readonly Mosaic[];
  readonly sourceMosaics: readonly SourceMosaic[];
}

export interface FieldReader extends FrameField {
  /** The pixel of the image under a point; null beside it. */
  toImage(x: number, y: number): Point | null;
  /** Whether a point's data could not be read. */
  isFailed(x: number, y: number): boolean;
  /** Which official chart or survey gave a point's depth. */
  sourceAt(x: number, y: number): string | undefined;
}

/**
 * The rows, sizes and scales are worked out once, for this image and this screen camera. After
 * either changes a new reader is needed.
 */
export function fieldReader(image: ReadableImage, screen: ChartCamera): FieldReader {
  const { frame, mosaics, sourceMosaics } = image;
  const { geo, data } = frame;
  const rows = imageRows(image, screen);
  const [width, height] = [imageWidth(image), imageHeight(image)];
  // Drawing buffer pixels per CSS pixel. With 1600 over 800, a point at x 10.3 falls at 20.6, in
  // pixel 20, and is looked up from that pixel's middle, 20.5.
  const [perX, perY] = [screen.width / screen.cssWidth, screen.height / screen.cssHeight];

  const toImage = (x: number, y: number): Point | null => {
    const px = Math.floor(x * perX) + 0.5;
    const py = Math.floor(y * perY) + 0.5;
    const [ix, iy] = [Math.floor(onRow(rows[0], px, py)), Math.floor(onRow(rows[1], px, py))];
    return ix >= 0 && iy >= 0 && ix < width && iy < height ? [ix, iy] : null;
  };
  const placeOf = (x: number, y: number): Point | null => {
    const pixel = toImage(x, y);
    return pixel && samplePos(geo, ...pixel);
  };
  // Rows are the outer loop, so with two columns the second one of the third row is at 2 * 2 + 1 =
  // 5. Points beside the image keep UNKNOWN.
  const grid = (xs: readonly number[], ys: readonly number[]): Int32Array => {
    const places = ys.flatMap((y) => xs.map((x) => placeOf(x, y)));
    const values = new Int32Array(places.length).fill(UNKNOWN);
    const range = rangeOf(places);
    if (!range) return values;
    // One box about the places found and one scratch serve the whole call. Asking for many points
    // together saves the setup that `at` repeats for each.
    const part = cropMosaicBox(frame, mosaics, range);
    const scratch = new PainterScratch(part.frame, part.mosaics);
    for (const [at, place] of places.entries()) if (place) values[at] = fieldAt(scratch, ...place);
    return values;
  };

  return {
    toImage,
    grid,
    at: (x, y) => grid([x], [y])[0] as number,
    isFailed: (x, y) => {
      const place = placeOf(x, y);
      return place !== null && inRects(data.failed, ...place);
    },
    sourceAt: (x, y) => {
      const place = placeOf(x, y);
      return place ? sourceOf(data, sourceMosaics, ...place) : undefined;
    },
    landPossible: (x0, y0, x1, y1) => {
      // Four corners, since a turned map makes the box slanted in the image: two opposite ones
      // would not give its full extent.
      const corners = [x0, x1].flatMap((x) => [y0, y1].map((y) => [x * perX, y * perY] as const));
      const xs = corners.map(([x, y]) => onRow(rows[0], x, y));
      const ys = corners.map(([x, y]) => onRow(rows[1], x, y));
      // Between different cameras the box is taken a pixel wider on each side.
      const grown = sameCamera(image.cam, screen) ? 0 : 1;
      const left = Math.max(0, Math.floor(Math.min(...xs)) - grown);
      const right = Math.min(width - 1, Math.floor(Math.max(...xs)) + grown);
      const top = Math.max(0, Math.floor(Math.min(...ys)) - grown);
      const bottom = Math.min(height - 1, Math.floor(Math.max(...ys)) + grown);
      // Beside the image the clamped sides cross: in a width of 100, a box from 120 to 130 gets
      // left 120 and right 99.
      if (left > right || top > bottom) return false;
      return landPossible(data, mosaics, sampleBox(geo, left, right, top, bottom), frame.paint.shift);
    },
  };
}

/**
 * The smallest box about the places, both ends included, in the order left, right, top, bottom.
 * (5, 9), null and (2, 11) give [2, 5, 9, 11]; nulls alone give null.
 */
function rangeOf(places: readonly (Point | null)[]): FrameRange | null {
  let range: [number, number, number, number] | null = null;
  for (const place of places) {
    if (!place) continue;
    const [x, y] = place;
    range ??= [x, x, y, y];
    range = [Math.min(range[0], x), Math.max(range[1], x), Math.min(range[2], y), Math.max(range[3], y)];
  }
  return range;
}

/**
 * Finds the mosaic that serves the place's tile, then the cell of that mosaic's source table. A
 * cell spans 2 ** (12 + dz) texels of the frame: with dz 2, x 40000 is in cell 2, which is column
 * 1 where x0 is 1.
 */
function sourceOf(data: PlannedFrame, sources: readonly SourceMosaic[], x: number, y: number): string | undefined {
  const k = data.tileMosaic[frameTileAt(data, x, y)];
  const layout = k === undefined ? undefined : data.mosaics[k];
  if (k === undefined || !layout) return undefined;
  const dz = data.z - layout.zs;
  const i = (x >> (12 + dz)) - layout.x0;
  const j = (y >> (12 + dz)) - layout.y0;
  // Both column and row are checked, as a column past the end would otherwise read from the next
  // row.
  const index = i >= 0 && j >= 0 && i < layout.w && j < layout.h ? sources[k]?.[j * layout.w + i] : undefined;
  // Index 0 means no source, like a missing cell or label.
  return (index && data.sourceLabels?.[index]) || undefined;
}

/** Texels about a place that the shaping of shores looks at. */
const SHORE_REACH = 4;

/** Whether land may lie in a box of the frame. False only where none can; `level` is the water's. */
export function landPossible(
  data: PlannedFrame,
  mosaics: readonly Mosaic[],
  [left, right, top, bottom]: FrameRange,
  level: number,
): boolean {
  // The end of `worldY` is exclusive, hence the 1 taken off. A box wholly above or below it has no
  // land.
  const y0 = Math.max(top, data.worldY[0]);
  const y1 = Math.min(bottom, data.worldY[1] - 1);
  if (y0 > y1) return false;

  const { ftx0, fty0, ftw, fth, tileMosaic, base } = data;
  // Many tiles may share a mosaic; the set has each scanned once.
  const used = new Set<number>();
  let lacks = false;
  for (let row = (y0 >> TILE_BITS) - fty0; row <= (y1 >> TILE_BITS) - fty0; row += 1) {
    for (let col = (left >> TILE_BITS) - ftx0; col <= (right >> TILE_BITS) - ftx0; col += 1) {
      if (col < 0 || row < 0 || col >= ftw || row >= fth) lacks = true;
      else used.add(tileMosaic[row * ftw + col] as number);
    }
  }

  /** Whether a texel reaches the level, and whether some place has none. */
  const scan = (k: number): "land" | "lacks" | "water" => {
    const layout = data.mosaics[k];
    const texels = mosaics[k];
    if (!layout || !texels) return "lacks";
    const { x0, w, h } = layout;
    const dz = data.z - layout.zs;
    // Texel numbers within the mosaic, from the one before the left side to the one after the
    // right side, so that both neighbours of a place between texels are looked at.
    const [i0, i1] = [texelBefore(left, dz) - x0, texelBefore(right, dz) + 1 - x0];
    const [j0, j1] = [texelBefore(y0, dz) - layout.y0, texelBefore(y1, dz) + 1 - layout.y0];
    // Of the tiles that it serves it has every texel.
    let found: "lacks" | "water" = "water";
    // The uneven limits leave the loop empty when the box is beside the mosaic: for w 10, a box
    // far right gives first 10 and last 9, one far left first 0 and last -1.
    const [first, last] = [clamp(i0 - SHORE_REACH, 0, w), clamp(i1 + SHORE_REACH, -1, w - 1)];
    for (let j = Math.max(0, j0 - SHORE_REACH); j <= Math.min(h - 1, j1 + SHORE_REACH); j += 1) {
      for (let at = j * w + first; at <= j * w + last; at += 1) {
        const value = texels[at] as number;
        // Land settles the answer at once. An unknown texel is just noted, since land may still
        // follow.
        if (value >= level) return "land";
        if (value === UNKNOWN) found = "lacks";
      }
    }
    return found;
  };
  for (const k of used) {
    const found = scan(k);
    if (found === "land") return true;
    if (found === "lacks") lacks = true;
  }
  // The base mosaic stands in where others lack depths. If it was among those used, its scan over
  // the same box has already found no land.
  if (!lacks || used.has(base) || liesInOne(data.cores, [left, right, y0, y1])) return false;
  return scan(base) === "land";
}
