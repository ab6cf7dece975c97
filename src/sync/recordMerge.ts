// Records that an account's devices share through the backend: what becomes of local ones when others come.

/** What every synced record has beside its own fields. */
export interface SyncedRecord {
  readonly id: string;
  /** Milliseconds, by the clock of whoever changed it. */
  readonly updatedAt: number;
  readonly deleted: boolean;
  /** Changed here and not yet pushed. */
  readonly dirty: boolean;
  /** The account; null while it was made signed out. */
  readonly owner: string | null;
  /** `updatedAt` of the server's row that this copy was made from. */
  readonly base: number | null;
}

export interface MergeRules<Row extends SyncedRecord> {
  /** Whether two versions say the same. */
  readonly isSame: (a: Row, b: Row) => boolean;
  /** Kinds whose losing version is kept beside the winner: a copy with a new id, made now. */
  readonly copy?: (row: Row) => Row;
}

export interface RecordChange<Row> {
  readonly put: readonly Row[];
  readonly drop: readonly string[];
}

export interface Merged<Row> {
  readonly change: RecordChange<Row>;
  /** Whether the user sees something else now. */
  readonly changed: boolean;
  /** A conflict left a copy. */
  readonly copied: boolean;
}

/** Rows of the server against the records of this device, for the account that is signed in. */
export function mergePulledRows<Row extends SyncedRecord>(
  { isSame, copy }: MergeRules<Row>,
  stored: ReadonlyMap<string, Row>,
  pulled: readonly Row[],
  account: string,
): Merged<Row> {
  const put = new Map<string, Row>();
  const drop = new Set<string>();
  let [changed, copied] = [false, false];
  for (const theirs of pulled) {
    const { id } = theirs;
    const ours = drop.has(id) ? undefined : (put.get(id) ?? stored.get(id));
    if (ours && ours.owner !== null && ours.owner !== account) continue;
    if (ours && theirs.updatedAt < ours.updatedAt) {
      if (!ours.dirty || ours.owner !== account) put.set(id, { ...ours, dirty: true, owner: account });
      continue;
    }
    if (copy && ours?.dirty && !ours.deleted && ours.owner !== null && !isSame(ours, theirs)) {
      const kept = conflictCopy(copy(ours), account);
      put.set(kept.id, kept);
      [changed, copied] = [true, true];
    }
    if (theirs.deleted) {
      if (!ours) continue;
      put.delete(id);
      drop.add(id);
      changed ||= !ours.deleted;
      continue;
    }
    const isKnown = ours && !ours.dirty && !ours.deleted && ours.owner === account && isEqual(ours, theirs, isSame);
    if (isKnown) continue;
    drop.delete(id);
    put.set(id, { ...theirs, deleted: false, dirty: false, owner: account, base: theirs.updatedAt });
    changed = true;
  }
  return { change: { put: [...put.values()], drop: [...drop] }, changed, copied };
}

function isEqual<Row extends SyncedRecord>(ours: Row, theirs: Row, isSame: MergeRules<Row>["isSame"]): boolean {
  return ours.updatedAt === theirs.updatedAt && isSame(ours, theirs);
}

function conflictCopy<Row extends SyncedRecord>(row: Row, account: string): Row {
  return { ...row, dirty: true, deleted: false, owner: account, base: null };
}

export interface PushMerge<Row> {
  readonly put: readonly Row[];
  /** What goes to the server. */
  readonly list: readonly Row[];
}

/**
 * Records about to be pushed against what the server holds of them. Where somebody else changed one since it was read,
 * the server's version, which ours will replace, is kept as a copy.
 */
export function mergePushedRows<Row extends SyncedRecord>(
  { isSame, copy }: MergeRules<Row>,
  pushed: readonly Row[],
  stored: ReadonlyMap<string, Row>,
  server: ReadonlyMap<string, Row>,
  account: string,
): PushMerge<Row> {
  const put: Row[] = [];
  const list: Row[] = [];
  for (const row of pushed) {
    const ours = stored.get(row.id) ?? row;
    const theirs = server.get(row.id);
    const isLost =
      theirs !== undefined &&
      !theirs.deleted &&
      theirs.updatedAt <= ours.updatedAt &&
      (ours.base === null || theirs.updatedAt > ours.base) &&
      !isSame(ours, theirs);
    if (copy && isLost) {
      const both = [conflictCopy(copy(theirs), account), { ...ours, base: theirs.updatedAt }];
      put.push(...both);
      list.push(...both);
    } else {
      list.push(ours);
    }
  }
  return { put, list };
}
