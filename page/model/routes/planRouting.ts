// Finds the ways of a plan's legs: all of them when asked, those that no longer fit by themselves, and two while a waypoint
// is dragged.
import type { LatLon } from "../../../src/geo.ts";
import { plans } from "../../../src/i18n/en/plans.ts";
import { colon, t } from "../../../src/i18n/index.ts";
import { activePath, hasRoutedPath, SHALLOW_ID } from "../../../src/route/activePath.ts";
import type { RoutedWay, RouteParams, RoutePoint, RouteResult } from "../../../src/route/autoRouteMessages.ts";
import { setLegs } from "../../../src/route/planEdits.ts";
import {
  type Plan,
  parsePlan,
  type RoutedFor,
  type RouteLeg,
  type RouteStop,
  staleLeg,
  type Vertex,
} from "../../../src/route/planRecord.ts";
import { acceptRoutedLegs, type FoundLeg } from "../../../src/route/routedLegs.ts";
import type { TideLevels } from "../../../src/tide/tideModel.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { timeId } from "../../run/timeId.ts";
import type { AutoRouteClient, LegsProgress } from "./autoRouteClient.ts";
import { drawnPlan, isTooShallowFor } from "./drawnPlan.ts";
import type { RoutesController } from "./routesController.ts";
import { legKey, type RouteView } from "./routeView.ts";
import { routingWords } from "./routingWords.ts";

/** While a waypoint moves on, the search for where it was goes on for so long. */
const DRAG_PATIENCE_MS = 300;
/** Pairs of stops that had no way. */
const FAILED_MAX = 1000;

/** What the boat needs now. */
export interface RoutingBoat extends RoutedFor {
  readonly loa: number;
  readonly beam: number;
}

/** How far mean water stands above which datum. */
export type Datum = Pick<TideLevels, "z0" | "datum">;

export interface PlanRoutingOptions {
  readonly routes: Pick<RoutesController, "store" | "views" | "open" | "editing" | "onChange">;
  readonly client: Pick<AutoRouteClient, "runLegs" | "cancel" | "warm">;
  readonly boat: () => RoutingBoat;
  /** Throws where the tide cannot be had. */
  readonly datumAt: (at: LatLon, signal: AbortSignal) => Promise<Datum>;
  /** The charts that are in use. */
  readonly release: () => string | null;
  /** Shows a plan as it would be if the finger let go now. */
  readonly preview: (shown: { readonly route: Plan; readonly stopId: string } | null) => void;
}

/** Ids of a leg's stops; both are empty where it concerns the whole plan. */
export interface RoutingNotice {
  readonly from: string;
  readonly to: string;
  readonly message: string;
}

interface Run {
  readonly planId: string;
  /** An edit of the way ends the run. */
  graph: Plan["graph"];
  readonly legs: readonly RouteLeg[];
  /** The user asked for it. */
  readonly isAsked: boolean;
  readonly stop: AbortController;
  progress: LegsProgress | null;
}

interface Drag {
  readonly route: Plan;
  readonly stopId: string;
}

export class PlanRouting {
  private readonly options: PlanRoutingOptions;
  private readonly changes = new Listeners<void>();
  private readonly noticed = new Map<string, readonly RoutingNotice[]>();
  /** Not tried again until something about them changes. */
  private readonly failed = new Set<string>();
  /** Plans whose ways the user waits for, the last asked for first in turn. */
  private readonly asked = new Set<string>();
  private run: Run | null = null;
  private opened: string | null = null;
  private drag: Drag | null = null;
  private dragSearch: { readonly since: number } | null = null;
  private dragFound: readonly RouteLeg[] = [];

  constructor(options: PlanRoutingOptions) {
    this.options = options;
    options.routes.onChange(() => this.look());
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /** Starts a search, and ends it. One that an edit or a drag interrupts begins anew. */
  autoRoute(planId: string): void {
    const { run, asked } = this;
    const isCalledOff = asked.delete(planId);
    if (!isCalledOff) asked.add(planId);
    if (!isCalledOff || run?.planId === planId) {
      this.cancel();
      if (!this.drag) this.startAsked();
    }
    this.changes.tell();
  }

  /** Answers whether anything is left that the user asked for. */
  private startAsked(): boolean {
    for (const id of [...this.asked].reverse()) {
      const plan = this.options.routes.store.plan(id);
      const legs = plan?.graph.legs.filter(isUsers) ?? [];
      if (plan && legs.length > 0) {
        void this.start(plan, legs, true);
        return true;
      }
      this.asked.delete(id);
    }
    return false;
  }

  /** How far the search for its ways is, in words; nothing while there is none. */
  status(planId: string): string | null {
    const { run, drag } = this;
    if (this.dragSearch && drag?.route.id === planId) return t("plans.autoRoute");
    if (run?.planId !== planId) return this.asked.has(planId) ? t("plans.autoRoute") : null;
    const { progress } = run;
    return progress ? t("plans.auto.progress", { leg: progress.list, total: progress.lists }) : t("plans.autoRoute");
  }

  isAsked(planId: string): boolean {
    return this.asked.has(planId);
  }

  notices(planId: string): readonly RoutingNotice[] {
    return this.noticed.get(planId) ?? [];
  }

  get boat(): RoutingBoat {
    return this.options.boat();
  }

  /** As the boat is now. */
  drawn(view: RouteView): RouteView {
    const { route, unchecked } = drawnPlan(view.route, this.options.boat());
    const { run } = this;
    const working = run?.planId === route.id ? run.legs.map(({ from, to }) => legKey(from, to)) : [];
    return { ...view, route, unchecked, working };
  }

  /** The boat, or the charts, changed. */
  look(): void {
    const { run, options } = this;
    const { store, views, open, editing } = options.routes;
    const graph = run && store.plan(run.planId)?.graph;
    if (run && graph && isSameWay(graph, run.graph)) run.graph = graph;
    else if (run) this.cancel();
    // Only ways that were found once are found anew by themselves.
    if (!run && editing?.plan?.graph.legs.some(({ path }) => path)) options.client.warm();
    const isOpened = open !== undefined && open.id !== this.opened;
    this.opened = open?.id ?? null;
    if (this.run || this.drag || this.startAsked()) return;
    if (open && isOpened && open.graph.legs.some((leg) => isTooShallowFor(leg, options.boat()))) {
      void this.start(open, open.graph.legs.filter(isUsers), false);
      return;
    }
    for (const { route } of views) {
      const stale = route.graph.legs.filter(
        (leg) => leg.stale && isUsers(leg) && !this.failed.has(this.pairOf(route, leg)),
      );
      if (stale.length === 0) continue;
      void this.start(route, stale, false);
      return;
    }
  }

  private cancel(): void {
    const { run } = this;
    if (!run) return;
    this.run = null;
    run.stop.abort();
    this.options.client.cancel();
    this.changes.tell();
  }

  private ended({ planId, isAsked }: Run): void {
    this.run = null;
    if (isAsked) this.asked.delete(planId);
  }

  private async start(plan: Plan, legs: readonly RouteLeg[], isAsked: boolean): Promise<void> {
    if (legs.length === 0) return;
    this.cancel();
    const run: Run = {
      ...{ planId: plan.id, graph: plan.graph, legs, isAsked, progress: null },
      stop: new AbortController(),
    };
    this.run = run;
    // What is told of other legs still holds.
    const keys = new Set(legs.map(({ from, to }) => legKey(from, to)));
    const others = this.notices(plan.id).filter(({ from, to }) => from !== "" && !keys.has(legKey(from, to)));
    this.notice(plan.id, others);
    this.changes.tell();
    try {
      const boat = this.options.boat();
      const ends = legs.map((leg) => endsOf(plan, leg));
      const params = await this.paramsFor(ends.flat(), boat, run.stop.signal);
      const result = await this.options.client.runLegs(ends, params, false, (progress) => {
        run.progress = progress;
        this.changes.tell();
      });
      if (this.run !== run) return;
      this.ended(run);
      // It may have got a name meanwhile.
      const now = this.options.routes.store.plan(plan.id) ?? plan;
      this.notice(plan.id, [...others, ...this.noticesOf(now, legs, result)]);
      // A straight line that no way stands for must not look like one that was checked.
      const lost = legs.filter((leg, i) => !result.paths[i] && !leg.path).map(({ from, to }) => staleLeg(from, to));
      this.take(now, [...foundLegs(legs, result, boat), ...lost.map((leg) => ({ leg }))]);
    } catch (error) {
      // Called off: whoever did that goes on.
      if (this.run !== run) return;
      this.ended(run);
      const message = error instanceof Error ? error.message : "";
      // The user reads why, and asks again. Nobody waits for a search that began by itself: it begins anew.
      if (isAsked || message !== plans["plans.auto.depthChanged"]) for (const leg of legs) this.fails(plan, leg);
      this.notice(plan.id, [...others, { from: "", to: "", message: routingWords(message) }]);
    }
    this.changes.tell();
    this.look();
  }

  /** The app's own alternates are left out where the plan cannot hold them. */
  private take(plan: Plan, found: readonly FoundLeg[]): void {
    if (found.length === 0) return;
    const naming = { newId: timeId, name: t("plans.shallowWay") };
    const plain = found.map(({ leg }) => ({ leg }));
    const routed = [found, plain].map((legs) => acceptRoutedLegs(plan, legs, naming)).find((one) => parsePlan(one));
    const { store, editing } = this.options.routes;
    if (!routed) {
      for (const { leg } of found) this.fails(plan, leg);
      this.notice(plan.id, [...this.notices(plan.id), { from: "", to: "", message: t("plans.auto.tooManyFor") }]);
      return;
    }
    const next = { ...routed, updatedAt: Date.now() };
    if (editing?.planId === plan.id) editing.takeWays(next);
    else store.put(next);
  }

  private noticesOf(plan: Plan, legs: readonly RouteLeg[], result: RouteResult): readonly RoutingNotice[] {
    return legs.flatMap((leg, i) => {
      const { message, hazardsUnchecked } = result.legs[i] ?? {};
      const { from, to } = leg;
      const head = [from, to].map((id) => nameOf(plan, id)).join(" → ");
      if (message !== undefined) {
        this.fails(plan, leg);
        return [{ from, to, message: routingWords(`${head}${colon()}${message}`) }];
      }
      return hazardsUnchecked ? [{ from, to, message: `${head}${colon()}${t("plans.auto.hazardsUnchecked")}` }] : [];
    });
  }

  private notice(planId: string, notices: readonly RoutingNotice[]): void {
    if (notices.length > 0) this.noticed.set(planId, notices);
    else this.noticed.delete(planId);
  }

  private fails(plan: Plan, leg: RouteLeg): void {
    if (this.failed.size >= FAILED_MAX) this.failed.clear();
    this.failed.add(this.pairOf(plan, leg));
  }

  private pairOf(plan: Plan, leg: RouteLeg): string {
    const { draft, ukc, level } = this.options.boat();
    const ends = endsOf(plan, leg).map(({ lat, lon }) => [lat, lon]);
    return JSON.stringify([ends, draft, ukc, level, this.options.release()]);
  }

  private async paramsFor(stops: readonly RoutePoint[], boat: RoutingBoat, signal: AbortSignal): Promise<RouteParams> {
    const { draft, ukc: alarmUkc, level: waterLevel, loa, beam } = boat;
    const places = new Map(stops.map((stop) => [`${stop.lat.toFixed(2)},${stop.lon.toFixed(2)}`, stop]));
    try {
      const datums = await Promise.all([...places.values()].map((at) => this.options.datumAt(at, signal)));
      const { z0, datum } = datums.reduce((most, one) => (one.z0 > most.z0 ? one : most), { z0: 0, datum: null });
      return { draft, alarmUkc, waterLevel, z0, datum, loa, beam };
    } catch (cause) {
      throw new Error("Auto route: depth data unavailable", { cause });
    }
  }

  // While a waypoint is dragged

  dragged(route: Plan, stopId: string): void {
    this.drag = { route, stopId };
    this.cancel();
    this.showDrag();
    const { dragSearch } = this;
    if (!dragSearch) void this.searchDrag();
    else if (performance.now() - dragSearch.since > DRAG_PATIENCE_MS) this.options.client.cancel();
  }

  dragEnded(): void {
    this.drag = null;
    this.dragFound = [];
    if (this.dragSearch) this.options.client.cancel();
    this.options.preview(null);
    this.look();
  }

  private async searchDrag(): Promise<void> {
    let done: Drag | null = null;
    for (let drag = this.drag; drag && drag !== done; drag = this.drag) {
      done = drag;
      const { route, stopId } = drag;
      const legs = route.graph.legs.filter((leg) => leg.stale && isUsers(leg) && [leg.from, leg.to].includes(stopId));
      if (legs.length === 0) break;
      const isFirst = this.dragSearch === null;
      this.dragSearch = { since: performance.now() };
      if (isFirst) this.changes.tell();
      try {
        const boat = this.options.boat();
        const ends = legs.map((leg) => endsOf(route, leg));
        const params = await this.paramsFor(ends.flat(), boat, new AbortController().signal);
        // Another search may have begun.
        if (!this.drag) break;
        const result = await this.options.client.runLegs(ends, params, true);
        this.dragFound = foundLegs(legs, result, boat).map(({ leg }) => leg);
      } catch (error) {
        // Called off for a newer place: the way to the last one still shows about where it leads.
        if (!(error instanceof DOMException && error.name === "AbortError")) this.dragFound = [];
      }
      this.showDrag();
    }
    if (!this.dragSearch) return;
    this.dragSearch = null;
    this.changes.tell();
  }

  /** The ways found last, with their ends drawn to where the waypoint is now. */
  private showDrag(): void {
    const { drag } = this;
    if (!drag) return;
    const { route, stopId } = drag;
    const stop = route.graph.stops.find(({ id }) => id === stopId);
    const bent = this.dragFound.map((leg) => (stop ? bentTo(leg, stop) : leg));
    this.options.preview({ route: setLegs(route, bent), stopId });
  }
}

/** Not one of the app's own over the shallows. */
const isUsers = ({ from, to }: RouteLeg): boolean => !from.startsWith(SHALLOW_ID) && !to.startsWith(SHALLOW_ID);

/** Names, notes and days change no way. */
function isSameWay(a: Plan["graph"], b: Plan["graph"]): boolean {
  const wayOf = ({ stops, legs }: Plan["graph"]) =>
    JSON.stringify([stops.map(({ id, lat, lon }) => [id, lat, lon]), legs]);
  return a === b || wayOf(a) === wayOf(b);
}

function endsOf({ graph }: Plan, { from, to }: RouteLeg): readonly RoutePoint[] {
  return [from, to].flatMap((id) => {
    const stop = graph.stops.find((one) => one.id === id);
    return stop ? [{ lat: stop.lat, lon: stop.lon, ...(stop.name !== "" && { name: stop.name }) }] : [];
  });
}

/** Its name, else its number on the way. */
function nameOf(plan: Plan, id: string): string {
  const { points } = activePath(plan);
  const place = points.findIndex((stop) => stop.id === id);
  return plan.graph.stops.find((stop) => stop.id === id)?.name || (place < 0 ? t("plans.stop") : String(place + 1));
}

function foundLegs(legs: readonly RouteLeg[], { paths, legs: told }: RouteResult, boat: RoutingBoat): FoundLeg[] {
  const { draft, ukc, level, assumed } = boat;
  const routedFor: RoutedFor = { draft, ukc, level, ...(assumed && { assumed }) };
  return legs.flatMap(({ from, to }, i) => {
    const legOf = ({ path, shallow, unchecked }: RoutedWay): RouteLeg => ({
      ...{ from, to, path, routedFor },
      ...(shallow && { shallow }),
      ...(unchecked && { unchecked }),
    });
    const way = paths[i];
    const alternate = told[i]?.alternate;
    return way ? [{ leg: legOf(way), ...(alternate && { line: legOf(alternate) }) }] : [];
  });
}

function bentTo(leg: RouteLeg, stop: RouteStop): RouteLeg {
  if (!leg.path || !hasRoutedPath(leg)) return leg;
  const at: Vertex = [stop.lat, stop.lon];
  return { ...leg, path: leg.to === stop.id ? [...leg.path.slice(0, -1), at] : [at, ...leg.path.slice(1)] };
}
