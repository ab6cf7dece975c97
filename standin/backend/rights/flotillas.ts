// Who is of a flotilla: the accounts that have a boat in it.
import type { Asked } from "../asked.ts";

/** Of the caller: as crew or as owner. */
export const MY_BOATS =
  "(SELECT vessel FROM seats WHERE account = :me UNION SELECT vessel FROM boats WHERE owner = :me)";

export const isInFlotilla = (flotilla: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 FROM flotilla_boats WHERE flotilla = :flotilla AND vessel IN ${MY_BOATS}`, { flotilla, me }) !==
  undefined;

export const MY_FLOTILLAS = `(SELECT flotilla FROM flotilla_boats WHERE vessel IN ${MY_BOATS})`;

export const shareFlotilla = (person: string, { db, me }: Asked): boolean =>
  db.get(
    `SELECT 1 FROM flotilla_boats WHERE flotilla IN ${MY_FLOTILLAS}
    AND vessel IN (SELECT vessel FROM seats WHERE account = :person)`,
    { me, person },
  ) !== undefined;
