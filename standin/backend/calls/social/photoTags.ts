// Who and which boats are in the photos of log entries. A tag shows once whom it is about said yes.
import { randomUUID } from "node:crypto";
import { SOCIAL_LIMITS } from "../../../../src/social/sharingRules.ts";
import { flag, optional, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { countOne } from "../../limits.ts";
import { refused } from "../../refusal.ts";
import {
  areCrewMates,
  areFriends,
  BOATS_SEEN,
  mayEditBoat,
  notBlocked,
  PHOTOS_SEEN,
  seesBoat,
  seesPersonPage,
  seesPhoto,
  shareFlotilla,
  signedIn,
  standingTo,
} from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { vessel } from "../boats/seats.ts";
import { addNotice, settleNotices } from "../people/notices.ts";

/**
 * A second brake beside the daily limit, against many tags in one burst.
 */
const TAGS_PER_MINUTE = 20;

/**
 * Names the columns that the code reads. The queries select whole rows, so `photo` and `at` come
 * along as well.
 */
interface TagRow {
  readonly id: string;
  readonly person: string | null;
  readonly boat: string | null;
  readonly by: string;
  /**
   * "asked" until whom it is about answers, then "shown" or "declined". A tag that its maker may
   * answer for starts as "shown".
   */
  readonly state: string;
}

/** The tagged person, and the owner and captain of a tagged boat. */
const isAbout = ({ person, boat }: Pick<TagRow, "person" | "boat">, asked: Asked): boolean =>
  person === asked.me || (boat !== null && mayEditBoat(boat, asked));

function tagOf({ db }: Asked, id: string): TagRow {
  // Throws instead of returning nothing, so the callers can go on to the question of rights with a
  // row in hand. A tag may be gone because its photo was deleted, which takes the tags along.
  const tag = db.get<TagRow>("SELECT * FROM photo_tags WHERE id = :id", { id });
  if (!tag) throw refused("gone");
  return tag;
}

/** The refusal's word, or nothing. */
function whyNot(asked: Asked, photo: string, person: string | null, boat: string | null): string | null {
  const { db, me } = asked;
  // Rights to the photo come first, so that somebody else's photo gives away neither how many tags
  // it has nor who is in it.
  const isMine = db.get("SELECT 1 FROM photos WHERE id = :photo AND author = :me AND kind = 'log'", { photo, me });
  if (!isMine) return "not_your_photo";
  // Counts tags in every state, so one that waits or was declined still takes up a place.
  const n = db.get<{ n: number }>("SELECT count(*) AS n FROM photo_tags WHERE photo = :photo", { photo })?.n ?? 0;
  // The count is taken before the new tag is added. With a limit of 3, say, the third tag finds 2
  // and passes, and the fourth finds 3 and is refused.
  if (n >= SOCIAL_LIMITS.tagsOfPhoto) return "photo_full";
  if (boat !== null) return seesBoat(boat, asked) ? null : "boat_untaggable";
  if (person === null) return "fields";
  if (person === me) return null;
  // The same word that photo_tag_add gives after a decline, so the maker cannot tell from it which
  // of the two happened.
  if (standingTo(asked, person) === "blocked") return "tag_refused";
  // One of the three ties is enough. Being able to see the person's page is not.
  const isMate = areFriends(person, asked) || areCrewMates(person, asked) || shareFlotilla(person, asked);
  return isMate ? null : "not_mates";
}

/**
 * SQLite takes nulls in a UNIQUE pair as different from each other. One photo can therefore hold
 * many boat tags with no person, while the same person or the same boat fits on it once.
 */
export const photoTags: Subject = {
  schema: [
    `CREATE TABLE photo_tags (id TEXT PRIMARY KEY, photo TEXT NOT NULL REFERENCES photos ON DELETE CASCADE,
      person TEXT REFERENCES accounts ON DELETE CASCADE, boat TEXT REFERENCES boats ON DELETE CASCADE,
      by TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, state TEXT NOT NULL, at INTEGER NOT NULL,
      UNIQUE (photo, person), UNIQUE (photo, boat)) STRICT;
    CREATE INDEX photo_tags_by_person ON photo_tags (person);
    CREATE INDEX photo_tags_by_boat ON photo_tags (boat)`,
    // With the photo goes the question about it.
    `CREATE TRIGGER questions_of_tags AFTER DELETE ON photo_tags BEGIN
      DELETE FROM notices WHERE ref = OLD.id AND state = 'waiting';
    END`,
  ],
  calls: {
    photo_tag_add: call(
      { p_photo: uuid, p_person: optional(uuid), p_boat: optional(vessel) },
      signedIn,
      ({ p_photo, p_person, p_boat }, asked) => {
        const { db, me, nowMs } = asked;
        const why = whyNot(asked, p_photo, p_person, p_boat);
        if (why !== null) throw refused(why);
        // `IS` and not `=`, because one of the two is null in a plain tag and `=` never matches
        // null. With `=` the tag already there would be missed and the insert would fail on the
        // UNIQUE pair.
        const held = db.get<{ state: string }>(
          "SELECT state FROM photo_tags WHERE photo = :p_photo AND person IS :p_person AND boat IS :p_boat",
          { p_photo, p_person, p_boat },
        );
        // The kept row of a declined tag is what stops the same question from being asked again. A
        // tag that waits or shows is left alone: no second notice, and nothing counted.
        if (held) {
          if (held.state === "declined") throw refused("tag_refused");
          return;
        }
        // Stands after the checks, so refused and repeated tags do not use up the day's allowance.
        countOne(asked, "photo tag", { perDay: SOCIAL_LIMITS.tagsADay, perMinute: TAGS_PER_MINUTE });
        const id = randomUUID();
        const state = isAbout({ person: p_person, boat: p_boat }, asked) ? "shown" : "asked";
        db.run("INSERT INTO photo_tags VALUES (:id, :p_photo, :p_person, :p_boat, :me, :state, :nowMs)", {
          ...{ id, p_photo, p_person, p_boat, me, state, nowMs },
        });
        // Nobody has to be asked when the maker is whom the tag is about.
        if (state === "shown") return;
        const boat = db.get<{ owner: string | null }>(
          "SELECT vessel AS id, name, owner FROM boats WHERE vessel = :p_boat",
          { p_boat },
        );
        const entry = db.get<{ id: string }>(`SELECT id FROM log_entries WHERE ${HOLDS_PHOTO}`, { p_photo });
        // The question goes to the person, or else to the boat's owner. A boat without an owner
        // gets no notice, and her tag stays "asked".
        const asks = p_person ?? boat?.owner;
        const subject = { photo: p_photo, entry: entry?.id ?? null, boat: boat ?? null };
        // `ref` carries the tag's id. Through it the answer settles this notice, and the trigger
        // above removes it while it still waits.
        if (asks) addNotice(asked, asks, { kind: "photo_tag", ref: id, state: "waiting", subject });
      },
    ),
    photo_tag_answer: call({ p_id: uuid, p_show: flag }, signedIn, ({ p_id, p_show }, asked) => {
      if (!isAbout(tagOf(asked, p_id), asked)) throw refused("not_yours");
      const state = p_show ? "shown" : "declined";
      asked.db.run("UPDATE photo_tags SET state = :state WHERE id = :p_id", { p_id, state });
      settleNotices(asked, p_id, state);
    }),
    /** Whom it is about says no for good; who made it takes it back. */
    photo_tag_remove: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => {
      const { db, me } = asked;
      const tag = tagOf(asked, p_id);
      // Being the maker goes before being the one in the photo. Whoever tagged themselves deletes
      // the tag and does not decline it.
      const isMaker = tag.by === me;
      if (!isMaker && !isAbout(tag, asked)) throw refused("not_yours");
      settleNotices(asked, p_id, isMaker ? null : "declined");
      // Deleting frees the photo's place for another tag. A decline keeps the row instead, as
      // photo_tag_add has to find it there to refuse.
      if (isMaker) db.run("DELETE FROM photo_tags WHERE id = :p_id", { p_id });
      else db.run("UPDATE photo_tags SET state = 'declined' WHERE id = :p_id", { p_id });
    }),
    /** What is not shown yet only its maker and whom it is about see. */
    photo_tags: call(
      { p_photo: uuid },
      ({ p_photo }, asked) => seesPhoto(p_photo, asked),
      ({ p_photo }, asked) =>
        asked.db
          .all<TagRow>(
            `SELECT photo_tags.*, who.display_name AS person_name, boats.name AS boat_name, maker.display_name AS by_name,
            (SELECT id FROM log_entries WHERE ${HOLDS_PHOTO}) AS entry
          FROM photo_tags LEFT JOIN profiles AS who ON who.id = person
          LEFT JOIN boats ON boats.vessel = boat AND ${BOATS_SEEN}
          JOIN profiles AS maker ON maker.id = photo_tags.by
          WHERE photo = :p_photo AND (boat IS NULL OR boats.vessel IS NOT NULL)
            AND (person IS NULL OR ${notBlocked("photo_tags.person")}) ORDER BY photo_tags.at`,
            { p_photo, me: asked.me },
          )
          .map((tag) => {
            const [mine, about] = [tag.by === asked.me, isAbout(tag, asked)];
            // An answer is open just while the tag is "asked", but either side may remove it in
            // any state. The filter below uses `can_remove` again to pass on tags that do not show
            // yet.
            return { ...tag, mine, can_answer: about && tag.state === "asked", can_remove: mine || about };
          })
          .filter(({ mine, can_remove, state }) => mine || can_remove || state === "shown"),
    ),
    photos_of: call({ p_person: optional(uuid), p_boat: optional(vessel) }, signedIn, ({ p_person, p_boat }, asked) => {
      const { db, me } = asked;
      // What others show of somebody is still theirs to show.
      if (p_person !== null && !seesPersonPage(p_person, asked)) return [];
      // A page or boat that the asker may not see gives an empty list, not a refusal.
      if (p_boat !== null && !seesBoat(p_boat, asked)) return [];
      // The side that was not given is null and matches no tag, so with neither given the list is
      // empty. PHOTOS_SEEN still tests each photo by itself, as seeing the person does not open
      // the photos of others.
      return db.all(
        `SELECT photo_tags.id AS tag, photo, log_entries.id AS entry, boats.name AS boat FROM photo_tags
        JOIN photos ON photos.id = photo
        JOIN log_entries ON EXISTS (SELECT 1 FROM json_each(log_entries.photos) WHERE value = photo)
        LEFT JOIN boats ON boats.vessel = log_entries.vessel AND ${BOATS_SEEN}
        WHERE state = 'shown' AND (person = :p_person OR boat = :p_boat) AND ${PHOTOS_SEEN}
        ORDER BY posted_at DESC LIMIT 200`,
        { p_person, p_boat, me },
      );
    }),
  },
};

/**
 * Stands below its uses, which works because they lie inside calls that run after the module has
 * loaded. Used in `schema` it would throw at start. The query around it must bind :p_photo.
 */
const HOLDS_PHOTO = "EXISTS (SELECT 1 FROM json_each(log_entries.photos) WHERE value = :p_photo)";
