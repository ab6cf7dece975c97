// Joins the user's plans: kept with the account, drawn, edited and followed on the chart, listed in the menu.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { RouteLayer } from "../../chart/routes/routeLayer.ts";
import { spotDepthText } from "../../chart/spot/spotDepthText.ts";
import type { NamedSpot } from "../../model/chartMenuEntry.ts";
import { MarksStore } from "../../model/marks/marksStore.ts";
import { PlanFollow } from "../../model/routes/planFollow.ts";
import { PlanStore } from "../../model/routes/planStore.ts";
import { RoutesController } from "../../model/routes/routesController.ts";
import { routeSource } from "../../model/search/routeSource.ts";
import { RoutesPage } from "../../screens/routes/routesPage.ts";
import { SpotFacts } from "../../screens/routes/spotFacts.ts";
import { keepSynced } from "../account/keepSynced.ts";
import { depthAtSpot } from "../chart/joinSpot.ts";
import type { ChartScreen } from "../pageParts.ts";
import { followingOf, joinFollowedPlan } from "./joinFollowedPlan.ts";
import { joinMarks } from "./joinMarks.ts";
import { joinRouteTo } from "./joinRouteTo.ts";
import { joinRouteTouches } from "./joinRouteTouches.ts";
import { joinRouting } from "./joinRouting.ts";
import { PlanTasks } from "./planTasks.ts";
import { publishRouteFixtures } from "./publishRouteFixtures.ts";

/** Long enough to see and press, whoever has the helm. */
const OFFER_MS = 20_000;

/**
 * The parts need one another in a circle: planTasks opens marks and plans routes, while joinMarks
 * and joinRouteTo come later and the latter needs planTasks. Arrows break the circle, since marks
 * and routeTo are read when called. PlanTasks must therefore not call them while it is being
 * built. The stores come first, because the following and the controller are handed them directly.
 */
export function joinRoutes(screen: ChartScreen): void {
  const { boat, chart, menu } = screen;
  // One object serves the three stores. online is a function, so they can ask for the connection
  // of the moment and not that of the start.
  const synced = { client: backendClient, online: () => navigator.onLine };
  const store = new PlanStore(synced);
  const record = new PlanFollow(synced);
  const marksStore = new MarksStore(synced);
  keepSynced(screen, { plans: store, plan_follow: record, marks: marksStore });
  const following = followingOf(screen, store, record);
  const routes = new RoutesController(store, following, marksStore);
  const layer = chart.add(new RouteLayer());
  const routing = joinRouting(screen, routes, layer);

  const planTasks = new PlanTasks(screen, {
    ...{ routes, routing, facts: spotFacts(screen) },
    openMark: (id, options) => marks.open(id, options),
    routeTo: (spot: NamedSpot) => routeTo(spot),
  });
  const open = (id: string) => planTasks.open(id);
  menu.add(new RoutesPage({ routes, open, create: () => planTasks.create() }).menuPage);
  offerArrived(screen, store, open);
  screen.searchSources.push(
    routeSource({
      plans: () => store.plans,
      onChange: (hear) => store.onChange(hear),
      open: (id, back) => planTasks.open(id, { back, backFrom: () => t("chrome.search.title") }),
    }),
  );

  // Sets all views anew, each passed through routing.drawn. Changes of the routing, the settings,
  // the plans and the followed plan lead here, because each can alter what a line looks like.
  const draw = () => layer.set(routes.views.map((view) => routing.drawn(view)));
  routing.onChange(draw);
  screen.settings.onChange(draw);
  routes.onChange(() => {
    draw();
    // While a plan is edited the chart's own taps are off, so that a tap meant for a waypoint does
    // nothing else besides.
    chart.taps.setOff(routes.editing !== null);
    planTasks.refresh();
  });
  following.onChange(draw);
  joinFollowedPlan(screen, following, open);

  // Gets its own SpotFacts and not the one of planTasks. Each holds a single asked spot, so with a
  // shared one a question from one card would cut the other off from its depth.
  const marks = joinMarks(screen, routes, spotFacts(screen));
  const routeTo = joinRouteTo(screen, { routes, routing, planTasks });
  const openStop = (planId: string, stopId: string) => planTasks.openStop(planId, stopId);
  joinRouteTouches(screen, {
    ...{ routes, routing, layer, openStop },
    thingAt: (point) => {
      // A mark wins where both it and the boat lie under the finger. The boat counts only when her
      // place is known and she is at that point, and her spot carries an empty name.
      const mark = marks.at(point);
      if (mark) return mark;
      const at = boat.place;
      return at && screen.vessel.isAt(point) ? { name: "", lat: at.lat, lon: at.lon } : undefined;
    },
    saveName: () => planTasks.saveName(),
  });
  publishRouteFixtures({
    ...{ routes, openStop, centre: () => planTasks.camera.centre },
    show: (plan) => void planTasks.showWhole(plan, 0),
  });
}

/** An assistant made them, while the user perhaps waits for them. */
function offerArrived({ tasks, toaster }: ChartScreen, store: PlanStore, open: (id: string) => void): void {
  store.onArrived((plans) => {
    // Other plans that arrive bring no toast. If three arrive and one is an assistant's, the toast
    // names that one and its button opens it. With two of them it tells the number, and the button
    // opens the list of plans.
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
}

/** What the chart knows of a spot, for its card. */
function spotFacts(screen: ChartScreen): SpotFacts {
  // Holds one question at a time. A new one replaces the last, and null lets late changes of depth
  // pass without an answer.
  let asked: { readonly at: LatLon; readonly hear: (words: string) => void } | null = null;
  // Reads depth, which is declared just below and itself needs tell. Should depthAtSpot call back
  // at once, asked is still null, and the optional call then skips its argument too, so depth is
  // not touched too early.
  const tell = () => asked?.hear(spotDepthText(depth.at(asked.at)));
  const depth = depthAtSpot(screen, { changed: tell, waterChanged: tell });
  const askDepth = (at: LatLon, hear: (words: string) => void) => {
    // Stored before tell() runs, which answers at once with what is known. Later changes of the
    // depth or the water bring further answers to the same hearer.
    asked = { at, hear };
    tell();
  };
  const dropDepth = () => {
    // Cleared before the release, so that a change set off by it reaches no card that has let go.
    asked = null;
    depth.release();
  };
  return new SpotFacts({ askDepth, dropDepth, boat: () => screen.boat.place });
}
