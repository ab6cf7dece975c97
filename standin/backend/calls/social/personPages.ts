// What a person shows of themselves: boats, voyages, and the page that opens without an account.
import { parseJson } from "../../../../src/json.ts";
import { flag, optional, text, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { refused } from "../../refusal.ts";
import {
  anybody,
  faceOf,
  keptOff,
  notBlocked,
  notHidden,
  PHOTOS_PUBLIC,
  SAILED_HER,
  SAILED_NAME,
  seesPersonPage,
  signedIn,
  voyagesSeen,
} from "../../rights.ts";
import { call, openCall, type Subject } from "../../subject.ts";
import { COVER } from "../boats/boatPlaces.ts";
import { coverAddress } from "../boats/liveLinks.ts";
import { vessel } from "../boats/seats.ts";

/**
 * Taken newest first, so a log longer than this loses its oldest voyages.
 */
const TRIPS_MAX = 500;
const PUBLIC_ENTRIES = 10;
/**
 * Caps the photos that others tagged the person in. Photos within the person's own entries are not
 * counted here.
 */
const PUBLIC_PHOTOS = 12;

interface TripRow {
  readonly id: string;
  readonly vessel: string | null;
  readonly start_ms: number;
  readonly end_ms: number;
  /**
   * JSON text as stored. The calls turn it into a value with parseJson just before they answer.
   */
  readonly sketch: string | null;
  readonly metres: number | null;
  /**
   * 0 or 1, as SQLite has no booleans. Each caller that passes it on compares with 1 first.
   */
  readonly hidden: number;
  /**
   * Null where NAME finds nothing that may be read. The trip call then gives no cover and takes
   * this boat for no proof of sailing together.
   */
  readonly boat: string | null;
}

/** Rows of `trips`. */
const THESE = "trips.user_id = :user AND trips.id IN (SELECT value FROM json_each(:seen))";
/** Whoever names a boat without having been aboard reads nothing of her. */
const TRIPS_WITH_BOATS = `trips LEFT JOIN boats ON boats.vessel = vessel_id AND ${SAILED_HER}
  LEFT JOIN boat_settings ON boat_settings.vessel = vessel_id
    AND (boat_settings.vessel = boats.vessel OR boat_settings.account = trips.user_id)`;
/**
 * The settings' name counts only where no row of `boats` was joined. The join above then admits
 * settings of the voyage's own account alone, so the fallback is the name which that person gave
 * her.
 */
const NAME = `coalesce(${SAILED_NAME}, iif(boats.vessel IS NULL, boat_settings.name, NULL))`;
/**
 * Binds what the shared SQL pieces expect: whose page it is, who asks, and the voyages this asker
 * may see, as JSON for json_each. The right is worked out once in voyagesSeen and applied by
 * THESE, so a query that leaves THESE out shows voyages unchecked.
 */
const seenOf = (asked: Asked<string | null>, user: string) => ({
  ...{ user, me: asked.me, seen: JSON.stringify(voyagesSeen(user, asked)) },
});

const tripsOf = (asked: Asked<string | null>, user: string): TripRow[] =>
  asked.db.all<TripRow>(
    `SELECT trips.id, vessel_id AS vessel, start_ms, end_ms, sketch, metres, ${keptOff("trip", "trips.id")} AS hidden,
      ${NAME} AS boat
    FROM ${TRIPS_WITH_BOATS} WHERE ${THESE} ORDER BY start_ms DESC LIMIT ${TRIPS_MAX}`,
    seenOf(asked, user),
  );

/** Boats of voyages, and the one that the person is aboard now. */
export const boatsOf = (asked: Asked<string | null>, user: string) =>
  asked.db
    .all<{ vessel: string; name: string; to_ms: number | null; hidden: number }>(
      `SELECT vessel, max(name) AS name, max(cover) AS cover, min(from_ms) AS from_ms, max(hidden) AS hidden,
        CASE WHEN max(is_now) THEN NULL ELSE max(to_ms) END AS to_ms
      FROM (
        SELECT vessel_id AS vessel, coalesce(${NAME}, '') AS name, ${COVER} AS cover,
          start_ms AS from_ms, end_ms AS to_ms, FALSE AS is_now, ${keptOff("boat", "trips.vessel_id")} AS hidden
        FROM ${TRIPS_WITH_BOATS} WHERE ${THESE} AND vessel_id IS NOT NULL
        UNION ALL SELECT boats.vessel, boats.name, ${COVER}, :clock, NULL, TRUE, FALSE
        FROM seats JOIN boats ON boats.vessel = seats.vessel
        WHERE account = :user AND boats.vessel IN (SELECT vessel_id FROM trips WHERE ${THESE}))
      GROUP BY vessel ORDER BY from_ms DESC`,
      seenOf(asked, user),
    )
    .map((row) => ({ ...row, hidden: row.hidden === 1 }));

/** The addresses of an entry's photos that anybody may see. `listed`: their ids, as the entry has them. */
const publicPhotos = (asked: Asked<string | null>, listed: string): readonly (string | null)[] =>
  asked.db
    .all<{ id: string }>(
      `SELECT photos.id FROM json_each(:listed) JOIN photos ON photos.id = value WHERE ${PHOTOS_PUBLIC} ORDER BY key`,
      { listed },
    )
    .map(({ id }) => coverAddress(asked, id));

/** Photos with the person in them, by those who show their own log to all as well. */
const publicPhotosOf = (asked: Asked<string | null>, person: string): readonly (string | null)[] =>
  asked.db
    .all<{ id: string }>(
      `SELECT photos.id FROM photo_tags JOIN photos ON photos.id = photo
        JOIN log_entries ON EXISTS (SELECT 1 FROM json_each(log_entries.photos) WHERE value = photo)
        JOIN profiles ON profiles.id = log_entries.author
      WHERE person = :person AND state = 'shown' AND is_shown AND ${PHOTOS_PUBLIC} AND ${notHidden("log", "log_entries.id")}
      ORDER BY posted_at DESC LIMIT ${PUBLIC_PHOTOS}`,
      { person },
    )
    .map(({ id }) => coverAddress(asked, id));

/**
 * A row in profile_hidden means hidden and no row means shown, so nothing has to be written for a
 * new voyage or boat. The key over all three columns keeps one row for each thing, and the rows go
 * with the account.
 */
export const personPages: Subject = {
  schema: [
    `CREATE TABLE profile_hidden (account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, what TEXT NOT NULL,
      thing TEXT NOT NULL, PRIMARY KEY (account, what, thing)) STRICT`,
  ],
  calls: {
    person_boats: call({ p_user: uuid }, signedIn, ({ p_user }, asked) =>
      seesPersonPage(p_user, asked) ? boatsOf(asked, p_user) : null,
    ),
    person_trips: call({ p_user: uuid }, signedIn, ({ p_user }, asked) => {
      // Null says that the page is closed to the asker. A person with no voyages to show gives
      // empty lists instead.
      if (!seesPersonPage(p_user, asked)) return null;
      const trips = tripsOf(asked, p_user);
      // Voyages of one boat share one key: three voyages in "a" give a single entry in `boats`. As
      // the rows run from new to old, the name of the oldest one stays. A voyage without a vessel
      // adds no key, and a boat whose name may not be read gets "".
      return {
        trips: trips.map(({ boat: _, metres: __, ...trip }) => ({
          ...trip,
          hidden: trip.hidden === 1,
          sketch: parseJson(trip.sketch),
        })),
        boats: Object.fromEntries(trips.flatMap((trip) => (trip.vessel ? [[trip.vessel, trip.boat ?? ""]] : []))),
      };
    }),
    /** Devices of one crew name a voyage alike: whoever has it was aboard. */
    trip: call({ p_trip: text(100) }, signedIn, ({ p_trip }, asked) => {
      const { db, me } = asked;
      // Several accounts may hold the same voyage id. The asker's own row comes first, then rows
      // that name a vessel, then the earliest start. This order decides which row describes the
      // voyage below.
      const owners = db.all<{ user_id: string }>(
        `SELECT user_id FROM trips WHERE id = :p_trip AND NOT deleted
        ORDER BY user_id = :me DESC, vessel_id IS NULL, start_ms`,
        { p_trip, me },
      );
      // Finding an owner gives no right to the voyage. Each one has to pass the page check, and
      // then tripsOf reads that person's voyages as this asker may see them. Filtering keeps the
      // order of the owners.
      const rows = owners
        .filter(({ user_id }) => seesPersonPage(user_id, asked))
        .flatMap(({ user_id: user }) => tripsOf(asked, user).map((trip) => ({ ...trip, user })))
        .filter(({ id }) => id === p_trip);
      const [first] = rows;
      if (!first) return null;
      // The same id alone does not make two people crew: the other row must also name the same
      // vessel, with a name that may be read. The first row stays in by identity, so a voyage
      // without a boat still lists its own sailor.
      const mates = rows.filter((row) => row === first || (row.boat !== null && row.vessel === first.vessel));
      const crew = db.all(
        `SELECT profiles.id, display_name AS name, ${faceOf("profiles.id")} AS photo FROM profiles
        WHERE id IN (SELECT value FROM json_each(:mates)) AND ${notBlocked("profiles.id")}`,
        { me, mates: JSON.stringify(mates.map(({ user }) => user)) },
      );
      // With no readable name the vessel is bound as null. In SQL nothing equals null, so no boat
      // is found and the cover stays null.
      const boat = db.get<{ cover: string | null }>(`SELECT ${COVER} AS cover FROM boats WHERE vessel = :vessel`, {
        vessel: first.boat === null ? null : first.vessel,
      });
      // The times go out under two pairs of names with equal values. `line` is a list of lines,
      // here with one in it, and a voyage without a sketch gives one empty line.
      return {
        ...{ vessel: first.vessel, name: first.boat, cover: boat?.cover ?? null, crew },
        ...{ start: first.start_ms, end: first.end_ms, start_ms: first.start_ms, end_ms: first.end_ms },
        line: [parseJson(first.sketch) ?? []],
        hidden: first.hidden === 1,
      };
    }),
    /** Whether all sailors see it, or friends, crew and flotillas alone. Nothing given: only answers. */
    profile_shown: call({ p_all: optional(flag) }, signedIn, ({ p_all }, { db, me }) => {
      // Compared with null and not by truth, since false is a real choice that has to be written.
      if (p_all !== null) db.run("UPDATE profiles SET is_shown = :p_all WHERE id = :me", { p_all, me });
      // Read after the update, so the answer is the state that now holds. An account without a
      // profile row counts as not shown.
      return db.get<{ is_shown: number }>("SELECT is_shown FROM profiles WHERE id = :me", { me })?.is_shown === 1;
    }),
    profile_hide: call(
      { p_vessel: optional(vessel), p_trip: optional(text(100)), p_hidden: flag },
      signedIn,
      ({ p_vessel, p_trip, p_hidden }, { db, me }) => {
        // Where both are given the vessel wins, and the voyage is left as it was.
        const thing = p_vessel ?? p_trip;
        if (thing === null) throw refused("fields");
        const values = { me, what: p_vessel === null ? "trip" : "boat", thing };
        // Hiding twice and showing what was never hidden both pass quietly, so a repeated call
        // does no harm.
        if (p_hidden) db.run("INSERT OR IGNORE INTO profile_hidden VALUES (:me, :what, :thing)", values);
        else db.run("DELETE FROM profile_hidden WHERE account = :me AND what = :what AND thing = :thing", values);
      },
    ),
    /** Never where a boat is now. */
    public_profile: openCall({ p_handle: text(40) }, anybody, ({ p_handle }, asked) => {
      const { db } = asked;
      const person = db.get<{ id: string; photo: string | null }>(
        `SELECT id, display_name AS name, bio AS about, ${faceOf("profiles.id")} AS photo FROM profiles
        WHERE username = :p_handle AND is_shown`,
        { p_handle },
      );
      // The query asks for is_shown along with the handle, so an unknown handle and a person who
      // is not shown get the same answer.
      if (!person) return null;
      const { id, photo } = person;
      const entries = db.all<{ photos: string }>(
        `SELECT title, body, posted_at, photos FROM log_entries WHERE author = :id
          AND ${notHidden("log", "log_entries.id")}
        ORDER BY posted_at DESC LIMIT ${PUBLIC_ENTRIES}`,
        { id },
      );
      // `photo` has to follow the spread of `person`, or the stored photo's id would go out in
      // place of its address. Entries likewise swap their JSON list of ids for addresses, and the
      // voyages drop `vessel` and `hidden`.
      return {
        ...{ ...person, photo: coverAddress(asked, photo), boats: boatsOf(asked, id) },
        tagged: publicPhotosOf(asked, id),
        entries: entries.map(({ photos, ...entry }) => ({ ...entry, photos: publicPhotos(asked, photos) })),
        trips: tripsOf(asked, id).map(({ vessel: _, hidden: __, ...trip }) => ({
          ...trip,
          sketch: parseJson(trip.sketch),
        })),
      };
    }),
  },
};
