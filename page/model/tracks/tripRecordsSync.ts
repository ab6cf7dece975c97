// Keeps the tracks on this device and the account's records of them the same, in both directions.
import { stableStringify } from "../../../src/canonicalText.ts";
import { isRecord, parseJson } from "../../../src/json.ts";
import type { TrackMeta } from "../../../src/track/trackFix.ts";
import {
  type ListedTrack,
  parseTripRecord,
  reconcileTrips,
  remoteTrack,
  stampAfter,
  type TripRecord,
  type TripSummary,
  tripFromRow,
  tripSignature,
  tripToRow,
} from "../../../src/track/tripRecord.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { SyncBackend } from "../../../storage/sync/recordPull.ts";
import { type RecordKind, RecordSync, type SyncStatus } from "../../../storage/sync/recordSync.ts";
import { openSyncedRecordDb, type SyncedRecordStore } from "../../../storage/sync/syncedRecordDb.ts";

export const TRIP_RECORDS: RecordKind<TripRecord> = {
  table: "trips",
  columns: [
    ...["id", "start_ms", "end_ms", "updated_at", "device_id", "vessel_id", "name", "gaps", "hidden_at"],
    ...["metres", "seconds", "sketch", "derived_digest", "server_updated_at"],
  ],
  fromRow: tripFromRow,
  toRow: tripToRow,
  // contentOf is declared further down, which works because this function is only called once the
  // module has loaded.
  isSame: (a, b) => contentOf(a) === contentOf(b),
};

/**
 * Joins the signature with the summary, its digest and the device, so a new sketch alone already
 * makes two records differ.
 */
const contentOf = (record: TripRecord): string => {
  const { metres, seconds, sketch, digest, deviceId } = record;
  return stableStringify({ of: tripSignature(record), metres, seconds, sketch, digest, deviceId });
};

export const openTripDb = (database = "quillomarn-trips"): SyncedRecordStore<TripRecord> =>
  openSyncedRecordDb<TripRecord>({ database, version: 1, normalize: parseTripRecord });

export interface TripRecordsHost {
  readonly device: () => string | null;
  readonly loaded: () => boolean;
  /** The account's own tracks on this device. */
  readonly metas: () => readonly TrackMeta[];
  /** Nothing was recorded along it. */
  readonly isEmpty: (meta: TrackMeta) => Promise<boolean>;
  /** Takes over what another device changed of a track here. */
  readonly apply: (metas: readonly TrackMeta[]) => Promise<void>;
}

export interface TripRecordsOptions {
  readonly client: SyncBackend;
  readonly online?: () => boolean;
  readonly store?: SyncedRecordStore<TripRecord>;
  readonly pushDelayMs?: number;
}

/**
 * Three things meet here: the host's tracks, the records in the store, and RecordSync, which
 * carries records between the store and the backend. compare brings tracks and records together,
 * while edit changes a stored record directly. Both then show the new set, and tell RecordSync if
 * they wrote records. Readers get their answers from known, which is replaced as a whole and not
 * changed in place.
 */
export class TripRecordsSync {
  private readonly host: TripRecordsHost;
  private readonly store: SyncedRecordStore<TripRecord>;
  private readonly sync: RecordSync<TripRecord>;
  private readonly changes = new Listeners<void>();
  private account: string | null = null;
  private known: ReadonlyMap<string, TripRecord> = new Map();
  /** Of the tracks here, as they were last compared. */
  private picture = "";
  /**
   * The end of the queue of compares. It never rejects, so the next one can always be hung on to
   * it.
   */
  private work: Promise<void> = Promise.resolve();

  constructor(host: TripRecordsHost, { client, online, store = openTripDb(), pushDelayMs }: TripRecordsOptions) {
    this.host = host;
    this.store = store;
    this.sync = new RecordSync(TRIP_RECORDS, {
      ...{ store, client, onStatus: () => this.changes.tell() },
      // Forced, because the records changed while the tracks here may still match the picture.
      onChange: () => void this.reconcile(true).catch((error) => console.warn("saved rows: not reconciled", error)),
      ...(online && { online }),
      ...(pushDelayMs !== undefined && { pushDelayMs }),
    });
  }

  get status(): SyncStatus {
    return this.sync.status;
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /**
   * The same account again changes nothing. With another one the former records vanish at once,
   * before the compare fills in the new ones.
   */
  setAccount(account: string | null): void {
    if (account === this.account) return;
    this.account = account;
    this.show(new Map());
    if (account === null) this.sync.stop();
    else this.sync.start(account);
    void this.reconcile(true).catch((error) => console.warn("saved rows: not reconciled", error));
  }

  /** Another device of the account may have changed something. */
  heard(): void {
    this.sync.changed();
  }

  syncNow(): Promise<void> {
    return this.account === null ? Promise.resolve() : this.sync.syncNow();
  }

  /** The account has what changed until now, if `status` is "synced" then. */
  async sendAll(): Promise<void> {
    // Turns changes of the tracks into records first, so that they are among what is sent. If the
    // compare fails, the caller gets the error and sendAll is not reached.
    await this.reconcile(true);
    if (this.account !== null) await this.sync.sendAll();
  }

  /**
   * Also finds records that are deleted, hidden or of tracks on this device, all of which remote
   * leaves out.
   */
  byId(id: string): TripRecord | undefined {
    return this.known.get(id);
  }

  /** The tracks of the account's other devices. */
  get remote(): readonly ListedTrack[] {
    const here = new Set(this.host.metas().map(({ id }) => id));
    const isShown = ({ id, deleted, hiddenAt }: TripRecord) => !deleted && hiddenAt === null && !here.has(id);
    return [...this.known.values()].filter(isShown).map(remoteTrack);
  }

  /** Compares everything; without `force` only when the tracks here changed. One after the other. */
  reconcile(force = false): Promise<void> {
    const run = this.work.then(() => this.compare(force));
    // The queue goes on after a failure, while the caller still gets the rejection through run.
    this.work = run.catch(() => undefined);
    return run;
  }

  private async compare(force: boolean): Promise<void> {
    // Held for the whole run, because this.account may change during the waits below.
    const { account, host } = this;
    if (account === null) return;
    const device = host.device();
    // Before the tracks are loaded, a missing one cannot be told from one that was never here. So
    // the stored records are shown, but nothing is compared or written.
    if (device === null || !host.loaded()) {
      this.show(await this.store.transact((records) => ({ result: ownOf(records, account) })));
      return;
    }
    const metas = host.metas();
    // Only these fields count: a new name gives another text and so a compare, a change elsewhere
    // in a track does not. The account is part of it, so the same list under another account is
    // not taken as compared.
    const picture = JSON.stringify([
      account,
      metas.map(({ id, start, end, name, gaps, deleted }) => [id, start, end, name, gaps, deleted]),
    ]);
    if (!force && picture === this.picture) return;
    const kept = await this.store.transact((records) => ({ result: ownOf(records, account) }));
    const unknown = metas.filter(({ id, deleted }) => !deleted && !kept.has(id));
    const empty = new Set<string>();
    // Asked before the second transaction, whose callback does not wait for anything. Only tracks
    // without a record are asked about, so a long list of known ones costs nothing here.
    for (const meta of unknown) if (await host.isEmpty(meta)) empty.add(meta.id);
    // Each account has its own entry, so what was agreed is still there when an account comes back
    // to this device.
    const key = `seen:${account}`;
    const { apply, known, owes } = await this.store.transact((records, meta) => {
      const agreed = readAgreed(meta.get(key));
      const found = reconcileTrips({ account, device, metas, empty, records, agreed, now: Date.now() });
      // Laying the new records over a copy of the old ones gives the result without reading the
      // store again.
      const after = new Map(records);
      for (const record of found.put) after.set(record.id, record);
      const text = JSON.stringify(Object.fromEntries(found.agreed));
      return {
        put: found.put,
        ...(text !== meta.get(key) && { meta: { [key]: text } }),
        result: { apply: found.apply, known: ownOf(after, account), owes: found.put.length > 0 },
      };
    });
    // What was written belongs to the former account and stays in the store, but it must not reach
    // the tracks or the list of the account that came in meanwhile.
    if (account !== this.account) return;
    if (apply.length > 0) await host.apply(apply);
    // One without a position yet is looked at again.
    this.picture = empty.size > 0 ? "" : picture;
    this.show(known);
    if (owes) this.sync.changed();
  }

  private show(known: ReadonlyMap<string, TripRecord>): void {
    this.known = known;
    this.changes.tell();
  }

  // Edits of records whose tracks are not here

  rename(id: string, name: string): Promise<void> {
    return this.edit(id, () => ({ name }));
  }

  /**
   * remote lists a record only while hiddenAt is null, so showing it again clears the time.
   */
  setHidden(id: string, isHidden: boolean): Promise<void> {
    return this.edit(id, () => ({ hiddenAt: isHidden ? Date.now() : null }));
  }

  /** A summary that is final stays. */
  paint(id: string, summary: TripSummary): Promise<void> {
    return this.edit(id, ({ digest }) => (digest === null ? summary : {}));
  }

  /**
   * Reads and writes in one transaction, so the change builds on the record as it is stored. A
   * record that is missing or another account's is left alone, and no listener is told.
   */
  private async edit(id: string, change: (record: TripRecord) => Partial<TripRecord>): Promise<void> {
    const { account } = this;
    if (account === null) return;
    const known = await this.store.transact((records) => {
      const record = records.get(id);
      if (!record || (record.owner !== null && record.owner !== account)) return { result: null };
      // Spread last, so no change can override these three. A record without an owner becomes the
      // account's with its first edit.
      const stamp = { updatedAt: stampAfter(record.updatedAt, Date.now()), dirty: true, owner: account };
      const edited = { ...record, ...change(record), ...stamp };
      return { put: [edited], result: ownOf(new Map(records).set(id, edited), account) };
    });
    // After a change of account the edit stays stored, but is not shown to the new one.
    if (!known || account !== this.account) return;
    this.show(known);
    this.sync.changed();
  }
}

/**
 * Records without an owner count for whoever is signed in: of the owners null, a and b, account a
 * gets the first two.
 */
const ownOf = (records: ReadonlyMap<string, TripRecord>, account: string): ReadonlyMap<string, TripRecord> =>
  new Map([...records].filter(([, { owner }]) => owner === null || owner === account));

/**
 * Text that holds no object gives an empty map, and values other than strings are dropped:
 * {"a":"x","b":1} leaves only a.
 */
function readAgreed(text: string | undefined): ReadonlyMap<string, string> {
  const stored = parseJson(text);
  const entries = isRecord(stored) ? Object.entries(stored) : [];
  return new Map(entries.filter((entry): entry is [string, string] => typeof entry[1] === "string"));
}
