// What a boat's instruments read, a row for each minute.
import { isRecord, type JsonRecord, parseJson } from "../../../../src/json.ts";
import { isFiniteNumber } from "../../../../src/numbers.ts";
import { json, list, whole } from "../../arguments.ts";
import { badRequest } from "../../refusal.ts";
import { hasSeatAt, SHOWN_SINCE, samplesSince, seesSamples, wasAboard } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { isBelieved } from "./live.ts";
import { device, vessel } from "./seats.ts";

const ROW_MAX = 2000;
const BATCH_MAX = 500;
const SHOWN_MAX = 5000;
/**
 * Ninety days.
 */
const KEPT_MS = 90 * 86_400_000;
/** Older readings say nothing about now. */
const LATEST_MS = 900_000;

/** Of a row of `boats`, as JSON text. Each tells where the boat was. */
export const LATEST_SAMPLE = `(SELECT row FROM boat_samples WHERE boat_samples.vessel = boats.vessel
  AND at > :clock - ${LATEST_MS} AND at >= ${SHOWN_SINCE} ORDER BY at DESC LIMIT 1)`;

/**
 * Whatever is no record, has no `sample_at` or has one that cannot be parsed ends up as NaN and is
 * refused, so callers get a real time in ms.
 */
function timeOf(row: unknown): number {
  const at = isRecord(row) && typeof row.sample_at === "string" ? Date.parse(row.sample_at) : Number.NaN;
  if (Number.isNaN(at)) throw badRequest("A sample has no time");
  return at;
}

/**
 * Rows of the first table go with the boat. The second names a vessel without referring to
 * `boats`, so its rows outlast her and go with the account instead.
 */
export const samples: Subject = {
  schema: [
    `CREATE TABLE boat_samples (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, at INTEGER NOT NULL,
      row TEXT NOT NULL, PRIMARY KEY (vessel, at)) STRICT`,
    // Of boats that are gone, for those who sold them.
    `CREATE TABLE kept_samples (account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, vessel TEXT NOT NULL,
      at INTEGER NOT NULL, row TEXT NOT NULL, PRIMARY KEY (account, vessel, at)) STRICT`,
  ],
  calls: {
    /** Answers how many of them it has now, so that a batch whose answer was lost is done, too. */
    publish_boat_instrument_samples: call(
      { p_vessel: vessel, p_device: device, p_samples: list(json(ROW_MAX), BATCH_MAX) },
      hasSeatAt,
      ({ p_vessel, p_samples }, asked) => {
        const { db } = asked;
        for (const sample of p_samples) {
          // Must come before the sample is taken apart: it throws for anything that is no record,
          // which is what the cast below relies on.
          const at = timeOf(sample);
          const { lon, lat, ...read } = sample as JsonRecord;
          // The position is taken out and put back only if both numbers are finite and the place
          // is believed for that time. Otherwise the other readings are kept without it.
          const isThere = isFiniteNumber(lon) && isFiniteNumber(lat) && isBelieved(asked, p_vessel, { lon, lat }, at);
          // `vessel_id` is written last, so it overrides whatever boat the sample itself names.
          const row = JSON.stringify({ ...read, ...(isThere && { lon, lat }), vessel_id: p_vessel });
          // Vessel and time are the key, so the first row for a moment stays. A batch of 500 that
          // is sent twice leaves its rows once and is answered with 500 both times.
          db.run("INSERT OR IGNORE INTO boat_samples VALUES (:p_vessel, :at, :row)", { p_vessel, row, at });
        }
        // Runs after the inserts, so a sample older than the limit is gone again within the same
        // call, though the answer counts it.
        db.run(`DELETE FROM boat_samples WHERE vessel = :p_vessel AND at < :clock - ${KEPT_MS}`, { p_vessel });
        return p_samples.length;
      },
    ),
    boat_instrument_history: call(
      { p_vessel: vessel, p_from: whole(0, 1e15), p_to: whole(0, 1e15) },
      ({ p_vessel }, asked) => seesSamples(p_vessel, asked),
      ({ p_vessel, p_from, p_to }, asked) =>
        asked.db
          .all<{ row: string }>(
            `SELECT at, row FROM boat_samples WHERE vessel = :p_vessel AND at BETWEEN :p_from AND :p_to
              AND (at >= :since OR ${wasAboard("boat_samples.vessel", "boat_samples.at")})
            UNION ALL SELECT at, row FROM kept_samples
              WHERE account = :me AND vessel = :p_vessel AND at BETWEEN :p_from AND :p_to
            ORDER BY at LIMIT ${SHOWN_MAX}`,
            { p_vessel, p_from, p_to, me: asked.me, since: samplesSince(p_vessel, asked) },
          )
          .map(({ row }) => parseJson(row)),
    ),
  },
};
