// The search for a way through the sample waters, as its worker runs it, without the worker.
import type { LatLon } from "../../src/geo.ts";
import type { AutoRouteAnswer, RouteParams } from "../../src/route/autoRouteMessages.ts";
import { CHART_DATUM, DATUM_M } from "../../standin/data/area.ts";
import { AutoRouteService } from "../../workers/autoRoute/autoRouteService.ts";
import { type ChartData, openChartData } from "../../workers/chartData/chartData.ts";
import { chartHazardReader, sweepHazards } from "../../workers/hazards/chartHazards.ts";
import type { SampleWaters } from "./sampleWaters.ts";

/** She needs 2.5 m. */
export const MADE_BOAT: RouteParams = {
  ...{ draft: 2, alarmUkc: 0.5, waterLevel: 0, z0: DATUM_M, datum: CHART_DATUM, loa: 12, beam: 3.75 },
};

/** A device that has nothing of the charts yet. `open` takes what is to be closed. */
export async function madeCharts(waters: SampleWaters, open: { close(): void }[]): Promise<ChartData> {
  const { startHost, join } = waters.device(open);
  await startHost();
  return openChartData({ blocks: join() });
}

export function madeAutoRoute(data: ChartData) {
  const answers: AutoRouteAnswer[] = [];
  const hazards = chartHazardReader(data.blocks);
  let answered = () => {};
  const service = new AutoRouteService({
    post: (answer) => {
      answers.push(answer);
      if (answer.type !== "progress") answered();
    },
    charts: {
      manifest: () => data.manifests.current(),
      tileBytes: (url, signal, absentOk = false, _, cls) => data.tiles.readTilePixels(url, signal, absentOk, cls),
    },
    sweep: (box, options) => sweepHazards(hazards, box, options),
  });
  let lastId = 0;
  /** The way from stop to stop; throws where the whole search failed. */
  const route = async (from: LatLon, to: LatLon, boat: Partial<RouteParams> = {}, preview = false) => {
    lastId += 1;
    const isAnswered = new Promise<void>((resolve) => {
      answered = resolve;
    });
    service.start({ type: "start", id: lastId, points: [from, to], params: { ...MADE_BOAT, ...boat }, preview });
    await isAnswered;
    const answer = answers.at(-1);
    if (answer?.type !== "done") throw new Error(JSON.stringify(answer));
    return answer.result;
  };
  return { service, answers, route };
}
