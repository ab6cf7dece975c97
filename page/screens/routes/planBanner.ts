// Names the plan that stays on the chart once its page is closed. A press opens the page again, the cross takes the plan away.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { View } from "../../elements/view.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import "./planBanner.css";

export interface PlanBannerOptions {
  readonly routes: RoutesController;
  /** What is open beside the chart names it already. */
  readonly isNamed: () => boolean;
  readonly open: (planId: string) => void;
  readonly putAway: () => void;
  /** It came, went or reads otherwise: the page has to be arranged anew. */
  readonly resized: () => void;
}

export class PlanBanner {
  private readonly options: PlanBannerOptions;
  private readonly view: View;
  readonly root: HTMLElement;
  private shown = "";

  constructor(options: PlanBannerOptions) {
    this.options = options;
    this.view = new View(() => this.template(), { follows: [(changed) => options.routes.onChange(changed)] });
    this.root = this.view.root;
    this.root.className = "qm-plan-banner";
    this.root.hidden = true;
  }

  private template(): unknown {
    const { routes, isNamed, open, putAway, resized } = this.options;
    const plan = routes.editing || isNamed() ? undefined : routes.open;
    const words = plan ? t("chart.plan.named", { name: plan.name || t("plans.unnamedPlan") }) : "";
    if (words !== this.shown) {
      this.shown = words;
      this.root.hidden = words === "";
      resized();
    }
    if (!plan) return nothing;
    const close = t("chrome.close");
    return html`<button type="button" class="qm-plain qm-plan-banner-name" @click=${() => open(plan.id)}>${words}</button>
      <button type="button" class="qm-sheet-close" aria-label=${close} title=${close} @click=${putAway}>✕</button>`;
  }
}
