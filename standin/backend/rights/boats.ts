// Who may do what with boats, and who sees them.
import { SHARING, type Share, sharesSeenBy } from "../../../src/social/sharingRules.ts";
import type { Asked } from "../asked.ts";
import { hasCrewsPast, isAboard, looksAfter, OWNS_FROM_FIRST, wasOfCrew } from "./crews.ts";
import { FLEETS, MY_BOATS, MY_FLOTILLAS } from "./flotillas.ts";
import { notBlocked, notHidden } from "./people.ts";
import { isGone } from "./seats.ts";

/** Of a boat that nobody has claimed, whoever has written about her first. */
export function mayEditBoat(vessel: string, asked: Asked): boolean {
  const own = looksAfter(vessel, asked);
  if (own !== null) return own;
  const written = asked.db.get<{ account: string }>("SELECT account FROM boat_settings WHERE vessel = :vessel", {
    vessel,
  });
  return !written || written.account === asked.me;
}

/** `vessel`: of whose photos it is one. */
const photoOf = (photo: string, { db }: Asked): { readonly author: string | null; readonly vessel: string | null } =>
  db.get(
    `SELECT author, iif(kind = 'boat' AND ${wasOfCrew("photos.vessel", "photos.author")}, vessel, NULL) AS vessel
    FROM photos WHERE id = :photo`,
    { photo },
  ) ?? { author: null, vessel: null };

/** Putting a photo up, or elsewhere in its row: of a boat whoever looks after her, of all else its author. */
export function mayArrangePhoto(photo: string, asked: Asked): boolean {
  const { author, vessel } = photoOf(photo, asked);
  return vessel === null ? author === asked.me : looksAfter(vessel, asked) === true;
}

export const mayRemovePhoto = (photo: string, asked: Asked): boolean =>
  photoOf(photo, asked).author === asked.me || mayArrangePhoto(photo, asked);

/**
 * Giving her to somebody else: her owner, and while she has none, whoever is aboard. Of a boat on which nobody ever was, who
 * has her in their account. A boat that is gone is nobody's.
 */
export function maySell(vessel: string, asked: Asked): boolean {
  const { db, me } = asked;
  const boat = db.get<{ owner: string | null }>("SELECT owner FROM boats WHERE vessel = :vessel", { vessel });
  if (boat) return boat.owner === null ? isAboard(vessel, asked) : boat.owner === me;
  const isOwn = "SELECT 1 FROM boat_settings WHERE vessel = :vessel AND account = :me";
  return !isGone(vessel, asked) && db.get(isOwn, { vessel, me }) !== undefined;
}

// Conditions on rows of \`boats\` in which \`:me\` is the caller

const M_PER_DEGREE = 111_200;
export const SHOWN_TO = (audience: Share, boats = "boats"): string =>
  `${boats}.share IN (${sharesSeenBy(audience)
    .map((share) => `'${share}'`)
    .join()})`;

export const MY_FRIENDS = `(SELECT addressee_id FROM friendships WHERE requester_id = :me AND status = 'accepted'
  UNION SELECT requester_id FROM friendships WHERE addressee_id = :me AND status = 'accepted')`;
/** All that may be shared with the caller, to look at no others; the conditions below decide. */
export const BOATS_AROUND = `(SELECT * FROM ${MY_BOATS}
  UNION SELECT vessel FROM seats WHERE account IN ${MY_FRIENDS}
  UNION SELECT vessel FROM ${FLEETS} WHERE flotilla IN ${MY_FLOTILLAS})`;
export const BOATS_CREWED = `boats.vessel IN ${MY_BOATS}`;
export const BOATS_OF_FRIENDS = `(${SHOWN_TO("friends")}
  AND boats.vessel IN (SELECT vessel FROM seats WHERE account IN ${MY_FRIENDS}))`;
export const BOATS_OF_FLOTILLAS = `(${SHOWN_TO("friends")} AND boats.vessel IN (SELECT vessel FROM ${FLEETS}
  WHERE flotilla IN ${MY_FLOTILLAS}))`;
/** Degrees, also across 180. */
export const lonsApart = (a: string, b: string): string => `min(abs(${a} - ${b}), 360 - abs(${a} - ${b}))`;
const areNear = (a: string, b: string): string =>
  `pow(${a}.lat - ${b}.lat, 2) + pow(${lonsApart(`${a}.lon`, `${b}.lon`)} * cos(radians(${b}.lat)), 2)
    <= pow(${SHARING.nearbyM} * 1.0 / ${M_PER_DEGREE}, 2)`;
/**
 * Both show themselves to boats nearby, and both send where they are. Nobody is in two places at once: of the boats of which
 * one account tells only those where it is believed to be meet others.
 */
export const BOATS_NEARBY = `(${SHOWN_TO("nearby")} AND EXISTS (
  SELECT 1 FROM boat_live AS hers JOIN boat_live AS mine JOIN boats AS my_boat ON my_boat.vessel = mine.vessel
    JOIN sent_places AS teller ON teller.kind = 'account' AND teller.id = mine.account
  WHERE hers.vessel = boats.vessel AND mine.vessel IN ${MY_BOATS} AND ${SHOWN_TO("nearby", "my_boat")}
    AND hers.seen_at >= :clock - ${SHARING.liveMs} AND mine.seen_at >= :clock - ${SHARING.liveMs}
    AND hers.believed_at <= :clock AND mine.believed_at <= :clock AND teller.believed_at <= :clock
    AND ${areNear("hers", "mine")} AND ${areNear("teller", "mine")}))`;
/** Nor with her owner ashore. */
export const NO_BLOCK_ABOARD = `(${notBlocked("boats.owner")} AND NOT EXISTS (
  SELECT 1 FROM blocks JOIN seats ON seats.vessel = boats.vessel
  WHERE (blocks.account, blocks.person) IN ((:me, seats.account), (seats.account, :me))))`;
/** Rows of `seats`: whom the caller learns to be aboard. Within one crew people see each other whatever they said. */
export const ABOARD_SEEN = `(${notBlocked("seats.account")} OR seats.vessel IN ${MY_BOATS})`;
const NOT_HIDDEN = notHidden("boat", "boats.vessel");
/** Of other sailors: those that show themselves to everybody, or to boats nearby. */
export const BOATS_PUBLIC = `(${NO_BLOCK_ABOARD} AND ${NOT_HIDDEN} AND (${SHOWN_TO("everyone")} OR ${BOATS_NEARBY}))`;
/** Who meets a boat anywhere sees her name, her photos and what her crew tells about her. */
export const BOATS_SEEN = `(${BOATS_CREWED} OR (${NO_BLOCK_ABOARD} AND (${BOATS_OF_FRIENDS} OR ${BOATS_OF_FLOTILLAS}
  OR (${NOT_HIDDEN} AND (${SHOWN_TO("everyone")} OR ${BOATS_NEARBY})))))`;
/** Rows of `boat_tracks`. Others read a public boat's track as much as was public (`public_boat_track`). */
export const TRACKS_SEEN = `vessel_id IN (SELECT vessel FROM boats
  WHERE ${BOATS_CREWED} OR (${NO_BLOCK_ABOARD} AND (${BOATS_OF_FRIENDS} OR ${BOATS_OF_FLOTILLAS})))`;

const seesTrack = (vessel: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 AS seen FROM (SELECT :vessel AS vessel_id) WHERE ${TRACKS_SEEN}`, { vessel, me }) !== undefined;

/** What her instruments read: crew, friends and flotillas, and who sold her. */
export const seesSamples = (vessel: string, asked: Asked): boolean =>
  seesTrack(vessel, asked) || hasCrewsPast(vessel, asked);

/** Since when, beside what they read while the caller was aboard (`wasAboard`). */
export const samplesSince = (vessel: string, asked: Asked): number =>
  seesTrack(vessel, asked) ? sharedSince(vessel, asked) : Number.POSITIVE_INFINITY;

export const seesBoat = (vessel: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 FROM boats WHERE vessel = :vessel AND ${BOATS_SEEN}`, { vessel, me }) !== undefined;

/** Rows of `live_links`: not cancelled, and whoever made it is still aboard. */
export const LINKS_LIVE = `(live_links.revoked_at IS NULL AND live_links.account IN (
  SELECT account FROM seats WHERE seats.vessel = live_links.vessel
  UNION ALL SELECT owner FROM boats WHERE boats.vessel = live_links.vessel))`;

/** Whoever may share the boat looks after all her links. */
export function mayEditLink(link: string, { db, ...asked }: Asked): boolean {
  const found = db.get<{ vessel: string }>("SELECT vessel FROM live_links WHERE id = :link", { link });
  return found !== undefined && mayEditBoat(found.vessel, { ...asked, db });
}

/** On the topic of a live link: `hash` names it. Anybody may listen. */
export const maySpeakOnLink = (hash: string, { db, me }: Asked): boolean =>
  db.get(
    `SELECT 1 FROM live_links JOIN seats ON seats.vessel = live_links.vessel
    WHERE hash = :hash AND seats.account = :me AND ${LINKS_LIVE}`,
    { hash, me },
  ) !== undefined;

/**
 * Since when the caller is shown where the boat is, at most since she was sold: as crew, by any friend aboard or by any flotilla.
 * Who comes aboard goes on seeing what they saw as a friend, and her owner, where nobody was heard aboard before, what she sailed
 * until then.
 */
export const SHARED_SINCE = `max(sold_at, (SELECT min(since) FROM (
  SELECT iif(${OWNS_FROM_FIRST}
      AND from_at = (SELECT min(heard.from_at) FROM crew_stays AS heard WHERE heard.vessel = boats.vessel), sold_at, from_at) AS since
    FROM crew_stays WHERE crew_stays.vessel = boats.vessel AND account = :me AND until_at IS NULL
  UNION ALL SELECT max(friends_at, since) FROM (
    SELECT max(friendships.since, seats.since) AS since FROM seats JOIN friendships
      ON requester_id = :me AND addressee_id = seats.account WHERE seats.vessel = boats.vessel AND status = 'accepted'
    UNION ALL SELECT max(friendships.since, seats.since) FROM seats JOIN friendships
      ON requester_id = seats.account AND addressee_id = :me WHERE seats.vessel = boats.vessel AND status = 'accepted'
    UNION ALL SELECT max(hers.at, mine.at) FROM ${FLEETS} AS hers JOIN ${FLEETS} AS mine
      ON mine.flotilla = hers.flotilla AND mine.vessel <> hers.vessel
      WHERE hers.vessel = boats.vessel AND mine.vessel IN ${MY_BOATS})
  WHERE ${SHOWN_TO("friends")} AND ${NO_BLOCK_ABOARD})))`;
/** The same of where she lies now: whoever is aboard sees that, however long she has lain there. */
export const SHOWN_SINCE = `iif(${BOATS_CREWED}, sold_at, ${SHARED_SINCE})`;

export function sharedSince(vessel: string, { db, me }: Asked): number {
  const { since } = db.get<{ since: number | null }>(
    `SELECT ${SHARED_SINCE} AS since FROM boats WHERE vessel = :vessel`,
    { vessel, me },
  ) ?? { since: null };
  return since ?? Number.POSITIVE_INFINITY;
}

/** Nobody learns where she was before they were shown where she is. `atMs`: when she was there. */
export const placeSeen = (atMs: string): string =>
  `(${atMs} >= ${SHOWN_SINCE} OR (shared_at <= ${atMs} AND ${BOATS_PUBLIC}))`;
