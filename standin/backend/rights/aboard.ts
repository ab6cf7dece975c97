// Who is aboard a boat.
//
// The present key of a crew proves who is of it: whenever somebody leaves or is taken off, the crew goes on under another one.
// With it she says of people whether they are aboard, left by themselves or were taken off. So a device that sleeps while the key
// changes keeps its seat, and who is taken off one crew of a boat is off her other crews too. As she is sold all keys end, and
// her buyer brings the next one. `seats.ts` hears it all.

/**
 * By a crew's present key, or by an ended one while the crew says under the present one that they are aboard: these have their
 * seat, and get it back. The arguments are values, or columns of an outer table.
 */
export const isOfCrew = (vessel: string, account: string, proof: string): string =>
  `(EXISTS (SELECT 1 FROM crew_proofs AS held JOIN crew_proofs AS present USING (vessel, crew)
      LEFT JOIN crew_words AS said ON said.vessel = present.vessel AND said.proof = present.proof AND said.account = ${account}
    WHERE held.vessel = ${vessel} AND held.proof = ${proof} AND NOT present.is_over
      AND (held.proof = present.proof OR word = 'aboard'))
    AND NOT ${isTakenOff(vessel, account, proof)})`;

/**
 * The last that any crew said of them is that they were taken off. Only the key under which it said so, or a later one of that
 * crew, proves that they were invited again. The later row is the later word or key. A word of no crew comes from her owner's
 * block or from a sale, and holds until a crew newly says that they are aboard.
 */
function isTakenOff(vessel: string, account: string, proof: string): string {
  return `EXISTS (SELECT 1 FROM crew_words AS off WHERE off.vessel = ${vessel} AND off.account = ${account} AND off.word = 'off'
    AND NOT EXISTS (SELECT 1 FROM crew_words AS later
      WHERE later.vessel = off.vessel AND later.account = off.account AND later.word <> 'left' AND later.rowid > off.rowid)
    AND ${proof} NOT IN (SELECT since.proof FROM crew_proofs AS since JOIN crew_proofs AS had USING (vessel, crew)
      WHERE vessel = off.vessel AND had.proof = off.proof AND since.rowid >= had.rowid))`;
}

/** Rows of `seats` that end. Her owner is taken off by nobody. */
export const NOT_ABOARD = `account IS NOT (SELECT owner FROM boats WHERE boats.vessel = seats.vessel)
  AND NOT ${isOfCrew("seats.vessel", "seats.account", "seats.proof")}`;
