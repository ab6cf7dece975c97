// The page's chart worker. The page starts it beside the compute worker and joins both by a "chart-data-port".
import type { ChartWorkerAnswer, ChartWorkerMessage } from "../../src/chart/chartMessages.ts";
import { chartDataPortClient } from "../chartData/portClient.ts";
import { installWorkerPorts } from "../land/depthBuildPorts.ts";
import { decodePool } from "../pool/decodePool.ts";
import { paintHere } from "../pool/frameBands.ts";
import { renderPool, renderPoolSize } from "../pool/renderPool.ts";
import { expectTransfers } from "../run/expectTransfers.ts";
import { onNetworkChange } from "../run/networkChange.ts";
import { slowFactor } from "../run/slowed.ts";
import { installErrorHooks } from "../run/workerErrors.ts";
import { ChartService } from "./chartService.ts";
import { ChartGates } from "./gateHold.ts";

expectTransfers();

const post = (message: ChartWorkerAnswer, transfer: Transferable[] = []) => postMessage(message, transfer);

/** Workers of a pool are as slow as this one. */
const named = (name: string): string => (slowFactor() > 1 ? `${name};workerSlow=${slowFactor()}` : name);
const startRender = () =>
  new Worker(new URL("../pool/renderWorker.ts", import.meta.url), { type: "module", name: named("render") });
const startDecode = () =>
  new Worker(new URL("../pool/decodeWorker.ts", import.meta.url), { type: "module", name: named("decode") });

const gates = new ChartGates();
const hasWorkers = typeof Worker === "function";
/** More of them paint no sooner: each compiles the same code first, and they wait for each other's memory. */
const PAINTERS = 3;
const pace = (busy: boolean) => gates.cores.hold(busy);
const render = hasWorkers ? renderPool({ start: startRender, size: renderPoolSize(PAINTERS), pace }) : paintHere;
const decode = hasWorkers ? decodePool(startDecode) : undefined;

installErrorHooks("chart worker", () => post({ type: "chart-request-lost" }));

const service = new ChartService({
  post,
  land: installWorkerPorts(),
  gates,
  render,
  openClient: (port, cacheBytes) => chartDataPortClient(port, cacheBytes, decode),
  onOnline: (watcher) => onNetworkChange((isOnline) => isOnline && watcher()),
});

addEventListener("message", ({ data }: MessageEvent<ChartWorkerMessage<MessagePort>>) => service.take(data));
