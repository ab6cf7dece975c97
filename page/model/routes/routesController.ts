// The plans as the page works with them: which one is open, which one is edited, and what the chart shows of both.
import { t } from "../../../src/i18n/index.ts";
import { copyPlan, reversePlan } from "../../../src/route/planEdits.ts";
import { cutText, emptyGraph, PLAN_NAME_MAX, type Plan } from "../../../src/route/planRecord.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { timeId } from "../../run/timeId.ts";
import { PlanEditing } from "./planEditing.ts";
import type { PlanStore } from "./planStore.ts";
import type { RouteView } from "./routeView.ts";

export class RoutesController {
  readonly store: PlanStore;
  private readonly changes = new Listeners<void>();
  private openId: string | null = null;
  /** Of the open plan: the waypoint that the user looks at. */
  shownStop: string | null = null;
  editing: PlanEditing | null = null;

  constructor(store: PlanStore) {
    this.store = store;
    store.onChange(() => {
      if (this.editing && !this.editing.plan && store.loaded) this.editing = null;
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

  setOpen(id: string | null): void {
    this.openId = id;
    this.shownStop = null;
    this.changed();
  }

  showStop(id: string | null): void {
    this.shownStop = id;
    this.changed();
  }

  get views(): readonly RouteView[] {
    const { editing, open, shownStop } = this;
    const edited = editing?.plan;
    const views: RouteView[] = [];
    if (edited) views.push({ route: edited, target: null, editing: true, selectedId: editing.selectedId });
    if (open && open.id !== edited?.id)
      views.push({ route: open, target: null, editing: false, selectedId: shownStop });
    return views;
  }

  /** An empty one with the next free number for a name. */
  newPlan(): Plan | undefined {
    const names = new Set(this.store.plans.map(({ name }) => name));
    let n = names.size + 1;
    while (names.has(t("plans.numbered", { n }))) n += 1;
    const now = Date.now();
    const made = { id: timeId(), name: t("plans.numbered", { n }), graph: emptyGraph(), notes: "" };
    return this.store.put({ ...made, source: "user", createdAt: now, updatedAt: now });
  }

  rename(plan: Plan, name: string): void {
    const cut = cutText(name.trim(), PLAN_NAME_MAX);
    if (cut !== plan.name) this.store.put({ ...plan, name: cut, updatedAt: Date.now() });
  }

  reverse(plan: Plan): void {
    this.store.put(reversePlan(plan, Date.now()));
  }

  duplicate(plan: Plan): Plan | undefined {
    return this.store.put(copyPlan(plan, timeId, Date.now()));
  }

  edit(id: string): void {
    this.editing = new PlanEditing(this.store, id, () => this.changed());
    this.changed();
  }

  endEdit(): void {
    if (!this.editing) return;
    this.editing = null;
    this.changed();
  }

  private changed(): void {
    this.changes.tell();
  }
}
