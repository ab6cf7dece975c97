// Joins what fingers do to the plans on the chart: taps, held lines and dragged waypoints.

import { t } from "../../../src/i18n/index.ts";
import type { ScreenPoint } from "../../chart/map/chartHost.ts";
import type { RouteLayer } from "../../chart/routes/routeLayer.ts";
import { WAYPOINTS } from "../../chart/routes/routeLayers.ts";
import { dragWaypoints } from "../../chart/routes/waypointDrag.ts";
import type { NamedSpot } from "../../model/chartMenuEntry.ts";
import type { PlanRouting } from "../../model/routes/planRouting.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import type { ChartScreen } from "../pageParts.ts";

/** How far beside a waypoint a tap still means it. */
const TAP_PX = 14;

/**
 * What the touches need from the plans and from the rest of the chart. The functions are called at
 * the moment of a touch.
 */
export interface RouteTouches {
  readonly routes: RoutesController;
  readonly routing: PlanRouting;
  readonly layer: RouteLayer;
  /** A mark or the boat: an edited route can go there. */
  readonly thingAt: (point: ScreenPoint) => NamedSpot | undefined;
  /** Another waypoint may be picked next. */
  readonly saveName: () => void;
  readonly openStop: (planId: string, stopId: string) => void;
}

/**
 * During an edit, taps, holds and drags change the edited plan and leave other plans under the
 * finger alone. Waypoints are also registered as things, so that a tap on one can open its stop.
 */
export function joinRouteTouches({ chart }: ChartScreen, touches: RouteTouches): void {
  const { routes, routing, layer, thingAt, saveName, openStop } = touches;
  // Null when nothing is edited as well as when no leg lies under the finger, so callers need a
  // single test.
  const editedLegAt = (point: ScreenPoint) => (routes.editing && layer.legAt(point, routes.editing.planId)) ?? null;
  chart.tapOrder.add("work", ({ at, point }) => {
    const { editing } = routes;
    if (!editing) return null;
    // Waypoints of different plans can lie within the same 14 pixels. Those of other plans are
    // passed over, even if they come first.
    const stop = layer.pointsAt(point, TAP_PX).find(({ planId }) => planId === editing.planId);
    const leg = editedLegAt(point);
    return () => {
      saveName();
      editing.tap({ at, stopId: stop?.stopId ?? null, leg, thing: thingAt(point) });
    };
  });
  chart.tapOrder.addThings(WAYPOINTS, {
    hitsAt: (point) =>
      layer.pointsAt(point, TAP_PX).map(({ planId, stopId, lat, lon }) => {
        // The layer gives ids and a position, and the name comes from the store. A stop that is
        // gone or has an empty name gets the general word.
        const stop = routes.store.plan(planId)?.graph.stops.find(({ id }) => id === stopId);
        return {
          ...{ key: `${planId} ${stopId}`, label: stop?.name || t("plans.unnamedStop"), lat, lon },
          select: () => openStop(planId, stopId),
        };
      }),
  });
  const takeHold = dragWaypoints({
    chart,
    stopAt: (point, reachPx) => layer.pointsAt(point, reachPx).find(({ planId }) => planId === routes.editing?.planId),
    dragged: (stopId, at, isFinal) => {
      // While the finger moves, this trial route goes to routing and is not written to the plan.
      // At the end move() writes the position first, and dragEnded() follows so that routing finds
      // the stop in its final place. If the edit has ended meanwhile, route is undefined and
      // nothing is drawn.
      const route = routes.editing?.moved(stopId, at);
      if (isFinal) {
        routes.editing?.move(stopId, at);
        routing.dragEnded();
      } else if (route) routing.dragged(route, stopId);
    },
  });
  chart.press.holds.add(({ at, client }) => {
    const { editing } = routes;
    if (!editing) return false;
    const leg = editedLegAt(chart.press.inMap(client));
    saveName();
    // Holding the edited line can give a stop that the same finger then drags on. Away from the
    // line, or without an id from hold(), no drag starts, but the hold still counts as used.
    const stopId = leg && editing.hold(at, leg);
    if (stopId) takeHold({ stopId, ...at }, client);
    // The chart's menu would end the edit.
    return true;
  });
}
