// Decodes tile bodies in workers of their own, so that the chart worker goes on meanwhile.
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import type { DecodedImage } from "../chartData/decodeImage.ts";
import type { TileDecoder } from "../chartData/tileBodies.ts";
import { cores, type PoolJob, type PoolWorker, workerPool } from "./workerPool.ts";

/** Of a decode worker. `reason`: the bytes themselves are bad. */
export type DecodeAnswer = DecodedImage | { readonly error: string; readonly reason?: "corrupt" };

const decodePoolSize = (): number => Math.max(1, Math.min(3, cores() - 2));

export function decodePool(start: () => PoolWorker, size = decodePoolSize()): TileDecoder {
  const queue: PoolJob<DecodeAnswer>[] = [];
  const pump = workerPool({
    start,
    most: size,
    next: () => queue.shift(),
    label: "the decode worker failed",
    jobsEach: Number.POSITIVE_INFINITY,
    atOnce: true,
  });
  return (request) =>
    new Promise<DecodedImage>((resolve, reject) => {
      queue.push({
        ask: () => {
          // A copy of the tile alone: the buffer may hold a whole block.
          const own = "png" in request ? { png: request.png.slice() } : { ...request, bytes: request.bytes.slice() };
          return { message: own, transfer: ["png" in own ? own.png.buffer : own.bytes.buffer] };
        },
        answer: (answer) => {
          if (!("error" in answer)) resolve(answer);
          else if (answer.reason) reject(new FetchFailed(answer.reason, `tile: ${answer.error}`));
          else reject(new Error(answer.error));
        },
        fail: reject,
      });
      pump();
    });
}
