// Recorded positions and observations of an account's devices, in chunks of ten minutes.
import { readObservationChunk } from "../../../../src/track/observationChunk.ts";
import { readTrackFixChunk } from "../../../../src/track/trackFixChunk.ts";
import { list, oneOf, optional, type Reader, record, text, whole } from "../../arguments.ts";
import { badRequest } from "../../refusal.ts";
import { isAboard, OWN_ROWS, signedIn } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { vessel } from "../boats/seats.ts";

/**
 * Stored with each chunk as its span. The voyage view looks back by a constant of its own with the
 * same value, so the two have to change together.
 */
const CHUNK_MS = 600_000;
const CHUNK_MAX_BYTES = 1024 * 1024;
const ROWS_MAX = 200;
/**
 * Rows come in order of chunk start, so an answer of this length may lack the latest chunks of the
 * range asked for.
 */
const HAVE_MAX = 1000;
const SPANS_MAX = 5000;
/**
 * Below 2^53, so each whole number up to here is exact in JavaScript.
 */
const TIME_MAX = 1e15;

const stream = oneOf("own", "boat", "obs");
const time = whole(0, TIME_MAX);
const deviceId = text(100);
/** A number or a text, as the device counts it. */
const digest: Reader<string | number> = (given, name) => {
  // The column is of type ANY in a strict table, which stores a number as a number and a text as a
  // text. The device therefore gets back from track_have what it sent.
  if (typeof given !== "number" && (typeof given !== "string" || given.length > 100))
    throw badRequest(`${name}: no digest`);
  return given;
};
/**
 * Base64 takes four characters for three bytes, so a chunk of 1,048,576 bytes needs about 1.4
 * million, well within this bound. The exact limit is checked after decoding.
 */
const readRow = record({ s: stream, c: time, h: digest, b: text(2 * CHUNK_MAX_BYTES) });

/** Base64, of either alphabet. */
const bytesOf = (sent: string): Buffer => Buffer.from(sent, "base64");

/** Why the bytes are not kept, or nothing. */
function whyNot(kind: string, bytes: Uint8Array): string | null {
  // Checked before the decoder runs, so an oversized chunk costs no parsing.
  if (bytes.length > CHUNK_MAX_BYTES) return "too large";
  try {
    // The decoded result is dropped; what counts is whether the reader throws. Voyage views run
    // the same fix reader over stored chunks without catching, so a chunk it cannot read must not
    // get into the table.
    if (kind === "obs") readObservationChunk(bytes);
    else readTrackFixChunk(bytes);
    return null;
  } catch (error) {
    return error instanceof Error ? error.message : "unreadable";
  }
}

/**
 * One watch as a list by position. The items are first taken as they are, because each place has a
 * reader of its own; the start time is the only one that is not optional.
 */
const span: Reader<readonly unknown[]> = (given, name) => {
  const [by, from, to, src] = list((item: unknown) => item, 4)(given, name);
  return [
    optional(text(100, 0))(by, name),
    time(from, name),
    optional(time)(to, name),
    optional(text(100, 0))(src, name),
  ];
};

/**
 * The device is part of the key of track_record, so two devices can each keep a chunk of the same
 * stream and start. For watch_spans the key is vessel and device, which leaves one row for each
 * pair.
 */
export const trackRecord: Subject = {
  schema: [
    `CREATE TABLE track_record (user_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, device_id TEXT NOT NULL,
      stream TEXT NOT NULL, span_ms INTEGER NOT NULL, chunk_start INTEGER NOT NULL, hash ANY NOT NULL,
      bytes BLOB NOT NULL, PRIMARY KEY (user_id, stream, chunk_start, device_id)) STRICT;
    CREATE TABLE watch_spans (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, device TEXT NOT NULL,
      spans TEXT NOT NULL, at INTEGER NOT NULL, PRIMARY KEY (vessel, device)) STRICT`,
  ],
  tables: {
    track_record: {
      columns: {
        ...{ user_id: "text", device_id: "text", stream: "text", span_ms: "number", chunk_start: "number" },
        ...{ hash: "text", bytes: "bytes" },
      },
      sees: OWN_ROWS,
    },
  },
  calls: {
    /** A chunk that is sent again takes the place of the older one. `refused`: the row's number, and why. */
    track_put: call(
      { p_device: deviceId, p_rows: list(readRow, ROWS_MAX) },
      signedIn,
      ({ p_device, p_rows }, asked) => {
        // Holds positions in the sent list, counted from 0. An unreadable chunk is noted here and
        // the loop goes on, so its neighbours are still stored.
        const refused: [number, string][] = [];
        for (const [i, { s, c, h, b }] of p_rows.entries()) {
          const bytes = bytesOf(b);
          const why = whyNot(s, bytes);
          if (why !== null) refused.push([i, why]);
          else {
            // Replaces only a row with the same account, stream, start and device. The account
            // comes from the session, never from the arguments.
            asked.db.run(
              `INSERT OR REPLACE INTO track_record VALUES (:me, :p_device, :s, ${CHUNK_MS}, :c, :h, :bytes)`,
              { me: asked.me, p_device, s, c, h, bytes },
            );
          }
        }
        return { refused };
      },
    ),
    track_have: call(
      { p_device: deviceId, p_from: time, p_to: time },
      signedIn,
      ({ p_device, p_from, p_to }, { db, me }) =>
        db
          .all<{ stream: string; chunk_start: number; hash: string | number }>(
            `SELECT stream, chunk_start, hash FROM track_record
            WHERE user_id = :me AND device_id = :p_device AND chunk_start BETWEEN :p_from AND :p_to
            ORDER BY chunk_start, stream LIMIT ${HAVE_MAX}`,
            { me, p_device, p_from, p_to },
          )
          .map((row) => [row.stream, row.chunk_start, row.hash]),
    ),
    /** When which device kept watch: the whole list each time. */
    vessel_watch_upload: call(
      { p_vessel: vessel, p_device: deviceId, p_spans: list(span, SPANS_MAX) },
      ({ p_vessel }, asked) => isAboard(p_vessel, asked),
      ({ p_vessel, p_device, p_spans }, { db, nowMs }) => {
        // The row for this vessel and device is overwritten whole, so spans left out of the new
        // list are gone, and an empty list clears them.
        db.run("INSERT OR REPLACE INTO watch_spans VALUES (:p_vessel, :p_device, :spans, :nowMs)", {
          ...{ p_vessel, p_device, spans: JSON.stringify(p_spans), nowMs },
        });
        return { ok: true };
      },
    ),
  },
};
