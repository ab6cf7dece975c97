// Convex polygons in the plane, as points and as half-planes. Points are flat: x, y, x, y …

export type Points = Float64Array;

/** A point is inside where nx · x + ny · y ≤ d holds for every edge. */
export interface ConvexRegion {
  /** Counter-clockwise, `EDGE` numbers each: the first vertex x and y, the outward unit normal nx and ny, and d. */
  readonly edges: Float64Array;
  /** The mean of the vertices. */
  readonly cx: number;
  readonly cy: number;
  /** Of the circle about it that holds them all. */
  readonly radius: number;
}

const EDGE = 5;
/** Edges that are parallel but for rounding must become one: a corner between them would shift the region's middle. */
const ROUNDING = 1e-6;

/** Counter-clockwise from the leftmost point, without points on an edge. Fewer than three are given back sorted. */
export function convexHull(points: Points): Points {
  const sorted = sortedByX(points);
  const count = sorted.length;
  if (count < 6) return sorted;
  const hull = new Float64Array(2 * count);
  let end = 0;
  for (let i = 0; i < count; i += 2) end = turnLeft(hull, end, 0, sorted[i] as number, sorted[i + 1] as number);
  // The last point of each chain is the first of the other.
  const upperFrom = end - 2;
  end = upperFrom;
  for (let i = count - 2; i >= 0; i -= 2) {
    end = turnLeft(hull, end, upperFrom, sorted[i] as number, sorted[i + 1] as number);
  }
  return hull.subarray(0, end - 2);
}

/** Appends a point to the chain that begins at `from`, and drops those before it that are no corners then. */
function turnLeft(chain: Float64Array, end: number, from: number, x: number, y: number): number {
  while (end - from >= 4) {
    const ax = chain[end - 4] as number;
    const ay = chain[end - 3] as number;
    const bx = chain[end - 2] as number;
    const by = chain[end - 1] as number;
    if ((bx - ax) * (y - ay) - (by - ay) * (x - ax) > 0) break;
    end -= 2;
  }
  chain[end] = x;
  chain[end + 1] = y;
  return end + 2;
}

/** An insertion sort: the points are few, and mostly in order. */
function sortedByX(points: Points): Points {
  const sorted = points.slice();
  for (let i = 2; i < sorted.length; i += 2) {
    const x = sorted[i] as number;
    const y = sorted[i + 1] as number;
    let at = i;
    while (at > 0) {
      const before = sorted[at - 2] as number;
      if (before < x || (before === x && (sorted[at - 1] as number) <= y)) break;
      sorted[at] = before;
      sorted[at + 1] = sorted[at - 1] as number;
      at -= 2;
    }
    sorted[at] = x;
    sorted[at + 1] = y;
  }
  return sorted;
}

/** Every point of the one plus every point of the other: both are hulls, and their edges merged by direction bound the sum. */
export function convexSum(a: Points, b: Points): Points {
  const sum = new Float64Array(a.length + b.length);
  const [a0, b0] = [lowest(a), lowest(b)];
  let i = 0;
  let j = 0;
  let end = 0;
  while (i < a.length || j < b.length) {
    const ai = (a0 + i) % a.length;
    const bj = (b0 + j) % b.length;
    sum[end++] = (a[ai] as number) + (b[bj] as number);
    sum[end++] = (a[ai + 1] as number) + (b[bj + 1] as number);
    const an = (ai + 2) % a.length;
    const bn = (bj + 2) % b.length;
    const turn =
      ((a[an] as number) - (a[ai] as number)) * ((b[bn + 1] as number) - (b[bj + 1] as number)) -
      ((a[an + 1] as number) - (a[ai + 1] as number)) * ((b[bn] as number) - (b[bj] as number));
    const isDoneA = i >= a.length;
    const isDoneB = j >= b.length;
    if (isDoneB || (!isDoneA && turn >= -ROUNDING)) i += 2;
    if (isDoneA || (!isDoneB && turn <= ROUNDING)) j += 2;
  }
  return sum.subarray(0, end);
}

/** Where the lowest point stands, of several the leftmost: from there the edges turn once from east to east. */
function lowest(points: Points): number {
  let at = 0;
  for (let i = 2; i < points.length; i += 2) {
    const dy = (points[i + 1] as number) - (points[at + 1] as number);
    if (dy < -ROUNDING || (dy <= ROUNDING && (points[i] as number) < (points[at] as number))) at = i;
  }
  return at;
}

export function region(points: Points): ConvexRegion {
  return regionOfHull(convexHull(points));
}

/** Of points that are the corners of a convex polygon already, counter-clockwise. */
export function regionOfHull(hull: Points): ConvexRegion {
  const count = hull.length / 2;
  const edges = new Float64Array(count * EDGE);
  let cx = 0;
  let cy = 0;
  for (let i = 0; i < count; i++) {
    const x = hull[2 * i] as number;
    const y = hull[2 * i + 1] as number;
    const next = i + 1 === count ? 0 : 2 * i + 2;
    const ex = (hull[next] as number) - x;
    const ey = (hull[next + 1] as number) - y;
    const length = Math.sqrt(ex * ex + ey * ey) || 1;
    const nx = ey / length;
    const ny = -ex / length;
    const at = i * EDGE;
    edges[at] = x;
    edges[at + 1] = y;
    edges[at + 2] = nx;
    edges[at + 3] = ny;
    edges[at + 4] = nx * x + ny * y;
    cx += x;
    cy += y;
  }
  cx /= count;
  cy /= count;
  return { edges, cx, cy, radius: reachFrom(hull, cx, cy) };
}

/** The boundary counts as inside. */
export function insideRegion({ edges }: ConvexRegion, x: number, y: number): boolean {
  for (let i = 0; i < edges.length; i += EDGE) {
    if ((edges[i + 2] as number) * x + (edges[i + 3] as number) * y > (edges[i + 4] as number)) return false;
  }
  return true;
}

/** The fraction of the way from A to B at which it first enters the region grown outward by the margin; -1 if it does not. */
export function enterFrac(
  { edges }: ConvexRegion,
  ax: number,
  ay: number,
  bx: number,
  by: number,
  marginM = 0,
): number {
  const dx = bx - ax;
  const dy = by - ay;
  let enter = 0;
  let leave = 1;
  for (let i = 0; i < edges.length; i += EDGE) {
    const nx = edges[i + 2] as number;
    const ny = edges[i + 3] as number;
    const within = (edges[i + 4] as number) + marginM - nx * ax - ny * ay;
    const outward = nx * dx + ny * dy;
    if (outward === 0) {
      if (within < 0) return -1;
      continue;
    }
    const at = within / outward;
    if (outward < 0) {
      if (at > enter) enter = at;
    } else if (at < leave) leave = at;
    if (enter > leave) return -1;
  }
  return enter;
}

/** Half a polygon's width across a unit direction. Those of two polygons add up to that of their sum. */
export function halfWidth(points: Points, ux: number, uy: number): number {
  let least = Number.POSITIVE_INFINITY;
  let most = Number.NEGATIVE_INFINITY;
  for (let i = 0; i < points.length; i += 2) {
    const across = ux * (points[i + 1] as number) - uy * (points[i] as number);
    if (across < least) least = across;
    if (across > most) most = across;
  }
  return (most - least) / 2;
}

/** How far the farthest point lies from a place. */
export function reachFrom(points: Points, x: number, y: number): number {
  let reach2 = 0;
  for (let i = 0; i < points.length; i += 2) {
    const dx = (points[i] as number) - x;
    const dy = (points[i + 1] as number) - y;
    reach2 = Math.max(reach2, dx * dx + dy * dy);
  }
  return Math.sqrt(reach2);
}

/** How far the nearest edge lies from a place within; negative outside. */
export function clearanceWithin({ edges }: ConvexRegion, x: number, y: number): number {
  let least = Number.POSITIVE_INFINITY;
  for (let i = 0; i < edges.length; i += EDGE) {
    const within = (edges[i + 4] as number) - (edges[i + 2] as number) * x - (edges[i + 3] as number) * y;
    if (within < least) least = within;
  }
  return least;
}
