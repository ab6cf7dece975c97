// Reads the chunks that the account's devices uploaded.
import { recordsOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { CHUNK_MS } from "../../../src/track/trackFix.ts";
import type { UploadStream } from "../../../src/track/uploadPlan.ts";
import type { BackendAnswer, BackendClient } from "../../backend/backendClient.ts";

/** Rows may be gathered into such spans by the account. */
const LONG_SPAN_MS = 86_400_000;
const PAGE = 100;

const TABLE = "track_record";
const COLUMNS = ["chunk_start", "hash", "bytes"] as const;

export interface WantedChunks {
  readonly stream: UploadStream;
  /** Without one those of all the account's devices. */
  readonly device?: string;
  /**
   * Both bounds are about where chunks start, and `from` is rounded down to a whole span. A batch
   * can so hold positions outside them, which the reader has to drop.
   */
  readonly from: number;
  readonly to: number;
}

type Bytes = Uint8Array<ArrayBuffer>;

/** In batches, by the time at which the chunks start. */
export async function* readTrackRecordChunks(
  client: Pick<BackendClient, "select">,
  { stream, device, from, to }: WantedChunks,
): AsyncGenerator<readonly Bytes[]> {
  const of = [
    ["stream", "eq", stream] as const,
    ...(device === undefined ? [] : [["device_id", "eq", device] as const]),
  ];
  // A chunk that starts before `from` may still reach into the wanted time. With spans of
  // 86,400,000 ms, a `from` of 90,000,000 gives 86,400,000.
  const floor = (spanMs: number) => Math.max(0, Math.floor(from / spanMs) * spanMs);
  const long = await client.select(TABLE, {
    columns: COLUMNS,
    where: [
      ...of,
      ["span_ms", "eq", LONG_SPAN_MS],
      ["chunk_start", "gte", floor(LONG_SPAN_MS)],
      ["chunk_start", "lte", to],
    ],
    order: ORDER,
  });
  // Shared by both queries: the paged one does not filter by span, so it may bring the long rows
  // again.
  const seen = new Set<unknown>();
  const gathered = newRows(long, seen);
  if (gathered.length > 0) yield gathered.map(({ bytes }) => bytes);
  for (let start = floor(CHUNK_MS); ; ) {
    const page = await client.select(TABLE, {
      columns: COLUMNS,
      where: [...of, ["chunk_start", "gte", start], ["chunk_start", "lte", to]],
      ...{ order: ORDER, limit: PAGE },
    });
    const rows = newRows(page, seen);
    if (rows.length > 0) yield rows.map(({ bytes }) => bytes);
    const last = rows.at(-1);
    // A page without a new row ends the reading too, as `start` would stay where it is and the
    // same page would be asked for again and again.
    if (recordsOf(page.data).length < PAGE || !last) return;
    start = last.start;
  }
}

const ORDER = [
  ["chunk_start", "asc"],
  ["hash", "asc"],
] as const;

/**
 * Fails on an error or an answer without rows, but passes over a single row that cannot be read.
 * What it returns is marked as seen at once.
 */
function newRows({ data, error }: BackendAnswer, seen: Set<unknown>): readonly { start: number; bytes: Bytes }[] {
  if (error) throw new Error(`${TABLE}: ${error.code ?? error.status}`);
  if (!Array.isArray(data)) throw new Error(`${TABLE}: no rows`);
  return recordsOf(data).flatMap(({ chunk_start: start, hash, bytes }) => {
    const key = `${start} ${hash}`;
    const read = typeof bytes === "string" ? bytesOf(bytes) : null;
    if (!isFiniteNumber(start) || !read || seen.has(key)) return [];
    seen.add(key);
    return [{ start, bytes: read }];
  });
}

/** "\x" and hexadecimal digits. */
function bytesOf(text: string): Bytes | null {
  // "\x0aff" gives the two bytes 10 and 255. "\x" alone is an empty chunk, while an odd number of
  // digits gives null.
  if (!/^\\x([0-9a-f]{2})*$/i.test(text)) return null;
  const bytes = new Uint8Array((text.length - 2) / 2);
  for (let i = 0; i < bytes.length; i += 1) bytes[i] = Number.parseInt(text.slice(2 + 2 * i, 4 + 2 * i), 16);
  return bytes;
}
