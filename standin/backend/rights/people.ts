// Who may do what with accounts and people, their files and their live topics.
import type { Asked } from "../asked.ts";
import { isInFlotilla } from "./flotillas.ts";

type Anyone = Asked<string | null>;

/** Every account; the call itself looks at nothing but the caller's own. */
export const signedIn = (): boolean => true;
/** Also who has no account. */
export const anybody = (): boolean => true;

// People

export type Standing = "self" | "blocked" | "stranger";

/** Who the caller is to a person. One who blocked the other is blocked as well. */
export function standingTo({ db, me }: Anyone, person: string): Standing {
  if (me === person) return "self";
  const block = db.get("SELECT 1 FROM blocks WHERE (account, person) IN ((:me, :person), (:person, :me))", {
    me,
    person,
  });
  return block ? "blocked" : "stranger";
}

export const isSomebodyElse = ({ p_user }: { readonly p_user: string }, asked: Anyone): boolean =>
  standingTo(asked, p_user) !== "self";

/** A friendship rests while one of the two blocks the other. */
export const areFriends = (person: string, asked: Asked): boolean =>
  standingTo(asked, person) === "stranger" &&
  asked.db.get(
    `SELECT 1 FROM friendships WHERE status = 'accepted'
    AND (requester_id, addressee_id) IN ((:me, :person), (:person, :me))`,
    { me: asked.me, person },
  ) !== undefined;

/** Friends, and who is aboard the same boat. */
export const mayCall = (person: string, asked: Asked): boolean =>
  standingTo(asked, person) === "stranger" && (areFriends(person, asked) || areCrewMates(person, asked));

export const areCrewMates = (person: string, { db, me }: Asked): boolean =>
  db.get(
    `SELECT 1 FROM seats AS mine JOIN seats AS theirs ON mine.vessel = theirs.vessel
    WHERE mine.account = :me AND theirs.account = :person`,
    { me, person },
  ) !== undefined;

// Files

/** Paths that begin with the account. */
export const isOwnPath = (path: string, { me }: Asked): boolean => path.startsWith(`${me}/`);

// Live topics

/** The topics of which the name ends with the account. */
const OWN_TOPICS = ["inbox", "calls"];

export const mayJoin = (asked: Asked, topic: string): boolean =>
  OWN_TOPICS.some((own) => topic === `${own}-${asked.me}`) || maySpeak(asked, topic);

/** Of a flotilla whoever has a boat in it. */
export const maySpeak = (asked: Asked, topic: string): boolean =>
  topic.startsWith("flotilla-") && isInFlotilla(topic.slice("flotilla-".length), asked);

// Rows of tables: conditions in which `:me` is the caller

export const OWN_ACCOUNT = "id = :me";
export const OWN_ROWS = "user_id = :me";
/** The own one, and those of people who see the caller too. Within one crew people see each other whatever they said. */
export const PEOPLE_SEEN = `(NOT EXISTS (SELECT 1 FROM blocks WHERE (account, person) IN ((:me, profiles.id), (profiles.id, :me)))
  OR EXISTS (SELECT 1 FROM seats AS mine JOIN seats AS theirs ON mine.vessel = theirs.vessel
    WHERE mine.account = :me AND theirs.account = profiles.id))`;
export const EITHER_FRIEND = ":me IN (requester_id, addressee_id)";
export const OWN_INVITES = "account = :me";

/** Three accounts reported it, and the desk has not decided yet. `id`: a column of an outer table, with its name. */
export const notHidden = (kind: string, id: string): string =>
  `NOT EXISTS (SELECT 1 FROM hidden WHERE hidden.kind = '${kind}' AND hidden.id = ${id})`;
/** `person`: a column like that. */
export const notBlocked = (person: string): string =>
  `NOT EXISTS (SELECT 1 FROM blocks WHERE (blocks.account, blocks.person) IN ((:me, ${person}), (${person}, :me)))`;

/** Rows of `friendships`. */
export const FRIENDS_SEEN = `${EITHER_FRIEND} AND ${notBlocked("friendships.requester_id")}
  AND ${notBlocked("friendships.addressee_id")}`;

/** `person`: a column like that, of whose things the caller wants to see none. */
export const notUnwanted = (person: string): string =>
  `NOT EXISTS (SELECT 1 FROM blocks WHERE blocks.account = :me AND blocks.person = ${person})`;

/** The photo that stands for a person, whom `person` names: the first of the own ones. */
export const faceOf = (person: string): string =>
  `(SELECT photos.id FROM photos WHERE photos.author = ${person} AND photos.kind = 'person' AND photos.is_done
    AND ${notHidden("photo", "photos.id")} ORDER BY photos.position, photos.at LIMIT 1)`;
