// What the user made of one kind, such as plans: shown at once as it is edited, stored on this device, and the same on all
// devices of the account.
import { backoffMs } from "../../../src/backoff.ts";
import type { SyncedRecord } from "../../../src/sync/recordMerge.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { SyncBackend } from "../../../storage/sync/recordPull.ts";
import { type RecordKind, RecordSync, type SyncStatus } from "../../../storage/sync/recordSync.ts";
import type { SyncedRecordStore } from "../../../storage/sync/syncedRecordDb.ts";

const RETRY_MS = { first: 2000, cap: 60_000 };

/** What every record of the user has. */
export interface OwnRecord {
  readonly id: string;
  /** Wall ms. */
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface OwnRecordKind<Item extends OwnRecord> {
  readonly synced: RecordKind<Item & SyncedRecord>;
  /** Nothing for what is no valid record. */
  readonly parse: (value: unknown) => Item | undefined;
  /** Without what the sync knows of it. */
  readonly itemOf: (row: Item & SyncedRecord) => Item;
  /** One for each account: another account's has no place beside it on this device. */
  readonly isSingle?: true;
}

export interface AccountRecordsOptions<Item extends OwnRecord> {
  readonly client: SyncBackend;
  readonly store: SyncedRecordStore<Item & SyncedRecord>;
  readonly online?: () => boolean;
  readonly pushDelayMs?: number;
}

/** An edit that the device has not stored yet. */
interface Edit<Row> {
  readonly row: Row;
  /** `updatedAt` of the stored version that it changes. */
  readonly over: number | undefined;
}

export class AccountRecords<Item extends OwnRecord> {
  private readonly kind: OwnRecordKind<Item>;
  private readonly store: SyncedRecordStore<Item & SyncedRecord>;
  private readonly sync: RecordSync<Item & SyncedRecord>;
  protected readonly changes = new Listeners<void>();
  private readonly arrivals = new Listeners<readonly Item[]>();
  private account: string | null = null;
  private isSignedIn = false;
  private stored: ReadonlyMap<string, Item & SyncedRecord> = new Map();
  /** These count already. */
  private readonly edits = new Map<string, Edit<Item & SyncedRecord>>();
  private exchanging: Promise<void> | undefined;
  private isOwed = false;
  private failures = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private shown: readonly Item[] = [];
  private byId: ReadonlyMap<string, Item> = new Map();
  private shownRows: ReadonlyMap<string, Item & SyncedRecord> = new Map();
  /** They have been read once. */
  loaded = false;

  constructor(kind: OwnRecordKind<Item>, { client, online, store, pushDelayMs }: AccountRecordsOptions<Item>) {
    this.kind = kind;
    this.store = store;
    this.sync = new RecordSync(kind.synced, {
      ...{ store, client, onChange: () => void this.exchange(), onStatus: () => this.changes.tell() },
      ...(online && { online }),
      ...(pushDelayMs !== undefined && { pushDelayMs }),
    });
    void this.exchange();
  }

  /** In the order in which they were made. One that did not change stays the same object. */
  get items(): readonly Item[] {
    return this.shown;
  }

  get syncStatus(): SyncStatus {
    return this.sync.status;
  }

  /** The device refused to store an edit. That is tried again, but closing the page now would lose it. */
  get storeFails(): boolean {
    return this.failures > 0 && this.edits.size > 0;
  }

  item(id: string): Item | undefined {
    return this.byId.get(id);
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /** New ones that others brought into the account: another device, or an assistant. Each is told once. */
  onArrived(hear: (items: readonly Item[]) => void): Release {
    return this.arrivals.add(hear);
  }

  /**
   * Whose records are shown: those of an account that signed out stay on the device, out of sight. One whose sign-in merely
   * ended keeps its own, and they are synced once it is signed in again.
   */
  setAccount(account: string | null, isSignedIn = account !== null): void {
    if (account === this.account && isSignedIn === this.isSignedIn) return;
    this.account = account;
    this.isSignedIn = isSignedIn;
    if (account === null || !isSignedIn) this.sync.stop();
    else void this.startSync(account);
    this.show();
  }

  private async startSync(account: string): Promise<void> {
    const warn = (error: unknown) => console.warn(`${this.kind.synced.table}: another account's stays`, error);
    if (this.kind.isSingle) await dropOthers(this.store, account).catch(warn);
    if (account === this.account && this.isSignedIn) this.sync.start(account);
  }

  /** Another device of the account may have changed something. */
  heard(): void {
    this.sync.changed();
  }

  /** Resolves when the pass ends, whatever came of it. */
  syncNow(): Promise<void> {
    return this.account === null ? Promise.resolve() : this.sync.syncNow();
  }

  /** Takes a new one, another version of one, or one back that was removed. What is not valid changes nothing. */
  put(given: Item): Item | undefined {
    return this.putAll([given])[0];
  }

  /** Answers those that are valid. */
  putAll(given: readonly Item[]): readonly Item[] {
    const rows = given.flatMap((one) => {
      const before = this.rowOf(one.id);
      const updatedAt = before ? Math.max(one.updatedAt, before.updatedAt + 1) : one.updatedAt;
      const item = this.kind.parse({ ...one, updatedAt });
      return item ? [{ ...item, deleted: false, ...this.syncFieldsOf(before) }] : [];
    });
    if (rows.length > 0) this.write(rows);
    return rows.flatMap(({ id }) => this.item(id) ?? []);
  }

  remove(ids: readonly string[]): void {
    const now = Date.now();
    const rows = ids.flatMap((id) => {
      const row = this.rowOf(id);
      const updatedAt = Math.max(now, (row?.updatedAt ?? 0) + 1);
      return row && !row.deleted ? [{ ...row, updatedAt, deleted: true, ...this.syncFieldsOf(row) }] : [];
    });
    if (rows.length > 0) this.write(rows);
  }

  close(): void {
    clearTimeout(this.retry);
    this.sync.stop();
  }

  private syncFieldsOf(before: SyncedRecord | undefined): Pick<SyncedRecord, "dirty" | "owner" | "base"> {
    return { dirty: true, owner: this.account, base: before?.base ?? null };
  }

  private rowOf(id: string): (Item & SyncedRecord) | undefined {
    return this.edits.get(id)?.row ?? this.stored.get(id);
  }

  private write(rows: readonly (Item & SyncedRecord)[]): void {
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
      const before = this.loaded ? this.stored : null;
      try {
        this.stored = await this.store.transact((records) => storeEdits(edits, records));
      } catch (error) {
        console.warn(`${this.kind.synced.table}: load failed`, error);
        this.failures += 1;
        this.retry = setTimeout(() => void this.exchange(), backoffMs(this.failures, RETRY_MS.first, RETRY_MS.cap));
        this.changes.tell();
        return;
      }
      for (const { row } of edits) this.hasStored(row);
      this.failures = 0;
      this.loaded = true;
      this.show();
      const isOurs = new Set(edits.map(({ row }) => row.id));
      const arrived = before ? this.shown.filter(({ id }) => !before.has(id) && !isOurs.has(id)) : [];
      // One that is made here meanwhile is not stored yet.
      const news = arrived.filter(({ id }) => this.stored.has(id));
      if (news.length > 0) this.arrivals.tell(news);
      if (edits.length > 0) this.sync.changed();
    }
  }

  private hasStored(row: Item & SyncedRecord): void {
    const latest = this.edits.get(row.id);
    if (latest?.row === row) this.edits.delete(row.id);
    else if (latest) this.edits.set(row.id, { ...latest, over: row.updatedAt });
  }

  private show(): void {
    const known = this.byId;
    const before = this.shownRows;
    const rows = new Map(this.stored);
    for (const { row } of this.edits.values()) rows.set(row.id, row);
    this.shown = [...rows.values()]
      .filter(({ deleted, owner }) => !deleted && (owner === null || owner === this.account))
      .sort((a, b) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1))
      .map((row) => (this.isAsBefore(row, before.get(row.id)) && known.get(row.id)) || this.kind.itemOf(row));
    this.byId = new Map(this.shown.map((item) => [item.id, item]));
    this.shownRows = rows;
    this.changes.tell();
  }

  /** Two devices may have written in the same millisecond: then the time alone says nothing. */
  private isAsBefore(row: Item & SyncedRecord, before: (Item & SyncedRecord) | undefined): boolean {
    if (row.updatedAt !== before?.updatedAt) return false;
    return row === before || row.dirty === before.dirty || this.kind.synced.isSame(row, before);
  }
}

async function dropOthers<Row extends SyncedRecord>(store: SyncedRecordStore<Row>, account: string): Promise<void> {
  await store.transact((records) => {
    const others = [...records.values()].filter(({ owner }) => owner !== null && owner !== account);
    return { put: [], drop: others.map(({ id }) => id), result: undefined };
  });
}

function storeEdits<Row extends SyncedRecord>(edits: readonly Edit<Row>[], records: ReadonlyMap<string, Row>) {
  const result = new Map(records);
  const put: Row[] = [];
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
