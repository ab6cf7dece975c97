// Paints bands of chart frames for the chart worker.
import type { ChartFrame } from "../../src/chart/field/chartFrame.ts";
import { collectGarbage } from "../common/releaseMemory.ts";
import { type Band, paintBand } from "./frameBands.ts";
import type { COLLECT_GARBAGE } from "./workerPool.ts";

/** The frame with as much of its mosaics as the band needs. */
export interface BandRequest extends Band {
  readonly frame: ChartFrame;
  readonly mosaics: readonly Int32Array<ArrayBuffer>[];
  readonly withField: boolean;
  readonly type?: never;
}

addEventListener("message", ({ data }: MessageEvent<BandRequest | typeof COLLECT_GARBAGE>) => {
  if (data.type) return collectGarbage();
  const band = paintBand(data.frame, data.mosaics, data, data.withField);
  const parts = [band.rgba, band.bits, band.field, band.land];
  postMessage(
    band,
    parts.flatMap((part) => (part ? [part.buffer] : [])),
  );
});
