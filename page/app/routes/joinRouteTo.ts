// Joins the plans to a place: from the boat, or from where the user taps.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { iconElement } from "../../elements/icon.ts";
import type { ChartMenuEntry, NamedSpot } from "../../model/chartMenuEntry.ts";
import type { PlanRouting } from "../../model/routes/planRouting.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import { noteFoundWay, planRouteTo } from "../../model/routes/routeTo.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { openRouteHereForm } from "../../screens/routes/routeHereForm.ts";
import type { ChartScreen } from "../pageParts.ts";
import type { PlanTasks } from "./planTasks.ts";

/**
 * Plans a way to a spot, from the boat when her place is known and otherwise from a start the user
 * taps. joinRouteTo offers this in the chart's menus and on things, and returns routeTo for other
 * callers. On the first path the plan is opened and a way is searched, and findWay notes the
 * outcome once the search is over. On the second, planAt opens the plan for editing with the spot
 * as its end.
 */
export interface RouteToParts {
  readonly routes: RoutesController;
  readonly routing: PlanRouting;
  readonly planTasks: Pick<PlanTasks, "open" | "edit">;
}

/** Answers how to plan a way to a place. */
export function joinRouteTo(
  { boat, form, menuEntries, spotActions, thingActions }: ChartScreen,
  { routes, routing, planTasks }: RouteToParts,
): (spot: NamedSpot) => void {
  const routeTo = (spot: NamedSpot) => {
    const from = boat.place;
    const plan = from ? planRouteTo(routes, deviceTexts, from, spot) : undefined;
    // Reached without a boat place and also when planRouteTo makes no plan. Both leave it to the
    // user to tap the start.
    if (!plan) {
      planAt(spot, true);
      return;
    }
    planTasks.open(plan.id);
    findWay(plan);
  };
  const findWay = (made: Plan) => {
    const { id } = made;
    // A search already under way for this plan is left to run and not asked for twice.
    if (!routing.isAsked(id)) routing.autoRoute(id);
    // Changes are passed over while the search is still asked. The first one after that ends the
    // listening, so each call notes its way at most once. made stays the plan as it was before the
    // search.
    const end = routing.onChange(() => {
      if (routing.isAsked(id)) return;
      end();
      // The way that was found is stored next.
      queueMicrotask(() => noteFoundWay(deviceTexts, made, routes.store.plan(id)));
    });
  };
  /** The user taps where it starts, or where it goes on. */
  const planAt = (spot: NamedSpot, endsFirst: boolean) => {
    // The same flag goes to the new plan and to its editing, so both agree on which end is fixed:
    // true when the spot is the destination, false when it is the start.
    const plan = routes.newPlanAt(spot, endsFirst);
    if (!plan) return;
    planTasks.open(plan.id);
    planTasks.edit(plan.id, { endsFirst });
  };
  // A bare point has no name, so its position written out serves as one.
  const spotAt = (at: LatLon): NamedSpot => ({ name: positionTexts(at).join(" "), lat: at.lat, lon: at.lon });
  const routeHere = (at: LatLon): readonly ChartMenuEntry[] => {
    const run = () =>
      openRouteHereForm(form, at, {
        // Asked through a function, as the boat may gain or lose her place while the form is open.
        canFromBoat: () => boat.place !== null,
        fromBoat: (place) => routeTo(spotAt(place)),
        endingHere: (place) => planAt(spotAt(place), true),
        startingHere: (place) => planAt(spotAt(place), false),
      });
    return [{ label: t("readout.routeTo"), icon: iconElement("route"), run }];
  };
  menuEntries.push(routeHere);
  spotActions.push(routeHere);
  // A thing is a named spot already, so it goes straight to routeTo without the form.
  thingActions.push((spot) => [{ label: t("readout.routeTo"), run: () => routeTo(spot) }]);
  return routeTo;
}
