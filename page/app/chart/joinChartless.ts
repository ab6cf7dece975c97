// Where no chart can be drawn, what shows on it alone says so: a press that nothing answers looks like a fault.
import { t } from "../../../src/i18n/index.ts";
import type { PageParts } from "../pageParts.ts";

export function joinChartless({ linkOpeners, openers, toaster }: PageParts): void {
  const tell = () => toaster.show(t("chart.opensOnChart"), { tone: "warn" });
  for (const kind of ["boat", "entry", "post", "trip"] as const) openers[kind] ??= tell;
  openers.writeLog ??= tell;
  linkOpeners.trip ??= tell;
}
