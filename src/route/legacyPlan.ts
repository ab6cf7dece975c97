// Reads plans as earlier builds wrote them: a list of points, in which those of a routed line are marked.
import { isRecord, type JsonRecord, listOf } from "../json.ts";
import { linearGraph } from "./planEdits.ts";
import {
  latLonOf,
  type Plan,
  parsePath,
  parsePlan,
  parseStop,
  ROUTE_POINTS_MAX,
  type RouteLeg,
  type RouteStop,
  sameSpot,
  staleLeg,
  type Vertex,
} from "./planRecord.ts";

/** A plan in today's form or in the earlier one. */
export function migratePlan(value: unknown): Plan | undefined {
  if (!isRecord(value)) return undefined;
  // A `graph` of any kind but undefined, null too, makes this a plan in the present form, and its
  // `points` are not looked at.
  if (value.graph !== undefined) return parsePlan(value);
  if (!Array.isArray(value.points) || value.points.length > ROUTE_POINTS_MAX) return undefined;
  const points: { readonly stop: RouteStop; readonly record: JsonRecord }[] = [];
  for (const record of value.points) {
    const stop = parseStop(record);
    if (!stop || !isRecord(record)) return undefined;
    points.push({ stop, record });
  }
  // `legsOf` finds a stop's place by its id, so a repeated id would hide the earlier stop.
  if (new Set(points.map(({ stop }) => stop.id)).size !== points.length) return undefined;

  // These are places in `points`, not in `stops`: for a, a marked v, b and c they are 0, 2 and 3.
  const kept = points.flatMap(({ record }, i) => (record.auto === true ? [] : [i]));
  const stops = kept.map((i) => (points[i] as (typeof points)[number]).stop);
  const found: unknown[] = [];
  // A gap between kept places means marked points lie there: 0 and 2 give a line through points 0
  // to 2, both stops included. Neighbours such as 2 and 3 give none, and `linearGraph` then puts a
  // plain leg there. Marked points before the first stop or after the last fall away.
  for (const [k, i] of kept.entries()) {
    const own = points[i]?.record.leg;
    if (own !== undefined) found.push(own);
    const next = kept[k + 1];
    if (next !== undefined && next > i + 1) found.push(lineBetween(points.slice(i, next + 1)));
  }
  // A pair of stops that gets a leg from more than one of these sources makes `legsOf` refuse the
  // whole plan.
  const legs = legsOf([...found, ...listOf(value.legs)], stops);
  return legs && parsePlan({ ...value, graph: linearGraph(stops, legs), source: value.source ?? "user" });
}

/**
 * Called with three points or more. With a single marked point between the stops, the second and
 * the last but one are the same, so its `approach` counts for both ends.
 */
function lineBetween(points: readonly { readonly stop: RouteStop; readonly record: JsonRecord }[]): JsonRecord {
  return {
    from: points[0]?.stop.id,
    to: points.at(-1)?.stop.id,
    path: points.map(({ stop: { lat, lon } }): Vertex => [lat, lon]),
    unchecked: { start: points[1]?.record.approach, end: points.at(-2)?.record.approach },
  };
}

/** Nothing where one of them is no leg between neighbours. */
function legsOf(values: readonly unknown[], stops: readonly RouteStop[]): readonly RouteLeg[] | undefined {
  const place = new Map(stops.map(({ id }, i) => [id, i]));
  const legs = new Map<string, RouteLeg>();
  for (const value of values) {
    if (!isRecord(value)) return undefined;
    // A `from` that is no string finds nothing in the map, so the leg is refused below.
    const at = place.get(value.from as string);
    const [from, to] = at === undefined ? [] : [stops[at], stops[at + 1]];
    if (!from || !to || to.id !== value.to || legs.has(from.id)) return undefined;
    if (value.stale === true) {
      legs.set(from.id, staleLeg(from.id, to.id));
      continue;
    }
    const path = parsePath(value.path);
    const [first, last] = [path?.[0], path?.at(-1)];
    if (!path || path.length < 2 || !first || !last) return undefined;
    // A path that misses its stops costs only the way, not the plan: the leg is kept as stale.
    const fits = sameSpot(latLonOf(first), from) && sameSpot(latLonOf(last), to);
    const { start, end } = isRecord(value.unchecked) ? value.unchecked : {};
    const unchecked = {
      ...(start === true ? { start: true as const } : {}),
      ...(end === true ? { end: true as const } : {}),
    };
    const isWhole = Object.keys(unchecked).length === 0;
    const leg: RouteLeg = { from: from.id, to: to.id, path, ...(isWhole ? {} : { unchecked }) };
    legs.set(from.id, fits ? leg : staleLeg(from.id, to.id));
  }
  return [...legs.values()];
}
