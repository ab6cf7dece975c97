// What who is aboard a boat may do, and what they keep of their time there.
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

/** The caller owns her, and nobody did before whose account is gone. In a query with `boats`. */
export const OWNS_FROM_FIRST = "(boats.owner = :me AND boats.vessel NOT IN (SELECT vessel FROM gone_boats))";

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
 * that time: nobody else learns that they were aboard. Between two stays nobody writes to her crew: after a sale a phone may
 * still be of her seller's, whose words are not for her buyer.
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
      AND (theirs.until_at IS NULL OR (:sentMs >= mine.from_at AND :sentMs < theirs.until_at))
      AND coalesce((SELECT until_at IS NULL OR :sentMs < until_at FROM crew_stays
        WHERE vessel = :vessel AND account = :sender AND from_at <= :sentMs ORDER BY from_at DESC LIMIT 1), TRUE)`,
    { ...line, me: asked.me },
  ) !== undefined;

/** What an account calls a boat: her name, or the one that she had as it was aboard last. Both are columns of an outer table. */
export const nameKnownTo = (account: string, vessel: string): string =>
  `(SELECT coalesce(stay.boat_name, called.name) FROM crew_stays AS stay LEFT JOIN boats AS called ON called.vessel = stay.vessel
    WHERE stay.vessel = ${vessel} AND stay.account = ${account} ORDER BY stay.until_at IS NOT NULL, stay.until_at DESC LIMIT 1)`;

export const hasCrewsPast = (vessel: string, { db, me }: Asked): boolean =>
  db.get("SELECT 1 FROM crew_stays WHERE vessel = :vessel AND account = :me AND is_kept", { vessel, me }) !== undefined;
