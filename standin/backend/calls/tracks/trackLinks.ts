// Links by which anybody sees one voyage on a chart, without an account.
import { randomBytes, randomUUID } from "node:crypto";
import { listOf, parseJson } from "../../../../src/json.ts";
import { fillSilences } from "../../../../src/track/fillSilences.ts";
import type { TrackFix } from "../../../../src/track/trackFix.ts";
import { readTrackFixChunk } from "../../../../src/track/trackFixChunk.ts";
import { text, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { tellDelta } from "../../deltas.ts";
import { refused } from "../../refusal.ts";
import { anybody, SAILED_NAME, signedIn } from "../../rights.ts";
import { call, openCall, type Subject } from "../../subject.ts";

/**
 * Chunks are looked up by their start alone, so a query has to reach one chunk length back. A
 * chunk begun at 11:55 can hold the first fixes of a voyage that starts at 12:00.
 */
const CHUNK_MS = 600_000;
/** A line ends where nothing was recorded for so long. */
const GAP_MS = 600_000;
/** The device sends what is missing first; after that a track without positions has none. */
const PREPARING_MS = 300_000;
/**
 * A threshold for thinning, not a strict cap: the first fix of each line and the very last fix are
 * kept on top of the regular picks.
 */
const POINTS_MAX = 5000;

interface Trip {
  readonly user_id: string;
  readonly start_ms: number;
  readonly end_ms: number | null;
  readonly device_id: string | null;
  readonly vessel_id: string | null;
  readonly name: string | null;
  readonly gaps: string | null;
}

type Point = readonly [lat: number, lon: number];

/** The boat's own positions, and where her receiver was silent those of the device that recorded the voyage. */
function fixesOf({ db, nowMs }: Asked<string | null>, trip: Trip): TrackFix[] {
  const { user_id: user, start_ms: from, end_ms, device_id: device } = trip;
  // A voyage that has not ended reaches to the present, so its link shows more as further chunks
  // arrive.
  const to = end_ms ?? nowMs;
  const gaps = listOf(parseJson(trip.gaps)).filter((gap): gap is [number, number] => Array.isArray(gap));
  // The order of the two names must match the destructuring. Boat chunks are taken from any device
  // of the account, own chunks only from the device named in the voyage; where that is null, the
  // SQL comparison matches no own row. Whole chunks overlap the ends of the voyage, hence the
  // filter by each fix's time. A fix exactly on the edge of a gap stays. Chunks of several devices
  // can overlap too, so the order by chunk start is not enough and the fixes are sorted again.
  const [boat, own] = ["boat", "own"].map((stream) =>
    db
      .all<{ bytes: Uint8Array }>(
        `SELECT bytes FROM track_record WHERE user_id = :user AND stream = :stream
          AND (stream = 'boat' OR device_id = :device) AND chunk_start BETWEEN :first AND :to ORDER BY chunk_start`,
        { user, stream, device, first: from - CHUNK_MS, to },
      )
      .flatMap(({ bytes }) => readTrackFixChunk(new Uint8Array(bytes)))
      .filter(({ t, aboard }) => t >= from && t <= to && aboard !== false)
      .filter(({ t }) => !gaps.some(([begin, end]) => t > begin && t < end))
      .sort((a, b) => a.t - b.t),
  ) as [TrackFix[], TrackFix[]];
  return fillSilences(boat, own);
}

function linesOf(fixes: readonly TrackFix[]): Point[][] {
  // With 12,000 fixes this is 3, so every third is kept; up to 5000 it is 1 and all are. Without
  // fixes it is 0, but then the loop that divides by it never runs.
  const every = Math.ceil(fixes.length / POINTS_MAX);
  const lines: Point[][] = [];
  // Makes the first fix infinitely far from its predecessor, so it opens the first line.
  let before = Number.NEGATIVE_INFINITY;
  for (const [i, { t, lat, lon }] of fixes.entries()) {
    const isBegun = t - before <= GAP_MS;
    if (!isBegun) lines.push([]);
    // The index counts across all lines, so the start of a line is kept explicitly; otherwise a
    // short line could end up with no point at all.
    if (!isBegun || i % every === 0 || i === fixes.length - 1) lines.at(-1)?.push([lat, lon]);
    // Moves on for skipped fixes as well. Measured between kept points only, heavy thinning would
    // look like silence and cut the line.
    before = t;
  }
  return lines;
}

export const trackLinks: Subject = {
  schema: [
    `CREATE TABLE track_links (id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      trip TEXT NOT NULL, token TEXT NOT NULL UNIQUE, at INTEGER NOT NULL, UNIQUE (account, trip)) STRICT`,
  ],
  calls: {
    track_links: call({}, signedIn, (_, { db, me }) => db.all(`${LINKS} ORDER BY at DESC`, { me })),
    /** A voyage has one link. */
    track_link_create: call({ p_trip: text(100) }, signedIn, ({ p_trip }, asked) => {
      const { db, me, nowMs } = asked;
      const trip = db.get("SELECT 1 FROM trips WHERE user_id = :me AND id = :p_trip AND NOT deleted", { me, p_trip });
      if (!trip) throw refused("gone");
      // On a conflict the existing row keeps its token and time, so a link already passed on goes
      // on working. The 24 random bytes become 32 characters that need no escaping in a URL.
      const made = db.run("INSERT INTO track_links VALUES (:id, :me, :p_trip, :token, :nowMs) ON CONFLICT DO NOTHING", {
        ...{ id: randomUUID(), me, p_trip, token: randomBytes(24).toString("base64url"), nowMs },
      });
      if (made > 0) tellLinks(asked);
      // Read back rather than built from the values above, since after a conflict those were never
      // stored.
      return db.get(`${LINKS} AND trip = :p_trip`, { me, p_trip });
    }),
    track_link_stop: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => {
      const { db, me } = asked;
      // The account is part of the condition: another account's link id deletes nothing, raises no
      // error and sends no message.
      if (db.run("DELETE FROM track_links WHERE id = :p_id AND account = :me", { p_id, me }) > 0) tellLinks(asked);
    }),
    track_view: openCall({ p_token: text(100) }, anybody, ({ p_token }, asked) => {
      const { db, nowMs } = asked;
      // The token alone picks the voyage, as there is no signed-in account here. The owner whose
      // chunks are read comes from the voyage's own row.
      const trip = db.get<Trip & { at: number; boat: string | null }>(
        `SELECT trips.*, track_links.at, ${SAILED_NAME} AS boat FROM track_links
        JOIN trips ON trips.user_id = track_links.account AND trips.id = trip AND NOT trips.deleted
          AND trips.hidden_at IS NULL
        WHERE token = :p_token`,
        { p_token },
      );
      // An unknown token, a stopped link and a deleted or hidden voyage all get this same answer.
      if (!trip) return { state: "gone" };
      const lines = linesOf(fixesOf(asked, trip));
      // For a link made at 12:00, an empty track is "preparing" until 12:05 and from then on
      // "ready" with no lines.
      const state = lines.length === 0 && nowMs - trip.at < PREPARING_MS ? "preparing" : "ready";
      return { state, boat: trip.boat, name: trip.name, lines };
    }),
  },
};

/** The account's other devices show whether a track can be seen, and offer its link. */
function tellLinks(asked: Asked): void {
  tellDelta(asked, asked.me, { family: "records", stream: "track_links", data: null });
}

/**
 * Ends inside its WHERE clause so that callers can append a further condition or an order. The
 * left join keeps a link listed, with a null name, when its voyage has no row. It may stand below
 * its users because they read it only when a call runs.
 */
const LINKS = `SELECT track_links.id, trip, token, trips.name FROM track_links
  LEFT JOIN trips ON trips.user_id = account AND trips.id = trip WHERE account = :me`;
