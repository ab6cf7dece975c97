// The vessels as the sync engine sees them: which exist, and which are archived or removed. Their settings go their own way.
import type { SyncedRecord } from "../../sync/recordMerge.ts";
import { withFields } from "./vessel.ts";
import { timeOf, type VesselsState } from "./vesselsState.ts";

export interface VesselRow extends SyncedRecord {
  readonly createdAt: 0;
  readonly archived: boolean;
  /** She is no longer one of the account's. */
  readonly removed: boolean;
  readonly deleted: false;
}

export interface VesselRowUpdate<Result> {
  readonly put?: readonly VesselRow[];
  readonly drop?: readonly string[];
  readonly meta?: Readonly<Record<string, string>>;
  readonly result: Result;
}

export function keptRows(state: VesselsState): ReadonlyMap<string, VesselRow> {
  const ids = new Set([...state.vessels.map(({ id }) => id), ...state.rows.keys()]);
  const rows = new Map<string, VesselRow>();
  for (const id of ids) {
    const vessel = state.get(id);
    // After a restart the lock alone tells of a captain's boat, until the crew is heard.
    if (vessel && (id === state.generatedId || id === state.lockId || state.crewForbids(id))) continue;
    const row = state.rows.get(id);
    const dirty = row ? row.held === undefined && row.dirty : true;
    const updatedAt = row ? timeOf(row.held ?? row.updatedAt) : state.options.now();
    rows.set(id, {
      id,
      createdAt: 0,
      updatedAt,
      archived: (vessel ? vessel.archived : row?.archived) ?? false,
      removed: vessel ? row?.held !== undefined : (row?.deleted ?? false),
      deleted: false,
      dirty,
      owner: row?.owner ?? null,
      base: dirty ? null : updatedAt,
    });
  }
  return rows;
}

export function applyRows<Result>(state: VesselsState, { put, drop, meta, result }: VesselRowUpdate<Result>): Result {
  for (const row of put ?? []) applyRow(state, row);
  if (drop?.length) {
    const gone = new Set(drop);
    state.rows = new Map([...state.rows].filter(([id]) => !gone.has(id)));
  }
  if (meta) state.cursors = new Map([...state.cursors, ...Object.entries(meta)]);
  return result;
}

/** Whether a vessel has a version to push that she had not before. */
export const owesMore = (before: VesselsState["rows"], after: VesselsState["rows"]): boolean =>
  before !== after &&
  [...after].some(([id, { dirty, updatedAt }]) => {
    const old = before.get(id);
    return dirty && !(old?.dirty && old.updatedAt === updatedAt);
  });

function applyRow(state: VesselsState, { id, updatedAt: ms, archived, removed, dirty, owner }: VesselRow): void {
  if (state.generatedId === id) state.generatedId = null;
  const vessel = state.get(id);
  const isAboard = vessel !== undefined && (vessel.crew !== undefined || state.crewHolds(id));
  const isPutAway = archived && !isAboard;
  // Who is aboard has her in use: the account's other devices are to hear so.
  const isInUse = archived && isAboard && !removed;
  const updatedAt = isInUse ? inUseSince(state, id, ms) : new Date(ms).toISOString();
  if (removed && !dirty && vessel) {
    if (id === state.activeId || isAboard) {
      // She is in use: she goes when she no longer is.
      state.setRow(id, { owner, held: updatedAt });
      return;
    }
    state.remove(id);
  } else if (vessel && isPutAway !== (vessel.archived ?? false)) {
    state.put(withFields(vessel, { archived: isPutAway || undefined }));
  }
  const isListed = state.get(id) !== undefined;
  state.setRow(id, {
    owner,
    updatedAt,
    dirty: dirty || isInUse,
    deleted: removed,
    held: undefined,
    archived: !isListed && archived ? true : undefined,
  });
}

/** What waits to be told already keeps its time: with a new one after each answer, a pass of the sync would follow each pass. */
function inUseSince({ rows, options }: VesselsState, id: string, putAwayMs: number): string {
  const held = rows.get(id);
  if (held?.dirty && timeOf(held.updatedAt) > putAwayMs) return held.updatedAt;
  return new Date(Math.max(options.now(), putAwayMs + 1)).toISOString();
}
