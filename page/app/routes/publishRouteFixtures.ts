// For whoever reviews the screens: shows a made-up plan, followed or with the card of a waypoint. Called from the console.
import type { LatLon } from "../../../src/geo.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { publishForDebugging } from "../../chart/map/debugChip.ts";
import { LAYOUT_STOP_ID, layoutFollow, layoutStopPlan } from "../../model/routes/layoutPlan.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";

export interface RouteFixtureParts {
  readonly routes: Pick<RoutesController, "store" | "following">;
  /** Where a plan is shown if nothing else is said. */
  readonly centre: () => LatLon;
  readonly openStop: (planId: string, stopId: string) => void;
  /** At once. */
  readonly show: (plan: Plan) => void;
}

export function publishRouteFixtures({ routes, centre, openStop, show }: RouteFixtureParts): void {
  const { store, following } = routes;
  const clear = () => {
    following.setFixture(null);
    store.setFixture(null);
  };
  publishForDebugging({
    debugFollow: (on: boolean, at: LatLon = centre(), variant = "") => {
      clear();
      if (!on) return;
      const { plan, readout } = layoutFollow(at, variant, Date.now());
      store.setFixture(plan);
      following.setFixture({ planId: plan.id, readout });
    },
    debugStopCard: (on: boolean, at: LatLon = centre(), variant = "") => {
      clear();
      if (!on) return;
      const plan = layoutStopPlan(at, variant);
      store.setFixture(plan);
      openStop(plan.id, LAYOUT_STOP_ID);
      show(plan);
    },
  });
}
