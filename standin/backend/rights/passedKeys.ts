// The present key of a boat's crew, for devices that slept as it changed. It is sealed for each of them, and nobody else reads it.
import { parseJson } from "../../../src/json.ts";
import type { Asked } from "../asked.ts";

/** Whom the sleeper can't know has come aboard since: those who are there longest come first. */
const TELLERS_MAX = 4;

/** Both as JSON: what the crew's document says of the key, and by device what proves to it who tells so. */
interface SealedKey {
  readonly doc: string;
  readonly proofs: string;
}

/** From a device that just told of people under that key; the present one alone is kept. */
export function keepKey(
  { p_vessel, p_device, p_proof }: Readonly<Record<"p_vessel" | "p_device" | "p_proof", string>>,
  key: SealedKey,
  { db, me }: Asked,
): void {
  db.run(
    `INSERT OR REPLACE INTO passed_keys SELECT vessel, :p_device, :me, proof, :doc, :proofs FROM crew_proofs
    WHERE vessel = :p_vessel AND proof = :p_proof AND NOT is_over`,
    { ...{ p_vessel, p_device, p_proof, me }, ...key },
  );
}

/** For a device that has its seat by an earlier key: as each teller says it. */
export const passedKeys = (vessel: string, device: string, { db }: Pick<Asked, "db">): readonly object[] =>
  db
    .all<{ sender: string; doc: string; proof: string }>(
      `SELECT told.device AS sender, told.doc, json_extract(told.proofs, '$."' || :device || '"') AS proof
      FROM seats JOIN crew_proofs AS held USING (vessel, proof)
        JOIN crew_proofs AS present ON present.vessel = held.vessel AND present.crew = held.crew AND NOT present.is_over
        JOIN passed_keys AS told ON told.vessel = present.vessel AND told.proof = present.proof
        LEFT JOIN seats AS teller ON teller.vessel = told.vessel AND teller.device = told.device
      WHERE seats.vessel = :vessel AND seats.device = :device AND held.is_over
        AND json_type(told.proofs, '$."' || :device || '"') = 'text'
      ORDER BY teller.since IS NULL, teller.since LIMIT ${TELLERS_MAX}`,
      { vessel, device },
    )
    .map(({ doc, ...told }) => ({ ...told, doc: parseJson(doc) }));
