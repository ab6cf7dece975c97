// The plans as the page works with them: which one is open, which one is edited, and what the chart shows of both.
import { t } from "../../../src/i18n/index.ts";
import { copyPlan, linearGraph, reversePlan } from "../../../src/route/planEdits.ts";
import { cutText, emptyGraph, PLAN_NAME_MAX, type Plan, type RouteGraph } from "../../../src/route/planRecord.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { timeId } from "../../run/timeId.ts";
import type { NamedSpot } from "../chartMenuEntry.ts";
import type { MarksStore } from "../marks/marksStore.ts";
import { PlanEditing, type PlanEditingOptions } from "./planEditing.ts";
import type { PlanStore } from "./planStore.ts";
import type { RouteFollowing } from "./routeFollowing.ts";
import type { RouteView } from "./routeView.ts";

/** A waypoint that the user looks at. */
export interface ShownStop {
  readonly planId: string;
  readonly stopId: string;
}

/**
 * Holds what is open, shown and edited, and tells its listeners after each change of these. Plans
 * are looked up in the store by id when asked for, so an edit shows without being copied here.
 */
export class RoutesController {
  readonly store: PlanStore;
  readonly following: RouteFollowing;
  readonly marks: MarksStore;
  private readonly changes = new Listeners<void>();
  private openId: string | null = null;
  shownStop: ShownStop | null = null;
  editing: PlanEditing | null = null;

  constructor(store: PlanStore, following: RouteFollowing, marks: MarksStore) {
    this.marks = marks;
    this.store = store;
    this.following = following;
    store.onChange(() => {
      // Until the store has loaded, a plan that is merely not read yet looks like a removed one;
      // without `loaded` its editing would be dropped.
      if (this.editing && !this.editing.plan && store.loaded) this.editing = null;
      this.changed();
    });
    // `following` also tells of new positions and of each move of the drawn boat. Only another
    // plan id is passed on, so whoever draws the moving boat has to listen to `following` too.
    let followed = following.plan?.id;
    following.onChange(() => {
      if (following.plan?.id === followed) return;
      followed = following.plan?.id;
      this.changed();
    });
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /** The plan that its page shows. */
  get open(): Plan | undefined {
    return this.openId === null ? undefined : this.store.plan(this.openId);
  }

  /** Its marks are shown as part of it, and a new mark joins it. */
  get inUse(): Plan | undefined {
    return this.editing?.plan ?? this.open ?? this.following.plan;
  }

  setOpen(id: string | null): void {
    this.openId = id;
    // The shown waypoint belonged to the page that was open before.
    this.shownStop = null;
    this.changed();
  }

  showStop(stop: ShownStop | null): void {
    this.shownStop = stop;
    this.changed();
  }

  /** Each plan that the chart shows, as it is now: the followed one moves with the boat. */
  get views(): readonly RouteView[] {
    const { editing, following, shownStop } = this;
    const followed = following.plan;
    const edited = editing?.plan;
    const next = following.readout();
    const course = following.course();
    // The set compares objects: a plan that is followed, edited and open at once gives one view,
    // as long as the store hands out the same object for it.
    const shown = new Set([followed, edited, this.open].filter((plan) => plan !== undefined));
    return [...shown].map((route) => ({
      ...{ route, editing: route === edited },
      target: route === followed && next ? next.readout.index : null,
      selectedId:
        route === edited ? (editing?.selectedId ?? null) : route.id === shownStop?.planId ? shownStop.stopId : null,
      ...(route === followed && course && { course }),
    }));
  }

  /** An empty one with the next free number for a name. */
  newPlan(): Plan | undefined {
    const names = new Set(this.store.plans.map(({ name }) => name));
    // Starts after the count of different names, so gaps are not filled: with numbers 1 and 3 in
    // use it tries 3, finds it taken and gives 4.
    let n = names.size + 1;
    while (names.has(t("plans.numbered", { n }))) n += 1;
    return this.make(t("plans.numbered", { n }), emptyGraph());
  }

  /** One that ends or begins at a spot. */
  newPlanAt({ name, lat, lon }: NamedSpot, isEnd: boolean): Plan | undefined {
    // The spot's name goes into the name of the plan; the stop itself stays unnamed.
    const stop = { id: timeId(), name: "", lat, lon };
    return this.make(isEnd ? t("plans.toName", { name }) : t("plans.fromName", { name }), linearGraph([stop]));
  }

  private make(name: string, graph: RouteGraph): Plan | undefined {
    const now = Date.now();
    const made = { id: timeId(), name: cutText(name, PLAN_NAME_MAX), graph, notes: "" };
    return this.store.put({ ...made, source: "user", createdAt: now, updatedAt: now });
  }

  rename(plan: Plan, name: string): void {
    const cut = cutText(name.trim(), PLAN_NAME_MAX);
    // Compared after trimming and cutting, so a name that comes out the same stores nothing. A
    // real change sets `updatedAt`, by which `planRouteTo` sees that the plan was touched.
    if (cut !== plan.name) this.store.put({ ...plan, name: cut, updatedAt: Date.now() });
  }

  reverse(plan: Plan): void {
    // The id is not changed by hand here: whoever follows the plan goes on with the turned one,
    // and RouteFollowing computes anew because the object is another.
    this.store.put(reversePlan(plan, Date.now()));
  }

  duplicate(plan: Plan): Plan | undefined {
    return this.store.put(copyPlan(plan, timeId, Date.now()));
  }

  remove(ids: readonly string[]): void {
    const { plan } = this.following;
    // Has to come before the removal: `following.plan` is looked up in the store, so afterwards it
    // would be undefined and the record would go on naming a plan that is gone.
    if (plan && ids.includes(plan.id)) this.following.stop();
    this.store.remove(ids);
    this.marks.leavePlans(ids);
  }

  edit(id: string, options?: PlanEditingOptions): void {
    // Takes the place of an editing that is still open; its changes reach the listeners here
    // through the callback.
    this.editing = new PlanEditing(this.store, id, () => this.changed(), options);
    this.changed();
  }

  endEdit(): void {
    // Without an editing nobody is told, so it can be called at any time.
    if (!this.editing) return;
    this.editing = null;
    this.changed();
  }

  private changed(): void {
    this.changes.tell();
  }
}
