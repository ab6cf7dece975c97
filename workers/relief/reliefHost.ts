// The page's relief host: a worker beside the chart worker, which makes the hachures of the land.
import type { ChartWorkerMessage } from "../../src/chart/chartMessages.ts";
import { RELIEF_ROOT } from "../../src/data/reliefRoot.ts";
import { chartDataBudget } from "../chart/chartService.ts";
import { chartDataPortClient } from "../chartData/portClient.ts";
import { expectTransfers } from "../run/expectTransfers.ts";
import { slowFactor } from "../run/slowed.ts";
import { installErrorHooks } from "../run/workerErrors.ts";
import { ReliefPlates } from "./reliefPlates.ts";
import { reliefPool } from "./reliefPool.ts";
import { ReliefService } from "./reliefService.ts";

expectTransfers();
installErrorHooks("relief host");

const name = slowFactor() > 1 ? `hachures;workerSlow=${slowFactor()}` : "hachures";
const start = () => new Worker(new URL("./reliefWorker.ts", import.meta.url), { type: "module", name });

const service = new ReliefService({
  post: (answer, transfer = []) => postMessage(answer, transfer),
  openClient: (port, room) => chartDataPortClient(port, chartDataBudget(room)),
  sources: ({ focus, busy }) => ({
    plates: new ReliefPlates(reliefPool({ start, focus, pause: busy })),
    reliefRoot: RELIEF_ROOT,
    busy,
    level: async () => undefined,
    held: async () => new Map(),
    made: () => undefined,
    land: async () => (plate) => [plate],
  }),
});

addEventListener("message", ({ data }: MessageEvent<ChartWorkerMessage<MessagePort>>) => service.take(data));
