// Who is of a flotilla: the accounts that have a boat in it.
import type { Asked } from "../asked.ts";

/** Of the caller: as crew or as owner. */
export const MY_BOATS =
  "(SELECT vessel FROM seats WHERE account = :me UNION SELECT vessel FROM boats WHERE owner = :me)";

/**
 * Each boat in a flotilla counts while whoever brought her is of her crew or owns her. Who comes back after she went on
 * without them shows nobody where she was between.
 */
export const FLEETS = `(SELECT flotilla, flotilla_boats.vessel AS vessel, captain, max(at, from_at) AS at
  FROM flotilla_boats JOIN crew_stays AS stay
    ON stay.vessel = flotilla_boats.vessel AND stay.account = captain AND stay.until_at IS NULL)`;

/** Of a row of `flotillas`: who leads it. While its owner has brought no boat that is in it, whoever is in it longest. */
export const LEADER = `coalesce((SELECT captain FROM ${FLEETS} WHERE flotilla = flotillas.id
  ORDER BY captain IS NOT owner, at LIMIT 1), owner)`;

export const isInFlotilla = (flotilla: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 FROM ${FLEETS} WHERE flotilla = :flotilla AND vessel IN ${MY_BOATS}`, { flotilla, me }) !==
  undefined;

export const MY_FLOTILLAS = `(SELECT flotilla FROM ${FLEETS} WHERE vessel IN ${MY_BOATS})`;

export const shareFlotilla = (person: string, { db, me }: Asked): boolean =>
  db.get(
    `SELECT 1 FROM ${FLEETS} WHERE flotilla IN ${MY_FLOTILLAS}
    AND vessel IN (SELECT vessel FROM seats WHERE account = :person)`,
    { me, person },
  ) !== undefined;
