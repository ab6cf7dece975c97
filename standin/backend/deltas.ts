// What changed for an account, told to all its devices on its inbox.
import type { Asked } from "./asked.ts";
import type { Database } from "./store/database.ts";

export const DELTAS_SCHEMA = [
  "CREATE TABLE last_stamp (us INTEGER NOT NULL) STRICT; INSERT INTO last_stamp VALUES (0)",
];

/** The time in microseconds, later at each call whatever the clock does. */
export function nextStampUs(db: Database, nowMs: number): number {
  db.run("UPDATE last_stamp SET us = max(us + 1, :now)", { now: nowMs * 1000 });
  return db.get<{ us: number }>("SELECT us FROM last_stamp")?.us ?? 0;
}

export interface Delta {
  /** What kind of thing changed, and which: "boat" and "<vessel>:<device>", "records" and the table. */
  readonly family: string;
  readonly stream: string;
  readonly data: unknown;
}

export function tellDelta({ db, nowMs, tell }: Asked<string | null>, account: string, delta: Delta): void {
  tell(`inbox-${account}`, "delta", { v: 1, epoch: "1", cursor: nextStampUs(db, nowMs), ...delta });
}
