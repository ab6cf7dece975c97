// The way followed through a plan: at each fork the leg chosen there, else the first one.
import { distanceM, type LatLon } from "../geo.ts";
import { latLonOf, type Plan, type RouteGraph, type RouteLeg, type RouteStop } from "./planRecord.ts";

export interface ActivePath {
  readonly points: readonly RouteStop[];
  /** legs[k] joins points[k] to points[k + 1]. */
  readonly legs: readonly RouteLeg[];
}

/** A stretch of a leg that is drawn with one look. */
export interface LegRun {
  readonly path: readonly LatLon[];
  readonly unchecked: boolean;
  readonly shallow?: true;
}

/** What the app itself names the stops of its alternates over shallow water with: it replaces these, and no others. */
export const SHALLOW_ID = "shallow-";

/** A plan keeps its identity while nothing changes, and is asked for its way with every position and drawing. */
const found = new WeakMap<RouteGraph, ActivePath>();

export function activePath({ graph }: Pick<Plan, "graph">): ActivePath {
  const known = found.get(graph);
  if (known) return known;
  const stops = new Map(graph.stops.map((stop) => [stop.id, stop]));
  const leaving = new Map<string, RouteLeg[]>();
  for (const leg of graph.legs) {
    const list = leaving.get(leg.from);
    if (list) list.push(leg);
    else leaving.set(leg.from, [leg]);
  }
  const points: RouteStop[] = [];
  const legs: RouteLeg[] = [];
  const visited = new Set<string>();
  let stop = graph.start === null ? undefined : stops.get(graph.start);
  while (stop && !visited.has(stop.id)) {
    visited.add(stop.id);
    points.push(stop);
    const ways = leaving.get(stop.id) ?? [];
    const chosen = graph.choices[stop.id];
    const leg = ways.find(({ to }) => to === chosen) ?? ways[0];
    if (!leg) break;
    legs.push(leg);
    stop = stops.get(leg.to);
  }
  const active = { points, legs: legs.slice(0, Math.max(0, points.length - 1)) };
  found.set(graph, active);
  return active;
}

/** The leg that ends at an active point. */
export const legInto = ({ legs }: ActivePath, point: number): RouteLeg | undefined => legs[point - 1];

export const hasRoutedPath = ({ path, stale }: RouteLeg): boolean => !stale && path !== undefined && path.length >= 2;

interface LegWay {
  readonly path: readonly LatLon[];
  readonly lengthM: number;
}

/** A leg that did not change stays the same object, and a routed one may have thousands of vertices. */
const ways = new WeakMap<RouteLeg, LegWay>();

function routedWay(leg: RouteLeg | undefined): LegWay | undefined {
  if (!leg?.path || !hasRoutedPath(leg)) return undefined;
  const known = ways.get(leg);
  if (known) return known;
  const path = leg.path.map(latLonOf);
  const way = { path, lengthM: lengthOf(path) };
  ways.set(leg, way);
  return way;
}

/** The vertices of the leg into an active point: its routed way, else the two stops. */
export function legPath(active: ActivePath, point: number): readonly LatLon[] {
  const way = routedWay(legInto(active, point));
  if (way) return way.path;
  const [from, to] = [active.points[point - 1], active.points[point]];
  return from && to ? [from, to] : [];
}

export function hasAlternates({ graph }: Pick<Plan, "graph">): boolean {
  return new Set(graph.legs.map(({ from }) => from)).size < graph.legs.length;
}

/** The stop of the app's own alternate between two stops. */
export function viaStop({ stops, legs }: RouteGraph, a: string, b: string): RouteStop | undefined {
  const after = new Set(legs.filter(({ from }) => from === a).map(({ to }) => to));
  const via = legs.find(({ from, to }) => to === b && from.startsWith(SHALLOW_ID) && after.has(from));
  return via && stops.find(({ id }) => id === via.from);
}

/** Metres along the points. */
export function lengthOf(points: readonly LatLon[]): number {
  let sum = 0;
  for (let i = 1; i < points.length; i++) sum += distanceM(points[i - 1] as LatLon, points[i] as LatLon);
  return sum;
}

/** Metres from an active point to the route's end, along its legs. */
export function pathLength(active: ActivePath, from = 0): number {
  let sum = 0;
  for (let i = from + 1; i < active.points.length; i++) {
    sum += routedWay(legInto(active, i))?.lengthM ?? lengthOf(legPath(active, i));
  }
  return sum;
}

/** The leg into an active point, cut wherever its look changes. */
export function legRuns(active: ActivePath, point: number): readonly LegRun[] {
  const path = legPath(active, point);
  const leg = legInto(active, point);
  if (path.length < 2 || !leg) return [];
  if (leg.stale) return [{ path, unchecked: true }];
  const last = path.length - 2;
  const runs: { path: LatLon[]; unchecked: boolean; shallow?: true }[] = [];
  for (let k = 0; k <= last; k++) {
    const unchecked = (k === 0 && leg.unchecked?.start === true) || (k === last && leg.unchecked?.end === true);
    const isShallow = leg.shallow?.some(([a, b]) => a <= k && k < b) ?? false;
    const end = path[k + 1] as LatLon;
    const run = runs.at(-1);
    if (run && run.unchecked === unchecked && (run.shallow === true) === isShallow) run.path.push(end);
    else runs.push({ path: [path[k] as LatLon, end], unchecked, ...(isShallow ? { shallow: true } : {}) });
  }
  return runs;
}
