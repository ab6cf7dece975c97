// The answers to requests that failed: nobody waits for ever.
import { failedProbeResult } from "../../src/compute/anchoring/depthProbe.ts";
import type { ComputeWorkerAnswer, ComputeWorkerMessage } from "../../src/compute/computeMessages.ts";
import { plainWords } from "../../src/data/failureWords.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import { t } from "../../src/i18n/index.ts";

/** Nothing for a request that has no answer. */
export function computeErrorReply(
  request: ComputeWorkerMessage<MessagePort>,
  error: unknown,
): ComputeWorkerAnswer | undefined {
  // Only these four kinds of request are told of a failure; the reply carries the request's id, so
  // the page can match it to what it asked.
  switch (request.type) {
    case "compute": {
      // The line for the log goes to the console, while the page gets the words, with the depth
      // message as the fallback handed to plainWords.
      const message = plainWords(error, t("compute.depthNotRead"), (line) => console.warn(line));
      return { type: "error", id: request.id, ok: false, message };
    }
    case "probe":
      return failedProbeResult(request);
    case "lowconf-at":
      return { type: "lowconf-at", id: request.id };
    case "tide":
      // A null model alone means that there is no tide at the place; the failure text sets this
      // case apart.
      return { type: "tide", id: request.id, model: null, failure: errorMessage(error) };
    default:
      // With undefined the caller throws the error on instead of sending a reply.
      return undefined;
  }
}
