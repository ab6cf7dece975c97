// Reads the worldwide index of place names and its files.
import { joinedBytes } from "../../../src/bytes.ts";
import { FetchFailed } from "../../../src/data/blocks/fetchFailed.ts";
import { KEPT_HEADER } from "../../../src/data/pageCaches.ts";
import { keepRecent } from "../../../src/keepRecent.ts";
import { type NamesIndex, type NamesRow, parseNamesIndex, parseNamesRows } from "../../../src/search/namesIndex.ts";
import { readData, runWithDeadline } from "../../backend/pageRequests.ts";

const ROOT = "names/v1/search";
/**
 * Covers the whole work, with reading the body and unpacking it, not just the wait for the
 * response.
 */
const DEADLINE_MS = 15_000;
/**
 * 32 MiB, held against the bytes as they arrive and again against what they unpack to.
 */
const MAX_BYTES = 32 * 2 ** 20;
const MAX_FILES = 30;

/**
 * Holds promises, not rows, so that callers who ask for a file while it is on its way share one
 * request, and later ones get the same array.
 */
const files = new Map<string, Promise<readonly NamesRow[]>>();

/** `flag.kept`: the answer is the copy on this device, and the network may have a newer one. */
export function readNamesIndex(options: RequestInit = {}, flag: { kept?: boolean } = {}): Promise<NamesIndex> {
  return read(async (signal) => {
    // The order counts: the caller's options may replace "no-store", but the signal comes last, so
    // that theirs cannot displace the one with the deadline.
    const response = await readData(`${ROOT}/index.json`, { cache: "no-store", ...options, signal });
    if (!response.ok) throw new FetchFailed("http", `HTTP ${response.status}`);
    if (response.headers.has(KEPT_HEADER)) flag.kept = true;
    const index = parseNamesIndex(jsonOf(decoded(await bytesOf(response.body))));
    if (!index) throw new FetchFailed("invalid", "not a names index");
    return index;
  }, options.signal);
}

/** Those read last are held. */
export function readNamesFile(name: string): Promise<readonly NamesRow[]> {
  const started = files.get(name) ?? readFile(name);
  keepRecent(files, name, started, MAX_FILES);
  // A failure is not held, so the next call reads again. The comparison spares a newer promise
  // under the same name. The caller still gets the rejection from started itself.
  started.catch(() => {
    if (files.get(name) === started) files.delete(name);
  });
  return started;
}

function readFile(name: string): Promise<readonly NamesRow[]> {
  return read(async (signal) => {
    const response = await readData(`${ROOT}/c/${encodeURIComponent(name)}.tsv.gz`, { signal });
    const { ok, status, body } = response;
    // 404 and 410 say that there is no such file; any other bad status is a failure of the
    // service.
    if (!ok) throw new FetchFailed(status === 404 || status === 410 ? "missing" : "http", `HTTP ${status}`);
    const rows = parseNamesRows(await textOf(await bytesOf(body)));
    if (!rows) throw new FetchFailed("corrupt", "malformed names index file");
    return rows;
  });
}

/**
 * Lets only two kinds of error out: the caller's own reason if they gave up, and otherwise a
 * FetchFailed, on whose reason callers can decide.
 */
async function read<Value>(
  work: (signal: AbortSignal) => Promise<Value>,
  outer: AbortSignal | null = null,
): Promise<Value> {
  try {
    return await runWithDeadline(DEADLINE_MS, outer, work);
  } catch (error) {
    // Must come first, or a search that was given up would be told as a lost network.
    outer?.throwIfAborted();
    throw error instanceof FetchFailed ? error : new FetchFailed("network", "network error");
  }
}

/** A few compressed bytes may claim to be very many. */
async function bytesOf(stream: ReadableStream<Uint8Array> | null): Promise<Uint8Array<ArrayBuffer>> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  const reader = stream?.getReader();
  // Without a body there is no reader, the loop does not run and the result is empty.
  for (let piece = await reader?.read(); piece?.value; piece = await reader?.read()) {
    pieces.push(piece.value);
    length += piece.value.length;
    // Counted piece by piece, so that reading stops at the first piece over the limit instead of
    // after the whole stream.
    if (length <= MAX_BYTES) continue;
    void reader?.cancel();
    throw new FetchFailed("corrupt", `more than ${MAX_BYTES} bytes`);
  }
  return joinedBytes(pieces);
}

/** Some servers unpack the file on the way. */
async function textOf(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  // Gzip data begins with these two bytes. Anything else is taken as text that was unpacked
  // already.
  if (bytes[0] !== 31 || bytes[1] !== 139) return decoded(bytes);
  try {
    // Goes through bytesOf once more, so that the limit holds for the unpacked size too.
    return decoded(await bytesOf(new Blob([bytes]).stream().pipeThrough(new DecompressionStream("gzip"))));
  } catch {
    throw new FetchFailed("corrupt", "undecodable names index file");
  }
}

function decoded(bytes: Uint8Array): string {
  try {
    // With fatal, broken UTF-8 throws; without it, names would silently get replacement
    // characters.
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    throw new FetchFailed("corrupt", "undecodable names index file");
  }
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new FetchFailed("corrupt", "not valid JSON");
  }
}
