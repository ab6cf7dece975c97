// Up to a thousand index entries as one stored text.
import { isRecord, parseJson } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { type ChatEntry, ENTRY_FLAGS, isFull } from "./chatEntry.ts";

/**
 * Kept by `ChatStore.openShard`, which begins a new shard at this length; the shard itself does
 * not check it.
 */
export const SHARD_MAX = 1000;

/** Texts that many entries name: each is written once. */
class Names {
  /**
   * A name's place here is the number that entries carry. Names are only appended, so numbers in
   * cached texts stay right.
   */
  readonly list: string[] = [];
  private readonly rows = new Map<string, number>();

  row(name: string): number {
    const known = this.rows.get(name);
    if (known !== undefined) return known;
    this.rows.set(name, this.list.length);
    return this.list.push(name) - 1;
  }
}

/**
 * Entries are changed in place by the store, so `changed` must follow each change: `json` reuses
 * the text of any entry that was not reported.
 */
export class ChatShard {
  readonly entries: ChatEntry[] = [];
  private readonly threads = new Names();
  private readonly devices = new Names();
  /** The texts of entries that did not change since. */
  private readonly texts = new Map<ChatEntry, string>();

  /** Null: the text is none of a shard. */
  static read(text: string | null | undefined): ChatShard | null {
    const stored = parseJson(text);
    if (!isRecord(stored)) return null;
    const { e, h, d } = stored;
    if (!Array.isArray(e) || !Array.isArray(h) || !Array.isArray(d)) return null;
    const shard = new ChatShard();
    for (const name of h) shard.threads.row(String(name));
    for (const name of d) shard.devices.row(String(name));
    for (const row of e) {
      // Looked up in the stored lists, not in `Names`. A row that cannot be read is left out, and
      // is gone for good once the shard is written again.
      const entry = readEntry(row, h, d);
      if (entry) shard.entries.push(entry);
    }
    return shard;
  }

  get hasFull(): boolean {
    return this.entries.some(isFull);
  }

  changed(entry: ChatEntry): void {
    this.texts.delete(entry);
  }

  drop(entry: ChatEntry): void {
    const at = this.entries.indexOf(entry);
    if (at >= 0) this.entries.splice(at, 1);
    this.texts.delete(entry);
  }

  json(): string {
    // Must come before the lists are written: `textOf` adds the names that it meets for the first
    // time.
    const rows = this.entries.map((entry) => this.textOf(entry)).join(",");
    return `{"e":[${rows}],"h":${JSON.stringify(this.threads.list)},"d":${JSON.stringify(this.devices.list)}}`;
  }

  private textOf(entry: ChatEntry): string {
    const known = this.texts.get(entry);
    if (known !== undefined) return known;
    const { i, h, s, c, u, o, p, m, a, w, b, l } = entry;
    const owed = o?.map((device) => this.devices.row(device));
    // Kept as the distance from `s`, which is shorter: 1005 with an `s` of 1000 becomes 5, and
    // `readEntry` adds `s` again.
    const created = c === undefined ? undefined : c - s;
    // `JSON.stringify` leaves out undefined fields, so a released entry shrinks to little more
    // than its id, thread and time.
    const text = JSON.stringify({ i, h: this.threads.row(h), s, c: created, u, o: owed, p, m, a, w, b, l });
    this.texts.set(entry, text);
    return text;
  }
}

function readEntry(row: unknown, threads: readonly unknown[], devices: readonly unknown[]): ChatEntry | null {
  if (!isRecord(row)) return null;
  const { i, s, c, o, w } = row;
  // A missing or wrong number finds no thread, and the check below then rejects the row.
  const h = threads[Number(row.h)];
  if (typeof i !== "string" || !isFiniteNumber(s) || typeof h !== "string") return null;
  const entry: ChatEntry = { i, h, s };
  if (isFiniteNumber(c)) entry.c = c + s;
  if (Array.isArray(o)) {
    const owed = o.map((at) => devices[Number(at)]).filter((id) => typeof id === "string");
    // Keeps `o` absent rather than empty, since `isFull` takes any `o` for something still to be
    // done.
    if (owed.length > 0) entry.o = owed;
  }
  if (typeof w === "string") entry.w = w;
  for (const flag of ENTRY_FLAGS) if (row[flag]) entry[flag] = 1;
  return entry;
}
