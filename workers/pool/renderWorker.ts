// Paints bands of chart frames for the chart worker.
import { collectGarbage } from "../common/releaseMemory.ts";
import { type BandRequest, paintBand } from "./frameBands.ts";
import type { COLLECT_GARBAGE } from "./workerPool.ts";

addEventListener("message", ({ data }: MessageEvent<BandRequest | typeof COLLECT_GARBAGE>) => {
  if (data.type) return collectGarbage();
  const band = paintBand(data.frame, data.mosaics, data, data.withField);
  const parts = [band.rgba, band.bits, band.field, band.land];
  postMessage(
    band,
    parts.flatMap((part) => (part ? [part.buffer] : [])),
  );
});
