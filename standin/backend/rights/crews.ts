// What who is aboard a boat may do, and what they keep of their time there.
import type { Absence } from "../../../src/watch/crew/document/crewDoc.ts";
import type { Asked } from "../asked.ts";
import { MY_BOATS } from "./flotillas.ts";

export const isAboard = (vessel: string, { db, me }: Asked): boolean =>
  db.get(
    `SELECT 1 FROM boats WHERE vessel = :vessel AND (owner = :me
      OR vessel IN (SELECT vessel FROM seats WHERE account = :me))`,
    { vessel, me },
  ) !== undefined;

/** The owner and the captain, and while nobody owns her, whoever is aboard; null: there is no such boat. */
export const looksAfter = (vessel: string, { db, me }: Asked): boolean | null => {
  const boat = db.get<{ own: number | null }>(
    `SELECT owner IS :me OR EXISTS (SELECT 1 FROM seats
      WHERE seats.vessel = boats.vessel AND account = :me AND (captain OR owner IS NULL)) AS own
    FROM boats WHERE vessel = :vessel`,
    { vessel, me },
  );
  return boat ? boat.own === 1 : null;
};

/**
 * A stay begins as the seat is taken, and reaches back to what the crew tells. Her owner's begins as she was sold or with her,
 * whenever and with which device they come; not that of a mate who has her since her owner's account is gone.
 */
export function beginStay(vessel: string, account: string, asked: Asked): void {
  const { db, nowMs } = asked;
  const values = { vessel, account };
  // The last that any crew said of them, if that is so still.
  const said = db.get<{ since: number | null }>(
    `SELECT since FROM crew_words JOIN crew_proofs USING (vessel, proof) WHERE word = 'aboard' AND NOT is_over
      AND crew_words.rowid = (SELECT max(rowid) FROM crew_words WHERE vessel = :vessel AND account = :account)`,
    values,
  );
  const told = said && said.since !== null ? { ...values, since: said.since } : null;
  if (told) goOn(told, asked);
  db.run(
    `INSERT INTO crew_stays SELECT :vessel, :account, :nowMs, NULL, FALSE, NULL, FALSE
      WHERE NOT EXISTS (SELECT 1 FROM crew_stays WHERE vessel = :vessel AND account = :account AND until_at IS NULL)
    ON CONFLICT DO UPDATE SET until_at = NULL, has_left = FALSE`,
    { ...values, nowMs },
  );
  const reachesToSale = db.get(
    "SELECT 1 FROM boats WHERE vessel = :vessel AND owner = :account AND vessel NOT IN (SELECT vessel FROM gone_boats)",
    values,
  );
  if (reachesToSale) reachBack({ ...values, since: 0 }, asked);
  if (told) reachBack(told, asked);
}

interface ToldStay {
  readonly vessel: string;
  readonly account: string;
  readonly since: number;
}

/** Who slept may have lost the seat to a key of somebody who had not heard of them, and was aboard all the while. */
const goOn = (told: ToldStay, { db }: Asked): number =>
  db.run(
    `UPDATE crew_stays SET until_at = NULL FROM boats WHERE boats.vessel = crew_stays.vessel
      AND crew_stays.vessel = :vessel AND account = :account AND NOT has_left AND until_at > max(:since, sold_at)
      AND from_at = (SELECT max(from_at) FROM crew_stays WHERE vessel = :vessel AND account = :account)`,
    { ...told },
  );

/** Never over the end of an earlier stay. */
export function reachBack(told: ToldStay, asked: Asked): void {
  if (wasAwaySince(told, asked)) return;
  asked.db.run(
    `UPDATE crew_stays SET from_at = max(:since, sold_at) FROM boats WHERE boats.vessel = crew_stays.vessel
      AND crew_stays.vessel = :vessel AND account = :account AND until_at IS NULL AND from_at > max(:since, sold_at)`,
    { ...told },
  );
}

/** Whoever tells that they were aboard since then has not heard of it. */
export const wasAwaySince = (told: ToldStay, { db }: Asked): boolean =>
  db.get(
    `SELECT 1 FROM crew_stays JOIN boats USING (vessel)
    WHERE vessel = :vessel AND account = :account AND until_at >= max(:since, sold_at)`,
    { ...told },
  ) !== undefined;

/**
 * The backend heard of it only once they were back: one stay becomes two. Her owner is always of her crew, and whoever came
 * aboard since then was back, whatever clock their inviter has.
 */
export function leaveOut(
  told: Readonly<Record<"vessel" | "account", string>> & { readonly away: Absence },
  { db }: Asked,
): void {
  const { vessel, account, away } = told;
  const throughout = `vessel = :vessel AND account = :account AND NOT is_kept AND from_at < :from
    AND account IS NOT (SELECT owner FROM boats WHERE boats.vessel = crew_stays.vessel)`;
  const values = { vessel, account, ...away };
  db.run(
    `INSERT OR IGNORE INTO crew_stays SELECT vessel, account, :until, until_at, is_kept, boat_name, has_left FROM crew_stays
      WHERE ${throughout} AND (until_at IS NULL OR until_at > :until)`,
    values,
  );
  db.run(
    `UPDATE crew_stays SET until_at = :from WHERE ${throughout} AND (until_at IS NULL OR until_at > :from)`,
    values,
  );
}

/** This device, signed in to this account. */
export const hasSeatAt = (
  { p_vessel, p_device }: { readonly p_vessel: string; readonly p_device: string },
  { db, me }: Asked,
): boolean =>
  db.get("SELECT 1 FROM seats WHERE vessel = :p_vessel AND device = :p_device AND account = :me", {
    ...{ p_vessel, p_device, me },
  }) !== undefined;

/** `p_topic`: "boat-" and the vessel. */
export const hasSeat = ({ p_topic }: { readonly p_topic: string }, { db, me }: Asked): boolean =>
  db.get("SELECT 1 FROM seats WHERE 'boat-' || vessel = :p_topic AND account = :me", { p_topic, me }) !== undefined;

/** What a crew wrote and read is for those who were aboard then, while they still are, and for who sold the boat since. */
export const wasAboard = (vessel: string, atMs: string): string =>
  `EXISTS (SELECT 1 FROM crew_stays WHERE crew_stays.vessel = ${vessel} AND crew_stays.account = :me
    AND ${atMs} >= from_at AND (until_at IS NULL OR ${atMs} < until_at)
    AND (is_kept OR crew_stays.vessel IN ${MY_BOATS}))`;

/** What an account has of a boat says something of her only if it is or was of her crew. Both are columns of an outer table. */
export const wasOfCrew = (vessel: string, account: string): string =>
  `EXISTS (SELECT 1 FROM crew_stays WHERE crew_stays.vessel = ${vessel} AND crew_stays.account = ${account})`;

/**
 * Whoever is aboard hands in what her crew wrote. Of who has left since, what they wrote before that, and only by mates of
 * that time: nobody else learns that they were aboard.
 */
export const mayPassOn = (
  line: { readonly vessel: string; readonly sender: string; readonly sentMs: number },
  asked: Asked,
): boolean =>
  isAboard(line.vessel, asked) &&
  asked.db.get(
    `SELECT 1 FROM crew_stays AS theirs JOIN crew_stays AS mine
      ON mine.vessel = theirs.vessel AND mine.account = :me AND mine.until_at IS NULL
    WHERE theirs.vessel = :vessel AND theirs.account = :sender AND NOT theirs.is_kept
      AND (theirs.until_at IS NULL OR (:sentMs >= mine.from_at AND :sentMs < theirs.until_at))`,
    { ...line, me: asked.me },
  ) !== undefined;

/** What an account calls a boat: her name, or the one that she had as it was aboard last. Both are columns of an outer table. */
export const nameKnownTo = (account: string, vessel: string): string =>
  `(SELECT coalesce(stay.boat_name, called.name) FROM crew_stays AS stay LEFT JOIN boats AS called ON called.vessel = stay.vessel
    WHERE stay.vessel = ${vessel} AND stay.account = ${account} ORDER BY stay.until_at IS NOT NULL, stay.until_at DESC LIMIT 1)`;

export const hasCrewsPast = (vessel: string, { db, me }: Asked): boolean =>
  db.get("SELECT 1 FROM crew_stays WHERE vessel = :vessel AND account = :me AND is_kept", { vessel, me }) !== undefined;
