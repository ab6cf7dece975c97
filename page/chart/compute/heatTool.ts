// The button that colours the water where the boat could anchor.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import type { ComputeRequests } from "./computeRequest.ts";

/** `isAnchored`: a boat that lies at anchor looks for no place. */
export function heatTool(settings: PageSettings, requests: ComputeRequests, isAnchored: () => boolean): HTMLElement {
  // Only an explicit `false` switches the layer off. A preference that was never set counts as on,
  // so the first press then stores `false`.
  const isOn = () => settings.prefs.layers.heat !== false;
  // The other layers' settings are copied into the new `layers` object, so that it does not hold
  // `heat` alone.
  const toggle = () => settings.setPrefs({ layers: { ...settings.prefs.layers, heat: !isOn() } });
  const view = new View(
    () => {
      // Asked anew at each drawing, so the button can go and come back within the same root.
      if (isAnchored()) return nothing;
      const { note } = requests.stats ?? {};
      // The note gives the reason only while the layer is on. With the layer off, or before there
      // are any stats, the general tip stands.
      const title = isOn() && note ? t("chart.heat.why", { why: note }) : t("chart.heat.toolTip");
      return html`<button class="qm-tool" aria-pressed=${isOn()} aria-label=${title} title=${title} @click=${toggle}>
        ${icon("heat")}
        <span>${t("chart.heat.tool")}</span>
      </button>`;
    },
    { follows: [(changed) => settings.onChange(changed), (changed) => requests.statsChanged.add(changed)] },
  );
  view.root.dataset.goes = "tools";
  return view.root;
}
