// Moves the chart to a spot that a form or a card is about, unless it is in sight beside them.
import type { LatLon } from "../../../src/geo.ts";
import type { PageLayout } from "../../layout/pageLayout.ts";
import type { FollowMode } from "../../model/followMode.ts";
import type { ChartMap } from "../map/chartMap.ts";
import { project } from "../map/project.ts";

export interface SightParts {
  readonly chart: ChartMap;
  readonly follow: Pick<FollowMode, "setMode" | "goTo">;
  readonly layout: Pick<PageLayout, "settle" | "openChartPadding">;
}

export interface SightOptions {
  /** Around the spot: less would put its sign under the edge of what lies over the chart. */
  readonly roomPx?: number;
  /** No farther off than this. */
  readonly zoom?: number;
}

export async function bringIntoSight(
  { chart, follow, layout }: SightParts,
  { lat, lon }: LatLon,
  { roomPx, zoom = 0 }: SightOptions = {},
): Promise<void> {
  await layout.settle();
  const { x, y } = project(chart.map, lon, lat);
  const { top, right, bottom, left } = layout.openChartPadding(roomPx);
  const { clientWidth, clientHeight } = chart.map.getContainer();
  if (x >= left && y >= top && x <= clientWidth - right && y <= clientHeight - bottom) return;
  follow.setMode("free");
  follow.goTo(lon, lat, Math.max(chart.map.getZoom(), zoom));
}
