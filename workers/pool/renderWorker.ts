// Paints bands of chart frames for the chart worker.
import { keepSpareArrays, letBuffersGo } from "../../src/chart/depth/spareArrays.ts";
import { expectTransfers } from "../run/expectTransfers.ts";
import { collectGarbage } from "../run/releaseMemory.ts";
import { type BandRequest, type PaintedBand, paintBand } from "./frameBands.ts";
import type { COLLECT_GARBAGE } from "./workerPool.ts";

expectTransfers();

/** Enough for the largest screens. Bands come in many sizes, and every such worker would keep arrays for each. */
keepSpareArrays(16 * 2 ** 20);

addEventListener("message", ({ data }: MessageEvent<BandRequest | typeof COLLECT_GARBAGE>) => {
  if (data.type) return collectGarbage();
  letBuffersGo([data.room]);
  const band = paintBand(data.frame, data.mosaics, data, data.withField, data.view);
  const parts = [band.rgba, band.bits, band.field, band.land];
  const spent = data.mosaics.map(({ buffer }) => buffer);
  postMessage({ ...band, spent } satisfies PaintedBand, [
    ...parts.flatMap((part) => (part ? [part.buffer] : [])),
    ...spent,
  ]);
});
