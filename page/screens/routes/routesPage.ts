// The menu's page "Plans": the list, a new plan, and plans from GPX files.
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { activePath, pathLength } from "../../../src/route/activePath.ts";
import type { Plan } from "../../../src/route/planRecord.ts";
import { fmtRange } from "../../../src/units.ts";
import { icon } from "../../elements/icon.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { importGpx } from "../../model/routes/gpxExchange.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import "./routes.css";

export interface RoutesPageOptions {
  readonly routes: RoutesController;
  readonly open: (planId: string) => void;
  readonly create: () => void;
}

export class RoutesPage {
  private readonly options: RoutesPageOptions;
  private readonly status = new StatusLine(() => this.changed());
  private changed = () => {};

  constructor(options: RoutesPageOptions) {
    this.options = options;
  }

  get menuPage(): MenuPage {
    const { routes } = this.options;
    return {
      ...{ name: "plans", icon: "route", titleKey: "plans.title", isOwn: true },
      summary: () => {
        const n = routes.store.plans.length;
        return n === 0 ? t("plans.noPlans") : t("plans.import.plans", { n });
      },
      template: () => this.template(),
      follows: [
        (changed) => routes.onChange(changed),
        (changed) => {
          this.changed = changed;
          return () => {};
        },
      ],
      left: () => this.status.clear(),
    };
  }

  private template(): TemplateResult {
    const { routes, open, create } = this.options;
    const { following } = routes;
    const { plans, loaded, syncStatus, storeFails } = routes.store;
    const newestFirst = plans.toReversed();
    const empty = loaded ? t("plans.noPlans") : t("plans.loadingRoutes");
    return html`<div class="qm-plan">
      <div class="qm-plan-actions">
        <button type="button" class="qm-button primary" @click=${create}>${icon("plus")}${t("plans.newPlan")}</button>
        <label class="qm-button">
          ${t("plans.openGpx")}
          <input class="qm-file" type="file" accept=".gpx,application/gpx+xml" @change=${this.picked} />
        </label>
      </div>
      ${this.status.line()}
      ${plans.length === 0 ? html`<p class="qm-line" role="status">${empty}</p>` : nothing}
      <ul class="qm-rows">
        ${repeat(
          newestFirst,
          ({ id }) => id,
          (plan) => html`<li>
            <button type="button" class="qm-row qm-menu-row" @click=${() => open(plan.id)}>
              <span><strong>${plan.name || t("plans.unnamedPlan")}</strong><span>${planLine(plan, following.plan?.id === plan.id)}</span></span>
              ${icon("next")}
            </button>
          </li>`,
        )}
      </ul>
      <p class="qm-hint" role="status">${storeFails ? t("plans.notStored") : t(`data.sync.${syncStatus}`)}</p>
    </div>`;
  }

  private readonly picked = ({ target }: Event): void => {
    if (!(target instanceof HTMLInputElement)) return;
    const [file] = target.files ?? [];
    if (file) {
      const { marks, store } = this.options.routes;
      void runAction(this.status, { failed: t("plans.import.unreadable") }, () => importGpx(file, store, marks));
    }
    // The same file may be picked again.
    target.value = "";
  };
}

function planLine(plan: Plan, isFollowed: boolean): string {
  const active = activePath(plan);
  const { length: n } = active.points;
  const parts = [...(isFollowed ? [t("plans.following")] : []), t("plans.waypointCount", { n })];
  if (n > 1) parts.push(fmtRange(pathLength(active)));
  if (plan.source === "agent") parts.push(t("plans.madeByAssistant"));
  return parts.join(" · ");
}
