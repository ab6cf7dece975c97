/*
 * Drives ReliefService through take, with plain objects for ports, client and sources, and looks
 * at what comes out. The first test checks the order of answers between a coarse and a fine tile.
 * The second joins the service to a real reliefPool, so that the gate and the focus told to the
 * service decide when a block goes to a worker, and which.
 */
import { expect, test } from "vitest";
import type { ChartWorkerAnswer, ChartWorkerMessage } from "../../src/chart/chartMessages.ts";
import { emptyPlate, plateKey } from "../../src/chart/hachure/plate.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import type { PoolWorker } from "../pool/workerPool.ts";
import { reliefPool, type TraceBlocks } from "./reliefPool.ts";
import type { ReliefSources } from "./reliefRequest.ts";
import { ReliefService } from "./reliefService.ts";

/**
 * Only the fields that the service reads here; zr decides between coverage (11) and strokes (13).
 */
const ask = (id: number, zr: number) =>
  ({
    type: "chart-frame",
    want: "relief",
    id,
    relief: { zr, tx: 0, ty: 0 },
  }) as unknown as ChartWorkerMessage<MessagePort>;

test("a coarse tile, which shows the hills of a whole view, is answered before plates of strokes", async () => {
  const told: ChartWorkerAnswer[] = [];
  // The coarse tile takes 30 ms, well within the 300 ms that strokes wait for it. Every wanted
  // plate is already held, so nothing is read or traced.
  const sources = {
    level: () => new Promise((resolve) => setTimeout(resolve, 30)),
    held: async (_version: string, wanted: readonly { readonly x: number; readonly y: number }[]) =>
      new Map(wanted.map(({ x, y }) => [plateKey(x, y), emptyPlate(x, y)])),
    land: async () => (hachures: unknown) => ({ hachures }),
  } as unknown as ReliefSources;
  const service = new ReliefService({
    post: (answer) => void told.push(answer),
    openClient: () => ({ manifest: async () => ({ regions: [] }) }) as unknown as ChartDataClient,
    sources: () => sources,
  });
  service.take({ type: "chart-data-port", port: {} as MessagePort });
  service.take(ask(1, 11));
  service.take(ask(2, 13));
  // Only the closing answer of a request has reliefStages, so two of them mean that both requests
  // are done.
  await expect.poll(() => told.filter((answer) => "reliefStages" in answer).length).toBe(2);
  expect(told[0]).toMatchObject({ id: 1, reliefLevel: { cov: null } });
});

test("hills wait while the chart worker needs the processor, until it is replaced, and then begin where the user looks", async () => {
  const traced: number[] = [];
  // Never answers, so with a pool of one the second block is not sent and traced stays at one
  // entry.
  const start = () => ({ postMessage: ({ bx }: { bx: number }) => void traced.push(bx), terminate: () => {} });
  let trace: TraceBlocks = () => Promise.reject(new Error("no data yet"));
  const service = new ReliefService({
    post: () => undefined,
    openClient: () => ({ manifest: async () => ({ regions: [] }) }) as unknown as ChartDataClient,
    sources: ({ busy, focus }) => {
      trace = reliefPool({ start: start as unknown as () => PoolWorker, size: 1, focus, pause: busy });
      return { level: async () => undefined } as unknown as ReliefSources;
    },
  });
  const gates = [{}, {}] as MessagePort[];
  const follow = (port: MessagePort | undefined) =>
    service.take({ type: "relief-gate-port", port: port as MessagePort });
  service.take({ type: "chart-data-port", port: {} as MessagePort });
  // Sets the focus to the middle of the world.
  service.take({ ...ask(1, 11), reliefFocus: [0.5, 0.5] } as ReturnType<typeof ask>);
  follow(gates[0]);
  gates[0]?.onmessage?.({ data: { gate: "cores", held: true } } as MessageEvent);
  const none = new Float32Array();
  // Block 100 is queued first, so order of arrival alone would send it first.
  for (const bx of [100, 2048])
    void trace({ bx, by: 2048, win: none, sea: none, prior: none }, AbortSignal.timeout(60_000));
  await Promise.resolve();
  expect(traced).toEqual([]);
  // A new port lets go of the old held gate; the pool's wait ends and it picks the block nearest
  // to the focus.
  follow(gates[1]);
  await expect.poll(() => traced).toEqual([2048]);
});
