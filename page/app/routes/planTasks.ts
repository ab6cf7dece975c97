// What one plan opens beside the chart: its page, the cards of its waypoints and the choice of its marks; and its edit.
import { t } from "../../../src/i18n/index.ts";
import { latLonOf, type Plan } from "../../../src/route/planRecord.ts";
import { AnchoringMapCamera } from "../../chart/follow/anchoringMapCamera.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import type { TaskOptions } from "../../layout/tasks.ts";
import type { NamedSpot } from "../../model/chartMenuEntry.ts";
import type { PlanEditingOptions } from "../../model/routes/planEditing.ts";
import type { PlanRouting } from "../../model/routes/planRouting.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import { MarkChooser } from "../../screens/marks/planMarks.ts";
import { PlanBanner } from "../../screens/routes/planBanner.ts";
import { PlanPage } from "../../screens/routes/planPage.ts";
import { RouteEditBar } from "../../screens/routes/routeEditBar.ts";
import type { SpotFacts } from "../../screens/routes/spotFacts.ts";
import { WaypointCard } from "../../screens/routes/waypointCard.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * Ties the screens of a plan to the tasks beside the chart and to the work on the chart itself.
 * Opening a plan, a waypoint or the choice of marks sets the state in the routes controller and
 * then shows a panel; closing one decides whether the plan stays on the chart or is put away.
 * Editing runs apart from the panels, in a bar on the map, and ends with a plan being kept,
 * removed or brought back. What is open and what is edited live in the controller, so these
 * methods read it afresh instead of keeping copies.
 */
const PLAN = "plan";
const STOP = "waypoint";
const CHOOSER = "plan-marks";
/**
 * The tasks that count as one visit to a plan: while one of them is current, closing another does
 * not put the plan away.
 */
const OWN_TASKS: readonly string[] = [PLAN, STOP, CHOOSER];
const FIT = { maxZoom: 15, ms: 550 };
const FIT_MARGIN_PX = 40;

export interface PlanTasksParts {
  readonly routes: RoutesController;
  readonly routing: PlanRouting;
  readonly facts: SpotFacts;
  readonly openMark: (markId: string, options: TaskOptions) => void;
  readonly routeTo: (spot: NamedSpot) => void;
}

export class PlanTasks {
  private readonly screen: Pick<ChartScreen, "follow" | "layout" | "tasks">;
  private readonly routes: RoutesController;
  private readonly page: PlanPage;
  private readonly card: WaypointCard;
  private readonly chooser: MarkChooser;
  private readonly bar: RouteEditBar;
  readonly camera: AnchoringMapCamera;

  constructor(screen: ChartScreen, { routes, routing, facts, openMark, routeTo }: PlanTasksParts) {
    const { chart, follow, layout, tasks } = screen;
    this.screen = screen;
    this.routes = routes;
    // The camera passes its insets on to the follower, so that both reckon with the same covered
    // edges of the chart.
    this.camera = new AnchoringMapCamera(chart, (insets) => follow.pad(insets));
    this.page = new PlanPage({
      ...{ routes, routing },
      open: (id) => this.open(id),
      edit: (id) => this.edit(id),
      openStop: (planId, stopId) => this.openStop(planId, stopId),
      openMark: (planId, markId) => openMark(markId, this.backTo(planId)),
      chooseMarks: (planId) => this.chooseMarks(planId),
    });
    this.page.close();
    const banner = new PlanBanner({
      ...{ routes, isNamed: () => this.isOpen, putAway: () => this.putAway(), open: (id) => this.open(id) },
      resized: () => layout.queueFit("named plan"),
    });
    layout.mount("band", banner.root, "plan-banner");
    this.card = new WaypointCard({
      ...{ routes, facts },
      routeTo: ({ name, lat, lon }) => routeTo({ name: name || t("plans.unnamedStop"), lat, lon }),
      openTide: ({ name, lat, lon }) => screen.tide.open({ lat, lon, ...(name && { name }) }),
      // The plan has to be open before its edit starts, for the card can belong to a plan that is
      // seen only through its waypoint. The waypoint is handed on as the one picked.
      edit: (planId, stopId) => {
        this.open(planId);
        this.edit(planId, { picked: stopId });
      },
    });
    this.chooser = new MarkChooser(routes);
    this.bar = new RouteEditBar(routes, routing, () => void this.endEdit());
    // All three close alike: first the screen itself, then leave(), which looks at the task that
    // is current by then.
    for (const [name, shown] of [
      [PLAN, this.page],
      [STOP, this.card],
      [CHOOSER, this.chooser],
    ] as const) {
      tasks.onClose(name, () => {
        shown.close();
        this.leave();
      });
    }
  }

  // Beside the chart ---------------------------------------------------------------------------------------------------

  open(id: string, from: TaskOptions = this.listed): void {
    // An id that the store does not know, such as that of a deleted plan, opens nothing and leaves
    // the present task as it is.
    const plan = this.routes.store.plan(id);
    if (!plan) return;
    this.screen.tasks.open(PLAN, plan.name || (() => t("plans.unnamedPlan")), [this.page.root], from);
    this.routes.setOpen(id);
    this.page.open();
    // Not awaited: the panel is there at once, and the chart follows when the layout has settled.
    void this.showWhole(plan);
  }

  openStop(planId: string, stopId: string): void {
    const { routes, card } = this;
    const stop = routes.store.plan(planId)?.graph.stops.find(({ id }) => id === stopId);
    if (!stop) return;
    // The plan is made the open one before its waypoint is shown, and the way back from the card
    // leads to that plan.
    routes.setOpen(planId);
    routes.showStop({ planId, stopId });
    const title = stop.name || (() => t("plans.unnamedStop"));
    this.screen.tasks.open(STOP, title, [card.root], this.backTo(planId));
    card.open();
  }

  private chooseMarks(planId: string): void {
    const plan = this.routes.store.plan(planId);
    if (!plan) return;
    this.screen.tasks.open(CHOOSER, () => t("plans.chooseMarks"), [this.chooser.root], this.backTo(planId));
    this.chooser.open(plan);
  }

  private get listed(): TaskOptions {
    return { back: () => void this.screen.tasks.openPage("plans"), backFrom: () => t("plans.title") };
  }

  /**
   * The way back keeps only the id and looks the plan up again when it is used. The label beside
   * it is the name at the time of this call.
   */
  private backTo(id: string): TaskOptions {
    return { back: () => this.open(id), backFrom: this.routes.store.plan(id)?.name || t("plans.unnamedPlan") };
  }

  private get isOpen(): boolean {
    // With no task open the current one is null, which becomes a text that is not in the list, so
    // the answer is false.
    return OWN_TASKS.includes(this.screen.tasks.current ?? "");
  }

  /** A plan and its waypoints lead to each other: the plan stays open meanwhile. */
  private leave(): void {
    if (this.isOpen) return;
    const { routes, screen } = this;
    // Closed for nothing else: the plan is looked at on the whole chart. A followed one stays there anyhow.
    const isFree = screen.tasks.current === null && screen.tasks.base === null;
    // An example: the panel of a plan with three stops closes and no other task is there. Only the
    // picked stop is cleared, and the plan stays open on the chart. With no stops there would be
    // nothing to look at, so the plan is put away, as it is when another task has taken the place.
    const plan = routes.open;
    if (isFree && plan && plan.graph.stops.length > 0 && plan !== routes.following.plan) routes.showStop(null);
    else this.putAway();
  }

  private putAway(): void {
    // During an edit the chart is not given back to the follower, which could otherwise move it
    // away under the hand of whoever edits.
    this.routes.setOpen(null);
    if (!this.routes.editing) this.screen.follow.giveBack();
  }

  /** Something about the plans is otherwise now. */
  refresh(): void {
    const { routes, card, bar } = this;
    const { layout, tasks } = this.screen;
    if (!routes.editing) layout.mapWork.end(bar.root);
    // The panel's head names the plan that the chart shows.
    if (tasks.current === PLAN && routes.open) tasks.panel.show(routes.open.name || (() => t("plans.unnamedPlan")));
    // It was deleted, here or on another device.
    if ((tasks.current === PLAN && !routes.open) || (tasks.current === STOP && !card.isThere)) tasks.close();
  }

  // On the chart -------------------------------------------------------------------------------------------------------

  async showWhole(plan: Plan, ms = FIT.ms): Promise<void> {
    const { layout } = this.screen;
    // The padding used below depends on how much of the chart the panels cover, so the layout must
    // have come to rest first.
    await layout.settle();
    const { stops, legs } = plan.graph;
    // The paths of the legs count too, since a leg that leads round land can reach well outside
    // the box of its stops. A leg without a path adds no points.
    const points = [...stops, ...legs.flatMap(({ path = [] }) => path.map(latLonOf))];
    // Asked only after the wait, in which another plan may have been opened or this one closed.
    // The chart then stays where it is.
    if (points.length === 0 || this.routes.open?.id !== plan.id) return;
    this.freeChart();
    // The given time replaces the 550 ms of FIT, while its zoom limit of 15 holds for every call.
    // That limit matters for a plan with a single stop, whose box has no size.
    this.camera.fit(points, layout.openChartPadding(FIT_MARGIN_PX), { ...FIT, ms });
  }

  /**
   * Takes the chart out of following before the camera or the user places it; otherwise the next
   * position could pull it back to the boat.
   */
  private freeChart(): void {
    const { follow } = this.screen;
    follow.setMode("free");
    follow.placed();
  }

  edit(id: string, options?: PlanEditingOptions): void {
    this.freeChart();
    this.routes.edit(id, options);
    // Finishing the work on the map leads to endEdit(), as the bar's own button does. The bar is
    // taken down by refresh(), once the controller has no edit any more.
    this.screen.layout.mapWork.start(this.bar.root, () => void this.endEdit());
  }

  /**
   * The controller may give no plan, and then nothing opens. Otherwise the panel comes first and
   * the edit second, as with the edit of a waypoint.
   */
  create(): void {
    const plan = this.routes.newPlan();
    if (!plan) return;
    this.open(plan.id);
    this.edit(plan.id);
  }

  /** A name that is being typed is not lost when something else is picked. */
  saveName(): void {
    this.bar.saveName();
  }

  private async endEdit(): Promise<void> {
    const { routes } = this;
    // Saved while the edit is still on, so that a half-typed name goes into the plan that it was
    // typed for.
    this.saveName();
    // Taken before the controller ends the edit, because the rest of this method still needs the
    // plan and its way back.
    const { editing } = routes;
    routes.endEdit();
    const plan = editing?.plan;
    // Two ways lead here, the bar and the work on the map. A call that finds no edit stops at this
    // point.
    if (!editing || !plan) return;
    if (plan.graph.stops.length > 0) {
      if (routes.open) void this.showWhole(plan);
      return;
    }
    // A plan without stops is still worth keeping if marks belong to it.
    if (routes.marks.marksOf(plan.id).length > 0) return;
    const question = { title: t("plans.deleteOne"), lead: t("plans.emptyGoes"), yes: t("plans.delete"), danger: true };
    // A new plan that stayed empty goes without a question. One that existed before and lost its
    // last stop is removed only after a yes; a no brings back what the edit took away.
    if (editing.isNew || (await confirmDialog(question))) routes.remove([plan.id]);
    else editing.bringBack();
  }
}
