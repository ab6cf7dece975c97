// Other people, and the ones of whom one wants to see and hear nothing.
import { uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { tellDelta } from "../../deltas.ts";
import {
  areCrewMates,
  BOATS_SEEN,
  endTies,
  isSomebodyElse,
  mayCall,
  PHOTOS_SEEN,
  signedIn,
  standingTo,
  takeOffBlocked,
} from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";

/**
 * Answers the card of another sailor and lets the caller block and unblock people. A block is one
 * row with a direction, from `account` to `person`, and both lists read only the rows in which the
 * caller is `account`. Blocking and unblocking change the data first and then end in tellBlocks,
 * which sends a delta to both sides.
 */
export const people: Subject = {
  schema: [
    `CREATE TABLE blocks (account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      person TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, at INTEGER NOT NULL,
      PRIMARY KEY (account, person)) STRICT;
    CREATE INDEX blocks_by_person ON blocks (person)`,
  ],
  calls: {
    profile_card: call({ p_user: uuid }, signedIn, ({ p_user: person }, asked) => {
      // Crew mates still get each other's card in spite of a block. Null is also the answer for a
      // person without a profile, so the caller can't tell the two cases apart.
      if (standingTo(asked, person) === "blocked" && !areCrewMates(person, asked)) return null;
      const { db, me } = asked;
      const card = db.get("SELECT id, display_name AS name, bio AS about FROM profiles WHERE id = :person", { person });
      if (!card) return null;
      const photos = db.all<{ id: string }>(
        `SELECT id FROM photos WHERE author = :person AND kind = 'person' AND ${PHOTOS_SEEN} ORDER BY position, at`,
        { person, me },
      );
      // Somebody may have several seats, but the card names one boat: that of the newest seat row
      // among the boats that the caller may see.
      const aboard = db.get(
        `SELECT boats.vessel AS vessel_id, name FROM seats JOIN boats ON boats.vessel = seats.vessel
        WHERE account = :person AND ${BOATS_SEEN} ORDER BY seats.rowid DESC`,
        { person, me },
      );
      return { ...card, photos: photos.map(({ id }) => id), aboard: aboard ?? null, can_call: mayCall(person, asked) };
    }),
    /** Nobody learns who blocked them. */
    my_blocks: call({}, signedIn, (_, { db, me }) =>
      db.all("SELECT person AS user_id FROM blocks WHERE account = :me", { me }),
    ),
    blocked_people: call({}, signedIn, (_, { db, me }) =>
      db.all(
        `SELECT person AS id, display_name AS name FROM blocks JOIN profiles ON profiles.id = person
        WHERE account = :me ORDER BY at DESC`,
        { me },
      ),
    ),
    block_person: call({ p_user: uuid }, isSomebodyElse, ({ p_user: person }, asked) => {
      endTies(asked, "blocked", { person });
      takeOffBlocked(person, asked);
      tellBlocks(asked, person);
    }),
    /** Friends see where the other was from now on: nothing of the time between. */
    unblock_person: call({ p_user: uuid }, signedIn, ({ p_user: person }, asked) => {
      const { db, me } = asked;
      // Without a block there is nothing to undo. Going on would move `since` to now for friends
      // who never blocked each other, and a repeated call would move it again.
      if (db.run("DELETE FROM blocks WHERE account = :me AND person = :person", { me, person }) === 0) return;
      db.run(
        `UPDATE friendships SET since = :clock WHERE (requester_id, addressee_id) IN ((:me, :person), (:person, :me))`,
        { me, person },
      );
      tellBlocks(asked, person);
    }),
  },
};

/** The open pages of both show each other's things, or no longer. */
function tellBlocks(asked: Asked, person: string): void {
  // Both get the same message with no data in it, so it names neither who acted nor whom it
  // concerns.
  for (const account of [asked.me, person]) {
    tellDelta(asked, account, { family: "records", stream: "blocks", data: null });
  }
}
