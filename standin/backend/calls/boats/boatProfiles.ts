// What a boat tells of herself to whoever sees her: words, photos, people, and her journey a day later.
import { SHARING } from "../../../../src/social/sharingRules.ts";
import { number, optional, text } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import {
  ABOARD_SEEN,
  BOATS_SEEN,
  faceOf,
  isAboard,
  mayEditBoat,
  NO_BLOCK_ABOARD,
  notBlocked,
  PHOTOS_SEEN,
  SHOWN_TO,
  signedIn,
} from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { vessel } from "./seats.ts";

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
/**
 * At one point an hour, a full page covers twelve and a half days or more.
 */
const POINTS_A_PAGE = 300;

interface ProfileRow {
  readonly name: string;
  readonly about: string;
  readonly share: string;
  readonly owner: string | null;
}

/** Since when all sailors see her journey; null: she shows none. On the full hour, so that every page has the same. */
function journeySince({ db, me, nowMs }: Asked, id: string): number | null {
  const boat = db.get<{ shared_at: number }>(
    `SELECT shared_at FROM boats WHERE vessel = :id AND ${SHOWN_TO("everyone")} AND ${NO_BLOCK_ABOARD} AND ${BOATS_SEEN}`,
    { id, me },
  );
  if (!boat) return null;
  // Takes the later of the two times and rounds up, so nothing from before she was shared slips
  // in: shared at 10:20 gives 11:00, while 11:00 sharp stays as it is.
  return Math.ceil(Math.max(boat.shared_at, nowMs - SHARING.staysMs) / HOUR_MS) * HOUR_MS;
}

/**
 * Null for a person who is unknown or blocked, so the caller cannot tell which.
 */
function personCard({ db, me }: Asked, id: string): object | null {
  const person = db.get(
    `SELECT profiles.id, display_name AS name, ${faceOf("profiles.id")} AS photo FROM profiles
    WHERE profiles.id = :id AND ${notBlocked("profiles.id")}`,
    { id, me },
  );
  if (!person) return null;
  // The newest seat comes first, among boats that the one who asks may see. With no such boat the
  // card stays and `aboard` is null.
  const aboard = db.get(
    `SELECT boats.vessel AS vessel_id, name FROM seats JOIN boats ON boats.vessel = seats.vessel
    WHERE account = :id AND ${BOATS_SEEN} ORDER BY seats.rowid DESC`,
    { id, me },
  );
  return { ...person, aboard: aboard ?? null };
}

export const boatProfiles: Subject = {
  calls: {
    boat_profile: call({ p_vessel: vessel }, signedIn, ({ p_vessel: id }, asked) => {
      const { db, me } = asked;
      const boat = db.get<ProfileRow>(
        `SELECT name, about, share, owner FROM boats WHERE vessel = :id AND ${BOATS_SEEN}`,
        { id, me },
      );
      // A boat that may not be seen answers like one that does not exist, before photos and people
      // are looked up.
      if (!boat) return null;
      const photos = db.all<{ id: string }>(
        `SELECT id FROM photos WHERE vessel = :id AND kind = 'boat' AND ${PHOTOS_SEEN} ORDER BY position, at`,
        { id, me },
      );
      const people = db.all(
        `SELECT DISTINCT account AS id, display_name AS name, ${faceOf("account")} AS photo FROM seats
        JOIN profiles ON profiles.id = account WHERE vessel = :id AND ${ABOARD_SEEN}`,
        { id, me },
      );
      // `journey` just says whether there is one to ask for; the points come from `boat_journey`,
      // which works out the same start again.
      return {
        ...{ name: boat.name, about: boat.about, photos: photos.map((photo) => photo.id), people },
        journey: journeySince(asked, id) !== null,
        owner: boat.owner === null ? null : personCard(asked, boat.owner),
      };
    }),
    set_boat_about: call(
      { p_vessel: vessel, p_about: text(2000, 0) },
      ({ p_vessel }, asked) => isAboard(p_vessel, asked) && mayEditBoat(p_vessel, asked),
      ({ p_vessel, p_about }, { db }) => {
        // The condition above wants both a seat aboard and the right to edit her; nothing is
        // checked again here.
        db.run("UPDATE boats SET about = :p_about WHERE vessel = :p_vessel", { p_vessel, p_about });
      },
    ),
    /** A point for each hour, a day behind. */
    boat_journey: call({ p_vessel: vessel, p_after: optional(number()) }, signedIn, ({ p_vessel, p_after }, asked) => {
      // Null means that no journey is shown, which differs from a journey without points yet.
      const since = journeySince(asked, p_vessel);
      if (since === null) return null;
      // Dividing whole numbers puts all fixes of an hour in one group. With min(at), SQLite takes
      // lon and lat from the row that has the minimum, so each point is the hour's first fix.
      const points = asked.db.all<{ lon: number; lat: number; at: number }>(
        `SELECT lon, lat, min(at) AS at FROM boat_fixes
        WHERE vessel = :p_vessel AND at > :after AND at >= :since AND at < :until
        GROUP BY at / ${HOUR_MS} ORDER BY at LIMIT ${POINTS_A_PAGE}`,
        { p_vessel, since, after: p_after ?? 0, until: asked.nowMs - DAY_MS },
      );
      // The next page begins with the next hour.
      const last = points.length < POINTS_A_PAGE ? undefined : points.at(-1)?.at;
      // A last point at 10:05 gives an `after` of 10:59:59.999, so the next page starts at 11:00
      // and does not repeat the hour. Null ends the paging; it comes with a page that is not full.
      return {
        since,
        points: points.map(({ lon, lat, at }) => [lon, lat, at]),
        after: last === undefined ? null : Math.floor(last / HOUR_MS) * HOUR_MS + HOUR_MS - 1,
      };
    }),
  },
};
