// Tells when other signs stand about the view, so that the chart's names make room for them.
import type { StandingSign } from "../../../src/chart/markTiles/standingSign.ts";
import type { ChartMap } from "../map/chartMap.ts";

/** Places come in by the dozen, and a circle grows under the finger: each change lays the names out anew. */
const QUIET_MS = 500;
/** A name that stands beside the view may reach into it. */
const MARGIN = 0.5;

const keyOf = ({ lon, lat, halfPx, radiusM = 0, risePx = 0, asidePx = 0 }: StandingSign): string =>
  [lon, lat, halfPx, radiusM, risePx, asidePx].join();

export function onNewSigns(chart: ChartMap, tell: (signs: readonly StandingSign[]) => void): void {
  let told: readonly StandingSign[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  const look = () => {
    const { signs } = chart;
    if (signs === told) return;
    const isNear = chart.inView(MARGIN);
    const near = (all: readonly StandingSign[]) =>
      new Set(all.flatMap((sign) => (isNear(sign.lon, sign.lat) ? keyOf(sign) : [])));
    const [now, before] = [near(signs), near(told)];
    if (now.size === before.size && [...now].every((key) => before.has(key))) return;
    told = signs;
    tell(signs);
  };
  const soon = () => {
    clearTimeout(timer);
    timer = setTimeout(() => chart.art.soon("room for signs", look, 1), QUIET_MS);
  };
  chart.restood.add(soon);
  chart.settled.add(soon);
}
