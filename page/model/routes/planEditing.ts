// The plan that is edited on the chart: what a tap or a drag does to it, and what Undo takes back.
import type { LatLon } from "../../../src/geo.ts";
import { activePath } from "../../../src/route/activePath.ts";
import { deleteStop, editStop, insertStop, linearGraph, replaceStops } from "../../../src/route/planEdits.ts";
import { cutText, type Plan, parsePlan, type RouteStop, STOP_NAME_MAX } from "../../../src/route/planRecord.ts";
import { nearestLeg } from "../../../src/route/routeProgress.ts";
import { timeId } from "../../run/timeId.ts";
import type { PlanStore } from "./planStore.ts";

const UNDO_MAX = 200;

/** What lies under a tap. */
export interface EditTap {
  readonly at: LatLon;
  readonly stopId: string | null;
  readonly leg: { readonly from: string; readonly to: string } | null;
  /** A mark, or the boat: the waypoint gets its name and place. */
  readonly thing?: (LatLon & { readonly name: string }) | undefined;
}

export interface PlanEditingOptions {
  /** Its end was chosen first: further waypoints go before that. */
  readonly endsFirst?: boolean;
  /** The waypoint that is picked at first. */
  readonly picked?: string | null;
}

export class PlanEditing {
  readonly planId: string;
  private readonly store: Pick<PlanStore, "plan" | "put">;
  private readonly changed: () => void;
  private earlier: readonly Plan["graph"][] = [];
  /** As the last edit left it. */
  private latest: Plan | undefined;
  /** It had no waypoint when the edit began. */
  readonly isNew: boolean;
  readonly endsFirst: boolean;
  selectedId: string | null = null;
  /** The last waypoint was refused: the route holds no more. */
  isFull = false;

  constructor(
    store: Pick<PlanStore, "plan" | "put">,
    planId: string,
    changed: () => void,
    { endsFirst = false, picked = null }: PlanEditingOptions = {},
  ) {
    this.store = store;
    this.planId = planId;
    this.changed = changed;
    this.latest = this.plan;
    this.isNew = this.latest?.graph.stops.length === 0;
    this.endsFirst = endsFirst;
    this.selectedId = picked;
  }

  get plan(): Plan | undefined {
    return this.store.plan(this.planId);
  }

  get selected(): RouteStop | undefined {
    return this.plan?.graph.stops.find(({ id }) => id === this.selectedId);
  }

  /** What another device changed meanwhile is not taken back. */
  get canUndo(): boolean {
    return this.earlier.length > 0 && this.latest === this.plan;
  }

  tap({ at, stopId, leg, thing }: EditTap): void {
    const { plan } = this;
    if (!plan) return;
    if (stopId !== null || (this.selected && !leg)) {
      this.isFull = false;
      this.pick(stopId);
      return;
    }
    // A mark on a line is where the line is to go.
    const { lat, lon } = thing ?? at;
    const stop: RouteStop = { id: timeId(), name: cutText(thing?.name.trim() ?? "", STOP_NAME_MAX), lat, lon };
    const edited = leg
      ? insertStop(plan, stop, leg.from, leg.to, thing ? null : vertexOn(plan, leg, at))
      : this.withStop(plan, stop);
    this.isFull = !this.take(edited);
    if (leg && !this.isFull) this.selectedId = stop.id;
    this.changed();
  }

  /** A finger held on a line: a new waypoint there, which it then drags. Answers its id. */
  hold(at: LatLon, leg: NonNullable<EditTap["leg"]>): string | null {
    this.selectedId = null;
    this.tap({ at, stopId: null, leg });
    return this.selectedId;
  }

  private withStop(plan: Plan, stop: RouteStop): Plan {
    const { points } = activePath(plan);
    const last = points.at(-1)?.id ?? null;
    const before = points.at(-2)?.id ?? null;
    if (!this.endsFirst || last === null) return insertStop(plan, stop, last);
    if (before === null) return { ...plan, graph: linearGraph([stop, ...points]) };
    return insertStop(plan, stop, before, last);
  }

  pick(stopId: string | null): void {
    this.selectedId = stopId;
    this.changed();
  }

  /** The plan with that waypoint elsewhere. */
  moved(stopId: string, { lat, lon }: LatLon): Plan | undefined {
    const { plan } = this;
    const stops = plan?.graph.stops.map((stop) => (stop.id === stopId ? { ...stop, lat, lon } : stop));
    return plan && stops && replaceStops(plan, stops);
  }

  move(stopId: string, to: LatLon): void {
    const before = this.plan?.graph.stops.find(({ id }) => id === stopId);
    // A drag that was called off leaves nothing to take back.
    const plan = before?.lat === to.lat && before.lon === to.lon ? undefined : this.moved(stopId, to);
    if (plan) this.take(plan);
    this.changed();
  }

  rename(name: string): void {
    const { plan, selected } = this;
    if (!plan || !selected || selected.name === name.trim()) return;
    const edited = editStop(plan, selected.id, { name });
    if (edited) this.take(edited);
    this.changed();
  }

  deleteSelected(): void {
    const { plan, selected } = this;
    if (!plan || !selected) return;
    this.take(deleteStop(plan, selected.id));
    this.selectedId = null;
    this.isFull = false;
    this.changed();
  }

  undo(): void {
    const { plan, earlier } = this;
    const graph = earlier.at(-1);
    if (!plan || !graph || !this.canUndo) return;
    this.latest = this.store.put({ ...plan, graph, updatedAt: Date.now() });
    this.earlier = earlier.slice(0, -1);
    this.isFull = false;
    if (!this.selected) this.selectedId = null;
    this.changed();
  }

  /** Of a plan that was emptied: the waypoints that it had when the edit began. */
  bringBack(): void {
    const graph = this.earlier.find(({ stops }) => stops.length > 0);
    if (this.plan && graph) this.take({ ...this.plan, graph });
    this.changed();
  }

  /** Ways were found for its legs: that is no edit of the user's, whose own can still be taken back. */
  takeWays(plan: Plan): void {
    const isOurs = this.latest === this.plan;
    const put = this.store.put(plan);
    if (isOurs && put) this.latest = put;
  }

  /** Answers whether it is a plan still: else nothing changes. */
  private take(edited: Plan): boolean {
    const before = this.plan;
    if (!before || !parsePlan(edited)) return false;
    const isOurs = this.latest === before;
    this.latest = this.store.put({ ...edited, updatedAt: Date.now() });
    this.earlier = [...(isOurs ? this.earlier : []), before.graph].slice(-UNDO_MAX);
    return true;
  }
}

/** Where a place lies on a leg's own way; null where it is a straight line. */
function vertexOn({ graph }: Plan, { from, to }: NonNullable<EditTap["leg"]>, at: LatLon): number | null {
  const leg = graph.legs.find((one) => one.from === from && one.to === to);
  const ends = [from, to].flatMap((id) => graph.stops.find((stop) => stop.id === id) ?? []);
  if (!leg?.path || ends.length < 2) return null;
  return nearestLeg({ points: ends, legs: [leg] }, at)?.vertex ?? null;
}
