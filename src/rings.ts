// Does a point lie in a polygon with holes, does the polygon meet a box, does it cover one? Coastlines run to thousands
// of points, so each ring is cut into runs with a box of their own, and runs that cannot matter are passed over.

/** x grows east; y either way. */
export type Point = readonly [x: number, y: number];
/** Closed or not: both give the same answers. */
export type Ring = readonly Point[];
/** The outer ring, then its holes. */
export type Polygon = readonly Ring[];
/** Never changed once it has been asked about. */
export type PolygonSet = readonly Polygon[];
type Box = readonly [west: number, south: number, east: number, north: number];

export interface PreparedPolygon {
  readonly rings: Polygon;
  /** For each ring, four numbers a run: west, south, east and north of the edges that end in it. */
  readonly runs: readonly Float64Array[];
  readonly w: number;
  readonly s: number;
  readonly e: number;
  readonly n: number;
}

const POLYGON_RUN = 32;

/** Whether the edge counts in the even-odd rule: it meets the ray that runs east from the point. */
function crosses(x: number, y: number, from: Point, to: Point): boolean {
  return to[1] > y !== from[1] > y && x < ((from[0] - to[0]) * (y - to[1])) / (from[1] - to[1]) + to[0];
}

export function pointInRing(x: number, y: number, ring: Ring, runs?: Float64Array): boolean {
  let inside = false;
  let from = ring[ring.length - 1];
  for (let i = 0; i < ring.length; i++) {
    if (runs && i % POLYGON_RUN === 0) {
      const r = (i / POLYGON_RUN) * 4;
      const [south, east, north] = [runs[r + 1] as number, runs[r + 2] as number, runs[r + 3] as number];
      if (east <= x || south > y || north <= y) {
        i = Math.min(ring.length - 1, i + POLYGON_RUN - 1);
        from = ring[i];
        continue;
      }
    }
    const to = ring[i];
    if (from && to && crosses(x, y, from, to)) inside = !inside;
    from = to;
  }
  return inside;
}

function runsOf(ring: Ring): Float64Array {
  const count = Math.ceil(ring.length / POLYGON_RUN);
  const runs = new Float64Array(count * 4);
  for (let r = 0; r < count; r++) {
    let [w, s, e, n] = [Infinity, Infinity, -Infinity, -Infinity];
    for (let i = r * POLYGON_RUN - 1; i < Math.min((r + 1) * POLYGON_RUN, ring.length); i++) {
      const point = ring[i < 0 ? ring.length - 1 : i];
      if (!point) continue;
      w = Math.min(w, point[0]);
      s = Math.min(s, point[1]);
      e = Math.max(e, point[0]);
      n = Math.max(n, point[1]);
    }
    runs.set([w, s, e, n], r * 4);
  }
  return runs;
}

export function preparePolys(set: PolygonSet): PreparedPolygon[] {
  const list: PreparedPolygon[] = [];
  for (const rings of set) {
    let [w, s, e, n] = [Infinity, Infinity, -Infinity, -Infinity];
    for (const [x, y] of rings[0] ?? []) {
      w = Math.min(w, x);
      s = Math.min(s, y);
      e = Math.max(e, x);
      n = Math.max(n, y);
    }
    if (w <= e) list.push({ rings, runs: rings.map(runsOf), w, s, e, n });
  }
  return list;
}

const memo = new WeakMap<PolygonSet, PreparedPolygon[]>();

/** The set's prepared polygons, made once for each set. */
export function prepared(set: PolygonSet): PreparedPolygon[] {
  let list = memo.get(set);
  if (!list) {
    list = preparePolys(set);
    memo.set(set, list);
  }
  return list;
}

function holds(polygon: PreparedPolygon, x: number, y: number): boolean {
  if (!(polygon.w <= x && x <= polygon.e && polygon.s <= y && y <= polygon.n)) return false;
  let inside = false;
  polygon.rings.forEach((ring, i) => {
    if (pointInRing(x, y, ring, polygon.runs[i])) inside = !inside;
  });
  return inside;
}

export function polysHold(set: PolygonSet, x: number, y: number): boolean {
  return prepared(set).some((polygon) => holds(polygon, x, y));
}

/** Whether the segment passes through the box; touching it in one point or running along a side is not enough. */
export function segmentInBox(
  x0: number,
  y0: number,
  x1: number,
  y1: number,
  west: number,
  south: number,
  east: number,
  north: number,
): boolean {
  const dx = x1 - x0;
  const dy = y1 - y0;
  let t0 = 0;
  let t1 = 1;
  for (let side = 0; side < 4; side++) {
    const p = side === 0 ? -dx : side === 1 ? dx : side === 2 ? -dy : dy;
    const q = side === 0 ? x0 - west : side === 1 ? east - x0 : side === 2 ? y0 - south : north - y0;
    if (p === 0) {
      if (q <= 0) return false;
      continue;
    }
    const t = q / p;
    if (p < 0) t0 = Math.max(t0, t);
    else t1 = Math.min(t1, t);
    if (t0 >= t1) return false;
  }
  return true;
}

/** Whether one polygon meets the box on the sheet of the world the box is shifted to. */
function meets(polygon: PreparedPolygon, west: number, south: number, east: number, north: number): boolean {
  if (!(polygon.e > west && polygon.w < east && polygon.n > south && polygon.s < north)) return false;
  const cx = (west + east) / 2;
  const cy = (south + north) / 2;
  let centreInside = false;
  for (const [k, ring] of polygon.rings.entries()) {
    const runs = polygon.runs[k];
    for (let r = 0; runs && r < runs.length / 4; r++) {
      const w = runs[r * 4] as number;
      const s = runs[r * 4 + 1] as number;
      const e = runs[r * 4 + 2] as number;
      const n = runs[r * 4 + 3] as number;
      const near = e > west && w < east && n > south && s < north;
      if (!near && !(s <= cy && n > cy && e > cx)) continue;
      for (let i = r * POLYGON_RUN; i < Math.min((r + 1) * POLYGON_RUN, ring.length); i++) {
        const from = ring[i === 0 ? ring.length - 1 : i - 1];
        const to = ring[i];
        if (!from || !to) continue;
        if (near && segmentInBox(from[0], from[1], to[0], to[1], west, south, east, north)) return true;
        if (crosses(cx, cy, from, to)) centreInside = !centreInside;
      }
    }
  }
  return centreInside;
}

/** Whether some polygon meets the box, in any units. */
export function polygonsMeetBox(polygons: readonly PreparedPolygon[], [west, south, east, north]: Box): boolean {
  return polygons.some((polygon) => meets(polygon, west, south, east, north));
}

/** The same in degrees, also of a polygon drawn on the other side of the antimeridian. */
export function polygonsMeetBbox(polygons: readonly PreparedPolygon[], [west, south, east, north]: Box): boolean {
  return [0, -360, 360].some((shift) => polygonsMeetBox(polygons, [west + shift, south, east + shift, north]));
}

/** Whether one polygon of the set covers the whole box. */
export function polysCoverBox(set: PolygonSet, [west, south, east, north]: Box): boolean {
  return prepared(set).some(
    (polygon) =>
      west >= polygon.w &&
      east <= polygon.e &&
      south >= polygon.s &&
      north <= polygon.n &&
      holds(polygon, west, south) &&
      holds(polygon, west, north) &&
      holds(polygon, east, south) &&
      holds(polygon, east, north) &&
      !polygon.rings.some((ring, k) => edgeThrough(ring, polygon.runs[k] ?? runsOf(ring), west, south, east, north)),
  );
}

function edgeThrough(
  ring: Ring,
  runs: Float64Array,
  west: number,
  south: number,
  east: number,
  north: number,
): boolean {
  for (let r = 0; r < runs.length / 4; r++) {
    const apart =
      (runs[r * 4] as number) > east ||
      (runs[r * 4 + 1] as number) > north ||
      (runs[r * 4 + 2] as number) < west ||
      (runs[r * 4 + 3] as number) < south;
    if (apart) continue;
    for (let i = r * POLYGON_RUN; i < Math.min((r + 1) * POLYGON_RUN, ring.length); i++) {
      const from = ring[i === 0 ? ring.length - 1 : i - 1];
      const to = ring[i];
      if (from && to && segmentInBox(from[0], from[1], to[0], to[1], west, south, east, north)) return true;
    }
  }
  return false;
}

/** In the square of its coordinates' unit, whichever way round it goes. */
export function ringArea(ring: Ring): number {
  let doubled = 0;
  let from = ring.at(-1);
  for (const to of ring) {
    if (from) doubled += from[0] * to[1] - to[0] * from[1];
    from = to;
  }
  return Math.abs(doubled) / 2;
}
