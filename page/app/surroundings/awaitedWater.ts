// Draws the chart with the water of the shown time, and has it wait a moment where the tide is still being read.

import { previewedTide } from "../../chart/compute/boatTide.ts";
import type { ComputeRequests } from "../../chart/compute/computeRequest.ts";
import { chartWaterOf } from "../../chart/frame/chartWater.ts";
import { TidePatience } from "../../chart/frame/tidePatience.ts";
import type { ChartMap } from "../../chart/map/chartMap.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import type { ShownTime } from "../../model/shownTime.ts";
import type { ViewTide } from "../../model/tide/viewTide.ts";
import { queueFrameJob } from "../../run/frameJobs.ts";

interface WaterParts {
  readonly chart: ChartMap;
  readonly settings: PageSettings;
  readonly shownTime: ShownTime;
}

export function showAwaitedWater(
  { chart, settings, shownTime }: WaterParts,
  requests: Pick<ComputeRequests, "statsChanged">,
  viewTide: ViewTide,
): void {
  const tideNow = () => previewedTide(shownTime.preview, viewTide) ?? viewTide.state;
  const waterNow = () => chartWaterOf(settings.params, settings.prefs, tideNow(), shownTime.preview?.at ?? null);
  const show = () => {
    if (chart.ready && !patience.waitsFor(tideNow())) chart.setChartWater(waterNow());
  };
  const patience = new TidePatience(show);
  chart.awaitWater(waterNow());
  /** Waters that the known tide says nothing of are drawn with their own, as the first ones are. */
  const lookForOtherWaters = () => {
    const { lng: lon, lat } = chart.map.getCenter().wrap();
    if (!chart.ready || !viewTide.leftFor(chart.viewBbox(), { lon, lat })) return;
    patience.begin();
    chart.awaitWater(waterNow());
    show();
  };
  chart.onReady(() => {
    // The boat's position may have moved the chart meanwhile.
    lookForOtherWaters();
    show();
  });
  // Before anybody asks for their depths.
  chart.map.on("move", () => {
    if (!chart.map.isMoving()) lookForOtherWaters();
  });
  chart.settled.addFirst(lookForOtherWaters);
  shownTime.onChange(() => queueFrameJob(show));
  requests.statsChanged.add(show);
}
