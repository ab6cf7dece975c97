// Vessels that the receivers of other boats hear, given to who is near them, and their names and sizes.
import { createHash } from "node:crypto";
import { gunzipSync } from "node:zlib";
import { RELAY_POSITION_FIELDS, RELAY_STATIC_FIELDS } from "../../../../src/data/ais/aisRelayFields.ts";
import { type JsonRecord, parseJson, recordOf, recordsOf } from "../../../../src/json.ts";
import { isFiniteNumber } from "../../../../src/numbers.ts";
import type { Asked } from "../../asked.ts";
import { badRequest } from "../../refusal.ts";
import type { ServiceAnswer, Subject } from "../../subject.ts";
import { type HeardVessel, isMmsi, parseVessel } from "./heardVessel.ts";
import { samplesAt } from "./sampleVessels.ts";

/**
 * Ten minutes. Reading and clearing out both use it, so they have to change together.
 */
const HEARD_MS = 600_000;
const SHOWN_MAX = 512;
const ASKED_MAX = 100;
const BATCH_MAX = 1000;
/**
 * Bounds what a small compressed body may grow to in memory: past 4 MiB `gunzipSync` throws, and
 * `unpacked` turns that into a refusal.
 */
const UNPACKED_MAX_BYTES = 4 * 1024 * 1024;

/**
 * Joins the samples with what was reported, one vessel for each number. The later entry wins in
 * the map, so a real report replaces a sample with the same number, though it keeps the sample's
 * place in the order. Stored rows that no longer parse are left out.
 */
function heard({ db, nowMs }: Asked<string | null>): HeardVessel[] {
  const told = db.all<{ row: string }>(`SELECT row FROM vessels_heard WHERE at > :clock - ${HEARD_MS}`);
  const all = [...samplesAt(nowMs), ...told.flatMap(({ row }) => parseVessel(recordOf(parseJson(row))) ?? [])];
  return [...new Map(all.map((vessel) => [vessel.mmsi, vessel])).values()];
}

/**
 * A box whose west is greater than its east crosses the 180th meridian: from 170 to -170 it holds
 * 175 and -175 but not 0.
 */
const isIn = (
  { lon, lat }: HeardVessel,
  [west = -180, south = -90, east = 180, north = 90]: readonly number[],
): boolean => lat >= south && lat <= north && (west <= east ? lon >= west && lon <= east : lon >= west || lon <= east);

/** The mask tells which of the optional fields follow. */
function positionRow(vessel: HeardVessel): unknown[] {
  const fields = RELAY_POSITION_FIELDS.map((field) => (field === "source" ? "crowd" : vessel[field]));
  // Bit `at` is set when the field at that position has a value. Null counts as one: a vessel
  // without a course still sets the bit and sends null. With values at positions 0 and 2 alone the
  // mask is 5.
  const mask = fields.reduce((bits: number, value, at) => (value === undefined ? bits : bits | (1 << at)), 0);
  const { mmsi, lat, lon, t, cls } = vessel;
  // The filter has to use the same test as the mask, or a reader would put the values to the wrong
  // fields.
  return [mmsi, lat, lon, t, cls, mask, ...fields.filter((value) => value !== undefined)];
}

/**
 * There is no mask here, so a missing field becomes null to keep the others in their places.
 */
const staticRow = (vessel: HeardVessel): unknown[] => [
  vessel.mmsi,
  ...RELAY_STATIC_FIELDS.map((field) => vessel[field] ?? null),
];

function identities({ db, nowMs }: Asked<string | null>, mmsis: readonly number[]): JsonRecord[] {
  // The numbers go in as one JSON text, so the statement stays the same however many are asked
  // for.
  const kept = db.all<{ row: string }>(
    "SELECT row FROM vessel_names WHERE mmsi IN (SELECT value FROM json_each(:mmsis))",
    { mmsis: JSON.stringify(mmsis) },
  );
  // Samples are not in the table and are made from the clock here. Their time is in seconds, while
  // `at` is in milliseconds.
  const samples = samplesAt(nowMs)
    .filter(({ mmsi }) => mmsis.includes(mmsi))
    .map(({ mmsi, name, callsign, type, dim, t }) => ({ mmsi, name, callsign, type, dim, at: t * 1000 }));
  return [...samples, ...kept.map(({ row }) => recordOf(parseJson(row)))];
}

/**
 * Invalid numbers are filtered out before the cut, so they do not use up the places of valid ones.
 */
const mmsisOf = (given: string | null): number[] =>
  (given ?? "").split(",").map(Number).filter(isMmsi).slice(0, ASKED_MAX);

/** Always the whole answer: who has it already is told so. */
function relay(query: URLSearchParams, known: string | undefined, asked: Asked<string | null>): ServiceAnswer {
  // A missing box becomes a list of one and fails the length test; a word among the four becomes
  // NaN and fails the other.
  const box = (query.get("bbox") ?? "").split(",").map(Number);
  if (box.length !== 4 || !box.every(Number.isFinite)) throw badRequest("bbox: west, south, east, north");
  const wanted = mmsisOf(query.get("statics"));
  // The area is applied before the cut, so vessels elsewhere do not crowd out those inside.
  const vessels = heard(asked)
    .filter((vessel) => isIn(vessel, box))
    .slice(0, SHOWN_MAX);
  // Holds only what may change the page's picture. The time of the answer is left out and added
  // after hashing, otherwise no two answers would match for longer than a second.
  const content = {
    p: vessels.map(positionRow),
    s: vessels.map(staticRow),
    ...{ d: [], a: wanted, o: [] },
    i: identities(asked, wanted).map(({ mmsi, name, callsign, type, dim, at }) => [
      mmsi,
      name,
      callsign,
      type,
      dim,
      at,
    ]),
  };
  // The wanted numbers are part of the content, so asking for other names in the same area gives
  // another tag as well.
  const r = createHash("sha256").update(JSON.stringify(content)).digest("hex").slice(0, 24);
  const headers = { etag: `W/"${r}"` };
  if (known === headers.etag) return { status: 304, headers, json: null };
  return { headers, json: { v: 1, r, n: Math.floor(asked.nowMs / 1000), b: null, ...content } };
}

function unpacked(body: Buffer): JsonRecord {
  try {
    return recordOf(parseJson(gunzipSync(body, { maxOutputLength: UNPACKED_MAX_BYTES }).toString("utf8")));
  } catch {
    throw badRequest("The body is no gzip");
  }
}

export const vesselsHeard: Subject = {
  schema: [
    `CREATE TABLE vessels_heard (mmsi INTEGER PRIMARY KEY, at INTEGER NOT NULL, row TEXT NOT NULL) STRICT;
    CREATE TABLE vessel_names (mmsi INTEGER PRIMARY KEY, at INTEGER NOT NULL, row TEXT NOT NULL) STRICT`,
  ],
  services: {
    "GET ais/": { answer: ({ query, headers }, asked) => relay(query, headers["if-none-match"], asked) },
    /** `targets`: what the device's receiver heard. */
    "POST ais/ingest": {
      answer({ body }, { db, nowMs }): ServiceAnswer {
        // The cut comes before parsing, so broken rows count towards the thousand but not towards
        // `taken`.
        const vessels = recordsOf(unpacked(body).targets)
          .slice(0, BATCH_MAX)
          .flatMap((row) => parseVessel(row) ?? []);
        for (const vessel of vessels) {
          // A clock that is ahead does not keep a vessel for ever.
          const at = Math.min(vessel.t * 1000, nowMs);
          // The condition keeps a late, older report from overwriting a newer one. Reports of
          // equal time do replace each other, so sending a batch again does no harm.
          db.run(
            `INSERT INTO vessels_heard VALUES (:mmsi, :at, :row)
            ON CONFLICT DO UPDATE SET at = excluded.at, row = excluded.row WHERE excluded.at >= at`,
            { mmsi: vessel.mmsi, at, row: JSON.stringify(vessel) },
          );
        }
        // Old rows go only when somebody posts. `heard` has its own time limit for that reason and
        // does not rely on this having run.
        db.run(`DELETE FROM vessels_heard WHERE at < :clock - ${HEARD_MS}`);
        // Counts the reports that could be read, including those that lost to a newer row.
        return { json: { taken: vessels.length } };
      },
    },
    "GET ais/statics": {
      answer: ({ query }, asked) => ({ json: { records: identities(asked, mmsisOf(query.get("mmsis"))) } }),
    },
    "POST ais/statics": {
      answer({ body }, { db }): ServiceAnswer {
        // Unlike the ingest, this body is plain JSON and not compressed.
        const records = recordsOf(recordOf(parseJson(body.toString("utf8"))).records).slice(0, BATCH_MAX);
        for (const { mmsi, name, callsign, type, dim, at } of records) {
          // One bad record is passed over and the rest of the batch still counts.
          if (!isMmsi(mmsi) || !isFiniteNumber(at)) continue;
          // The column is a strict integer and refuses a fraction, hence the rounding; the stored
          // row keeps the time as it was given.
          db.run(
            `INSERT INTO vessel_names VALUES (:mmsi, :at, :row)
            ON CONFLICT DO UPDATE SET at = excluded.at, row = excluded.row WHERE excluded.at >= at`,
            { mmsi, at: Math.round(at), row: JSON.stringify({ mmsi, name, callsign, type, dim, at }) },
          );
        }
        return { json: null };
      },
    },
  },
};
