/*
 * Runs a series of store outcomes through StorageEdges and checks what lands in the ordinary rows,
 * in the flushed rows and in the core's inputs. The helper `outcomes` does the feeding, so each
 * test only names a store and which writes succeeded.
 */
import { expect, test } from "vitest";
import type { CoreInput } from "../../input.ts";
import type { CoreLogRow } from "../../request.ts";
import { StorageEdges, type StoreName } from "./storageEdges.ts";

function outcomes(store: StoreName, kept: readonly boolean[]) {
  const rows: CoreLogRow[] = [];
  const flush: CoreLogRow[] = [];
  const inputs: CoreInput[] = [];
  let edges = new StorageEdges();
  for (const ok of kept) {
    // Each outcome meets a new object built from what the last one carried, so the expectations
    // hold only if the failing state survives a handover.
    edges = new StorageEdges(edges.carry());
    const outcome = { kind: "storage", store, ok, ...(!ok && { message: "full" }) } as const;
    edges.outcome(outcome, (input) => inputs.push(input), rows, flush);
  }
  return { rows, flush, events: inputs.map(({ event, message }) => [event, message]) };
}

// The first success yields nothing, as the store was not failing before it.
test("a snapshot store that keeps failing is told once, and its recovery too", () => {
  expect(outcomes("snapshot", [true, false, false, false, true, true])).toEqual({
    rows: [{ kind: "watch-core-snapshot-kept", again: true }],
    flush: [{ kind: "watch-core-snapshot-failed", error: "snapshot: full" }],
    events: [
      ["storage-failed", "snapshot: full"],
      ["storage-kept", undefined],
    ],
  });
});

// Unlike a snapshot store, "kv" adds no log row on recovery; only the core hears of it.
test("every record that was not kept is told", () => {
  const { rows, flush, events } = outcomes("kv", [false, false, true]);
  expect(rows).toEqual([]);
  expect(flush).toEqual(Array(2).fill({ kind: "watch-core-storage-failed", error: "kv: full" }));
  expect(events.map(([event]) => event)).toEqual(["storage-failed", "storage-failed", "storage-kept"]);
});
