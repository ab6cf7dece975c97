import { expect, test } from "vitest";
import type { ChartWorkerAnswer, ChartWorkerMessage } from "../../src/chart/chartMessages.ts";
import { emptyPlate, plateKey } from "../../src/chart/hachure/plate.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import type { ReliefSources } from "./reliefRequest.ts";
import { ReliefService } from "./reliefService.ts";

const ask = (id: number, zr: number) =>
  ({
    type: "chart-frame",
    want: "relief",
    id,
    relief: { zr, tx: 0, ty: 0 },
  }) as unknown as ChartWorkerMessage<MessagePort>;

test("a coarse tile, which shows the hills of a whole view, is answered before plates of strokes", async () => {
  const told: ChartWorkerAnswer[] = [];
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
  await expect.poll(() => told.filter((answer) => "reliefStages" in answer).length).toBe(2);
  expect(told[0]).toMatchObject({ id: 1, reliefLevel: { cov: null } });
});
