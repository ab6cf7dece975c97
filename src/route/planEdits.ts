// Edits of a plan. Each gives a new plan, which counts only once `parsePlan` has taken it; nothing is changed in place.
import { t } from "../i18n/index.ts";
import { activePath, hasAlternates, hasRoutedPath, SHALLOW_ID } from "./activePath.ts";
import {
  cutText,
  latLonOf,
  noChoices,
  PLAN_NAME_MAX,
  type Plan,
  parseStop,
  plainLeg,
  type RouteGraph,
  type RouteLeg,
  type RouteStop,
  type ShallowStretch,
  STOP_NAME_MAX,
  STOP_NOTE_MAX,
  sameSpot,
  staleLeg,
  type Vertex,
} from "./planRecord.ts";

const withGraph = (plan: Plan, changes: Partial<RouteGraph>): Plan => ({
  ...plan,
  graph: { ...plan.graph, ...changes },
});

const joins = (leg: RouteLeg, from: string, to: string): boolean => leg.from === from && leg.to === to;

const copyChoices = (choices: RouteGraph["choices"]): Record<string, string> => Object.assign(noChoices(), choices);

/** One way through the stops in their order, with the given legs where their ends fit. */
export function linearGraph(stops: readonly RouteStop[], legs: readonly RouteLeg[] = []): RouteGraph {
  const ways = stops.slice(1).map((stop, i) => {
    const from = (stops[i] as RouteStop).id;
    return legs.find((leg) => joins(leg, from, stop.id)) ?? plainLeg(from, stop.id);
  });
  return { start: stops[0]?.id ?? null, stops, legs: ways, choices: noChoices() };
}

/** The two halves of a routed leg around a stop that lies on the piece which ends at a vertex. */
export function splitLeg(leg: RouteLeg, stop: RouteStop, vertex: number): readonly [RouteLeg, RouteLeg] {
  const path = leg.path ?? [];
  const last = path.length - 1;
  const isStop = (k: number) => path[k] !== undefined && sameSpot(latLonOf(path[k]), stop);
  const o = vertex > 1 && isStop(vertex - 1) ? vertex - 1 : vertex;
  const l = vertex < last && isStop(vertex) ? vertex + 1 : vertex;
  const at: Vertex = [stop.lat, stop.lon];
  const { start, end } = leg.unchecked ?? {};
  const shallow = leg.shallow ?? [];
  const before = shallow.flatMap(([a, b, d]): ShallowStretch[] => (a < o ? [[a, Math.min(b, o), d]] : []));
  const after = shallow.flatMap(([a, b, d]): ShallowStretch[] =>
    b >= l ? [[Math.max(0, a - l + 1), b - l + 1, d]] : [],
  );
  const half = (
    ends: Pick<RouteLeg, "from" | "to">,
    way: readonly Vertex[],
    unchecked: readonly [start: boolean, end: boolean],
    stretches: readonly ShallowStretch[],
  ): RouteLeg => ({
    ...ends,
    path: way,
    ...(unchecked.includes(true)
      ? { unchecked: { ...(unchecked[0] ? { start: true } : {}), ...(unchecked[1] ? { end: true } : {}) } }
      : {}),
    ...(leg.routedFor ? { routedFor: leg.routedFor } : {}),
    ...(stretches.length > 0 ? { shallow: stretches } : {}),
  });
  return [
    half(
      { from: leg.from, to: stop.id },
      [...path.slice(0, o), at],
      [start === true, end === true && o === last],
      before,
    ),
    half({ from: stop.id, to: leg.to }, [at, ...path.slice(l)], [start === true && l === 1, end === true], after),
  ];
}

/** `from`: the stop before the new one, null for the first of an empty route; `vertex`: where it lies on a routed way. */
export function insertStop(
  plan: Plan,
  stop: RouteStop,
  from: string | null,
  to: string | null = null,
  vertex: number | null = null,
): Plan {
  const { graph } = plan;
  const at = from === null || to === null ? -1 : graph.legs.findIndex((leg) => joins(leg, from, to));
  const old = graph.legs[at];
  let legs = [...graph.legs];
  if (old) {
    const halves =
      vertex !== null && hasRoutedPath(old)
        ? splitLeg(old, stop, vertex)
        : [plainLeg(old.from, stop.id), plainLeg(stop.id, old.to)];
    legs.splice(at, 1, ...halves);
  } else if (from !== null) {
    legs = [...legs, plainLeg(from, stop.id)];
  }
  const choices = copyChoices(graph.choices);
  if (old && choices[old.from] === old.to) choices[old.from] = stop.id;
  return withGraph(plan, { start: graph.start ?? stop.id, stops: [...graph.stops, stop], legs, choices });
}

/** Of several legs between the same stops the first one that has a way: a checked way never gives way to a straight line. */
function withoutDoubles(legs: readonly RouteLeg[]): readonly RouteLeg[] {
  const kept = new Map<string, RouteLeg>();
  for (const leg of legs) {
    const key = JSON.stringify([leg.from, leg.to]);
    const other = kept.get(key);
    if (!other || (!hasRoutedPath(other) && hasRoutedPath(leg))) kept.set(key, leg);
  }
  return [...kept.values()];
}

function reachableFrom(start: string | null, legs: readonly RouteLeg[]): ReadonlySet<string> {
  const reached = new Set<string>(start === null ? [] : [start]);
  const ends = new Map<string, string[]>();
  for (const { from, to } of legs) ends.set(from, [...(ends.get(from) ?? []), to]);
  // A set is walked on while it grows.
  for (const id of reached) for (const to of ends.get(id) ?? []) reached.add(to);
  return reached;
}

/** The ways into the stop go on to where its own ways led. */
export function deleteStop(plan: Plan, id: string): Plan {
  const { graph } = plan;
  const out = graph.legs.filter(({ from }) => from === id);
  const joined = graph.legs.flatMap((leg) => {
    if (leg.from === id) return [];
    return leg.to === id ? out.map(({ to }) => plainLeg(leg.from, to)) : [leg];
  });
  const next = out[0]?.to ?? null;
  const start = graph.start === id ? next : graph.start;
  const reached = reachableFrom(start, joined);
  const legs = withoutDoubles(joined.filter(({ from }) => reached.has(from)));
  const choices = noChoices();
  for (const [from, to] of Object.entries(graph.choices)) {
    const end = to === id ? next : to;
    if (end !== null && legs.some((leg) => joins(leg, from, end))) choices[from] = end;
  }
  const stops = graph.stops.filter((stop) => stop.id !== id && reached.has(stop.id));
  return withGraph(plan, { start, stops, legs, choices });
}

/** An empty day takes it away. */
export interface StopFields {
  readonly name?: string;
  readonly note?: string;
  readonly arrive?: string;
  readonly depart?: string;
}

/** Nothing where there is no such stop, or the fields don't go together. */
export function editStop(plan: Plan, id: string, fields: StopFields): Plan | undefined {
  const old = plan.graph.stops.find((stop) => stop.id === id);
  if (!old) return undefined;
  const changed: Record<string, unknown> = { ...old };
  if (fields.name !== undefined) changed.name = cutText(fields.name.trim(), STOP_NAME_MAX);
  if (fields.note !== undefined) changed.note = cutText(fields.note.trim(), STOP_NOTE_MAX) || undefined;
  for (const day of ["arrive", "depart"] as const)
    if (fields[day] !== undefined) changed[day] = fields[day] || undefined;
  const stop = parseStop(changed);
  return (
    stop &&
    replaceStops(
      plan,
      plan.graph.stops.map((other) => (other.id === id ? stop : other)),
    )
  );
}

/** The same stops with other fields; the ways at those that moved are to be found anew. */
export function replaceStops(plan: Plan, stops: readonly RouteStop[]): Plan {
  const old = new Map(plan.graph.stops.map((stop) => [stop.id, stop]));
  if (
    stops.length !== old.size ||
    new Set(stops.map(({ id }) => id)).size !== old.size ||
    !stops.every(({ id }) => old.has(id))
  ) {
    throw new Error("use graph insertion/deletion");
  }
  const moved = new Set(
    stops.filter(({ id, lat, lon }) => old.get(id)?.lat !== lat || old.get(id)?.lon !== lon).map(({ id }) => id),
  );
  const legs = plan.graph.legs.map((leg) =>
    leg.path && (moved.has(leg.from) || moved.has(leg.to)) ? staleLeg(leg.from, leg.to) : leg,
  );
  return withGraph(plan, { stops, legs });
}

/** Each takes the place of the leg with the same ends. */
export function setLegs(plan: Plan, legs: readonly RouteLeg[]): Plan {
  const given = new Map(legs.map((leg) => [JSON.stringify([leg.from, leg.to]), leg]));
  return withGraph(plan, { legs: plan.graph.legs.map((leg) => given.get(JSON.stringify([leg.from, leg.to])) ?? leg) });
}

export function copyPlan(plan: Plan, newId: () => string, now: number): Plan {
  const { graph } = plan;
  const ids = new Map(graph.stops.map(({ id }) => [id, `${id.startsWith(SHALLOW_ID) ? SHALLOW_ID : ""}${newId()}`]));
  const idOf = (id: string): string => ids.get(id) ?? id;
  const choices = noChoices();
  for (const [from, to] of Object.entries(graph.choices)) choices[idOf(from)] = idOf(to);
  return {
    ...plan,
    id: newId(),
    name: cutText(t("plans.copyName", { name: plan.name }), PLAN_NAME_MAX),
    source: "user",
    createdAt: now,
    updatedAt: now,
    graph: {
      start: graph.start === null ? null : idOf(graph.start),
      stops: graph.stops.map((stop) => ({ ...stop, id: idOf(stop.id) })),
      legs: graph.legs.map((leg) => ({ ...leg, from: idOf(leg.from), to: idOf(leg.to) })),
      choices,
    },
  };
}

function reverseLeg({ from, to, path, unchecked, shallow, ...rest }: RouteLeg): RouteLeg {
  const most = (path?.length ?? 1) - 1;
  return {
    ...rest,
    from: to,
    to: from,
    ...(path ? { path: path.toReversed() } : {}),
    ...(unchecked
      ? { unchecked: { ...(unchecked.end ? { start: true } : {}), ...(unchecked.start ? { end: true } : {}) } }
      : {}),
    ...(shallow ? { shallow: shallow.map(([a, b, d]): ShallowStretch => [most - b, most - a, d]).reverse() } : {}),
  };
}

/** A plan with alternates stays as it is. */
export function reversePlan(plan: Plan, now: number): Plan {
  if (hasAlternates(plan)) return plan;
  const { points, legs } = activePath(plan);
  const graph = linearGraph(points.toReversed(), legs.toReversed().map(reverseLeg));
  return { ...plan, graph, updatedAt: Math.max(now, plan.updatedAt + 1) };
}
