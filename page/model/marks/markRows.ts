// Marks as the account's table holds them.
import { stableStringify } from "../../../src/canonicalText.ts";
import { t } from "../../../src/i18n/index.ts";
import { isRecord } from "../../../src/json.ts";
import { MARK_NAME_MAX, type Mark, parseMark } from "../../../src/route/mark.ts";
import type { SyncedRecord } from "../../../src/sync/recordMerge.ts";
import type { RecordKind } from "../../../storage/sync/recordSync.ts";
import { otherVersion } from "../records/otherVersion.ts";
import { timeOfServer } from "../records/storedRow.ts";

/**
 * A mark travels between the device and the account's table through these conversions. Rows that
 * come in are checked by parseMark and start out as unchanged copies without owner or base; rows
 * that go out get the table's column names and ISO times. MARK_RECORDS bundles both ways with the
 * comparison and the copy that a sync needs when two versions of a mark meet.
 */
export interface SyncedMark extends Mark, SyncedRecord {}

function markOfServer(row: unknown): SyncedMark | undefined {
  if (!isRecord(row)) return undefined;
  const { id, name, note, icon, lat, lon, plan_id: planId } = row;
  const updatedAt = timeOfServer(row.updated_at);
  // A row without a readable creation time takes the time of its last change.
  const createdAt = timeOfServer(row.created_at) ?? updatedAt;
  const deleted = row.deleted === true;
  // Of a deleted mark only its id counts: what it held must not keep it alive here.
  const held = deleted
    ? { name: "", note: "", lat: 0, lon: 0 }
    : { name: name ?? "", note: note ?? "", icon, lat, lon, planId };
  const mark = parseMark({ id, ...held, createdAt, updatedAt });
  return mark && { ...mark, deleted, dirty: false, owner: null, base: null };
}

/**
 * Times, id and the deleted flag are left out, so versions that differ only in updatedAt count as
 * the same.
 */
const contentOf = ({ name, note, icon, lat, lon, planId }: SyncedMark): string =>
  stableStringify({ name, note, icon, lat, lon, planId });

export const MARK_RECORDS: RecordKind<SyncedMark> = {
  table: "marks",
  columns: [
    ...["id", "name", "note", "icon", "lat", "lon", "plan_id"],
    ...["created_at", "updated_at", "deleted", "server_updated_at"],
  ],
  fromRow: markOfServer,
  // The fields dirty, owner and base are not sent: they belong to the device's own bookkeeping.
  toRow: ({ id, name, note, icon, lat, lon, planId, createdAt, updatedAt, deleted }, user_id) => ({
    ...{ id, user_id, name, note, icon, lat, lon, plan_id: planId, deleted },
    created_at: new Date(createdAt).toISOString(),
    updated_at: new Date(updatedAt).toISOString(),
  }),
  isSame: (a, b) => contentOf(a) === contentOf(b),
  // A mark without a name gets the word for unnamed ones first, so that the copy's title has
  // something to refer to.
  copy: (row) =>
    otherVersion(row, row.name || t("marks.unnamed"), (name) => t("marks.otherVersion", { name }), MARK_NAME_MAX),
};
