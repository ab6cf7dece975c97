// Which plan the account follows, on all its devices.
import { isRecord } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { PLAN_ID_MAX } from "../../../src/route/planRecord.ts";
import type { SyncedRecord } from "../../../src/sync/recordMerge.ts";
import type { SyncBackend } from "../../../storage/sync/recordPull.ts";
import type { RecordKind } from "../../../storage/sync/recordSync.ts";
import { openSyncedRecordDb, type SyncedRecordStore } from "../../../storage/sync/syncedRecordDb.ts";
import { AccountRecords, type OwnRecord, type OwnRecordKind } from "../records/accountRecords.ts";
import { storedRow, timeOfServer } from "../records/storedRow.ts";

/** An account has one record of it. */
const FOLLOW_ID = "plan-follow";

/**
 * One record says both that a plan is followed and that none is. Where planId is null, since is
 * null as well.
 */
export interface PlanFollowRecord extends OwnRecord {
  /** Null: none is followed. */
  readonly planId: string | null;
  /** Wall ms. */
  readonly since: number | null;
}

type FollowRow = PlanFollowRecord & SyncedRecord;

/**
 * Refuses a record with a foreign id or without proper times, but mends the rest: a planId that is
 * empty, too long or no string counts as none followed. So { planId: "", since: 5 } with good
 * times gives null for both.
 */
export function parseFollow(value: unknown): PlanFollowRecord | undefined {
  if (!isRecord(value)) return undefined;
  const { id, planId, since, createdAt, updatedAt } = value;
  if (id !== FOLLOW_ID || !isFiniteNumber(createdAt) || !isFiniteNumber(updatedAt)) return undefined;
  const isFollowed = typeof planId === "string" && planId.length >= 1 && planId.length <= PLAN_ID_MAX;
  return {
    ...{ id, createdAt, updatedAt, planId: isFollowed ? planId : null },
    since: isFollowed && isFiniteNumber(since) ? since : null,
  };
}

/**
 * Turns a row's column names and time texts into the fields that parseFollow checks. The result is
 * marked as not dirty, for it holds what the server has; only a literal true counts as deleted.
 */
function followOfServer(row: unknown): FollowRow | undefined {
  if (!isRecord(row) || typeof row.server_updated_at !== "string") return undefined;
  const follow = parseFollow({
    ...{ id: row.id, planId: row.plan_id, since: timeOfServer(row.since) },
    createdAt: timeOfServer(row.created_at),
    updatedAt: timeOfServer(row.updated_at),
  });
  return follow && { ...follow, deleted: row.deleted === true, dirty: false, owner: null, base: null };
}

const timeText = (ms: number): string => new Date(ms).toISOString();

const SYNCED: RecordKind<FollowRow> = {
  table: "plan_follow",
  columns: ["id", "plan_id", "since", "created_at", "updated_at", "deleted", "server_updated_at"],
  fromRow: followOfServer,
  // A null since has to stay null: new Date(null) would make it the start of 1970.
  toRow: ({ id, planId, since, createdAt, updatedAt, deleted }, user_id) => ({
    ...{ id, user_id, plan_id: planId, since: since === null ? null : timeText(since), deleted },
    ...{ created_at: timeText(createdAt), updated_at: timeText(updatedAt) },
  }),
  // Only the plan and its start count. Two records that differ in createdAt or updatedAt alone are
  // the same.
  isSame: (a, b) => a.planId === b.planId && a.since === b.since,
};

const FOLLOW: OwnRecordKind<PlanFollowRecord> = {
  ...{ synced: SYNCED, parse: parseFollow, isSingle: true },
  // Picks the fields by name, so that deleted, dirty, owner and base do not reach the item.
  itemOf: ({ id, planId, since, createdAt, updatedAt }) => ({ id, planId, since, createdAt, updatedAt }),
};

export interface PlanFollowOptions {
  readonly client: SyncBackend;
  readonly online?: () => boolean;
  readonly store?: SyncedRecordStore<FollowRow>;
  readonly pushDelayMs?: number;
}

/**
 * Stored values go through parseFollow as well, so the rules for a record are the same from the
 * device as from the server.
 */
export const openFollowDb = (database = "quillomarn-plan-follow"): SyncedRecordStore<FollowRow> =>
  openSyncedRecordDb<FollowRow>({ database, version: 1, normalize: (value) => storedRow(value, parseFollow) });

export class PlanFollow extends AccountRecords<PlanFollowRecord> {
  /**
   * The default database is opened only when no store is given. All other options go on to
   * AccountRecords unchanged.
   */
  constructor({ store = openFollowDb(), ...options }: PlanFollowOptions) {
    super(FOLLOW, { store, ...options });
  }

  /** Of the followed plan, which may not have come to this device yet. */
  get planId(): string | null {
    // Null both when there is no record and when the record says that none is followed.
    return this.item(FOLLOW_ID)?.planId ?? null;
  }

  /** Wall ms. */
  get since(): number | null {
    return this.item(FOLLOW_ID)?.since ?? null;
  }

  /**
   * Starting the plan that is followed already still sets a new since. KeptLeg matches on planId
   * and since, so a leg kept from the earlier start no longer applies.
   */
  start(planId: string): void {
    this.setPlan(planId);
  }

  stop(): void {
    // Without a followed plan nothing is written, so a needless stop makes no new record and no
    // newer updatedAt.
    if (this.planId !== null) this.setPlan(null);
  }

  private setPlan(planId: string | null): void {
    const now = Date.now();
    // The one record is overwritten each time, and keeps the createdAt of its first writing. since
    // and updatedAt come from the same now.
    const createdAt = this.item(FOLLOW_ID)?.createdAt ?? now;
    this.put({ id: FOLLOW_ID, planId, since: planId === null ? null : now, createdAt, updatedAt: now });
  }
}
