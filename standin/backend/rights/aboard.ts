// Who is aboard a boat.
//
// The present key of a crew proves who is of it: whenever somebody is taken off, the crew goes on under another one. Beside it
// each crew says of people whether they are aboard, left by themselves or were taken off. So a device that sleeps while the key
// changes keeps its seat, and who is taken off one crew of a boat is off her other crews too. `seats.ts` hears both.

/**
 * The last that any crew said of them is that they were taken off. Only a key that this crew had then or later proves that they
 * were invited again. The arguments are values, or columns of an outer table.
 */
export const isTakenOff = (vessel: string, account: string, proof: string): string =>
  `EXISTS (SELECT 1 FROM crew_words AS off WHERE off.vessel = ${vessel} AND off.account = ${account} AND off.word = 'off'
    AND NOT EXISTS (SELECT 1 FROM crew_words AS later
      WHERE later.vessel = off.vessel AND later.account = off.account AND later.word <> 'left' AND later.rowid > off.rowid)
    AND ${proof} NOT IN (SELECT since.proof FROM crew_proofs AS since JOIN crew_proofs AS had USING (vessel, crew)
      WHERE vessel = off.vessel AND had.proof = off.proof AND since.rowid >= had.rowid))`;

/** By a present key, or by an ended one while its crew says that they are aboard. */
const IS_OF_CREW = `EXISTS (SELECT 1 FROM crew_proofs AS held JOIN crew_proofs AS hers USING (vessel, crew)
    LEFT JOIN crew_words AS said ON said.vessel = hers.vessel AND said.proof = hers.proof AND said.account = seats.account
  WHERE hers.vessel = seats.vessel AND held.proof = seats.proof AND (NOT held.is_over OR word = 'aboard'))`;

/** Rows of `seats` that end. Her owner is taken off by nobody. */
export const NOT_ABOARD = `account IS NOT (SELECT owner FROM boats WHERE boats.vessel = seats.vessel)
  AND (NOT ${IS_OF_CREW} OR ${isTakenOff("seats.vessel", "seats.account", "seats.proof")})`;
