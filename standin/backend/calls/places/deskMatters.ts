// What waits for a decision of the people who look after the places.
import type { Asked } from "../../asked.ts";

export type DeskMatter = "place" | "change" | "suggestion" | "claim" | "duplicate";

export const DESK_SCHEMA = `CREATE TABLE desk (number INTEGER PRIMARY KEY AUTOINCREMENT, matter TEXT NOT NULL,
  place TEXT NOT NULL REFERENCES places ON DELETE CASCADE, ref TEXT NOT NULL,
  account TEXT REFERENCES accounts ON DELETE CASCADE, words TEXT NOT NULL, UNIQUE (matter, place, ref)) STRICT`;

/** `ref`: what it is about beside the place, such as the suggestion; `words`: what its sender says. */
export function toDesk({ db, me }: Asked, matter: DeskMatter, place: string, ref = "", words = ""): void {
  db.run(
    `INSERT INTO desk (matter, place, ref, account, words) VALUES (:matter, :place, :ref, :me, :words)
    ON CONFLICT DO UPDATE SET words = excluded.words`,
    { matter, place, ref, me, words },
  );
}
