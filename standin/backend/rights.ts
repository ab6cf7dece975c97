// Who may do what. Each call names one of these rules, and each table one of the conditions at the end.
// A rule stands here even when a single call uses it: whoever asks "who sees this?" reads this file alone.
import type { Asked } from "./asked.ts";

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

// Boats

/**
 * Who has the crew's proof is of the crew. It changes with her key, so the owner and the captain may bring a new one. A
 * boat that nobody has claimed is anybody's.
 */
export function mayClaim(
  { p_vessel, p_proof }: { readonly p_vessel: string; readonly p_proof: string },
  { db, me }: Asked,
): boolean {
  const boat = db.get<{ proof: string; owner: string | null }>(
    "SELECT proof, owner FROM boats WHERE vessel = :p_vessel",
    { p_vessel },
  );
  if (!boat || boat.proof === p_proof || boat.owner === me) return true;
  return db.get("SELECT 1 FROM seats WHERE vessel = :p_vessel AND account = :me AND captain", { p_vessel, me }) != null;
}

/** `p_topic`: "boat-" and the vessel. */
export const hasSeat = ({ p_topic }: { readonly p_topic: string }, { db, me }: Asked): boolean =>
  db.get("SELECT 1 FROM seats WHERE 'boat-' || vessel = :p_topic AND account = :me", { p_topic, me }) !== undefined;

// Files

/** Paths that begin with the account. */
export const isOwnPath = (path: string, { me }: Asked): boolean => path.startsWith(`${me}/`);

// Live topics

/** The topics of which the name ends with the account. */
const OWN_TOPICS = ["inbox", "calls"];

export const mayJoin = ({ me }: Anyone, topic: string): boolean => OWN_TOPICS.some((own) => topic === `${own}-${me}`);

// Rows of tables: conditions in which `:me` is the caller

export const OWN_ACCOUNT = "id = :me";
export const OWN_ROWS = "user_id = :me";
/** The own one, and those of people who see the caller too. */
export const PEOPLE_SEEN = `NOT EXISTS (
  SELECT 1 FROM blocks WHERE (account, person) IN ((:me, profiles.id), (profiles.id, :me)))`;
export const EITHER_FRIEND = ":me IN (requester_id, addressee_id)";
export const OWN_INVITES = "account = :me";
