// How the page asks servers: what every request carries, how long it may take and how large it may be.
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import {
  BUILD_HEADER,
  INTERNET_REQUEST_MAX_BYTES,
  isAppServer,
  PAGE_HTTP_LIMITS,
  PROBLEM_REPORT_REQUEST_MAX_BYTES,
} from "../../src/watch/host/net.ts";
import { buildId, dataRoot } from "./buildSettings.ts";

export const pageRequestLimits = {
  /** Handed to the phone's host with every request. */
  host: PAGE_HTTP_LIMITS,
  /** A body is given the time that it takes at this rate: a poor mobile connection's. */
  uploadBytesPerSecond: 16_384,
  maxBodyBytes: INTERNET_REQUEST_MAX_BYTES,
  maxReportBytes: PROBLEM_REPORT_REQUEST_MAX_BYTES,
} as const;

/** The product's own servers are told which build asks them. */
export function prepareRequest(url: string, options: RequestInit = {}): RequestInit {
  if (!isAppServer(url)) return options;
  const headers = new Headers(options.headers);
  headers.set(BUILD_HEADER, `page/${buildId}`);
  return { ...options, headers };
}

/** A deadline runs in parts: a page that stands still for a while takes no answers, and that counts as one part alone. */
const DEADLINE_PARTS = 4;

/** Fails with a `FetchFailed` "timeout" when the time is up, and with the outer signal's reason when that ends first. */
export function runWithDeadline<Answer>(
  deadlineMs: number,
  outer: AbortSignal | null,
  run: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const own = new AbortController();
    const end = (reason: unknown) => {
      reject(reason);
      own.abort(reason);
    };
    if (outer?.aborted) return end(outer.reason);
    const outerEnded = () => end(outer?.reason);
    outer?.addEventListener("abort", outerEnded);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const wait = (parts: number) => {
      if (parts === 0) end(new FetchFailed("timeout", `timed out after ${deadlineMs / 1000} s`));
      else timer = setTimeout(() => wait(parts - 1), deadlineMs / DEADLINE_PARTS);
    };
    wait(DEADLINE_PARTS);
    run(own.signal)
      .then(resolve, reject)
      .finally(() => {
        clearTimeout(timer);
        outer?.removeEventListener("abort", outerEnded);
      });
  });
}

/** Reads a path below the data service's root. */
export function readData(path: string, options?: RequestInit): Promise<Response> {
  const url = `${dataRoot}/${path}`;
  return fetch(url, prepareRequest(url, options));
}
