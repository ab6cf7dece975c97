// Friends, the links that make them, and people whom one follows.
import { emptyAnswer, type Feature } from "../../feature.ts";
import { EITHER_FRIEND, OWN_INVITES } from "../../rights.ts";

/**
 * Whoever may see a friendship may also remove it, since both use one condition; neither table
 * offers a change. The key is ordered, so (a, b) and (b, a) are different rows. An invite's
 * account is not among its readable columns. Both calls answer with fixed empty values, whatever
 * the tables hold.
 */
export const friends: Feature = {
  schema: [
    `CREATE TABLE friendships (requester_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      addressee_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, status TEXT NOT NULL,
      PRIMARY KEY (requester_id, addressee_id)) STRICT;
    CREATE TABLE friend_invites (token TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      created_at TEXT NOT NULL, expires_at TEXT NOT NULL, used_at TEXT, revoked_at TEXT) STRICT`,
  ],
  tables: {
    friendships: {
      columns: { requester_id: "text", addressee_id: "text", status: "text" },
      sees: EITHER_FRIEND,
      remove: EITHER_FRIEND,
    },
    friend_invites: {
      columns: { token: "text", created_at: "text", expires_at: "text", used_at: "text", revoked_at: "text" },
      sees: OWN_INVITES,
    },
  },
  calls: { friend_requests: emptyAnswer({ in: [], out: [] }), followed_people: emptyAnswer([]) },
};
