// Where boats are. One device aboard holds the lease and publishes her place; a person can also put her somewhere.
import { randomBytes } from "node:crypto";
import { distanceM, wrapLon } from "../../../../src/geo.ts";
import { isRecord, listOf } from "../../../../src/json.ts";
import { SHARING } from "../../../../src/social/sharingRules.ts";
import { flag, jsonText, latitude, list, number, optional, record, text, time, whole } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { hasSeatAt, mayEditBoat, sharedSince, signedIn, TRACKS_SEEN } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { boatChanged, projectionOf } from "./projection.ts";
import { device, vessel } from "./seats.ts";

/** A holder that neither saved in this time nor is heard on the relay has lost the lease. */
const SILENT_MS = 90_000;
/** Receivers err. */
const SENT_BY_M = 1000;
/** Whoever goes on being too fast is found so again before they are believed. */
const COMPARED_MS = SHARING.doubtedMs;
const POINTS_MAX = 50_000;
const CREW_MAX = 20_000;
/** A journey is made of these. */
const FIXES_KEPT_MS = 365 * 86_400_000;

const readFix = record({
  tier: whole(1, 2),
  lon: number(-180, 180),
  lat: latitude,
  heading: optional(number()),
  speed: optional(number()),
  fixed_at: time,
  track: optional(list(list(number(), 3), POINTS_MAX)),
  settled: optional(flag),
  takeover: optional(flag),
});
const readMeta = record({
  crew: optional(jsonText(CREW_MAX)),
  start: optional(number(0)),
  opted_out: optional(list(text(20), 100)),
});

interface Lease {
  readonly device: string | null;
  readonly saved_at: number;
}

/** The present holder stays it while it is there: at rest it saves every two hours only. */
function mayHold({ db, aboard, nowMs }: Asked, id: string, me: string, takeover: boolean): boolean {
  const lease = db.get<Lease>("SELECT device, saved_at FROM boat_live WHERE vessel = :id", { id });
  if (!lease?.device || lease.device === me || takeover) return true;
  return nowMs - lease.saved_at > SILENT_MS && aboard(id).devices < 2;
}

type Place = Readonly<Record<"lon" | "lat", number>>;

/** Where a boat is, or the account that tells of boats, as it was compared last. */
interface SentPlace extends Place {
  readonly id: string;
  readonly at: number;
  readonly believed_at: number;
}

const lastSent = ({ db }: Asked, kind: "boat" | "account", id: string): SentPlace | undefined =>
  db.get<SentPlace>("SELECT * FROM sent_places WHERE kind = :kind AND id = :id", { kind, id });

/** Whether a boat comes from one place to the other in that time. */
const isReached = (from: Place, to: Place, ms: number): boolean =>
  distanceM(from, to) <= SENT_BY_M + (SHARING.fastestMps * Math.abs(ms)) / 1000;

/**
 * From when on it is believed that a boat is here: later, when she cannot have come here since she last told where she was.
 * A new boat goes on from where her account was aboard another one. Who tells of two boats far apart is believed to be
 * aboard the one they told of last. Compared is a place of some minutes ago, so that many small steps are no way to be faster.
 */
function believedFrom(asked: Asked, vessel: string, place: Place): number {
  const { db, me, nowMs } = asked;
  const follow = (kind: "boat" | "account", id: string, before: SentPlace | undefined): number => {
    const isHere = !before || isReached(before, place, nowMs - before.at);
    const from = isHere ? (before?.believed_at ?? 0) : nowMs + SHARING.doubtedMs;
    if (!isHere || before?.id !== id || nowMs - before.at >= COMPARED_MS) {
      db.run("INSERT OR REPLACE INTO sent_places VALUES (:kind, :id, :lon, :lat, :nowMs, :from)", {
        ...{ kind, id, nowMs, from, lon: place.lon, lat: place.lat },
      });
    }
    return from;
  };
  const teller = lastSent(asked, "account", me);
  follow("account", me, teller);
  return follow("boat", vessel, lastSent(asked, "boat", vessel) ?? teller);
}

/** Whether a boat may have been there then, by what is believed of her now. */
export function isBelieved(asked: Asked, vessel: string, place: Place, at: number): boolean {
  const sent = lastSent(asked, "boat", vessel);
  return !sent || (sent.believed_at <= asked.nowMs && isReached(sent, place, at - sent.at));
}

/** Without what she sailed before she was shown to others, and without places from which she cannot have come here. */
function keepTrack({ db, nowMs }: Asked, id: string, place: Place, track: readonly (readonly number[])[]): void {
  const { friends_at } = db.get<{ friends_at: number }>("SELECT friends_at FROM boats WHERE vessel = :id", { id }) ?? {
    friends_at: 0,
  };
  let next = { ...place, at: nowMs };
  const shown = track.filter(([, , at = 0]) => at >= friends_at).toReversed();
  const reached = shown.filter(([lon = 0, lat = 0, at = 0]) => {
    const point = { lon, lat, at };
    const isKept = isReached(point, next, next.at - at);
    if (isKept) next = point;
    return isKept;
  });
  db.run("INSERT OR REPLACE INTO boat_tracks VALUES (:id, :track, :now)", {
    ...{ id, track: JSON.stringify(reached.reverse()), now: new Date(nowMs).toISOString() },
  });
}

/** Boats whose devices the relay hears count as seen now, also when nothing moves aboard. */
export function noteBoatsHeard({ db, boatsHeard, nowMs }: Asked<string | null>): void {
  for (const id of boatsHeard()) {
    db.run("UPDATE boat_live SET seen_at = :nowMs WHERE vessel = :id AND device IS NOT NULL", { id, nowMs });
  }
}

export const live: Subject = {
  schema: [
    `CREATE TABLE boat_live (vessel TEXT PRIMARY KEY REFERENCES boats ON DELETE CASCADE, device TEXT,
      account TEXT REFERENCES accounts ON DELETE SET NULL, tier INTEGER NOT NULL DEFAULT 0, lease_at INTEGER,
      saved_at INTEGER NOT NULL DEFAULT 0, lon REAL, lat REAL, heading REAL, speed REAL, fixed_at INTEGER,
      seen_at INTEGER, placed_by TEXT REFERENCES accounts ON DELETE SET NULL, crew TEXT, call_token TEXT,
      track TEXT, track_at INTEGER) STRICT;
    CREATE INDEX boat_live_by_place ON boat_live (lat, lon);
    CREATE TABLE boat_starts (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, device TEXT NOT NULL,
      start INTEGER, at INTEGER NOT NULL, PRIMARY KEY (vessel, device)) STRICT`,
    `CREATE TABLE boat_fixes (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, at INTEGER NOT NULL,
      lon REAL NOT NULL, lat REAL NOT NULL, PRIMARY KEY (vessel, at)) STRICT;
    CREATE TABLE live_links (id TEXT PRIMARY KEY, vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, token TEXT NOT NULL UNIQUE, hash TEXT NOT NULL,
      created_at INTEGER NOT NULL, revoked_at INTEGER, track_from TEXT NOT NULL, track_start INTEGER,
      viewed_until INTEGER NOT NULL DEFAULT 0) STRICT;
    CREATE INDEX live_links_by_vessel ON live_links (vessel);
    CREATE TABLE boat_tracks (vessel_id TEXT PRIMARY KEY REFERENCES boats ON DELETE CASCADE, track TEXT NOT NULL,
      updated_at TEXT NOT NULL) STRICT`,
    // A boat that sends again after so long brings back no link that her crew was told had ended.
    `ALTER TABLE live_links ADD COLUMN ended_at INTEGER;
    CREATE TRIGGER live_links_end BEFORE UPDATE OF fixed_at, seen_at ON boat_live BEGIN
      UPDATE live_links SET ended_at = max(created_at, coalesce(old.fixed_at, 0), coalesce(old.seen_at, 0)) + ${SHARING.liveLinkMs}
      WHERE vessel = new.vessel AND ended_at IS NULL
        AND max(created_at, coalesce(old.fixed_at, 0), coalesce(old.seen_at, 0)) + ${SHARING.liveLinkMs}
          <= max(coalesce(new.fixed_at, 0), coalesce(new.seen_at, 0));
    END`,
    // From when on her place is believed, and by which place it is told whether the next one can be true.
    `ALTER TABLE boat_live ADD COLUMN believed_at INTEGER NOT NULL DEFAULT 0;
    CREATE TABLE sent_places (kind TEXT NOT NULL, id TEXT NOT NULL, lon REAL NOT NULL, lat REAL NOT NULL,
      at INTEGER NOT NULL, believed_at INTEGER NOT NULL, PRIMARY KEY (kind, id)) STRICT`,
  ],
  tables: {
    boat_tracks: {
      columns: { vessel_id: "text", track: "json", updated_at: "text" },
      sees: TRACKS_SEEN,
      // Nobody learns where she was before they were shown where she is.
      shown: {
        track({ vessel_id, track }, asked) {
          const since = sharedSince(String(vessel_id), asked);
          return listOf(track).filter((point) => Number(listOf(point)[2]) >= since);
        },
      },
    },
  },
  calls: {
    boat_projection: call({ p_vessel: vessel, p_device: device }, hasSeatAt, ({ p_vessel, p_device }, asked) =>
      projectionOf(asked, p_vessel, p_device),
    ),
    /** `p_publish` is null from a device that only tells of itself. */
    boat_live_save: call(
      { p_vessel: vessel, p_device: device, p_publish: optional(readFix), p_meta: optional(readMeta) },
      signedIn,
      (args, asked) => {
        const { p_vessel: id, p_device: by, p_publish: fix, p_meta: meta } = args;
        // A word and no refusal: the device then drops what it knew of the boat.
        if (!hasSeatAt(args, asked)) return { status: "refused", held: false };
        const { db, me, nowMs } = asked;
        const before = projectionOf(asked, id, by);
        if (meta) {
          db.run("INSERT OR REPLACE INTO boat_starts VALUES (:id, :by, :start, :nowMs)", {
            ...{ id, by, nowMs, start: meta.start === null ? null : Math.round(meta.start) },
          });
        }
        const held = fix !== null && mayHold(asked, id, by, fix.takeover === true);
        if (held) {
          const fixedMs = Date.parse(fix.fixed_at);
          const { tier, lon, lat, heading, speed, track } = fix;
          const row = { id, by, me, tier, lon: wrapLon(lon), lat, heading, speed, fixedMs, nowMs };
          db.run(`INSERT INTO boat_live (vessel) VALUES (:id) ON CONFLICT DO NOTHING`, row);
          db.run(
            `UPDATE boat_live SET lease_at = CASE WHEN device IS :by THEN lease_at ELSE :nowMs END,
              call_token = CASE WHEN device IS :by THEN call_token ELSE :token END, device = :by, account = :me,
              tier = :tier, saved_at = :nowMs, lon = :lon, lat = :lat, heading = :heading, speed = :speed,
              fixed_at = :fixedMs, seen_at = :nowMs, placed_by = NULL, crew = coalesce(:crew, crew)
            WHERE vessel = :id`,
            { ...row, token: randomBytes(16).toString("base64url"), crew: meta?.crew ?? null },
          );
          const from = believedFrom(asked, id, { lon: row.lon, lat });
          db.run("UPDATE boat_live SET believed_at = :from WHERE vessel = :id", { id, from });
          if (from <= nowMs) {
            if (track !== null) keepTrack(asked, id, { lon: row.lon, lat }, track);
            db.run("INSERT OR REPLACE INTO boat_fixes VALUES (:id, :fixedMs, :lon, :lat)", row);
          }
          db.run("DELETE FROM boat_fixes WHERE vessel = :id AND at < :old", { id, old: nowMs - FIXES_KEPT_MS });
        }
        const after = projectionOf(asked, id, by);
        if (JSON.stringify(after) !== JSON.stringify(before)) boatChanged(asked, id);
        return { status: "ok", held, projection: projectionOf(asked, id, by) };
      },
    ),
    release_boat_lease: call({ p_vessel: vessel, p_device: device }, signedIn, (args, { db, me }) => {
      db.run(
        `UPDATE boat_live SET device = NULL, call_token = NULL, lease_at = NULL, tier = 0
        WHERE vessel = :p_vessel AND device = :p_device AND account = :me`,
        { ...args, me },
      );
    }),
    /** By hand, for a boat that does not tell where she is. */
    place_boat: call(
      { p_vessel: vessel, p_lon: number(-180, 180), p_lat: latitude },
      signedIn,
      ({ p_vessel, p_lon, p_lat }, asked) => {
        const { db, me, nowMs } = asked;
        const isThere = db.get("SELECT 1 FROM boats WHERE vessel = :p_vessel", { p_vessel }) !== undefined;
        if (!isThere || !mayEditBoat(p_vessel, asked)) return "not_allowed";
        noteBoatsHeard(asked);
        const lease = db.get(
          `SELECT 1 FROM boat_live WHERE vessel = :p_vessel AND device IS NOT NULL AND seen_at > :clock - ${SILENT_MS}`,
          { p_vessel },
        );
        if (lease) return "live";
        db.run(
          `INSERT INTO boat_live (vessel, lon, lat, fixed_at, placed_by) VALUES (:p_vessel, :lon, :p_lat, :nowMs, :me)
          ON CONFLICT DO UPDATE SET lon = excluded.lon, lat = excluded.lat, fixed_at = excluded.fixed_at,
            placed_by = excluded.placed_by, heading = NULL, speed = NULL, device = NULL, call_token = NULL, tier = 0,
            lease_at = NULL, seen_at = NULL`,
          { p_vessel, lon: wrapLon(p_lon), p_lat, nowMs, me },
        );
        return "placed";
      },
    ),
  },
};

/** The devices aboard as the boat's own crew told, by their ids. */
export const crewDevices = (crew: unknown): ReadonlyMap<string, { name: string; kind: string; aboard: boolean }> =>
  new Map(
    (Array.isArray(crew) ? crew.filter(isRecord) : []).map(({ device: id, name, kind, aboard }) => [
      String(id),
      { name: String(name ?? ""), kind: String(kind ?? ""), aboard: aboard === true },
    ]),
  );
