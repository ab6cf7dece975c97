// What is kept of each anchoring on this device: when the anchor dropped, where the boat was, and how that sounded.
import type { DBSchema } from "idb";
import type { ArmedFrom } from "../../../src/anchoring/dropPlacement.ts";
import { inTransaction, openVersionedDb } from "../../../storage/database.ts";

/** One anchoring. Times wall ms. */
export interface DropSession {
  readonly id: string;
  readonly startedAt: number;
  /** Null while it is recorded. */
  readonly stoppedAt: number | null;
  /** When Drop was pressed. */
  readonly tapT: number | null;
  /** What its anchor was placed from; null when none was set. */
  readonly from: ArmedFrom | null;
  /** Null while that anchor is down. */
  readonly raisedAt: number | null;
}

/** About a minute of sound. */
export interface DropSegment {
  readonly sessionId: string;
  readonly i: number;
  readonly t0: number;
  readonly t1: number;
  /** Samples of 16 bits as the ring had them. A codec would shift them by its delay. */
  readonly blob: Blob;
}

interface DropAudioSchema extends DBSchema {
  sessions: { key: string; value: DropSession };
  segments: { key: [sessionId: string, i: number]; value: DropSegment; indexes: { sessionId: string } };
}

export class DropAudioStore {
  private readonly open = openVersionedDb<DropAudioSchema>(
    "quillomarn-drop-audio",
    1,
    (database) => {
      database.createObjectStore("sessions", { keyPath: "id" });
      database.createObjectStore("segments", { keyPath: ["sessionId", "i"] }).createIndex("sessionId", "sessionId");
    },
    { failed: "drop audio store did not open" },
  );

  async putSession(session: DropSession): Promise<void> {
    const transaction = (await this.open()).transaction("sessions", "readwrite");
    await inTransaction(transaction, () => transaction.store.put(session));
  }

  async putSegment(segment: DropSegment): Promise<void> {
    const transaction = (await this.open()).transaction("segments", "readwrite");
    await inTransaction(transaction, () => transaction.store.put(segment));
  }

  async sessions(): Promise<DropSession[]> {
    return (await this.open()).getAll("sessions");
  }

  async segments(sessionId: string): Promise<DropSegment[]> {
    const segments = await (await this.open()).getAllFromIndex("segments", "sessionId", sessionId);
    return segments.sort((a, b) => a.i - b.i);
  }

  async deleteSession(id: string): Promise<void> {
    const transaction = (await this.open()).transaction(["sessions", "segments"], "readwrite");
    const all = IDBKeyRange.bound([id, Number.NEGATIVE_INFINITY], [id, Number.POSITIVE_INFINITY]);
    await inTransaction(transaction, () =>
      Promise.all([transaction.objectStore("sessions").delete(id), transaction.objectStore("segments").delete(all)]),
    );
  }
}
