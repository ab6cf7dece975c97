// Friends: asking, answering, and the links that make them.
import { randomBytes, randomUUID } from "node:crypto";
import { SHARING, SOCIAL_LIMITS } from "../../../../src/social/sharingRules.ts";
import { flag, text, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { countOne } from "../../limits.ts";
import { refused } from "../../refusal.ts";
import { areFriends, EITHER_FRIEND, FRIENDS_SEEN, faceOf, OWN_INVITES, signedIn, standingTo } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { addNotice, settleNotices } from "../people/notices.ts";

const TRIES_PER_MINUTE = 10;
/** Who declined is not asked again for so long, and the other one never learns why. */
const DECLINED_MS = 30 * 86_400_000;
/**
 * The links made below have 32 characters, so this bound leaves ample room.
 */
const inviteToken = text(100);

/**
 * Makes the two friends, called by the one who says yes. Requests in both directions go, as both
 * may have asked. The other person is entered as the requester and the caller as the addressee,
 * also when a link led here, where the link's owner takes the first part.
 */
function befriend({ db, me }: Asked, person: string): void {
  db.run("DELETE FROM friend_requests WHERE (asker, asked) IN ((:me, :person), (:person, :me))", { me, person });
  db.run(
    `INSERT INTO friendships (requester_id, addressee_id, status, since) VALUES (:person, :me, 'accepted', :clock)
    ON CONFLICT DO NOTHING`,
    { me, person },
  );
}

/**
 * A request is open while `declined_at` is null. A declined one is kept, because its time decides
 * when the same person may be asked again.
 */
interface RequestRow {
  readonly id: string;
  readonly declined_at: number | null;
}

/**
 * The direction counts: with `me` first it finds the caller's own request, with `me` second the
 * one waiting for the caller's answer.
 */
const requestOf = ({ db }: Asked, asker: string, asked: string): RequestRow | undefined =>
  db.get<RequestRow>("SELECT id, declined_at FROM friend_requests WHERE asker = :asker AND asked = :asked", {
    ...{ asker, asked },
  });

/** The refusal's word, or nothing. */
function whyNotAsk(asked: Asked, person: string): string | null {
  const { db, me, nowMs } = asked;
  const standing = standingTo(asked, person);
  if (standing === "self") return "self";
  // A block, a missing profile and, below, a recent refusal share one word, so the asker cannot
  // tell them apart.
  if (standing === "blocked" || !db.get("SELECT 1 FROM profiles WHERE id = :person", { person })) return "not_visible";
  const before = requestOf(asked, me, person);
  // Declined on day 0, a new request is refused on day 10 and goes through on day 31. The loose
  // comparison covers both no request and one that is still open.
  if (before?.declined_at != null && before.declined_at > nowMs - DECLINED_MS) return "not_visible";
  // Declined requests do not count towards the limit.
  const open = db.get<{ n: number }>(
    "SELECT count(*) AS n FROM friend_requests WHERE asker = :me AND declined_at IS NULL",
    { me },
  );
  return (open?.n ?? 0) >= SOCIAL_LIMITS.openRequests ? "open_limit" : null;
}

/**
 * Times are ISO texts here, unlike the millisecond numbers of the requests.
 */
interface Invite {
  readonly account: string;
  readonly name: string;
  readonly expires_at: string;
  readonly used_at: string | null;
  readonly revoked_at: string | null;
}

/** "valid", or why the link leads nowhere. */
function inviteStatus(
  asked: Asked,
  token: string,
): { readonly status: string; readonly name: string | null; from: string } {
  // The order of the checks decides which word is given. An owner sees "own" even for a link that
  // was revoked, and a friend sees "friends" even when it has been used. The state of the link
  // itself is looked at last.
  const { db, me, nowMs } = asked;
  // The join means that a link whose owner has no profile reads as invalid, like an unknown one.
  const invite = db.get<Invite>(
    `SELECT account, display_name AS name, expires_at, used_at, revoked_at FROM friend_invites
    JOIN profiles ON profiles.id = account WHERE token = :token`,
    { token },
  );
  if (!invite) return { status: "invalid", name: null, from: "" };
  const { account: from, name } = invite;
  const is = (status: string) => ({ status, name, from });
  if (from === me) return is("own");
  // The name is withheld here, while the outcomes below do tell it.
  if (standingTo(asked, from) === "blocked") return { status: "unavailable", name: null, from };
  if (areFriends(from, asked)) return is("friends");
  if (invite.revoked_at !== null) return is("revoked");
  if (invite.used_at !== null) return is("used");
  // The moment of expiry itself already counts as expired.
  return is(Date.parse(invite.expires_at) <= nowMs ? "expired" : "valid");
}

/**
 * Builds the list for either direction: `mine` is the column that holds the caller, `other` the
 * one whose face is shown. Both go into the SQL as they are, so they must be column names from the
 * code and never input. A block by either side hides a request without deleting it.
 */
const REQUESTS = (mine: string, other: string): string =>
  `SELECT ${other} AS user_id, display_name AS name, ${faceOf(other)} AS photo, friend_requests.at FROM friend_requests
  JOIN profiles ON profiles.id = ${other} WHERE ${mine} = :me AND declined_at IS NULL
    AND NOT EXISTS (SELECT 1 FROM blocks WHERE (account, person) IN ((asker, asked), (asked, asker)))`;

/**
 * A pair is unique in one direction only, so the table could hold a request each way.
 * `friend_request` prevents this in the usual case by turning the second request into a
 * friendship. `since` was added in a later step, and friendships from before it have 0 there.
 */
export const friends: Subject = {
  schema: [
    `CREATE TABLE friendships (requester_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      addressee_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, status TEXT NOT NULL,
      PRIMARY KEY (requester_id, addressee_id)) STRICT;
    CREATE TABLE friend_invites (token TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      created_at TEXT NOT NULL, expires_at TEXT NOT NULL, used_at TEXT, revoked_at TEXT) STRICT`,
    `CREATE INDEX friendships_by_addressee ON friendships (addressee_id);
    CREATE TABLE friend_requests (id TEXT PRIMARY KEY, asker TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      asked TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, at INTEGER NOT NULL, declined_at INTEGER,
      UNIQUE (asker, asked)) STRICT;
    CREATE INDEX friend_requests_by_asked ON friend_requests (asked)`,
    "ALTER TABLE friendships ADD COLUMN since INTEGER NOT NULL DEFAULT 0",
  ],
  tables: {
    friendships: {
      columns: { requester_id: "text", addressee_id: "text", status: "text" },
      sees: FRIENDS_SEEN,
      remove: EITHER_FRIEND,
    },
    friend_invites: {
      columns: { token: "text", created_at: "text", expires_at: "text", used_at: "text", revoked_at: "text" },
      sees: OWN_INVITES,
    },
  },
  calls: {
    friend_requests: call({}, signedIn, (_, { db, me }) => ({
      in: db.all(`${REQUESTS("asked", "asker")} ORDER BY friend_requests.at`, { me }),
      out: db.all(`${REQUESTS("asker", "asked")} ORDER BY friend_requests.at DESC`, { me }),
    })),
    /** "friends" when the other one had asked already. */
    friend_request: call({ p_user: uuid }, signedIn, ({ p_user }, asked) => {
      const { db, me, nowMs } = asked;
      if (areFriends(p_user, asked)) return "friends";
      const theirs = requestOf(asked, p_user, me);
      // Asking somebody who is already waiting for an answer is the same as accepting. This comes
      // before the limits, so it costs nothing of the day's requests.
      if (theirs && theirs.declined_at === null && standingTo(asked, p_user) !== "blocked") {
        befriend(asked, p_user);
        // The request's row is deleted by now, but its id was read beforehand and still finds the
        // notices.
        settleNotices(asked, theirs.id, "accepted");
        addNotice(asked, p_user, { kind: "friend_accepted", subject: { via: "request" } });
        return "friends";
      }
      const why = whyNotAsk(asked, p_user);
      if (why !== null) throw refused(why);
      // Asking again while the first request is open returns before anything is counted, and the
      // other person gets no second notice.
      const mine = requestOf(asked, me, p_user);
      if (mine && mine.declined_at === null) return "waiting";
      countOne(asked, "friend request", { perDay: SOCIAL_LIMITS.requestsADay, perMinute: TRIES_PER_MINUTE });
      const id = randomUUID();
      // A request that was declined long enough ago still holds the unique pair. Replacing it
      // removes that row and starts afresh with a new id and no refusal.
      db.run("INSERT OR REPLACE INTO friend_requests VALUES (:id, :me, :p_user, :nowMs, NULL)", {
        ...{ id, me, p_user, nowMs },
      });
      addNotice(asked, p_user, { kind: "friend_request", ref: id, state: "waiting" });
      return "waiting";
    }),
    friend_request_answer: call({ p_user: uuid, p_accept: flag }, signedIn, ({ p_user, p_accept }, asked) => {
      const { db, me, nowMs } = asked;
      const request = requestOf(asked, p_user, me);
      // An answer to a request that was withdrawn, already declined, or cut off by a block gets
      // one and the same refusal.
      const isGone = !request || request.declined_at !== null || standingTo(asked, p_user) === "blocked";
      if (isGone) throw refused("request_gone");
      settleNotices(asked, request.id, p_accept ? "accepted" : "declined");
      // A refusal keeps the row and stamps it, which is what holds the asker off for the next
      // thirty days; an acceptance deletes it in `befriend`.
      if (!p_accept) {
        db.run("UPDATE friend_requests SET declined_at = :nowMs WHERE id = :id", { nowMs, id: request.id });
        return "declined";
      }
      befriend(asked, p_user);
      addNotice(asked, p_user, { kind: "friend_accepted", subject: { via: "request" } });
      return "accepted";
    }),
    friend_request_cancel: call({ p_user: uuid }, signedIn, ({ p_user }, asked) => {
      // Cancelling a declined request returns quietly and leaves the row, so it can neither reveal
      // the refusal nor shorten the wait before asking again.
      const request = requestOf(asked, asked.me, p_user);
      // Who was declined still waits, as far as they know.
      if (!request || request.declined_at !== null) return;
      // Only an open request gets this far. Its notices are settled with null, as it was neither
      // accepted nor declined.
      asked.db.run("DELETE FROM friend_requests WHERE id = :id", { id: request.id });
      settleNotices(asked, request.id, null);
    }),
    create_friend_invite: call({}, signedIn, (_, asked) => {
      const { db, me, nowMs } = asked;
      countOne(asked, "friend link", { perDay: SOCIAL_LIMITS.requestsADay });
      // 24 random bytes make 32 characters that can stand in a link without escaping.
      const token = randomBytes(24).toString("base64url");
      // Both texts come from `toISOString`, so they have one format and sort by time, which the
      // comparison in `revoke_friend_invite` needs. The fallbacks below only satisfy the type
      // checker, since two numbers go in and two texts come out.
      const [created_at, expires_at] = [nowMs, nowMs + SHARING.friendLinkMs].map((ms) => new Date(ms).toISOString());
      const row = { token, created_at: created_at ?? "", expires_at: expires_at ?? "" };
      db.run("INSERT INTO friend_invites VALUES (:token, :me, :created_at, :expires_at, NULL, NULL)", { ...row, me });
      return row;
    }),
    /** True when the link was still open. */
    revoke_friend_invite: call({ invite_token: inviteToken }, signedIn, ({ invite_token }, { db, me, nowMs }) => {
      const now = new Date(nowMs).toISOString();
      // Somebody else's link, or one that is used, revoked or expired, matches no row, and the
      // answer is false without a reason.
      return (
        db.run(
          `UPDATE friend_invites SET revoked_at = :now WHERE token = :invite_token AND account = :me
          AND revoked_at IS NULL AND used_at IS NULL AND expires_at > :now`,
          { invite_token, me, now },
        ) > 0
      );
    }),
    preview_friend_invite: call({ invite_token: inviteToken }, signedIn, ({ invite_token }, asked) => {
      // The owner's account id is left out: a preview tells the name at most.
      const { status, name } = inviteStatus(asked, invite_token);
      return { status, name };
    }),
    accept_friend_invite: call({ invite_token: inviteToken }, signedIn, ({ invite_token }, asked) => {
      // Judged anew here, as the link may have been used or revoked since the preview. Anything
      // but "valid" is returned as an answer and not thrown, so the page can say why.
      const { status, name, from } = inviteStatus(asked, invite_token);
      if (status !== "valid") return { status, name };
      // Marks the link as used, so it makes one friendship and no more.
      asked.db.run("UPDATE friend_invites SET used_at = :now WHERE token = :invite_token", {
        ...{ invite_token, now: new Date(asked.nowMs).toISOString() },
      });
      befriend(asked, from);
      addNotice(asked, from, { kind: "friend_accepted", subject: { via: "link" } });
      return { status: "accepted", name };
    }),
  },
};
