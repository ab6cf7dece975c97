// Rounds off the steps that coarse tiles leave in a finer mosaic. It only ever raises the ground: no shoal is smoothed away.
import { UNKNOWN } from "../depthCodes.ts";
import { mosaicOrigin } from "../depthSample.ts";
import type { Mosaic, MosaicLayout, SampledFrame } from "../frame/plannedFrame.ts";
import { emptyBytes, letArraysGo, usedInt32 } from "./spareArrays.ts";
import type { TilePart } from "./tilePart.ts";

/** A tile's part of a mosaic that may have texels of this level. */
interface CoarsePart extends TilePart {
  readonly level: number;
  /** All of its texels are, and each has the depth of its source. */
  isWhole: boolean;
}

/** Which texels of a mosaic come from coarser tiles. */
export class CoarseLevels {
  /** By how many zooms the source of each texel is coarser; 0 where it is native. */
  readonly texels: Uint8Array;
  /** Where to look for those that are: most tiles have none, or one level alone. */
  readonly parts: CoarsePart[] = [];

  constructor(length: number) {
    this.texels = emptyBytes(length);
  }

  /** A tile fills its part of a mosaic that is `w` wide. `isWhole`: with a depth for every texel. */
  fill(part: TilePart, w: number, level: number, isWhole: boolean): void {
    if (level === 0) return;
    this.parts.push({ ...part, level, isWhole });
    for (let j = part.j0; j < part.j1; j += 1) this.texels.fill(level, j * w + part.i0, j * w + part.i1);
  }

  /** Another tile may change some texels of a part, and marks them itself. */
  mix(part: TilePart, level: number): void {
    const here = this.parts.filter(({ i0, j0 }) => i0 === part.i0 && j0 === part.j0);
    for (const one of here) one.isWhole = false;
    if (level > 0 && !here.some((one) => one.level === level)) this.parts.push({ ...part, level, isWhole: false });
  }
}

/** A corner without a depth counts as the texel's own. */
const between = (from: number, to: number, part: number, own: number): number =>
  (from === UNKNOWN ? own : from) * (1 - part) + (to === UNKNOWN ? own : to) * part;

export function smoothCoarseCells(frame: SampledFrame, mosaic: MosaicLayout, out: Mosaic, levels: CoarseLevels): void {
  if (levels.parts.length === 0) return;
  const { w } = mosaic;
  const { gx0, gy0 } = mosaicOrigin(frame, mosaic);
  const before = usedInt32(out.length);
  before.set(out);
  let above = new Int32Array(w + 2);
  let below = new Int32Array(w + 2);
  for (const part of levels.parts) {
    const { i0, i1, j0, j1, level } = part;
    const size = 1 << level;
    // Cells at the edge may begin and end outside the mosaic.
    const left = i0 - ((gx0 + i0) & (size - 1));
    const top = j0 - ((gy0 + j0) & (size - 1));
    const cells = Math.ceil((i1 - left) / size);
    const isEven = size === 2 && part.isWhole && left === i0 && top === j0 && ((i1 - i0) | (j1 - j0)) % 2 === 0;
    highestAbout(before, mosaic, top, left, size, cells, below);
    for (let y = top; y < j1; y += size) {
      [above, below] = [below, above];
      highestAbout(before, mosaic, y + size, left, size, cells, below);
      if (isEven) {
        smoothPairs(out, w, y * w + left, cells, above, below);
        continue;
      }
      for (let j = Math.max(y, j0); j < Math.min(y + size, j1); j += 1) {
        const row = j * w;
        const down = (j - y + 0.5) / size;
        for (let cell = 0; cell < cells; cell += 1) {
          const x = left + cell * size;
          const end = Math.min(x + size, i1);
          let own = UNKNOWN;
          let smooth = 0;
          let step = 0;
          for (let i = Math.max(x, i0); i < end; i += 1) {
            const value = before[row + i] as number;
            if (value !== own) {
              own = value;
              const west = between(above[cell] as number, below[cell] as number, down, own);
              step = (between(above[cell + 1] as number, below[cell + 1] as number, down, own) - west) / size;
              smooth = west + step * (i - x + 0.5) + 0.5;
            }
            if (smooth >= own + 1 && own !== UNKNOWN && levels.texels[row + i] === level) {
              out[row + i] = Math.floor(smooth);
            }
            smooth += step;
          }
        }
      }
    }
  }
  letArraysGo([before]);
}

/**
 * The same for a row of cells of two texels by two, each cell with a depth of its own: most coarse ones are so. No corner
 * lies below the cells about it, so that no texel can sink.
 */
function smoothPairs(out: Mosaic, w: number, start: number, cells: number, above: Int32Array, below: Int32Array): void {
  // Quarters of the western side, at the height of the upper and of the lower texels.
  let upper = 3 * (above[0] as number) + (below[0] as number);
  let lower = (above[0] as number) + 3 * (below[0] as number);
  for (let cell = 0; cell < cells; cell += 1) {
    const ne = above[cell + 1] as number;
    const se = below[cell + 1] as number;
    const nextUpper = 3 * ne + se;
    const nextLower = ne + 3 * se;
    const at = start + 2 * cell;
    out[at] = (3 * upper + nextUpper + 8) >> 4;
    out[at + 1] = (upper + 3 * nextUpper + 8) >> 4;
    out[at + w] = (3 * lower + nextLower + 8) >> 4;
    out[at + w + 1] = (lower + 3 * nextLower + 8) >> 4;
    upper = nextUpper;
    lower = nextLower;
  }
}

/** The highest of the texels, at most four, about each corner of a row of cells. */
function highestAbout(
  texels: Mosaic,
  { w, h }: MosaicLayout,
  y: number,
  left: number,
  size: number,
  cells: number,
  out: Int32Array,
): void {
  const north = Math.max(0, y - 1) * w;
  const south = Math.min(h - 1, y) * w;
  for (let corner = 0; corner <= cells; corner += 1) {
    const x = left + corner * size;
    const west = Math.max(0, x - 1);
    const east = Math.min(w - 1, x);
    out[corner] =
      west > east || north > south
        ? UNKNOWN
        : Math.max(
            texels[north + west] as number,
            texels[north + east] as number,
            texels[south + west] as number,
            texels[south + east] as number,
          );
  }
}
