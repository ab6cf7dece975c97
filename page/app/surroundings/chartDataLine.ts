// Tells in one line of the status what the chart lacks, and where the boat is looked for while nobody knows.
import { t } from "../../../src/i18n/index.ts";
import type { ComputeRequests } from "../../chart/compute/computeRequest.ts";
import { type ChartWarning, chartWarningLine } from "../../chart/frame/chartWarnings.ts";
import type { ShownBoat } from "../../chart/frame/shownBoat.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import type { ViewTide } from "../../model/tide/viewTide.ts";

interface ChartDataLineParts {
  readonly boat: Pick<ShownBoat, "place">;
  readonly status: StatusStack;
  readonly openInstruments: () => void;
}

/** Answers what tells the line of a warning that the painter of the depths has, or has no more. */
export function showChartDataLine(
  { boat, status, openInstruments }: ChartDataLineParts,
  requests: ComputeRequests,
  viewTide: ViewTide,
): (warning: ChartWarning | null) => void {
  let chart: ChartWarning | null = null;
  const show = () => {
    const isBoatUnknown = boat.place === null;
    const { stats, failure, withHazards, isUncharted } = requests;
    // The painter sees that nothing is charted here before the first depths are worked out.
    const isBlank = isBoatUnknown && stats === null && failure === null && chart?.isTrying === false;
    if (isUncharted || isBlank) {
      const press = isBoatUnknown ? { title: t("menu.instruments"), run: openInstruments } : null;
      status.show("chart data", t(isBoatUnknown ? "chart.whereIsBoat" : "chart.uncharted"), "warn", press);
      return;
    }
    const data = failure === null ? null : { text: failure, isTrying: true };
    const { text, level } = chartWarningLine({ data, stats, chart, withHazards, tide: viewTide.banner });
    status.show("chart data", text, level);
  };
  requests.statsChanged.add(show);
  return (warning) => {
    chart = warning;
    show();
  };
}
