// What this device and another one last told each other of their chunks: the next time only the difference goes.
import { isRecord, listOf } from "../../../src/json.ts";
import { finiteOrNull } from "../../../src/numbers.ts";
import { allRows, type ChunkRow, type HistoryPart, isDigest, isPart, isRow } from "./historyFrames.ts";

const KEPT = 12;

export interface Inventory {
  readonly r: string;
  readonly p: readonly HistoryPart[];
  readonly c: readonly ChunkRow[];
  /** The other one has taken it. */
  readonly acked?: boolean;
}

export interface HistoryInventory {
  /** The crew for which it holds. */
  readonly scope: string;
  /** The earliest day that may differ. */
  readonly repairFromDay: number | null;
  /** The newest first. */
  readonly sent: readonly Inventory[];
  readonly received: readonly Inventory[];
}

function inventories(value: unknown): Inventory[] {
  return listOf(value).flatMap((one) => {
    if (!isRecord(one) || !isDigest(one.r) || !allRows(one.p, isPart) || !allRows(one.c, isRow)) return [];
    return [{ r: one.r, p: one.p, c: one.c, acked: one.acked === true }];
  });
}

/** As it was stored; what was stored for another crew is forgotten. */
export function readInventory(stored: unknown, scope: string): HistoryInventory {
  if (!isRecord(stored) || stored.scope !== scope) return { scope, repairFromDay: null, sent: [], received: [] };
  return {
    scope,
    repairFromDay: finiteOrNull(stored.repairFromDay),
    sent: inventories(stored.sent),
    received: inventories(stored.received),
  };
}

export const isSameParts = (a: readonly HistoryPart[], b: readonly HistoryPart[]): boolean =>
  JSON.stringify(a) === JSON.stringify(b);

/** One for the same parts takes the place of the older ones that were not taken. */
export function keepInventory(list: readonly Inventory[], inventory: Inventory): Inventory[] {
  const wasTaken = list.some(({ r, acked }) => r === inventory.r && acked === true);
  const others = list.filter(
    ({ r, p, acked }) => r !== inventory.r && (acked === true || !isSameParts(p, inventory.p)),
  );
  return [{ ...inventory, acked: inventory.acked === true || wasTaken }, ...others].slice(0, KEPT);
}
