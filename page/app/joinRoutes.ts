// Joins the user's plans: kept with the account, drawn and edited on the chart, listed in the menu.
import { t } from "../../src/i18n/index.ts";
import { latLonOf, type Plan } from "../../src/route/planRecord.ts";
import { backendClient } from "../backend/backendClient.ts";
import { AnchoringMapCamera } from "../chart/follow/anchoringMapCamera.ts";
import { RouteLayer } from "../chart/routes/routeLayer.ts";
import { WAYPOINTS } from "../chart/routes/routeLayers.ts";
import { dragWaypoints } from "../chart/routes/waypointDrag.ts";
import { onChangedRecords } from "../core/changedRecords.ts";
import { confirmDialog } from "../elements/dialogs.ts";
import type { TaskOptions } from "../layout/tasks.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { PlanStore } from "../model/routes/planStore.ts";
import { RoutesController } from "../model/routes/routesController.ts";
import { routeSource } from "../model/search/routeSource.ts";
import { PlanPage } from "../screens/routes/planPage.ts";
import { RouteEditBar } from "../screens/routes/routeEditBar.ts";
import { RoutesPage } from "../screens/routes/routesPage.ts";
import type { ChartScreen } from "./pageParts.ts";

const TASK = "plan";
const FIT = { maxZoom: 15, ms: 550 } as const;
const FIT_MARGIN_PX = 40;
/** How far beside a waypoint a tap still means it. */
const TAP_PX = 14;

/**
 * Ties the plans together through routes: pages, bar and touches change that controller, and its
 * onChange draws the layer and closes what has lost its plan. Looking at a plan and editing it are
 * separate states, so an edit can go on while the plan's page is closed.
 */
export function joinRoutes(screen: ChartScreen): void {
  const { chart, follow, layout, menu, tasks } = screen;
  const store = new PlanStore({ client: backendClient, online: () => navigator.onLine });
  const routes = new RoutesController(store);
  keepSynced(store, screen);

  const layer = chart.add(new RouteLayer());
  const camera = new AnchoringMapCamera(chart, (insets) => follow.pad(insets));
  // The padding depends on the settled layout, so that is awaited. Meanwhile another plan may have
  // been opened, hence the second look at the id before the camera moves. Legs without a path add
  // no points, and a plan without points leaves the chart where it is.
  const showWhole = async (plan: Plan) => {
    await layout.settle();
    const { stops, legs } = plan.graph;
    const points = [...stops, ...legs.flatMap(({ path = [] }) => path.map(latLonOf))];
    if (points.length === 0 || routes.open?.id !== plan.id) return;
    follow.setMode("free");
    follow.placed();
    camera.fit(points, layout.openChartPadding(FIT_MARGIN_PX), FIT);
  };

  // open and edit are constants defined further down; the arrows look them up when called, where
  // passing them directly would throw here.
  const page = new PlanPage({ routes, open: (id) => open(id), edit: (id) => edit(id) });
  page.close();
  const listed: TaskOptions = { back: () => void tasks.openPage("plans"), backFrom: t("plans.title") };
  // An id that the store does not have opens nothing. The way back leads to the list of plans
  // unless the caller, such as the search, gives another.
  const open = (id: string, from = listed) => {
    const plan = store.plan(id);
    if (!plan) return;
    tasks.open(TASK, t("plans.unnamedPlan"), [page.root], from);
    routes.setOpen(id);
    page.open();
    void showWhole(plan);
  };
  // While an edit goes on, the chart stays with it and is not given back to following.
  tasks.onClose(TASK, () => {
    page.close();
    routes.setOpen(null);
    if (!routes.editing) follow.giveBack();
  });

  const bar = new RouteEditBar(routes, () => void endEdit());
  const edit = (id: string) => {
    follow.setMode("free");
    follow.placed();
    routes.edit(id);
    layout.mapWork.start(bar.root, () => void endEdit());
  };
  // The edit is taken before routes.endEdit(), because its plan is still needed afterwards. A plan
  // with stops stays, and is shown whole if one is open. An empty plan goes: a new one without a
  // question, an older one only after a yes, and a no brings back what it was.
  const endEdit = async () => {
    const { editing } = routes;
    routes.endEdit();
    const plan = editing?.plan;
    if (!editing || !plan) return;
    if (plan.graph.stops.length > 0) {
      if (routes.open) void showWhole(plan);
      return;
    }
    const question = { title: t("plans.deleteOne"), lead: t("plans.emptyGoes"), yes: t("plans.delete"), danger: true };
    if (editing.isNew || (await confirmDialog(question))) store.remove([plan.id]);
    else editing.bringBack();
  };
  // Opened before it is edited, so the plan's page is there when the edit ends. Without a new plan
  // nothing opens.
  const create = () => {
    const plan = routes.newPlan();
    if (!plan) return;
    open(plan.id);
    edit(plan.id);
  };
  menu.add(new RoutesPage({ routes, open: (id) => open(id), create }).menuPage);
  screen.searchSources.push(
    routeSource({
      plans: () => store.plans,
      onChange: (hear) => store.onChange(hear),
      open: (id, back) => open(id, { back, backFrom: t("chrome.search.title") }),
    }),
  );

  // However an edit ended, its bar leaves the chart here.
  routes.onChange(() => {
    layer.set(routes.views);
    if (!routes.editing) layout.mapWork.end(bar.root);
    // It was deleted, here or on another device.
    if (tasks.current === TASK && !routes.open) tasks.close();
  });
  joinTouches(screen, routes, layer);
}

/** The account's other devices, a network that came back, and a page that was out of sight: each is time to look. */
function keepSynced(store: PlanStore, { watch }: ChartScreen): void {
  // Subscribed for later changes, and called once for the account that is there already.
  const take = () => store.setAccount(accountStore.snapshot.user?.id ?? null);
  accountStore.subscribe(take);
  take();
  const syncNow = () => void store.syncNow();
  addEventListener("online", syncNow);
  addEventListener("offline", syncNow);
  document.addEventListener("visibilitychange", () => document.visibilityState === "visible" && syncNow());
  onChangedRecords(watch.core, ["plans"], () => store.heard());
}

function joinTouches({ chart }: ChartScreen, routes: RoutesController, layer: RouteLayer): void {
  // During an edit a tap gets a handler even on empty water, where both stop and leg are null and
  // only the place counts. Stops and legs of other plans are ignored.
  chart.tapOrder.add("work", ({ at, point }) => {
    const { editing } = routes;
    if (!editing) return null;
    const stop = layer.pointsAt(point, TAP_PX).find(({ planId }) => planId === editing.planId);
    const leg = layer.legAt(point);
    return () => editing.tap({ at, stopId: stop?.stopId ?? null, leg: leg?.planId === editing.planId ? leg : null });
  });
  chart.tapOrder.addThings(WAYPOINTS, {
    hitsAt: (point) =>
      layer.pointsAt(point, TAP_PX).map(({ planId, stopId, lat, lon }) => {
        // The stop may be gone from the store while the layer still shows it; then, as with an
        // empty name, the label falls back to the general word.
        const stop = stopOf(routes, planId, stopId);
        return {
          ...{ key: `${planId} ${stopId}`, label: stop?.name || t("plans.unnamedStop"), lat, lon },
          select: () => routes.showStop(stopId),
        };
      }),
  });
  dragWaypoints({
    chart,
    // Only waypoints of the plan being edited can be dragged; without an edit nothing matches.
    stopAt: (point, reachPx) => layer.pointsAt(point, reachPx).find(({ planId }) => planId === routes.editing?.planId),
    // On the way, moved gives a route that is only previewed. The last call makes the move in the
    // edit itself and takes the preview away.
    dragged: (stopId, at, isFinal) => {
      const route = routes.editing?.moved(stopId, at);
      if (isFinal) {
        routes.editing?.move(stopId, at);
        layer.setPreview(null);
      } else if (route) layer.setPreview({ route, stopId });
    },
  });
}

/**
 * Undefined when either the plan or the stop is not there.
 */
const stopOf = (routes: RoutesController, planId: string, stopId: string) =>
  routes.store.plan(planId)?.graph.stops.find(({ id }) => id === stopId);
