// Which tiles of the relief a view wants, the most urgent first.
import { LEVELS } from "../../../src/chart/hachure/reliefGate.ts";
import { clamp } from "../../../src/numbers.ts";
import type { WorldBox } from "../gpu/tileQuad.ts";

export interface ReliefTileWish {
  readonly z: number;
  /** Not wrapped. */
  readonly x: number;
  readonly y: number;
  /** 0 for what is in view. */
  readonly prio: number;
  /** Shown, not only fetched ahead. */
  readonly draw: boolean;
}

/** Deeper views magnify its tiles. */
const HIGHEST_ZOOM = 17;
/** Of the tiles right around the view. */
export const NEIGHBOUR_PRIO = 2;
/** How many device pixels wide a CSS pixel of a coarse tile may become before its strokes blur. */
const MOST_MAGNIFIED = 3;

export const reliefZoomOf = (viewZoom: number): number => clamp(Math.round(viewZoom), 0, HIGHEST_ZOOM);

interface Ring {
  readonly z: number;
  readonly inner: number;
  readonly outer: number;
  readonly draw?: boolean;
  /** Tiles more on each side. */
  readonly pad?: number;
  /** So many times the view's size. */
  readonly scale?: number;
}

export function hachureTilePlan(view: WorldBox, viewZoom: number): ReliefTileWish[] {
  const z = reliefZoomOf(viewZoom);
  // Single strokes take long to trace: those about the view are made ahead.
  const isHigh = z > LEVELS.top;
  const rings: Ring[] = [
    // One tile of coverage stands in for many of strokes, and is there long before them.
    ...(isHigh ? [{ z: LEVELS.top, inner: 0, outer: 0 }] : []),
    { z, inner: 0, outer: NEIGHBOUR_PRIO, draw: true, pad: isHigh ? 1 : 0 },
    { z: z - 1, inner: 1, outer: 1 },
    { z: z + 1, inner: 1, outer: 1 },
  ];
  if (isHigh) rings.push({ z: z - 1, inner: 3, outer: 3, scale: 2 });
  return rings.flatMap((ring) => tilesOf(view, ring));
}

/** For whoever only looks: nothing is made ahead, and just above the coarse tiles these are magnified. */
export function viewOnlyPlan(view: WorldBox, viewZoom: number, pixelRatio: number): ReliefTileWish[] {
  const isJustAbove = viewZoom > LEVELS.top && viewZoom <= LEVELS.top + Math.log2(MOST_MAGNIFIED / pixelRatio);
  const zoom = isJustAbove ? LEVELS.top : viewZoom;
  const isStandIn = ({ z, prio }: ReliefTileWish) => prio <= 1 && z <= LEVELS.top && z < reliefZoomOf(zoom);
  return hachureTilePlan(view, zoom).filter((tile) => tile.draw || isStandIn(tile));
}

function tilesOf(view: WorldBox, { z, inner, outer, draw = false, pad = 0, scale = 1 }: Ring): ReliefTileWish[] {
  if (z < 0 || z > HIGHEST_ZOOM) return [];
  const count = 2 ** z;
  const [x, y] = [(view.left + view.right) / 2, (view.top + view.bottom) / 2];
  const [halfWidth, halfHeight] = [((view.right - view.left) / 2) * scale, ((view.bottom - view.top) / 2) * scale];
  const at = (place: number) => Math.floor(place * count);
  const tiles: ReliefTileWish[] = [];
  const lastRow = Math.min(count - 1, at(y + halfHeight) + pad);
  for (let row = Math.max(0, at(y - halfHeight) - pad); row <= lastRow; row += 1) {
    for (let col = at(x - halfWidth) - pad; col <= at(x + halfWidth) + pad; col += 1) {
      const isIn = col >= at(view.left) && col <= at(view.right) && row >= at(view.top) && row <= at(view.bottom);
      tiles.push({ z, x: col, y: row, prio: isIn ? inner : outer, draw: draw && isIn });
    }
  }
  return tiles;
}
