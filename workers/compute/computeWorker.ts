// The page's compute worker.
import type { ComputeWorkerAnswer, ComputeWorkerMessage } from "../../src/compute/computeMessages.ts";
import { onSkippedRow } from "../../src/data/skippedRows.ts";
import { compute } from "../../src/i18n/en/compute.ts";
import { data } from "../../src/i18n/en/data.ts";
import { map } from "../../src/i18n/en/map.ts";
import { useEnglish } from "../../src/i18n/index.ts";
import { openChartData } from "../chartData/chartData.ts";
import { decodeHere } from "../chartData/tileBodies.ts";
import { chartHazardReader } from "../hazards/chartHazards.ts";
import { installWorkerPorts } from "../land/depthBuildPorts.ts";
import { expectTransfers } from "../run/expectTransfers.ts";
import { oneByOne } from "../run/pause.ts";
import { installErrorHooks } from "../run/workerErrors.ts";
import { ComputeService } from "./computeService.ts";

expectTransfers();

installErrorHooks("compute worker");
onSkippedRow((line) => console.warn(line));
useEnglish([compute, data, map]);

// A view's tiles come all at once, and other workers wait for theirs meanwhile.
const inTurn = oneByOne();
/**
 * The queue in inTurn is made once, outside the callback, so that all decode requests share it; a
 * queue made per request would hold nothing back.
 */
const chartData = openChartData({ decode: (request) => inTurn(() => decodeHere(request)) });
installWorkerPorts(chartData.blocks);
/**
 * The service, the hazard reader and the worker ports all work from the same chartData.blocks. An
 * answer that names no transfer list is cloned whole, while listed buffers move to the page and
 * are empty here afterwards.
 */
const service = new ComputeService(
  chartData,
  chartHazardReader(chartData.blocks),
  (message: ComputeWorkerAnswer, transfer: Transferable[] = []) => postMessage(message, transfer),
);

// Requests are not awaited, so a second may start before the first is done. A rejected one goes to
// reportError and leaves the listener ready for the next.
addEventListener("message", ({ data: request }: MessageEvent<ComputeWorkerMessage<MessagePort>>) => {
  service.take(request).catch(reportError);
});
