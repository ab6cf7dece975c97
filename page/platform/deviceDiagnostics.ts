// Why the phone's process ended before, and what it logged last.

import { fromB64url, fromUtf8 } from "../../src/bytes.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import { asText, type JsonRecord, recordOf, recordsOf } from "../../src/json.ts";
import { type NativeHost, nativeHost } from "./nativeHost.ts";

const EXITS = { count: 10, traceBytes: 65_536 };
const LOG = { lines: 2000, bytes: 262_144, timeoutMs: 5000 };

/** Null outside the phone's host. `errors` says why a part is missing. */
export async function deviceDiagnostics(host: NativeHost | null = nativeHost): Promise<{
  readonly exits: readonly JsonRecord[];
  readonly log: string;
  readonly errors: readonly string[];
} | null> {
  if (!host) return null;
  const errors: string[] = [];
  // Turns a failed call into null plus a line in `errors`, so that one failure does not reject
  // `Promise.all` and the other part still arrives.
  const missing = (part: string) => (error: unknown) => {
    errors.push(`${part}: ${errorMessage(error)}`);
    return null;
  };
  const [exits, log] = await Promise.all([
    host.call("diagnostics.exits", EXITS).catch(missing("Exit history")),
    host.call("diagnostics.log", LOG).then(logText).catch(missing("Recent log")),
  ]);
  // Takes the exits from the answer's `exits` or else from the answer itself; a failed log reads
  // as empty text.
  return { exits: recordsOf(recordOf(exits).exits ?? exits), log: log ?? "", errors };
}

/**
 * Runs ahead of the `catch` in its chain, so an error thrown while decoding also lands in
 * `errors`.
 */
const logText = (answer: unknown): string => fromUtf8(fromB64url(asText(recordOf(answer).log ?? answer) ?? ""));
