// Keeps one kind of an account's records the same on all its devices: pushes what changed here, pulls what changed there.
import { backoffMs } from "../../src/backoff.ts";
import { isRecord } from "../../src/json.ts";
import {
  type Merged,
  type MergeRules,
  mergePulledRows,
  mergePushedRows,
  type SyncedRecord,
} from "../../src/sync/recordMerge.ts";
import { answeredRows, type PullMark, pullPage, type RecordTable, type SyncBackend, SyncError } from "./recordPull.ts";
import type { SyncedRecordStore } from "./syncedRecordDb.ts";

export type SyncStatus = "signedOut" | "offline" | "syncing" | "synced" | "failed";

export interface RecordKind<Row extends SyncedRecord> extends RecordTable<Row>, MergeRules<Row> {
  readonly toRow: (record: Row, account: string) => object;
}

export interface RecordSyncOptions<Row extends SyncedRecord> {
  readonly store: SyncedRecordStore<Row>;
  readonly client: SyncBackend;
  /** Records changed that the user sees. */
  readonly onChange?: () => void;
  readonly onStatus?: (status: SyncStatus) => void;
  readonly online?: () => boolean;
  readonly pushDelayMs?: number;
  /** Run for the account around each pass. One that throws fails the pass. */
  readonly beforePush?: (account: string) => Promise<void>;
  readonly afterPull?: (account: string) => Promise<void>;
  /** Whether a record may be pushed only after `beforePush`. Without it, every record waits for that. */
  readonly needsBefore?: (record: Row) => boolean;
}

const PUSH_DELAY_MS = 1500;
/** A push ends at whichever comes first: the server refuses what is longer than 2 MiB, and a conflict sends two versions. */
const PUSH_BATCH = 100;
const PUSH_CHARACTERS = 512 * 1024;
const RETRY_MS = { first: 5000, cap: 300_000 };

export class RecordSync<Row extends SyncedRecord> {
  private readonly kind: RecordKind<Row>;
  private readonly options: RecordSyncOptions<Row>;
  private account: string | null = null;
  private pass: Promise<void> | undefined;
  /** Something changed while a pass ran. */
  private isOwed = false;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private failures = 0;
  /** Versions that went to the server and may stand there, though no answer came: they are no conflict. */
  private readonly sent = new Set<string>();
  /** Since the page opened: whatever this device could not read any more has come again. */
  private hasPulled = false;
  status: SyncStatus = "signedOut";

  constructor(kind: RecordKind<Row>, options: RecordSyncOptions<Row>) {
    this.kind = kind;
    this.options = options;
  }

  /** For the account that is signed in; another one takes its place. */
  start(account: string): void {
    if (account === this.account) return;
    this.stop();
    this.account = account;
    void this.syncNow();
  }

  stop(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.account = null;
    this.failures = 0;
    this.isOwed = false;
    this.setStatus("signedOut");
  }

  /** A record changed on this device: it is pushed soon. */
  changed(): void {
    if (this.account === null) return;
    this.isOwed = true;
    if (!this.pass) this.later(this.options.pushDelayMs ?? PUSH_DELAY_MS);
  }

  /** Resolves when the pass ends, whatever came of it: `status` tells. */
  syncNow(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.pass ??= this.run().finally(() => {
      this.pass = undefined;
      if (this.isOwed && this.status === "synced") this.later(this.options.pushDelayMs ?? PUSH_DELAY_MS);
    });
    return this.pass;
  }

  /** Like `syncNow`, but what changed until now has gone out: a pass that runs already may have begun without it. */
  async sendAll(): Promise<void> {
    await this.syncNow();
    if (this.isOwed && this.status === "synced") await this.syncNow();
  }

  private later(delayMs: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.syncNow(), delayMs);
  }

  private setStatus(status: SyncStatus): void {
    if (status === this.status) return;
    this.status = status;
    this.options.onStatus?.(status);
  }

  private async run(): Promise<void> {
    const { account, options } = this;
    if (account === null) return;
    if (options.online?.() === false) {
      this.setStatus("offline");
      return;
    }
    this.setStatus("syncing");
    this.isOwed = false;
    try {
      await this.push(account);
      await this.pull(account);
      await options.afterPull?.(account);
      this.checkAccount(account);
      if (!this.isOwed) this.sent.clear();
      this.failures = 0;
      this.setStatus("synced");
    } catch (error) {
      // Another account's pass took over, or none.
      if (this.account !== account) {
        if (this.account !== null) this.later(0);
        return;
      }
      console.warn(`sync of ${this.kind.table} failed`, error);
      this.failures += 1;
      this.setStatus(options.online?.() === false ? "offline" : "failed");
      this.later(backoffMs(this.failures, RETRY_MS.first, RETRY_MS.cap));
    }
  }

  private checkAccount(account: string): void {
    if (this.account !== account) throw new Error("sync stopped");
  }

  // Pushing

  private async push(account: string): Promise<void> {
    const { store, beforePush, needsBefore } = this.options;
    const isOurs = ({ dirty, owner }: Row) => dirty && (owner === null || owner === account);
    const dirty = await store.transact((records) => ({ result: [...records.values()].filter(isOurs) }));
    if (beforePush && dirty.some(needsBefore ?? (() => true))) await beforePush(account);
    for (const batch of batchesOf(dirty)) {
      this.checkAccount(account);
      await this.pushBatch(batch, account);
    }
  }

  private async pushBatch(batch: readonly Row[], account: string): Promise<void> {
    const { kind } = this;
    const { store, client } = this.options;
    const server = kind.copy ? await this.serverRows(batch, account) : new Map<string, Row>();
    const list = await store.transact((records) => {
      const { put, list: toPush } = mergePushedRows(kind, batch, records, server, account);
      return { put, result: toPush };
    });
    for (const record of list) this.sent.add(versionOf(record));
    const answer = await client.insert(
      kind.table,
      list.map((record) => kind.toRow(record, account)),
    );
    const answered = answeredRows(answer, "push");
    await this.merge(
      answered.flatMap((row) => kind.fromRow(row) ?? []),
      account,
    );
    const held = new Set(answered.map((row) => (isRecord(row) ? row.id : null)));
    // Taken for sent, it would stand as synced, and not be tried again.
    if (list.some(({ id }) => !held.has(id))) throw new SyncError("push", 200, "rows missing");
  }

  /** What others may have changed. */
  private async serverRows(batch: readonly Row[], account: string): Promise<Map<string, Row>> {
    const { table, columns, fromRow } = this.kind;
    const ids = batch.map(({ id }) => id);
    const where = [["user_id", "eq", account] as const, ["id", "in", ids] as const];
    const answer = await this.options.client.select(table, { columns, where });
    const rows = answeredRows(answer, "push").flatMap((row) => fromRow(row) ?? []);
    return new Map(rows.filter((row) => !this.sent.has(versionOf(row))).map((row) => [row.id, row]));
  }

  // Pulling

  private async pull(account: string): Promise<void> {
    const key = `pulled:${account}`;
    const at = await this.options.store.transact((_, meta, unreadable = 0) => ({
      result: unreadable > 0 && !this.hasPulled ? undefined : meta.get(key),
    }));
    let mark: PullMark | null = at === undefined ? null : { at };
    for (;;) {
      this.checkAccount(account);
      const { rows, last, next } = await pullPage(this.kind, this.options.client, account, mark);
      this.checkAccount(account);
      await this.merge(rows, account, last === null ? {} : { [key]: last });
      if (!next) break;
      mark = next;
    }
    this.hasPulled = true;
  }

  private async merge(rows: readonly Row[], account: string, meta: Record<string, string> = {}): Promise<void> {
    const { changed, copied } = await this.options.store.transact((records) => {
      const merged: Merged<Row> = mergePulledRows(this.kind, records, rows, account);
      return { ...merged.change, meta, result: merged };
    });
    if (changed) this.options.onChange?.();
    // The copy belongs to the account too.
    if (copied) this.isOwed = true;
  }
}

function batchesOf<Row>(rows: readonly Row[]): readonly (readonly Row[])[] {
  const batches: Row[][] = [];
  let [batch, size] = [[] as Row[], 0];
  for (const row of rows) {
    const length = JSON.stringify(row).length;
    if (batch.length === 0 || batch.length === PUSH_BATCH || size + length > PUSH_CHARACTERS) {
      [batch, size] = [[], 0];
      batches.push(batch);
    }
    batch.push(row);
    size += length;
  }
  return batches;
}

const versionOf = ({ id, updatedAt }: SyncedRecord): string => `${updatedAt} ${id}`;
