// Which vessels the account has, as its table holds them. Their settings go their own way.
import { isRecord } from "../../../src/json.ts";
import type { VesselRow } from "../../../src/settings/vessels/vesselRows.ts";
import type { RecordKind } from "../../../storage/sync/recordSync.ts";

const isoOf = (ms: number): string => new Date(ms).toISOString();

export const VESSEL_RECORDS: RecordKind<VesselRow> = {
  table: "vessels",
  columns: ["id", "archived", "removed", "updated_at", "server_updated_at"],
  fromRow: (row) => {
    if (!isRecord(row) || typeof row.id !== "string" || typeof row.updated_at !== "string") return undefined;
    const updatedAt = Date.parse(row.updated_at);
    // Date.parse gives NaN for text that is no date. Such a row is turned away here, because
    // toISOString in isoOf would throw on it.
    if (row.id === "" || Number.isNaN(updatedAt)) return undefined;
    // A flag counts only as a literal true, so a missing one reads as false. The row starts as not
    // dirty and without an owner.
    return {
      ...{ id: row.id, updatedAt, archived: row.archived === true, removed: row.removed === true },
      ...{ createdAt: 0, deleted: false, dirty: false, owner: null, base: null },
    };
  },
  toRow: ({ id, archived, removed, updatedAt }, user_id) => ({
    ...{ id, user_id, archived, removed, deleted: false, updated_at: isoOf(updatedAt) },
  }),
  // Times are left out: rows with equal flags are the same even where updatedAt differs.
  isSame: (a, b) => a.archived === b.archived && a.removed === b.removed,
};
