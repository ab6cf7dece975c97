// Tells the core and the log when a store begins to fail and when it works again.
import type { CoreInput } from "../../input.ts";
import type { CoreLogRow } from "../../request.ts";

export type StoreName = "snapshot" | "kv";
export type FailingStores = Readonly<Partial<Record<StoreName, boolean>>>;

export interface StorageOutcome {
  readonly kind: "storage";
  readonly store: StoreName;
  readonly ok: boolean;
  readonly message?: string;
}

export class StorageEdges {
  private failing: FailingStores;

  constructor(failing: FailingStores = {}) {
    this.failing = failing;
  }

  /** `flush` takes the rows that must be written at once. */
  outcome(outcome: StorageOutcome, receive: (input: CoreInput) => void, rows: CoreLogRow[], flush: CoreLogRow[]): void {
    const { store, ok } = outcome;
    const wasFailing = this.failing[store] === true;
    this.failing = { ...this.failing, [store]: !ok };
    if (ok) {
      if (!wasFailing) return;
      if (store === "snapshot") rows.push({ kind: "watch-core-snapshot-kept", again: true });
      receive({ kind: "host", event: "storage-kept", store });
      return;
    }
    // A snapshot that stays unkept is told once; a record that was not kept is lost each time anew.
    if (wasFailing && store === "snapshot") return;
    const message = `${store}: ${outcome.message ?? ""}`;
    const kind = store === "snapshot" ? "watch-core-snapshot-failed" : "watch-core-storage-failed";
    flush.push({ kind, error: message });
    receive({ kind: "host", event: "storage-failed", store, message });
  }

  carry(): FailingStores {
    return this.failing;
  }
}
