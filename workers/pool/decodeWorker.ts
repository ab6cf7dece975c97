// Decodes the tile bodies that the chart worker sends, one after the other.
import { errorMessage } from "../../src/errorMessage.ts";
import { type DecodeRequest, decodeHere } from "../chartData/tileBodies.ts";
import { expectTransfers } from "../run/expectTransfers.ts";
import { REHEARSES } from "../run/rehearses.ts";
import { collectGarbage } from "../run/releaseMemory.ts";
import { slowed } from "../run/slowed.ts";
import type { DecodeAnswer } from "./decodePool.ts";
import { rehearseDecoding } from "./decodeRehearsal.ts";
import type { COLLECT_GARBAGE } from "./workerPool.ts";

expectTransfers();

/**
 * The tail of the chain of answers; each request hangs its own posting behind it.
 */
let last = Promise.resolve();
let isAsked = false;

addEventListener("message", ({ data }: MessageEvent<DecodeRequest | typeof COLLECT_GARBAGE>) => {
  // Returns before `isAsked` is set, so this message does not end the rehearsal, and it gets no
  // answer.
  if ("type" in data) return collectGarbage();
  isAsked = true;
  // Answers go out in the order of the requests.
  const decoding = answerOf(data);
  // Decoding has already begun; only the posting waits its turn. A failed tile does not break the
  // chain, because `answerOf` turns errors into answers.
  last = last.then(async () => {
    const answer = await decoding;
    // The pixels are moved, not copied.
    postMessage(answer, "rgba" in answer ? [answer.rgba.buffer] : []);
  });
});

if (REHEARSES) void rehearseDecoding(() => !isAsked);

async function answerOf(request: DecodeRequest): Promise<DecodeAnswer> {
  try {
    return await slowed(() => decodeHere(request));
  } catch (error) {
    // Any failure of a PNG counts as bad bytes; other tiles need an error whose own `reason` says
    // so.
    const isCorrupt = "png" in request || (error instanceof Error && Reflect.get(error, "reason") === "corrupt");
    return { error: errorMessage(error), ...(isCorrupt && { reason: "corrupt" }) };
  }
}
