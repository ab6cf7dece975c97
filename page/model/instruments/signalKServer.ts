// Questions to the boat's Signal K server over HTTP, each with a deadline.
import { parseJson } from "../../../src/json.ts";
import { readBytes } from "../../../storage/blocks/fetchWithDeadlines.ts";

export interface ServerAnswer {
  readonly status: number;
  readonly ok: boolean;
  /** Nothing where it was no JSON. */
  readonly body: unknown;
}

/** A busy harbour's vessels stay far below it. */
const MAX_BYTES = 32 * 2 ** 20;

/** Fails for a host that is no host, so that a typed address can't lead to another path or user. */
export function serverUrl(host: string, port: number, path: string): URL {
  const address = `http://${host}:${port}`;
  const url = URL.canParse(address) ? new URL(path, address) : undefined;
  if (!url || /[/?#@\\\s]/.test(host)) throw new Error(`unknown host ${host}`);
  return url;
}

export async function askServer(url: URL, deadlineMs: number, init: RequestInit = {}): Promise<ServerAnswer> {
  const response = await fetch(url, { ...init, cache: "no-store", signal: AbortSignal.timeout(deadlineMs) });
  const { status, ok } = response;
  const text = new TextDecoder().decode(await readBytes(response, MAX_BYTES));
  return { status, ok, body: parseJson(text) };
}
