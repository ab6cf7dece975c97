// The own account: who one is to others, how one can be reached, and leaving.
import { parseContacts } from "../../../src/contacts.ts";
import { json, type Reader, text } from "../arguments.ts";
import { call, type Feature } from "../feature.ts";
import { refused } from "../refusal.ts";
import { OWN_ACCOUNT, OWN_ROWS, PEOPLE_SEEN, signedIn } from "../rights.ts";

/**
 * The word must end after com, net or org: "boats.com" is a link, "a.community" is not.
 */
const LINK = /https?:|www\.|\.(?:com|net|org)\b/i;
/**
 * Begins and ends with a digit and has at least six digits, spaces or marks between, so eight
 * characters at least: "7946 0958" is caught, "Crew 2024" is not. It may stand anywhere in the
 * name.
 */
const PHONE_NUMBER = /\+?\d[\d\s().-]{6,}\d/;

/**
 * The patterns look at what `text` gave back, which is also what is stored. An empty name passes
 * both.
 */
const personName: Reader<string> = (given, name) => {
  const words = text(60, 0)(given, name);
  if (LINK.test(words)) throw refused("name_link");
  if (PHONE_NUMBER.test(words)) throw refused("name_phone");
  return words;
};

export const account: Feature = {
  schema: [
    `CREATE TABLE profiles (id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE, username TEXT UNIQUE,
      display_name TEXT NOT NULL DEFAULT '', bio TEXT NOT NULL DEFAULT '', contributor_since TEXT) STRICT;
    CREATE TABLE account_contacts (user_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
      methods TEXT NOT NULL, emergency TEXT NOT NULL) STRICT`,
  ],
  tables: {
    accounts: { columns: { id: "text", admin: "flag", developer: "flag" }, sees: OWN_ACCOUNT },
    profiles: {
      columns: { id: "text", username: "text", display_name: "text", bio: "text", contributor_since: "text" },
      sees: PEOPLE_SEEN,
      change: { may: OWN_ACCOUNT, columns: { display_name: personName, bio: text(2000, 0) } },
    },
    account_contacts: { columns: { user_id: "text", methods: "json", emergency: "json" }, sees: OWN_ROWS },
  },
  calls: {
    set_my_contacts: call({ p_methods: json(10_000), p_emergency: json(2000) }, signedIn, (given, { db, me }) => {
      // What is stored is what the parser returns, not what was given.
      const { methods, emergency } = parseContacts({ methods: given.p_methods, emergency: given.p_emergency });
      // One row for each account: a second call replaces methods and emergency together. A null
      // emergency is written as the JSON text `null`, which the NOT NULL column accepts.
      db.run("INSERT OR REPLACE INTO account_contacts VALUES (:me, :methods, :emergency)", {
        ...{ me, methods: JSON.stringify(methods), emergency: JSON.stringify(emergency) },
      });
    }),
    delete_my_account: call({}, signedIn, (_, { accounts, me }) => accounts.delete(me)),
  },
};
