// A plan as the boat is now: she may need more water than its ways were found for, or less.
import type { Plan, RoutedFor, RouteLeg } from "../../../src/route/planRecord.ts";
import { legKey } from "./routeView.ts";

/** Metres: what comes of adding lengths is no other need. */
const SAME = 1e-6;

/** Metres of charted depth. */
const needOf = ({ draft, ukc, level }: RoutedFor): number => draft + ukc - level;

export const isTooShallowFor = ({ routedFor }: RouteLeg, boat: RoutedFor): boolean =>
  routedFor !== undefined && needOf(boat) > needOf(routedFor) + SAME;

export interface DrawnPlan {
  readonly route: Plan;
  /** Legs whose depth was not checked for this boat, as `legKey` names them. */
  readonly unchecked: readonly string[];
}

const drawn = new WeakMap<Plan, { readonly need: number; readonly result: DrawnPlan }>();

/** The same answer for the same plan and need: the chart compares plans by identity. */
export function drawnPlan(plan: Plan, boat: RoutedFor): DrawnPlan {
  const need = needOf(boat);
  const before = drawn.get(plan);
  if (before?.need === need) return before.result;
  const legs = plan.graph.legs.map((leg) => {
    const { shallow, routedFor, ...rest } = leg;
    if (!shallow || !routedFor) return leg;
    const left = shallow.filter(([, , depthM]) => depthM - routedFor.level < need - SAME);
    if (left.length === shallow.length) return leg;
    return { ...rest, routedFor, ...(left.length > 0 && { shallow: left }) };
  });
  const isSame = legs.every((leg, i) => leg === plan.graph.legs[i]);
  const result: DrawnPlan = {
    route: isSame ? plan : { ...plan, graph: { ...plan.graph, legs } },
    unchecked: legs.filter((leg) => isTooShallowFor(leg, boat)).map(({ from, to }) => legKey(from, to)),
  };
  drawn.set(plan, { need, result });
  return result;
}
