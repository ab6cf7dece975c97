// The menu's page "Plans": the list, a new plan, and plans from GPX files.
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { activePath, pathLength } from "../../../src/route/activePath.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { fmtRange } from "../../../src/units.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { icon } from "../../elements/icon.ts";
import { ListSelection } from "../../elements/lists/listSelection.ts";
import { longPress } from "../../elements/lists/longPress.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { exportGpx, importGpx } from "../../model/routes/gpxExchange.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { assistantRow } from "./assistantRow.ts";
import "./routes.css";

/**
 * Describes the page of plans to the menu and carries out what is done with the list. The menu
 * draws it through menuPage, whose follows entries tie it to the routes and marks and also hand
 * over the function that asks for a new draw. The status lines and the selection share that
 * function. A press on a row opens its plan, or ticks it while selecting; the ticked ids then go
 * to share or remove.
 */
export interface RoutesPageOptions {
  readonly routes: RoutesController;
  readonly open: (planId: string) => void;
  readonly create: () => void;
}

export class RoutesPage {
  private readonly options: RoutesPageOptions;
  /**
   * Carries the messages of import and export, shown under the buttons at the top.
   */
  private readonly status = new StatusLine(() => this.changed());
  /**
   * A line of its own, so that the outcome of copying the address appears in the assistant row and
   * not at the top of the page.
   */
  private readonly assistant = new StatusLine(() => this.changed());
  /**
   * Does nothing until the menu has called the last entry of follows. The users above call it
   * through arrows, so they get the later function and not this one.
   */
  private changed = () => {};
  private readonly selection: ListSelection;

  constructor(options: RoutesPageOptions) {
    this.options = options;
    const { routes } = options;
    this.selection = new ListSelection({
      // Read from the store at each call, so the selection works with the plans that exist at that
      // moment.
      ids: () => routes.store.plans.map(({ id }) => id),
      changed: () => this.changed(),
      // The promise is dropped on purpose of the callback's form; remove does its own asking and
      // waiting.
      onDelete: (ids) => void this.remove(ids),
      extra: { words: (n) => t("plans.exportN", { n }), run: (ids) => this.share(ids) },
    });
  }

  get menuPage(): MenuPage {
    const { routes } = this.options;
    return {
      ...{ name: "plans", icon: "route", titleKey: "plans.title", isOwn: true },
      summary: () => {
        // Counted when the menu asks, since plans may come and go while the page is closed.
        const n = routes.store.plans.length;
        return n === 0 ? t("plans.noPlans") : t("plans.import.plans", { n });
      },
      template: () => this.template(),
      follows: [
        (changed) => routes.onChange(changed),
        (changed) => routes.marks.onChange(changed),
        (changed) => {
          // Not a real subscription: it only keeps the function. There is nothing to undo, so what
          // it returns is empty, and a later call simply replaces the function.
          this.changed = changed;
          return () => {};
        },
      ],
      // Ends selecting and clears both messages, so the next visit starts with a plain list.
      left: () => {
        this.selection.exit();
        this.status.clear();
        this.assistant.clear();
      },
    };
  }

  private template(): TemplateResult {
    const { routes, open, create } = this.options;
    const { selection } = this;
    const { following, marks } = routes;
    const { plans, loaded, syncStatus, storeFails } = routes.store;
    // toReversed makes a copy, so the store's own array keeps its order. The plan that stands last
    // in the store comes first on the page.
    const newestFirst = plans.toReversed();
    // An empty list means "no plans" only once the store has loaded. Until then the same place
    // says that they are being loaded.
    const empty = loaded ? t("plans.noPlans") : t("plans.loadingRoutes");
    return html`<div class="qm-item">
      <div class="qm-item-actions">
        <button type="button" class="qm-button primary" @click=${create}>${icon("plus")}${t("plans.newPlan")}</button>
        <label class="qm-button">
          ${t("plans.openGpx")}
          <input class="qm-file" type="file" accept=".gpx,application/gpx+xml" @change=${this.picked} />
        </label>
      </div>
      ${this.status.line()} ${plans.length === 0 ? nothing : this.selection.head()}
      ${plans.length === 0 ? html`<p class="qm-line" role="status">${empty}</p>` : nothing}
      <ul class="qm-rows">
        ${repeat(
          newestFirst,
          ({ id }) => id,
          (plan) => html`<li>
            <button
              type="button"
              class="qm-row qm-menu-row"
              aria-pressed=${selection.selecting ? String(selection.has(plan.id)) : nothing}
              @click=${() => (selection.selecting ? selection.toggle(plan.id) : open(plan.id))}
              ${longPress(() => selection.enter(plan.id))}
            >
              ${selection.selecting ? html`<span class="qm-list-check">${icon("check")}</span>` : nothing}
              <span><strong>${plan.name || t("plans.unnamedPlan")}</strong><span>${planLine(plan, marks.marksOf(plan.id).length, following.plan?.id === plan.id)}</span></span>
              ${selection.selecting ? nothing : icon("next")}
            </button>
          </li>`,
        )}
      </ul>
      ${selection.bar()}
      <p class="qm-hint" role="status">${storeFails ? t("plans.notStored") : t(`data.sync.${syncStatus}`)}</p>
      ${assistantRow(this.assistant)}
    </div>`;
  }

  /**
   * Exports the chosen plans together with their marks. The work runs inside runAction, which is
   * given the words for a failure and the status line to show them on.
   */
  private share(ids: readonly string[]): void {
    const { marks, store } = this.options.routes;
    void runAction(this.status, { failed: t("plans.exportFailed") }, async () => {
      // An id whose plan is no longer in the store adds nothing, instead of putting an undefined
      // entry in the list.
      const plans = ids.flatMap((id) => store.plan(id) ?? []);
      await exportGpx(
        plans,
        ids.flatMap((id) => marks.marksOf(id)),
      );
      return { ok: true };
    });
  }

  private async remove(ids: readonly string[]): Promise<void> {
    const { length: n } = ids;
    // One plan gets its own wording; several are named by their number.
    const [title, lead] =
      n === 1 ? [t("plans.deleteOne"), t("plans.oneGoes")] : [t("plans.deleteMany", { n }), t("plans.manyGo")];
    // A refusal returns before anything has changed, so the selection stays as it was.
    if (!(await confirmDialog({ title, lead, yes: t("plans.delete"), danger: true }))) return;
    // Selecting ends before the plans go, so the bar does not stay open over rows that are about
    // to disappear.
    this.selection.exit();
    this.options.routes.remove(ids);
  }

  private readonly picked = ({ target }: Event): void => {
    if (!(target instanceof HTMLInputElement)) return;
    // Without a chosen file the list is empty or null, and file is undefined.
    const [file] = target.files ?? [];
    if (file) {
      const { marks, store } = this.options.routes;
      // The import goes on after this handler has returned. It holds the File itself, so emptying
      // the input below does not take the file from it.
      void runAction(this.status, { failed: t("plans.import.unreadable") }, () => importGpx(file, store, marks));
    }
    // The same file may be picked again.
    target.value = "";
  };
}

/**
 * Puts together the small line under a plan's name from the parts that apply. A followed plan with
 * three waypoints and two marks gives four: that it is followed, the waypoint count, the length
 * and the mark count.
 */
function planLine(plan: Plan, markCount: number, isFollowed: boolean): string {
  const active = activePath(plan);
  const { length: n } = active.points;
  const parts = isFollowed ? [t("plans.following")] : [];
  // A plan that has only marks skips the waypoint count, but one with neither still shows a count
  // of 0, so the line is not left blank.
  if (n > 0 || markCount === 0) parts.push(t("plans.waypointCount", { n }));
  // A length needs two waypoints; a single one has no leg to measure.
  if (n > 1) parts.push(fmtRange(pathLength(active)));
  if (markCount > 0) parts.push(t("plans.markCount", { n: markCount }));
  if (plan.source === "agent") parts.push(t("plans.madeByAssistant"));
  return parts.join(" · ");
}
