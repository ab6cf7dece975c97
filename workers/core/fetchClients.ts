// The core worker's timers, and its HTTP client.
import { ExchangeDeadline } from "../../src/coreHost/exchangeDeadline.ts";
import { type HttpClient, readBody } from "../../src/coreHost/webRequestPerformer.ts";
import type { HostTimers } from "../../src/watch/host/shell/hostClock.ts";

export const workerTimers: HostTimers = {
  set: (run, delayMs) => setTimeout(run, delayMs),
  clear: (id) => clearTimeout(id),
};

/**
 * One abort signal covers the whole exchange, so a body that stalls is cut off like a missing
 * answer. The deadline hears of the response and of progress in the body. A redirect makes the
 * fetch fail.
 */
export const fetchHttpClient: HttpClient = async ({ url, timeoutMs, maxBytes, ...request }) => {
  const late = new AbortController();
  const deadline = new ExchangeDeadline(workerTimers, timeoutMs, () => late.abort(new Error("timeout")));
  try {
    const response = await fetch(url, { ...request, signal: late.signal, cache: "no-store", redirect: "error" });
    deadline.heard();
    const body = await readBody(response.body?.getReader(), maxBytes, () => deadline.heard());
    return { status: response.status, ...body };
  } finally {
    // Also after a failure, so that no timer outlives its exchange.
    deadline.clear();
  }
};
