// A line through two points of the screen, drawn from edge to edge.
import type { ScreenPoint } from "../map/chartHost.ts";

export type ScreenLine = readonly [ScreenPoint, ScreenPoint];

interface ViewSize {
  readonly width: number;
  readonly height: number;
}

/** Nearer than this two points give no direction. */
const SAME_PX = 1e-6;
/** A meeting point this far beside an edge, or beside another, still counts as it. */
const NEAR_PX = 0.5;

/** Where the line meets the view's edges, less a margin; null where it has no direction or lies beside the view. */
export function lineAcrossView(a: ScreenPoint, b: ScreenPoint, view: ViewSize, marginPx: number): ScreenLine | null {
  const across = b.x - a.x;
  const down = b.y - a.y;
  if (Math.hypot(across, down) < SAME_PX) return null;
  const edges = { left: marginPx, top: marginPx, right: view.width - marginPx, bottom: view.height - marginPx };
  const clamped = ({ x, y }: ScreenPoint): ScreenPoint => ({
    x: Math.min(edges.right, Math.max(edges.left, x)),
    y: Math.min(edges.bottom, Math.max(edges.top, y)),
  });
  const onSides =
    across === 0 ? [] : [edges.left, edges.right].map((x) => ({ x, y: a.y + ((x - a.x) / across) * down }));
  const onEnds = down === 0 ? [] : [edges.top, edges.bottom].map((y) => ({ x: a.x + ((y - a.y) / down) * across, y }));
  const met: ScreenPoint[] = [];
  for (const point of [...onSides, ...onEnds]) {
    const inside = clamped(point);
    const isIn = Math.abs(inside.x - point.x) <= NEAR_PX && Math.abs(inside.y - point.y) <= NEAR_PX;
    if (isIn && met.every((other) => distance(other, point) > NEAR_PX)) met.push(inside);
  }
  let widest: ScreenLine | null = null;
  for (const [i, one] of met.entries()) {
    for (const other of met.slice(i + 1)) {
      if (!widest || distance(one, other) > distance(...widest)) widest = [one, other];
    }
  }
  return widest;
}

/** The point of the line through `a` and `b` that is nearest to another one. */
export function nearestOnLine(point: ScreenPoint, [a, b]: ScreenLine): ScreenPoint {
  const across = b.x - a.x;
  const down = b.y - a.y;
  const length2 = across ** 2 + down ** 2;
  if (length2 < SAME_PX ** 2) return a;
  const part = ((point.x - a.x) * across + (point.y - a.y) * down) / length2;
  return { x: a.x + part * across, y: a.y + part * down };
}

const distance = (a: ScreenPoint, b: ScreenPoint) => Math.hypot(a.x - b.x, a.y - b.y);
