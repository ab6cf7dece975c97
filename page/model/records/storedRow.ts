// Records as this device keeps them: their own fields, and what the sync knows of each.
import { isRecord } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { SyncedRecord } from "../../../src/sync/recordMerge.ts";

/** Nothing for what no build of ours wrote. */
export function storedRow<Item extends Pick<SyncedRecord, "id" | "updatedAt">>(
  value: unknown,
  parse: (value: unknown) => Item | undefined,
): (Item & SyncedRecord) | undefined {
  const item = isRecord(value) ? parse(value) : undefined;
  if (!item || !isRecord(value)) return undefined;
  const { owner, base } = value;
  return {
    ...item,
    deleted: value.deleted === true,
    dirty: value.dirty === true,
    owner: typeof owner === "string" ? owner : null,
    base: isFiniteNumber(base) ? base : null,
  };
}

/** A time of the account's tables. */
export function timeOfServer(text: unknown): number | undefined {
  const time = typeof text === "string" ? Date.parse(text) : Number.NaN;
  return Number.isFinite(time) ? time : undefined;
}
