// Other people, and the ones of whom one wants to see and hear nothing.
import { uuid } from "../arguments.ts";
import { call, type Feature } from "../feature.ts";
import { isSomebodyElse, signedIn, standingTo } from "../rights.ts";

/**
 * A row in blocks runs one way, from account to person. Two people who block each other have two
 * rows, and both lists below read only those of the caller.
 */
export const people: Feature = {
  schema: [
    `CREATE TABLE blocks (account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      person TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, at INTEGER NOT NULL,
      PRIMARY KEY (account, person)) STRICT;
    CREATE INDEX blocks_by_person ON blocks (person)`,
  ],
  calls: {
    // Nobody has photos, a boat or calls yet.
    profile_card: call({ p_user: uuid }, signedIn, ({ p_user: person }, asked) => {
      // The same null as for an account without a profile, so the answer does not tell a block
      // from a missing person.
      if (standingTo(asked, person) === "blocked") return null;
      const card = asked.db.get("SELECT id, display_name AS name, bio AS about FROM profiles WHERE id = :person", {
        person,
      });
      return card ? { ...card, photos: [], aboard: null, can_call: false } : null;
    }),
    my_blocks: call({}, signedIn, (_, { db, me }) =>
      db.all("SELECT person AS user_id FROM blocks WHERE account = :me ORDER BY at", { me }),
    ),
    blocked_people: call({}, signedIn, (_, { db, me }) =>
      db.all(
        `SELECT person AS id, display_name AS name FROM blocks JOIN profiles ON profiles.id = person
        WHERE account = :me ORDER BY at DESC`,
        { me },
      ),
    ),
    block_person: call({ p_user: uuid }, isSomebodyElse, ({ p_user: person }, { db, me, nowMs }) => {
      // Blocking again changes nothing: the first time stays, and with it the order in both lists,
      // which are sorted by it.
      db.run("INSERT INTO blocks VALUES (:me, :person, :nowMs) ON CONFLICT DO NOTHING", { me, person, nowMs });
    }),
    unblock_person: call({ p_user: uuid }, signedIn, ({ p_user: person }, { db, me }) => {
      // Takes away the caller's own row only; a block in the other direction stands. Without a row
      // it does nothing.
      db.run("DELETE FROM blocks WHERE account = :me AND person = :person", { me, person });
    }),
  },
};
