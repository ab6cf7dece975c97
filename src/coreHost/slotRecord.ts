// The records of a slot file, each with its checksum, and what one slot holds when it is read.

import { fromUtf8, utf8 } from "../bytes.ts";
import { crc32 } from "../crc32.ts";
import { isRecord, type JsonRecord, parseJson } from "../json.ts";

/** One open file. Every call has taken effect when it returns; a failure throws. */
export interface SlotFile {
  getSize(): number;
  /** Fills the buffer from that offset on. Answers how many bytes there were. */
  read(buffer: Uint8Array, at: number): number;
  /** Answers how many bytes were written. */
  write(bytes: Uint8Array, at: number): number;
  truncate(length: number): void;
  /** Returns when the file's data would survive a power cut. */
  flush(): void;
}

/** A write; a copy that a reclaim made of an earlier one; and the end of a reclaim's copies. */
export type SlotRecord =
  | { readonly gen: number; readonly key: string; readonly value: string | null }
  | { readonly key: string; readonly value: string | null }
  | { readonly gen: number; readonly complete: true };

export interface KeptValue {
  /** Nothing when the text is long: it is then read from the file. */
  readonly value: string | undefined;
  /** Where the key's newest record stands in the file, and its length. */
  readonly at: number;
  readonly bytes: number;
}

export interface SlotState {
  /** Counts the writes; 0 for none. */
  gen: number;
  readonly values: Map<string, KeptValue>;
  /** The bytes of the records that still count. */
  liveBytes: number;
  /** Where the next record goes. */
  end: number;
  /** Behind which offset the records are whole; 0 where all are. */
  wholeFrom: number;
  /** Its beginning or the end of its copies is not whole: some may be missing. */
  isCut: boolean;
}

/** Longer texts are held on disk only. */
export const HOLD_CHARS = 4096;
export const READ_FAILED = "Could not read the background process storage";

const LINE_FEED = 10;

export const emptySlot = (): SlotState => ({
  gen: 0,
  values: new Map(),
  liveBytes: 0,
  end: 0,
  wholeFrom: 0,
  isCut: false,
});

/** The checksum in hexadecimal digits, a line feed, the record as JSON, a line feed. */
export function slotBytes(record: SlotRecord): Uint8Array<ArrayBuffer> {
  const body = utf8(JSON.stringify(record));
  const head = utf8(headOf(body));
  const bytes = new Uint8Array(head.length + body.length + 2);
  bytes.set(head);
  bytes[head.length] = LINE_FEED;
  bytes.set(body, head.length + 1);
  bytes[bytes.length - 1] = LINE_FEED;
  return bytes;
}

const headOf = (body: Uint8Array) => crc32(body).toString(16);

/** The record, or nothing when the bytes are not exactly one good record. */
export function recordIn(bytes: Uint8Array): unknown {
  const split = bytes.indexOf(LINE_FEED);
  if (split <= 0 || split > 8 || split >= bytes.length - 1 || bytes[bytes.length - 1] !== LINE_FEED) return undefined;
  const body = bytes.subarray(split + 1, -1);
  return fromUtf8(bytes.subarray(0, split)) === headOf(body) ? parseJson(fromUtf8(body)) : undefined;
}

/**
 * What a slot holds, or nothing when it is no slot to go on from. Behind a damaged record it goes on with the next whole
 * one: a wrong bit on a worn card costs the writes that it hit, and no later ones.
 */
export function readSlot(file: SlotFile): SlotState | undefined {
  const size = file.getSize();
  if (!isFileSize(size)) throw new Error(READ_FAILED);
  const bytes = new Uint8Array(size);
  if (bytes.length > 0 && file.read(bytes, 0) !== bytes.length) throw new Error(READ_FAILED);
  const slot = emptySlot();
  for (let start = 0; start < bytes.length; ) {
    const split = bytes.indexOf(LINE_FEED, start);
    const last = split < 0 ? -1 : bytes.indexOf(LINE_FEED, split + 1);
    if (last < 0) break;
    const record = recordIn(bytes.subarray(start, last + 1));
    const isBehindDamage = start > slot.end;
    const { gen } = slot;
    if (isRecord(record) && takeRecord(slot, record, { at: start, bytes: last + 1 - start }, isBehindDamage)) {
      if (isBehindDamage) {
        slot.wholeFrom = start;
        slot.isCut ||= gen === 0;
      }
      start = last + 1;
      slot.end = start;
    } else {
      // The damage may have made or removed a line feed: any line can be a record's first.
      start = split + 1;
    }
  }
  if (wasWhole(bytes, slot.end)) slot.wholeFrom = bytes.length;
  if (slot.gen > 0) return slot;
  // Copies without their end: a reclaim that was cut off, or damage where the other slot has nothing.
  return slot.values.size > 0 ? { ...slot, wholeFrom: bytes.length, isCut: true } : undefined;
}

/** What a disk writes whole or not at all is as long as this, or a multiple of it. */
const SECTOR_BYTES = 512;

/**
 * Whether what stands from there on was written to its end, and damaged later. A write that a power cut ended, which
 * nobody relied on, lacks its end or leaves sectors of zeros.
 */
function wasWhole(bytes: Uint8Array, from: number): boolean {
  if (from === bytes.length || bytes.at(-1) === 0) return false;
  for (let end = from - (from % SECTOR_BYTES) + SECTOR_BYTES; end < bytes.length; end += SECTOR_BYTES) {
    if (bytes[end - 1] === 0) return false;
  }
  if (bytes.at(-1) === LINE_FEED) return true;
  const ended = bytes.slice(from);
  ended[ended.length - 1] = LINE_FEED;
  return recordIn(ended) !== undefined;
}

/** More than any store grows to. Some browsers answer a negative number as a huge one while a file is held elsewhere. */
const SIZE_MAX_BYTES = 2 ** 30;

export const isFileSize = (size: number): boolean => Number.isInteger(size) && size >= 0 && size <= SIZE_MAX_BYTES;

/** Answers false for a record that cannot stand there. */
function takeRecord(
  slot: SlotState,
  { gen, complete, key, value }: JsonRecord,
  { at, bytes }: Pick<KeptValue, "at" | "bytes">,
  isBehindDamage: boolean,
): boolean {
  if (gen !== undefined && !(Number.isSafeInteger(gen) && Number(gen) > slot.gen)) return false;
  if (complete !== undefined) {
    if (complete !== true || gen === undefined || slot.gen !== 0) return false;
  } else {
    const follows = gen === undefined ? slot.gen === 0 : isBehindDamage || gen === slot.gen + 1;
    if (!follows || typeof key !== "string" || !(typeof value === "string" || value === null)) return false;
    keepValue(slot, key, value, { at, bytes });
  }
  if (gen !== undefined) slot.gen = Number(gen);
  return true;
}

/** Applies the record of one key, which stands there. A null value removes the key. */
export function keepValue(slot: SlotState, key: string, value: string | null, place: Omit<KeptValue, "value">): void {
  slot.liveBytes -= slot.values.get(key)?.bytes ?? 0;
  if (value === null) {
    slot.values.delete(key);
    return;
  }
  slot.values.set(key, { ...place, value: value.length > HOLD_CHARS ? undefined : value });
  slot.liveBytes += place.bytes;
}
