// Where a plan's way forks: what leads on from a waypoint, which of it is followed, and a further way beside a leg.
import { distanceM, metresFrom, offsetMetres } from "../geo.ts";
import { activePath, legPath, lengthOf } from "./activePath.ts";
import { noChoices, type Plan, plainLeg, type RouteLeg, type RouteStop } from "./planRecord.ts";

export interface StopChoice {
  /** The waypoint that the way leads to. */
  readonly to: RouteStop;
  readonly selected: boolean;
  /** Metres to where the ways meet again, or to this one's end. */
  readonly lengthM: number;
}

/** A way beside a leg leaves it by a quarter of its length. */
const ASIDE = 0.25;

/** Empty where only one way leads on. */
export function stopChoices({ graph }: Plan, stopId: string): readonly StopChoice[] {
  const leaving = graph.legs.filter(({ from }) => from === stopId);
  if (leaving.length < 2) return [];
  const stops = new Map(graph.stops.map((stop) => [stop.id, stop]));
  const chosen = leaving.find(({ to }) => to === graph.choices[stopId]) ?? leaving[0];
  const ways = leaving.map((leg) => [leg, ...waysOn(graph.legs, leg)]);
  const ends = ways.map((way) => new Set(way.map(({ to }) => to)));
  const meeting = ways[0]?.find(({ to }) => ends.every((reached) => reached.has(to)))?.to;
  const lengthOfWay = (way: readonly RouteLeg[]): number => {
    let sum = 0;
    for (const leg of way) {
      const [from, to] = [stops.get(leg.from), stops.get(leg.to)];
      if (from && to) sum += lengthOf(legPath({ points: [from, to], legs: [leg] }, 1));
      if (leg.to === meeting) break;
    }
    return sum;
  };
  return leaving.flatMap((leg, i) => {
    const to = stops.get(leg.to);
    return to ? [{ to, selected: leg === chosen, lengthM: lengthOfWay(ways[i] ?? []) }] : [];
  });
}

/** The first leg at each further waypoint, as long as there is one. */
function waysOn(legs: readonly RouteLeg[], start: RouteLeg): readonly RouteLeg[] {
  const way: RouteLeg[] = [];
  const visited = new Set([start.from, start.to]);
  let next = legs.find(({ from }) => from === start.to);
  while (next && !visited.has(next.to)) {
    way.push(next);
    visited.add(next.to);
    const { to } = next;
    next = legs.find(({ from }) => from === to);
  }
  return way;
}

export function chooseWay(plan: Plan, from: string, to: string): Plan {
  const choices = Object.assign(noChoices(), plan.graph.choices, { [from]: to });
  return { ...plan, graph: { ...plan.graph, choices } };
}

/** A waypoint halfway beside the leg that leads on from a stop. Nothing at the end of the way. */
export function withAlternate(plan: Plan, from: string, newId: string): Plan | undefined {
  const { points } = activePath(plan);
  const place = points.findIndex(({ id }) => id === from);
  const [start, end] = [points[place], points[place + 1]];
  if (!start || !end) return undefined;
  const [east, north] = metresFrom(start, end);
  const aside = distanceM(start, end) === 0 ? 0 : ASIDE;
  const { lat, lon } = offsetMetres(start, east / 2 + north * aside, north / 2 - east * aside);
  const { graph } = plan;
  return {
    ...plan,
    graph: {
      ...graph,
      stops: [...graph.stops, { id: newId, name: "", lat, lon }],
      legs: [...graph.legs, plainLeg(start.id, newId), plainLeg(newId, end.id)],
    },
  };
}
