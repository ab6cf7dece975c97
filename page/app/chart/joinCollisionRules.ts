// Joins the screen that teaches the rules of the road, with its button on the chart.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import { CollisionRulesPage } from "../../screens/collisionRules/collisionRulesPage.ts";
import type { ChartScreen } from "../pageParts.ts";

export function joinCollisionRules({ layout, settings, tasks, watch: { audio, core } }: ChartScreen): void {
  let isAlarming = false;
  core.onHost(({ alarm }) => {
    isAlarming = alarm !== null;
    // On a desktop the alarm sounds beside the page.
    if (isAlarming) audio.endExample();
  });
  const page = new CollisionRulesPage(tasks, {
    play: (score, name) => !isAlarming && audio.playExample(score, name),
    stop: () => audio.endExample(),
  });
  const button = new View(
    () => {
      const title = t("rules.title");
      button.root.hidden = !settings.prefs.rulesButton;
      return html`<button class="qm-tool" aria-label=${title} title=${title} @click=${() => page.open()}>
        ${icon("rules")}<span>${t("rules.label")}</span>
      </button>`;
    },
    { follows: [(changed) => settings.onChange(changed)] },
  );
  button.root.dataset.goes = "tools";
  layout.mount("rail", button.root, "rules");
}
