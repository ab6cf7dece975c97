// The parts of an area's outline that are drawn: where a map tile or a neighbour cuts the area, there is no shore.
import { type Geometry, isArea, polygonsOf } from "../../data/geojson.ts";
import type { Point, Ring } from "../../rings.ts";

/** What cuts an area. */
export interface RingCuts {
  /** The side of the tile that the ring was cut to fit. */
  readonly tileSize?: number;
  /** Edges that are another area's too, either way round. */
  readonly segments?: readonly (readonly [from: Point, to: Point])[];
  /** Edges by their number: from the first up to but not the last. */
  readonly spans?: readonly (readonly [first: number, last: number])[];
}

/** A closed ring without its cut edges, as open runs; the whole ring where none is cut. */
export function ringRunsOffEdges(ring: Ring, { tileSize, segments = [], spans = [] }: RingCuts): Ring[] {
  const edges = ring.slice(1).map((to, i) => ({ from: ring[i] as Point, to }));
  const isCut = edges.map(
    ({ from, to }, i) =>
      (tileSize !== undefined && isOnBorder(from, to, tileSize)) ||
      segments.some(([a, b]) => (same(a, from) && same(b, to)) || (same(a, to) && same(b, from))) ||
      spans.some(([first, last]) => i >= first && i < last),
  );
  const firstCut = isCut.indexOf(true);
  if (firstCut < 0) return [ring];
  const runs: Ring[] = [];
  let run: Point[] = [];
  for (let step = 1; step <= edges.length; step += 1) {
    const i = (firstCut + step) % edges.length;
    const edge = edges[i];
    if (edge && !isCut[i]) {
      run.push(...(run.length === 0 ? [edge.from, edge.to] : [edge.to]));
    } else if (run.length > 0) {
      runs.push(run);
      run = [];
    }
  }
  return runs;
}

const same = (a: Point, b: Point): boolean => a[0] === b[0] && a[1] === b[1];

/** Both ends lie on the same side of the tile, or beyond it. */
const isOnBorder = (from: Point, to: Point, size: number): boolean =>
  ([0, 1] as const).some((axis) => Math.max(from[axis], to[axis]) <= 0 || Math.min(from[axis], to[axis]) >= size);

/** Which rings of an area are not drawn as a limit from one vertex to another: ring, first, last. */
export type LimitCut = readonly [ring: number, first: number, last: number];

const cutsOf = (value: unknown): readonly LimitCut[] =>
  Array.isArray(value)
    ? value.filter(
        (cut: unknown): cut is LimitCut => Array.isArray(cut) && cut.length === 3 && cut.every(Number.isInteger),
      )
    : [];

export interface LimitRun {
  readonly line: Ring;
  /** "polygon.ring.piece", counted from 0. */
  readonly key: string;
}

/**
 * The outline of an area in the runs that are drawn as its limit, turned so that the area lies on the same side of all.
 * `cuts`: what its feature says of edges that it shares with others, as it stands in the data.
 */
export function areaLimitRuns(geometry: Geometry, cuts?: unknown): LimitRun[] {
  if (!isArea(geometry)) return [];
  const given = cutsOf(cuts);
  const runs: LimitRun[] = [];
  let number = 0;
  for (const [polygon, rings] of polygonsOf(geometry).entries()) {
    for (const [place, ring] of rings.entries()) {
      const own = given.filter(([of]) => of === number);
      number += 1;
      const isRightWay = isClockwise(ring) === (place === 0);
      const turned = isRightWay ? ring : ring.toReversed();
      const last = ring.length - 1;
      const spans = own.map(([, p, m]) => (isRightWay ? ([p, m] as const) : ([last - m, last - p] as const)));
      for (const [piece, line] of ringRunsOffEdges(turned, { spans }).entries()) {
        runs.push({ line, key: `${polygon}.${place}.${piece}` });
      }
    }
  }
  return runs;
}

function isClockwise(ring: Ring): boolean {
  const sum = ring.reduce((total, [x, y], i) => {
    const [nextX, nextY] = ring[(i + 1) % ring.length] as Point;
    return total + x * nextY - nextX * y;
  }, 0);
  return sum < 0;
}
