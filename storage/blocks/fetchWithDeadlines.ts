// One read over HTTP that cannot hang: on the first byte, between bytes and as a whole it waits only so long.

import { joinedBytes } from "../../src/bytes.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";

export interface FetchDeadlines {
  readonly firstByteMs: number;
  readonly idleMs: number;
  readonly totalMs: number;
}

export interface FetchedBody {
  readonly status: number;
  readonly ok: boolean;
  /** Only of an answer that is ok. */
  readonly bytes?: Uint8Array<ArrayBuffer>;
}

export interface FetchLimits {
  readonly maxBytes?: number;
  readonly cache?: RequestCache;
  /** The value of the request's Range header. */
  readonly range?: string | undefined;
}

/** No file of the product's data is larger. */
const MAX_BYTES = 64 * 2 ** 20;

/** The caller's cancellation throws its reason; everything else throws a `FetchFailed`. */
export async function fetchWithDeadlines(
  url: string,
  signal: AbortSignal | undefined,
  { firstByteMs, idleMs, totalMs }: FetchDeadlines,
  { maxBytes = MAX_BYTES, cache = "default", range }: FetchLimits = {},
): Promise<FetchedBody> {
  signal?.throwIfAborted();
  const stop = new AbortController();
  const late = (name: string, ms: number) =>
    setTimeout(() => stop.abort(new FetchFailed("timeout", `${name} deadline of ${ms} ms passed: ${url}`)), ms);
  const total = late("total", totalMs);
  let step = late("first-byte", firstByteMs);
  const cancel = () => stop.abort(signal?.reason);
  signal?.addEventListener("abort", cancel, { once: true });
  const heard = () => {
    clearTimeout(step);
    step = late("idle", idleMs);
  };
  try {
    const response = await fetch(url, {
      ...{ signal: stop.signal, cache },
      ...(range !== undefined && { headers: { Range: range } }),
    });
    const { status, ok } = response;
    if (!ok) {
      await response.body?.cancel();
      return { status, ok };
    }
    return { status, ok, bytes: await readBytes(response, maxBytes, heard) };
  } catch (error) {
    if (stop.signal.aborted) throw stop.signal.reason;
    throw error instanceof FetchFailed ? error : new FetchFailed("network", "network error");
  } finally {
    clearTimeout(total);
    clearTimeout(step);
    signal?.removeEventListener("abort", cancel);
  }
}

/** `heard` is told of each piece. */
export async function readBytes(
  response: Response,
  maxBytes: number,
  heard: () => void = () => {},
): Promise<Uint8Array<ArrayBuffer>> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  const reader = response.body?.getReader();
  while (reader) {
    const { done, value } = await reader.read();
    if (done) break;
    heard();
    pieces.push(value);
    length += value.length;
    if (length <= maxBytes) continue;
    await reader.cancel();
    throw new FetchFailed("invalid", `more than ${maxBytes} bytes: ${response.url}`);
  }
  return joinedBytes(pieces);
}
