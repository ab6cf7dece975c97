// Room for the few values without which a restart ends the watch: a file that has its whole size from the first start on
// and is only ever written in place, so that a full disk takes them too.
import { asText, parseJson, recordOf } from "../json.ts";
import { isFileSize, recordIn, type SlotFile, slotBytes } from "./slotRecord.ts";

/**
 * The records take turns: a power cut costs the one that is being written, and the one before it stands. Half of it is
 * enough for a whole track and the names of all vessels that a busy coast lets one hear in a day.
 */
const HALF_BYTES = 262_144;
const KEY = "reserved";
const LINE_FEED = 10;

export class ReservedRoom {
  /** Newer than those of the store; null for a deleted one. */
  values: ReadonlyMap<string, string | null> = new Map();
  /** Also those that failed, which may stand there all the same. */
  writes = 0;
  /** A value may stand here that the store must not go back to. */
  isUsed = false;
  /** Of the last good record. */
  private half = 1;
  private readonly file: SlotFile;
  private sizeBytes: number;

  constructor(file: SlotFile) {
    this.file = file;
    const size = file.getSize();
    this.sizeBytes = isFileSize(size) ? size : 0;
    for (const half of [0, 1]) this.read(half);
  }

  /** Some store has had it. */
  get isMade(): boolean {
    return this.sizeBytes > 0;
  }

  /** Before anything is full. */
  make(): void {
    const missing = 2 * HALF_BYTES - this.sizeBytes;
    if (missing <= 0) return;
    try {
      if (this.file.write(new Uint8Array(missing), this.sizeBytes) === missing) {
        this.file.flush();
        this.sizeBytes += missing;
        return;
      }
    } catch {
      // Some disks write a part of it all the same.
    }
    try {
      // A part serves nobody, and takes the last room that the store itself can have.
      this.file.truncate(this.sizeBytes);
      this.file.flush();
    } catch {
      // The next write of the store tries it again.
    }
  }

  /** Answers whether the value would survive a power cut. */
  put(key: string, value: string | null): boolean {
    this.isUsed = true;
    return this.write(new Map([...this.values, [key, value]]));
  }

  /** Writes over what may stand here of a write that failed. */
  settle(): void {
    this.write(this.values);
  }

  /** The store has all that was written here up to that record. */
  leave(writes = this.writes): void {
    if (writes < this.writes) return;
    // Some of them may have been torn: their numbers are taken.
    this.writes = writes;
    if (!this.isUsed) return;
    this.values = new Map();
    this.isUsed = false;
    // For a store that is damaged later, and would find old values here.
    this.write(this.values);
  }

  private write(values: ReadonlyMap<string, string | null>): boolean {
    const half = 1 - this.half;
    const bytes = slotBytes({ gen: this.writes + 1, key: KEY, value: JSON.stringify(Object.fromEntries(values)) });
    if (bytes.length > HALF_BYTES || this.sizeBytes < 2 * HALF_BYTES) return false;
    this.writes += 1;
    try {
      if (this.file.write(bytes, half * HALF_BYTES) !== bytes.length) return false;
      this.file.flush();
    } catch {
      return false;
    }
    this.half = half;
    this.values = values;
    return true;
  }

  private read(half: number): void {
    const bytes = new Uint8Array(HALF_BYTES);
    this.file.read(bytes, half * HALF_BYTES);
    const end = bytes.indexOf(LINE_FEED, bytes.indexOf(LINE_FEED) + 1) + 1;
    const { gen, key, value } = recordOf(recordIn(bytes.subarray(0, end)));
    if (key !== KEY || !(Number(gen) > this.writes)) return;
    this.writes = Number(gen);
    this.half = half;
    const values = Object.entries(recordOf(parseJson(asText(value))));
    this.values = new Map(values.map(([name, text]) => [name, asText(text)]));
    this.isUsed = values.length > 0;
  }
}
