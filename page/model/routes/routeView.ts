// One plan as the chart shows it.
import type { LatLon } from "../../../src/geo.ts";
import type { Plan } from "../../../src/route/planRecord.ts";

export interface RouteView {
  readonly route: Plan;
  /** While the plan is followed: which stop of the way comes next. */
  readonly target: number | null;
  /** Its waypoints can be dragged. */
  readonly editing: boolean;
  /** The stop that is picked, or whose card is shown. */
  readonly selectedId: string | null;
  /** Legs that a way is being found for, as `legKey` names them. */
  readonly working?: readonly string[];
  /** Legs whose depth was not checked for the boat as she is now, named alike. */
  readonly unchecked?: readonly string[];
  /** From the boat to the point that she steers for. */
  readonly course?: readonly [boat: LatLon, aim: LatLon];
}

export const legKey = (from: string, to: string): string => `${from}>${to}`;
