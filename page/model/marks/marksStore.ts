// The account's marks.
import { type Mark, parseMark } from "../../../src/route/mark.ts";
import type { SyncBackend } from "../../../storage/sync/recordPull.ts";
import { openSyncedRecordDb, type SyncedRecordStore } from "../../../storage/sync/syncedRecordDb.ts";
import { AccountRecords, type OwnRecordKind } from "../records/accountRecords.ts";
import { storedRow } from "../records/storedRow.ts";
import { MARK_RECORDS, type SyncedMark } from "./markRows.ts";

/**
 * The account's marks are kept by AccountRecords, which gets the table's conversions and the
 * device's database from here. Reading goes through its items; each change builds a new mark with
 * a fresh updatedAt and hands it to put or putAll. Marks are not altered in place, and deleting a
 * plan only loosens its marks from it.
 */
export interface MarksStoreOptions {
  readonly client: SyncBackend;
  readonly online?: () => boolean;
  readonly store?: SyncedRecordStore<SyncedMark>;
  readonly pushDelayMs?: number;
}

const MARKS: OwnRecordKind<Mark> = {
  synced: MARK_RECORDS,
  parse: parseMark,
  // Drops the sync's own fields, such as dirty and base, so that users of the store get plain
  // marks.
  itemOf: ({ id, name, note, lat, lon, icon, planId, createdAt, updatedAt }) => ({
    ...{ id, name, note, lat, lon, icon, planId, createdAt, updatedAt },
  }),
};

export const openMarkDb = (database = "quillomarn-marks"): SyncedRecordStore<SyncedMark> =>
  openSyncedRecordDb<SyncedMark>({ database, version: 1, normalize: (value) => storedRow(value, parseMark) });

export class MarksStore extends AccountRecords<Mark> {
  /**
   * The default database is opened only when no store is given.
   */
  constructor({ store = openMarkDb(), ...options }: MarksStoreOptions) {
    super(MARKS, { store, ...options });
  }

  /** In the order in which they were made. A mark that did not change stays the same object. */
  get marks(): readonly Mark[] {
    return this.items;
  }

  /** Changes some of its fields. */
  change(id: string, fields: Partial<Pick<Mark, "name" | "note" | "icon" | "planId" | "lat" | "lon">>): void {
    const mark = this.item(id);
    // An unknown id changes nothing. Fields that are left out keep their values, and updatedAt
    // comes last so that it is the time of this change.
    if (mark) this.put({ ...mark, ...fields, updatedAt: Date.now() });
  }

  marksOf(planId: string): readonly Mark[] {
    return this.items.filter((mark) => mark.planId === planId);
  }

  /** Their plans are deleted; the marks stay. */
  leavePlans(planIds: readonly string[]): void {
    const left = this.items.filter(({ planId }) => planId !== null && planIds.includes(planId));
    // One time for all of them, as they leave in one step.
    const now = Date.now();
    this.putAll(left.map((mark) => ({ ...mark, planId: null, updatedAt: now })));
  }
}
