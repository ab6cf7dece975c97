// How often an account may do a thing.
import type { Asked } from "./asked.ts";
import { Refusal } from "./refusal.ts";

export const LIMITS_SCHEMA = [
  `CREATE TABLE counted (account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, what TEXT NOT NULL,
    at INTEGER NOT NULL) STRICT;
  CREATE INDEX counted_by_account ON counted (account, what, at)`,
];

const DAY_MS = 86_400_000;
const MINUTE_MS = 60_000;

/** Counts this one, or refuses it with "day_limit" or "rate_limited". Of what is refused later a `VainTry` alone counts. */
export function countOne({ db, me, nowMs }: Asked, what: string, most: { perDay?: number; perMinute?: number }): void {
  const since = (from: number) =>
    db.get<{ n: number }>("SELECT count(*) AS n FROM counted WHERE account = :me AND what = :what AND at > :from", {
      me,
      what,
      from,
    })?.n ?? 0;
  db.run("DELETE FROM counted WHERE account = :me AND at <= :from", { me, from: nowMs - DAY_MS });
  const { perDay = Infinity, perMinute = Infinity } = most;
  if (since(nowMs - DAY_MS) >= perDay) throw tooMany("day_limit");
  if (since(nowMs - MINUTE_MS) >= perMinute) throw tooMany("rate_limited");
  addCount({ db, me, nowMs }, what);
}

const addCount = ({ db, me, nowMs }: Pick<Asked, "db" | "me" | "nowMs">, what: string): void =>
  void db.run("INSERT INTO counted VALUES (:me, :what, :nowMs)", { me, what, nowMs });

/** A refusal by which somebody learns something, and could go on asking. */
export class VainTry extends Refusal {
  /** As `countOne` calls it. */
  private readonly what: string;

  constructor(what: string, { status, code, message, hint, details }: Refusal) {
    super(status, code, message, hint, details);
    this.what = what;
  }

  /** Once the refusal has taken back what was done, its count too. */
  count(asked: Parameters<typeof addCount>[0]): void {
    addCount(asked, this.what);
  }
}

const tooMany = (hint: string): Refusal => new Refusal(429, "P0001", "Too many", hint);
