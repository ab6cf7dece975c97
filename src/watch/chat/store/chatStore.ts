// One account's messages in the core's store: every id ever seen, and the bodies that are still needed. It decides nothing.
import { isRecord, parseJson, recordOf } from "../../../json.ts";
import { keepRecent } from "../../../keepRecent.ts";
import type { CrewStepContext } from "../../context.ts";
import { storedJson } from "../../storedJson.ts";
import {
  ACCOUNT_KEY,
  CHAT_VALUES,
  type ChatEntry,
  type ChatRecord,
  type ChatValue,
  isFull,
  recordKey,
  shardKey,
  valueKey,
} from "./chatEntry.ts";
import { ChatShard, SHARD_MAX } from "./chatShard.ts";
import { NewestLines } from "./newestLines.ts";

const RECORDS_CACHED = 256;

type Io = Pick<CrewStepContext, "kvGet" | "kvPut">;

export class ChatStore {
  /** A second copy of a message is known by it. */
  readonly ids = new Set<string>();
  /** The entries with which something is still to be done, in the order in which they came. */
  readonly live = new Map<string, ChatEntry>();
  readonly newest: NewestLines;
  private readonly shardOf = new Map<string, number>();
  private readonly shards = new Map<number, ChatShard>();
  private readonly dirtyShards = new Set<number>();
  private readonly small = new Map<ChatValue, unknown>();
  private readonly dirtySmall = new Set<ChatValue>();
  private readonly records = new Map<string, ChatRecord>();
  /** To be written under `ACCOUNT_KEY`: messages of which nobody knows whose they are do not outlive a restart. */
  private unnamed: string | null = null;
  private last = 0;
  private lastSize = 0;

  private constructor(nowMs: number) {
    this.newest = new NewestLines(nowMs);
  }

  static load(io: Io & { readonly t: number }): ChatStore {
    const store = new ChatStore(io.t);
    for (let n = 0; ; n += 1) {
      const shard = ChatShard.read(io.kvGet(shardKey(n)));
      if (!shard) break;
      store.last = n;
      store.lastSize = shard.entries.length;
      for (const entry of shard.entries) store.index(entry, n);
      if (shard.hasFull) store.shards.set(n, shard);
    }
    for (const name of CHAT_VALUES) store.small.set(name, storedJson(io, valueKey(name)));
    return store;
  }

  /** Whose messages these are. Nothing counts as written before that is. */
  own(io: Io, account: string): void {
    if (recordOf(storedJson(io, ACCOUNT_KEY)).u !== account) this.unnamed = account;
  }

  get shardCount(): number {
    return this.last + (this.lastSize > 0 || this.last > 0 ? 1 : 0);
  }

  /** Unread: as it was stored, or last set. */
  get(name: ChatValue): unknown {
    return this.small.get(name);
  }

  set(name: ChatValue, value: unknown): void {
    this.small.set(name, value);
    this.dirtySmall.add(name);
  }

  /** False: the message is known, or its body could not be kept. The entry is written with the next flush. */
  add(io: Io, entry: ChatEntry, record: ChatRecord): boolean {
    if (this.ids.has(entry.i) || !io.kvPut(recordKey(entry.i), JSON.stringify(record))) return false;
    entry.b = 1;
    keepRecent(this.records, entry.i, record, RECORDS_CACHED);
    const shard = this.openShard(io);
    shard.entries.push(entry);
    this.lastSize = shard.entries.length;
    this.index(entry, this.last);
    this.dirtyShards.add(this.last);
    return true;
  }

  /** Takes a message back that could not be kept whole. */
  undo(io: Io, id: string): void {
    const entry = this.live.get(id);
    const n = this.shardOf.get(id);
    if (!entry || n === undefined) return;
    const shard = this.shards.get(n);
    shard?.drop(entry);
    if (shard && n === this.last) this.lastSize = shard.entries.length;
    this.live.delete(id);
    this.shardOf.delete(id);
    this.ids.delete(id);
    this.newest.forget(entry);
    this.records.delete(id);
    io.kvPut(recordKey(id));
    this.dirtyShards.add(n);
  }

  /** The entry was changed. */
  touch({ i: id }: ChatEntry): void {
    const entry = this.live.get(id);
    const n = this.shardOf.get(id);
    if (!entry || n === undefined) return;
    this.shards.get(n)?.changed(entry);
    this.dirtyShards.add(n);
    this.newest.note(entry);
  }

  record(io: Io, id: string): ChatRecord | null {
    const cached = this.records.get(id);
    if (cached) return cached;
    if (!this.live.get(id)?.b) return null;
    const stored = parseJson(io.kvGet(recordKey(id)));
    if (!isRecord(stored) || typeof stored.b !== "string") return null;
    return { f: typeof stored.f === "string" ? stored.f : null, b: stored.b };
  }

  /** The body goes, and what is left marks the id as known. A message that was refused stays shown as that. */
  release(io: Io, id: string): void {
    const entry = this.live.get(id);
    if (!entry) return;
    if (entry.b) io.kvPut(recordKey(id));
    this.records.delete(id);
    for (const field of ["b", "u", "o", "p", "a", "l"] as const) delete entry[field];
    if (entry.w === undefined) delete entry.m;
    this.touch(entry);
    if (isFull(entry)) return;
    this.live.delete(id);
    this.shardOf.delete(id);
  }

  /** False: something was not written, and is tried again with the next flush. */
  flush(io: Io): boolean {
    if (this.unnamed !== null && io.kvPut(ACCOUNT_KEY, JSON.stringify({ u: this.unnamed }))) this.unnamed = null;
    let isKept = this.unnamed === null;
    for (const n of [...this.dirtyShards]) {
      const shard = this.shards.get(n);
      if (shard && !io.kvPut(shardKey(n), shard.json())) {
        isKept = false;
        continue;
      }
      this.dirtyShards.delete(n);
      if (shard && n !== this.last && !shard.hasFull) this.shards.delete(n);
    }
    // The small values fit where a shard does not, and say how far the server's messages are kept.
    if (!isKept) return false;
    for (const name of [...this.dirtySmall]) {
      const value = this.small.get(name);
      if (io.kvPut(valueKey(name), value === undefined ? null : JSON.stringify(value))) this.dirtySmall.delete(name);
      else isKept = false;
    }
    return isKept;
  }

  /** Deletes everything of it. The store is of no use afterwards. */
  clear(io: Io): void {
    for (const { i, b } of this.live.values()) if (b) io.kvPut(recordKey(i));
    for (let n = 0; n <= this.last; n += 1) io.kvPut(shardKey(n));
    for (const name of CHAT_VALUES) io.kvPut(valueKey(name));
    io.kvPut(ACCOUNT_KEY);
  }

  private index(entry: ChatEntry, n: number): void {
    this.ids.add(entry.i);
    this.newest.note(entry);
    if (!isFull(entry)) return;
    this.live.set(entry.i, entry);
    this.shardOf.set(entry.i, n);
  }

  /** The shard that takes the next entry. */
  private openShard(io: Io): ChatShard {
    const last = this.shards.get(this.last) ?? ChatShard.read(io.kvGet(shardKey(this.last))) ?? new ChatShard();
    const isOpen = last.entries.length < SHARD_MAX;
    if (!isOpen) this.last += 1;
    const shard = isOpen ? last : new ChatShard();
    this.shards.set(this.last, shard);
    return shard;
  }
}
