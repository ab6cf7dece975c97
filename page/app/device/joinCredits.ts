// Joins the credits: the menu's page of all that this build uses, and the chart's own line.
import { Listeners } from "../../../storage/listeners.ts";
import { mountMapCredits } from "../../chart/hud/mapCredits.ts";
import { creditsPage } from "../../screens/settings/creditsPage.ts";
import type { ChartScreen, PageParts } from "../pageParts.ts";

/** Whom the chart in view thanks; nobody where there is none. */
let shown: readonly string[] = [];
const changed = new Listeners<void>();

export function joinCredits({ menu }: PageParts): void {
  const page = creditsPage(
    () => shown,
    (hear) => changed.add(hear),
  );
  menu.add(page);
}

export function joinMapCredits({ chart, layout }: ChartScreen): void {
  mountMapCredits(chart, layout);
  chart.onCredits((credits) => {
    shown = credits;
    changed.tell();
  });
}
