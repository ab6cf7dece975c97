// The menu's page of the official charts that there are, the nearest first. A press shows one.
import { html } from "lit-html";
import type { Bbox } from "../../../src/geo.ts";
import type { Follow } from "../../elements/view.ts";
import type { MenuPage } from "./menuPages.ts";

export const OFFICIAL_CHARTS_PAGE = "official-charts";

export interface ListedChart {
  readonly name: string;
  readonly bounds: Bbox;
}

/**
 * Nothing here sorts: the rows stand in the order in which `charts` gives them, so the caller must
 * put the nearest first. `charts` is called at each drawing and its answer is not kept.
 */
export function officialChartsPage(
  charts: () => readonly ListedChart[],
  show: (chart: ListedChart) => void,
  changed: Follow,
): MenuPage {
  const row = (chart: ListedChart) => html`<li>
    <button type="button" class="qm-row qm-menu-row" @click=${() => show(chart)}>
      <span><strong>${chart.name}</strong></span>
    </button>
  </li>`;
  return {
    ...{ name: OFFICIAL_CHARTS_PAGE, under: "chart", icon: "chart", titleKey: "settings.officialCharts" },
    // The menu's row names the first chart of the list; with no charts the line is empty.
    summary: () => charts()[0]?.name ?? "",
    template: () => html`<ul class="qm-rows">
      ${charts().map(row)}
    </ul>`,
    follows: [changed],
  };
}
