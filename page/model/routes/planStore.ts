// The account's plans: shown at once as they are edited, stored on this device, and the same on all its devices.
import { backoffMs } from "../../../src/backoff.ts";
import { type Plan, parsePlan } from "../../../src/route/planRecord.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { SyncBackend } from "../../../storage/sync/recordPull.ts";
import { RecordSync, type SyncStatus } from "../../../storage/sync/recordSync.ts";
import { openSyncedRecordDb, type SyncedRecordStore } from "../../../storage/sync/syncedRecordDb.ts";
import { PLAN_RECORDS, type PlanRow, storedPlanRow } from "./planRows.ts";

const RETRY_MS = { first: 2000, cap: 60_000 };

/** An edit that the device has not stored yet. */
interface Edit {
  readonly row: PlanRow;
  /** `updatedAt` of the stored version that it changes. */
  readonly over: number | undefined;
}

export interface PlanStoreOptions {
  readonly client: SyncBackend;
  readonly online?: () => boolean;
  readonly store?: SyncedRecordStore<PlanRow>;
  readonly pushDelayMs?: number;
}

export const openPlanDb = (database = "quillomarn-plans"): SyncedRecordStore<PlanRow> =>
  openSyncedRecordDb<PlanRow>({ database, version: 1, normalize: storedPlanRow });

export class PlanStore {
  private readonly store: SyncedRecordStore<PlanRow>;
  private readonly sync: RecordSync<PlanRow>;
  private readonly changes = new Listeners<void>();
  private account: string | null = null;
  private stored: ReadonlyMap<string, PlanRow> = new Map();
  /** These count already. */
  private readonly edits = new Map<string, Edit>();
  private exchanging: Promise<void> | undefined;
  private isOwed = false;
  private failures = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private shown: readonly Plan[] = [];
  /** The plans have been read once. */
  loaded = false;

  constructor({ client, online, store = openPlanDb(), pushDelayMs }: PlanStoreOptions) {
    this.store = store;
    this.sync = new RecordSync(PLAN_RECORDS, {
      ...{ store, client, onChange: () => void this.exchange(), onStatus: () => this.changes.tell() },
      ...(online && { online }),
      ...(pushDelayMs !== undefined && { pushDelayMs }),
    });
    void this.exchange();
  }

  /** In the order in which they were made. A plan that did not change stays the same object. */
  get plans(): readonly Plan[] {
    return this.shown;
  }

  get syncStatus(): SyncStatus {
    return this.sync.status;
  }

  /** The device refused to store an edit. That is tried again, but closing the page now would lose it. */
  get storeFails(): boolean {
    return this.failures > 0 && this.edits.size > 0;
  }

  plan(id: string): Plan | undefined {
    return this.shown.find((plan) => plan.id === id);
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /** Whose plans are shown: those of an account that signed out stay on the device, out of sight. */
  setAccount(account: string | null): void {
    if (account === this.account) return;
    this.account = account;
    if (account === null) this.sync.stop();
    else this.sync.start(account);
    this.show();
  }

  /** Another device of the account may have changed something. */
  heard(): void {
    this.sync.changed();
  }

  /** Resolves when the pass ends, whatever came of it. */
  syncNow(): Promise<void> {
    return this.account === null ? Promise.resolve() : this.sync.syncNow();
  }

  /** Takes a new plan or another version of one. What is no valid plan changes nothing, and answers nothing. */
  put(given: Plan): Plan | undefined {
    const before = this.rowOf(given.id);
    const updatedAt = before ? Math.max(given.updatedAt, before.updatedAt + 1) : given.updatedAt;
    const plan = parsePlan({ ...given, updatedAt });
    if (!plan) return undefined;
    this.write([{ ...plan, deleted: false, ...this.marksOf(before) }]);
    return this.plan(plan.id);
  }

  remove(ids: readonly string[]): void {
    const now = Date.now();
    const rows = ids.flatMap((id) => {
      const row = this.rowOf(id);
      const updatedAt = Math.max(now, (row?.updatedAt ?? 0) + 1);
      return row && !row.deleted ? [{ ...row, updatedAt, deleted: true, ...this.marksOf(row) }] : [];
    });
    if (rows.length > 0) this.write(rows);
  }

  close(): void {
    clearTimeout(this.retry);
    this.sync.stop();
  }

  private marksOf(before: PlanRow | undefined): Pick<PlanRow, "dirty" | "owner" | "base"> {
    return { dirty: true, owner: this.account, base: before?.base ?? null };
  }

  private rowOf(id: string): PlanRow | undefined {
    return this.edits.get(id)?.row ?? this.stored.get(id);
  }

  private write(rows: readonly PlanRow[]): void {
    for (const row of rows) {
      const before = this.edits.get(row.id);
      this.edits.set(row.id, { row, over: before ? before.over : this.stored.get(row.id)?.updatedAt });
    }
    this.show();
    void this.exchange();
  }

  /** Stores what is not stored yet and reads all the rest, one after the other: an older reading never hides an edit. */
  private exchange(): Promise<void> {
    this.isOwed = true;
    this.exchanging ??= this.exchangeAll().finally(() => {
      this.exchanging = undefined;
    });
    return this.exchanging;
  }

  private async exchangeAll(): Promise<void> {
    clearTimeout(this.retry);
    while (this.isOwed) {
      this.isOwed = false;
      const edits = [...this.edits.values()];
      try {
        this.stored = await this.store.transact((records) => storeEdits(edits, records));
      } catch (error) {
        console.warn("routes: load failed", error);
        this.failures += 1;
        this.retry = setTimeout(() => void this.exchange(), backoffMs(this.failures, RETRY_MS.first, RETRY_MS.cap));
        this.changes.tell();
        return;
      }
      for (const { row } of edits) this.hasStored(row);
      this.failures = 0;
      this.loaded = true;
      this.show();
      if (edits.length > 0) this.sync.changed();
    }
  }

  private hasStored(row: PlanRow): void {
    const latest = this.edits.get(row.id);
    if (latest?.row === row) this.edits.delete(row.id);
    else if (latest) this.edits.set(row.id, { ...latest, over: row.updatedAt });
  }

  private show(): void {
    const known = new Map(this.shown.map((plan) => [plan.id, plan]));
    const rows = new Map(this.stored);
    for (const { row } of this.edits.values()) rows.set(row.id, row);
    this.shown = [...rows.values()]
      .filter(({ deleted, owner }) => !deleted && (owner === null || owner === this.account))
      .sort((a, b) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1))
      .map((row) => {
        const before = known.get(row.id);
        return before?.updatedAt === row.updatedAt ? before : planOf(row);
      });
    this.changes.tell();
  }
}

const planOf = ({ id, name, graph, notes, source, createdAt, updatedAt }: PlanRow): Plan => ({
  ...{ id, name, graph, notes, source, createdAt, updatedAt },
});

function storeEdits(edits: readonly Edit[], records: ReadonlyMap<string, PlanRow>) {
  const result = new Map(records);
  const put: PlanRow[] = [];
  const drop: string[] = [];
  for (const { row, over } of edits) {
    // No account has ever heard of it.
    if (row.deleted && row.owner === null) {
      drop.push(row.id);
      result.delete(row.id);
      continue;
    }
    // An edit of an older version, whose place another device's took meanwhile, keeps its own mark: the sync then finds
    // both, and loses neither.
    const held = records.get(row.id);
    const stored = held && held.updatedAt === over ? { ...row, base: held.base } : row;
    put.push(stored);
    result.set(row.id, stored);
  }
  return { put, drop, result };
}
