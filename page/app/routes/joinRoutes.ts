// Joins the user's plans: kept with the account, drawn, edited and followed on the chart, listed in the menu.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import { latLonOf, type Plan } from "../../../src/route/planRecord.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { AnchoringMapCamera } from "../../chart/follow/anchoringMapCamera.ts";
import { RouteLayer } from "../../chart/routes/routeLayer.ts";
import { spotDepthText } from "../../chart/spot/spotDepthText.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { iconElement } from "../../elements/icon.ts";
import type { TaskOptions } from "../../layout/tasks.ts";
import type { ChartMenuEntry, NamedSpot } from "../../model/chartMenuEntry.ts";
import { MarksStore } from "../../model/marks/marksStore.ts";
import type { PlanEditingOptions } from "../../model/routes/planEditing.ts";
import { PlanFollow } from "../../model/routes/planFollow.ts";
import { PlanStore } from "../../model/routes/planStore.ts";
import { RoutesController } from "../../model/routes/routesController.ts";
import { noteRouteTo, planRouteTo } from "../../model/routes/routeTo.ts";
import { routeSource } from "../../model/search/routeSource.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { MarkChooser } from "../../screens/marks/planMarks.ts";
import { PlanBanner } from "../../screens/routes/planBanner.ts";
import { PlanPage } from "../../screens/routes/planPage.ts";
import { RouteEditBar } from "../../screens/routes/routeEditBar.ts";
import { openRouteHereForm } from "../../screens/routes/routeHereForm.ts";
import { RoutesPage } from "../../screens/routes/routesPage.ts";
import { SpotFacts } from "../../screens/routes/spotFacts.ts";
import { WaypointCard } from "../../screens/routes/waypointCard.ts";
import { keepSynced } from "../account/keepSynced.ts";
import { depthAtSpot } from "../chart/joinSpot.ts";
import type { ChartScreen } from "../pageParts.ts";
import { followingOf, joinFollowedPlan } from "./joinFollowedPlan.ts";
import { joinMarks } from "./joinMarks.ts";
import { joinRouteTouches } from "./joinRouteTouches.ts";
import { joinRouting } from "./joinRouting.ts";
import { publishRouteFixtures } from "./publishRouteFixtures.ts";

const TASK = "plan";
const STOP_TASK = "waypoint";
const CHOOSER_TASK = "plan-marks";
const PLAN_TASKS: readonly string[] = [TASK, STOP_TASK, CHOOSER_TASK];
const FIT = { maxZoom: 15, ms: 550 };
const FIT_MARGIN_PX = 40;
/** Long enough to see and press, whoever has the helm. */
const OFFER_MS = 20_000;

export function joinRoutes(screen: ChartScreen): void {
  const { boat, chart, follow, form, layout, menu, tasks, toaster } = screen;
  const synced = { client: backendClient, online: () => navigator.onLine };
  const store = new PlanStore(synced);
  const record = new PlanFollow(synced);
  const marksStore = new MarksStore(synced);
  keepSynced(screen, { plans: store, plan_follow: record, marks: marksStore });
  const following = followingOf(screen, store, record);
  const routes = new RoutesController(store, following, marksStore);

  const layer = chart.add(new RouteLayer());
  const routing = joinRouting(screen, routes, layer);
  const camera = new AnchoringMapCamera(chart, (insets) => follow.pad(insets));
  const showWhole = async (plan: Plan, ms = FIT.ms) => {
    await layout.settle();
    const { stops, legs } = plan.graph;
    const points = [...stops, ...legs.flatMap(({ path = [] }) => path.map(latLonOf))];
    if (points.length === 0 || routes.open?.id !== plan.id) return;
    follow.setMode("free");
    follow.placed();
    camera.fit(points, layout.openChartPadding(FIT_MARGIN_PX), { ...FIT, ms });
  };

  const page = new PlanPage({
    routes,
    routing,
    open: (id) => open(id),
    edit: (id) => edit(id),
    openStop: (planId, stopId) => openStop(planId, stopId),
    openMark: (planId, markId) => marks.open(markId, backToPlan(planId)),
    chooseMarks: (planId) => chooseMarks(planId),
  });
  page.close();
  const listed: TaskOptions = {
    back: () => void tasks.openPage("plans"),
    backFrom: () => t("plans.title"),
  };
  const open = (id: string, from = listed) => {
    const plan = store.plan(id);
    if (!plan) return;
    tasks.open(TASK, plan.name || (() => t("plans.unnamedPlan")), [page.root], from);
    routes.setOpen(id);
    page.open();
    void showWhole(plan);
  };
  const backToPlan = (id: string): TaskOptions => ({
    back: () => open(id),
    backFrom: store.plan(id)?.name || t("plans.unnamedPlan"),
  });
  const isNamed = () => PLAN_TASKS.includes(tasks.current ?? "");
  const putAway = () => {
    routes.setOpen(null);
    if (!routes.editing) follow.giveBack();
  };
  /** A plan and its waypoints lead to each other: the plan stays open meanwhile. */
  const leave = () => {
    if (isNamed()) return;
    // Closed for nothing else: the plan is looked at on the whole chart. A followed one stays there anyhow.
    const isFree = tasks.current === null && tasks.base === null;
    const plan = routes.open;
    if (isFree && plan && plan.graph.stops.length > 0 && plan !== following.plan) routes.showStop(null);
    else putAway();
  };
  const banner = new PlanBanner({
    ...{ routes, isNamed, putAway, open: (id) => open(id) },
    resized: () => layout.queueFit("named plan"),
  });
  layout.mount("band", banner.root, "plan-banner");
  tasks.onClose(TASK, () => {
    page.close();
    leave();
  });

  const card = new WaypointCard({
    ...{ routes, facts: spotFacts(screen) },
    routeTo: ({ name, lat, lon }) => routeTo({ name: name || t("plans.unnamedStop"), lat, lon }),
    openTide: ({ name, lat, lon }) => screen.tide.open({ lat, lon, ...(name && { name }) }),
    edit: (planId, stopId) => {
      open(planId);
      edit(planId, { picked: stopId });
    },
  });
  const openStop = (planId: string, stopId: string) => {
    const plan = store.plan(planId);
    const stop = plan?.graph.stops.find(({ id }) => id === stopId);
    if (!plan || !stop) return;
    routes.setOpen(planId);
    routes.showStop({ planId, stopId });
    tasks.open(STOP_TASK, stop.name || (() => t("plans.unnamedStop")), [card.root], backToPlan(planId));
    card.open();
  };
  tasks.onClose(STOP_TASK, () => {
    card.close();
    leave();
  });

  const chooser = new MarkChooser(routes);
  const chooseMarks = (planId: string) => {
    const plan = store.plan(planId);
    if (!plan) return;
    tasks.open(CHOOSER_TASK, () => t("plans.chooseMarks"), [chooser.root], backToPlan(planId));
    chooser.open(plan);
  };
  tasks.onClose(CHOOSER_TASK, () => {
    chooser.close();
    leave();
  });

  const bar = new RouteEditBar(routes, routing, () => void endEdit());
  const edit = (id: string, options?: PlanEditingOptions) => {
    follow.setMode("free");
    follow.placed();
    routes.edit(id, options);
    layout.mapWork.start(bar.root, () => void endEdit());
  };
  const endEdit = async () => {
    bar.saveName();
    const { editing } = routes;
    routes.endEdit();
    const plan = editing?.plan;
    if (!editing || !plan) return;
    if (plan.graph.stops.length > 0) {
      if (routes.open) void showWhole(plan);
      return;
    }
    if (marksStore.marksOf(plan.id).length > 0) return;
    const question = { title: t("plans.deleteOne"), lead: t("plans.emptyGoes"), yes: t("plans.delete"), danger: true };
    if (editing.isNew || (await confirmDialog(question))) routes.remove([plan.id]);
    else editing.bringBack();
  };
  const create = () => {
    const plan = routes.newPlan();
    if (!plan) return;
    open(plan.id);
    edit(plan.id);
  };
  menu.add(new RoutesPage({ routes, open: (id) => open(id), create }).menuPage);
  store.onArrived((plans) => {
    const made = plans.filter(({ source }) => source === "agent");
    const [first] = made;
    if (!first) return;
    const { length: n } = made;
    const name = first.name || t("plans.unnamedPlan");
    const run = () => (n === 1 ? open(first.id) : tasks.openPage("plans"));
    toaster.show(n === 1 ? t("plans.offerOne", { name }) : t("plans.offerMany", { n }), {
      ...{ ms: OFFER_MS, action: { words: t("plans.offerOpen"), run } },
    });
  });
  screen.searchSources.push(
    routeSource({
      plans: () => store.plans,
      onChange: (hear) => store.onChange(hear),
      open: (id, back) => open(id, { back, backFrom: () => t("chrome.search.title") }),
    }),
  );

  const draw = () => layer.set(routes.views.map((view) => routing.drawn(view)));
  routing.onChange(draw);
  screen.settings.onChange(draw);
  routes.onChange(() => {
    draw();
    chart.taps.setOff(routes.editing !== null);
    if (!routes.editing) layout.mapWork.end(bar.root);
    // The panel's head names the plan that the chart shows.
    if (tasks.current === TASK && routes.open) tasks.panel.show(routes.open.name || (() => t("plans.unnamedPlan")));
    // It was deleted, here or on another device.
    if ((tasks.current === TASK && !routes.open) || (tasks.current === STOP_TASK && !card.isThere)) tasks.close();
  });

  following.onChange(draw);
  joinFollowedPlan(screen, following, (id) => open(id));

  // To a place -------------------------------------------------------------------------------------------------------

  const marks = joinMarks(screen, routes, spotFacts(screen));
  const routeTo = (spot: NamedSpot) => {
    const from = boat.place;
    const plan = from ? planRouteTo(routes, deviceTexts, from, spot) : undefined;
    if (!plan) {
      planAt(spot, true);
      return;
    }
    open(plan.id);
    findWay(plan);
  };
  const findWay = ({ id, name }: Plan) => {
    if (!routing.isAsked(id)) routing.autoRoute(id);
    const end = routing.onChange(() => {
      if (routing.isAsked(id)) return;
      end();
      // The way that was found is stored next.
      queueMicrotask(() => {
        const plan = store.plan(id);
        if (plan?.name === name) noteRouteTo(deviceTexts, plan);
      });
    });
  };
  /** The user taps where it starts, or where it goes on. */
  const planAt = (spot: NamedSpot, endsFirst: boolean) => {
    const plan = routes.newPlanAt(spot, endsFirst);
    if (!plan) return;
    open(plan.id);
    edit(plan.id, { endsFirst });
  };
  const spotAt = (at: LatLon): NamedSpot => ({ name: positionTexts(at).join(" "), lat: at.lat, lon: at.lon });
  const routeHere = (at: LatLon): readonly ChartMenuEntry[] => {
    const run = () =>
      openRouteHereForm(form, at, {
        canFromBoat: () => boat.place !== null,
        fromBoat: (place) => routeTo(spotAt(place)),
        endingHere: (place) => planAt(spotAt(place), true),
        startingHere: (place) => planAt(spotAt(place), false),
      });
    return [{ label: t("readout.routeTo"), icon: iconElement("route"), run }];
  };
  screen.menuEntries.push(routeHere);
  screen.spotActions.push(routeHere);
  screen.thingActions.push((spot) => [{ label: t("readout.routeTo"), run: () => routeTo(spot) }]);

  joinRouteTouches(screen, {
    ...{ routes, routing, layer, openStop },
    thingAt: (point) => {
      const mark = marks.at(point);
      if (mark) return mark;
      const at = boat.place;
      return at && screen.vessel.isAt(point) ? { name: "", lat: at.lat, lon: at.lon } : undefined;
    },
    saveName: () => bar.saveName(),
  });
  publishRouteFixtures({ routes, openStop, centre: () => camera.centre, show: (plan) => void showWhole(plan, 0) });
}

/** What the chart knows of a spot, for its card. */
function spotFacts(screen: ChartScreen): SpotFacts {
  let asked: { readonly at: LatLon; readonly hear: (words: string) => void } | null = null;
  const tell = () => asked?.hear(spotDepthText(depth.at(asked.at)));
  const depth = depthAtSpot(screen, { changed: tell, waterChanged: tell });
  const askDepth = (at: LatLon, hear: (words: string) => void) => {
    asked = { at, hear };
    tell();
  };
  const dropDepth = () => {
    asked = null;
    depth.release();
  };
  return new SpotFacts({ askDepth, dropDepth, boat: () => screen.boat.place });
}
