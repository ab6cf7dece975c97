// The one line that tells what the chart lacks.
import type { ChartResultStats } from "../../../src/compute/computeMessages.ts";
import { t } from "../../../src/i18n/index.ts";
import type { StatusLevel } from "../../layout/statusStack.ts";
import type { TideBanner } from "../../model/tide/viewTide.ts";

/** Words for something that could not be read, and whether it is tried again: nobody has to read that out of the words. */
export interface ChartWarning {
  readonly text: string;
  readonly isTrying: boolean;
}

interface ChartWarningFacts {
  /** Charts or features that the page itself could not read. */
  readonly data?: ChartWarning | null;
  readonly stats: ChartResultStats | null;
  /** Of the depth chart's painter. */
  readonly chart?: ChartWarning | null;
  /** Charted hazards count at this zoom. */
  readonly withHazards: boolean;
  readonly tide: TideBanner | null;
}

interface WarningLine {
  readonly text: string | null;
  readonly level: StatusLevel;
}

const SEPARATOR = " · ";

export function chartWarningLine({ data, stats, chart, withHazards, tide }: ChartWarningFacts): WarningLine {
  const { sourceWarning, sourceTrying, hazardWarning, hazardsTrying, olderChart } = stats ?? {};
  const ofDepths = sourceWarning ? { text: sourceWarning, isTrying: sourceTrying ?? false } : null;
  // Each reads the depths for itself: once is enough to say why they do not come.
  const source = ofDepths ?? (data ? null : chart);
  const hazards = withHazards ? hazardWarning : undefined;
  const parts = [data?.text, source?.text, hazards, olderChart && t("compute.boat.olderChart")].filter(Boolean);
  const banner = withHazards ? tide : null;
  const isTrying = source?.isTrying === true || (hazards !== undefined && hazardsTrying === true);
  const isError = Boolean(data) || isTrying || banner?.level === "error";
  const text = [...parts, banner?.text].filter(Boolean).join(SEPARATOR);
  return { text: text || null, level: isError ? "error" : "warn" };
}
