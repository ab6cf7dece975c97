// The own account: who one is to others, how one can be reached, and leaving.
import { parseContacts } from "../../../../src/contacts.ts";
import { json, type Reader, text } from "../../arguments.ts";
import { tellDelta } from "../../deltas.ts";
import { refused } from "../../refusal.ts";
import { endTies, OWN_ACCOUNT, OWN_ROWS, PEOPLE_SEEN, signedIn } from "../../rights.ts";
import type { Database } from "../../store/database.ts";
import { call, type Subject } from "../../subject.ts";

/**
 * Case is ignored. The word boundary after the ending matters: "ann.com" matches, "ann.community"
 * does not.
 */
const LINK = /https?:|www\.|\.(?:com|net|org)\b/i;
/** The last part of a profile's address. */
const HANDLE = /^[a-z][a-z0-9-]{2,29}$/;
/**
 * Needs at least eight characters from the first digit to the last, separators included:
 * "555-1234" matches, "5551234" does not.
 */
const PHONE_NUMBER = /\+?\d[\d\s().-]{6,}\d/;

/**
 * The length is checked first, then links, then phone numbers, so a name with both is refused as
 * "name_link". It is the reader of display_name in the table below, so a change to that column
 * passes through here.
 */
const personName: Reader<string> = (given, name) => {
  const words = text(60, 0)(given, name);
  if (LINK.test(words)) throw refused("name_link");
  if (PHONE_NUMBER.test(words)) throw refused("name_phone");
  return words;
};

/**
 * Null both for a profile without a handle and for an account without a profile.
 */
const handleOf = (db: Database, id: string): string | null =>
  db.get<{ username: string | null }>("SELECT username FROM profiles WHERE id = :id", { id })?.username ?? null;

export const account: Subject = {
  schema: [
    `CREATE TABLE profiles (id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE, username TEXT UNIQUE,
      display_name TEXT NOT NULL DEFAULT '', bio TEXT NOT NULL DEFAULT '', contributor_since TEXT) STRICT;
    CREATE TABLE account_contacts (user_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
      methods TEXT NOT NULL, emergency TEXT NOT NULL) STRICT`,
    "ALTER TABLE profiles ADD COLUMN is_shown INTEGER NOT NULL DEFAULT TRUE",
  ],
  tables: {
    accounts: { columns: { id: "text", admin: "flag", developer: "flag" }, sees: OWN_ACCOUNT },
    profiles: {
      columns: { id: "text", username: "text", display_name: "text", bio: "text", contributor_since: "text" },
      sees: PEOPLE_SEEN,
      change: { may: OWN_ACCOUNT, columns: { display_name: personName, bio: text(2000, 0) }, isTold: true },
    },
    account_contacts: { columns: { user_id: "text", methods: "json", emergency: "json" }, sees: OWN_ROWS },
  },
  calls: {
    set_my_contacts: call({ p_methods: json(10_000), p_emergency: json(2000) }, signedIn, (given, asked) => {
      const { db, me } = asked;
      const { methods, emergency } = parseContacts({ methods: given.p_methods, emergency: given.p_emergency });
      // One row per account, replaced whole: methods and emergency are saved together, and neither
      // keeps an older value.
      db.run("INSERT OR REPLACE INTO account_contacts VALUES (:me, :methods, :emergency)", {
        ...{ me, methods: JSON.stringify(methods), emergency: JSON.stringify(emergency) },
      });
      tellDelta(asked, me, { family: "records", stream: "account_contacts", data: null });
    }),
    my_handle: call({}, signedIn, (_, { db, me }) => handleOf(db, me)),
    set_handle: call({ p_handle: text(200, 0) }, signedIn, ({ p_handle: handle }, { db, me }) => {
      // One letter and then 2 to 29 more characters make 3 to 30 in all. Capitals are refused, not
      // lowered.
      if (!HANDLE.test(handle)) throw refused("handle_invalid");
      // Leaving out the caller's own row lets people set the handle they already have. The column
      // is UNIQUE as well; asking first turns a clash into "handle_taken" instead of a failed
      // statement.
      if (db.get("SELECT 1 FROM profiles WHERE username = :handle AND id <> :me", { handle, me })) {
        throw refused("handle_taken");
      }
      db.run("UPDATE profiles SET username = :handle WHERE id = :me", { handle, me });
      return handle;
    }),
    set_contributor_since: call({}, signedIn, (_, { db, me, nowMs }) => {
      // The first call sets the date; coalesce keeps it on later ones.
      db.run("UPDATE profiles SET contributor_since = coalesce(contributor_since, :now) WHERE id = :me", {
        ...{ me, now: new Date(nowMs).toISOString() },
      });
    }),
    delete_my_account: call({}, signedIn, (_, asked) => endTies(asked, "accountDeleted", {})),
  },
  commands: {
    tokens: {
      usage: "tokens SECONDS",
      does: 'let new sign-in tokens live so long; "fail auth/token lose" loses a refresh',
      run: ([words], { accounts }) => {
        const seconds = Number(words);
        // A missing word becomes NaN and an empty one 0, so both are refused, as are "1.5" and
        // "-3".
        if (!Number.isSafeInteger(seconds) || seconds < 1) throw refused("fields");
        accounts.tokenLifeS = seconds;
        return `Tokens live ${seconds} s from now on.`;
      },
    },
  },
};
