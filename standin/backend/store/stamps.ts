// Times in microseconds, as numbers and as texts. Cursors of clients hold them, so that they come back unchanged.
import type { Database } from "./database.ts";

export const STAMPS_SCHEMA = [
  "CREATE TABLE last_stamp (us INTEGER NOT NULL) STRICT; INSERT INTO last_stamp VALUES (0)",
];

/** The present, later at each call whatever the clock does. */
export function nextStampUs(db: Database, nowMs: number): number {
  db.run("UPDATE last_stamp SET us = max(us + 1, :now)", { now: nowMs * 1000 });
  return db.get<{ us: number }>("SELECT us FROM last_stamp")?.us ?? 0;
}

/** Ordered like its time, as texts too. */
export function stampText(us: number): string {
  const second = new Date(Math.floor(us / 1000)).toISOString().slice(0, 19);
  return `${second}.${String(us % 1_000_000).padStart(6, "0")}Z`;
}

/** Also of a text with fewer digits. */
export function stampOf(text: string): number {
  const [, fraction = ""] = /\.(\d+)/.exec(text) ?? [];
  const second = Math.floor(Date.parse(text) / 1000);
  return second * 1_000_000 + Number(fraction.slice(0, 6).padEnd(6, "0"));
}
