// The page's worker that finds a way through charted depth. It is started when a way is wanted, and ended after a while.
import { onSkippedRow } from "../../src/data/skippedRows.ts";
import { data } from "../../src/i18n/en/data.ts";
import { useEnglish } from "../../src/i18n/index.ts";
import type { AutoRouteAnswer, AutoRouteRequest } from "../../src/route/autoRouteMessages.ts";
import { blockClient } from "../../storage/blocks/blockClient.ts";
import { chartDataPortClient } from "../chartData/portClient.ts";
import { chartHazardReader, sweepHazards } from "../hazards/chartHazards.ts";
import { installWorkerPorts } from "../land/depthBuildPorts.ts";
import { installErrorHooks } from "../run/workerErrors.ts";
import { AutoRouteService } from "./autoRouteService.ts";
import { routeCounts } from "./routeCounts.ts";

/** Decoded tiles. */
const CACHE_BYTES = 24 * 2 ** 20;

installErrorHooks("auto route worker");
onSkippedRow((line) => console.warn(line));
useEnglish([data]);

const blocks = blockClient();
// The ports and the hazard reader below share this one client for the blocks.
installWorkerPorts(blocks);
/**
 * Made once for the life of the worker, so it does not depend on the service that `init` makes.
 */
const hazards = chartHazardReader(blocks);
/**
 * Empty until `init` has brought the port for the charts. A `start` or `cancel` before that does
 * nothing and gets no answer.
 */
let service: AutoRouteService | undefined;

addEventListener("message", ({ data: request }: MessageEvent<AutoRouteRequest>) => {
  switch (request.type) {
    case "init":
      service = new AutoRouteService({
        // Answers go out by the worker's own channel, while the charts are read through the port
        // that came with `init`.
        post: (answer: AutoRouteAnswer) => postMessage(answer),
        charts: chartDataPortClient(request.port as MessagePort, CACHE_BYTES),
        sweep: (box, options) => sweepHazards(hazards, box, options),
      });
      break;
    case "start":
      service?.start(request);
      break;
    case "cancel":
      service?.cancel();
      break;
    case "debug-mem":
      // The counts belong to the module, not to the service, so they can be told even before
      // `init`.
      postMessage({ type: "debug-mem", stats: routeCounts } satisfies AutoRouteAnswer);
      break;
  }
});
