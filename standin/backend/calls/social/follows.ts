// Whom one follows. Nobody is told, and nobody has to agree.
import { SOCIAL_LIMITS } from "../../../../src/social/sharingRules.ts";
import { uuid } from "../../arguments.ts";
import { refused } from "../../refusal.ts";
import { BOATS_SEEN, faceOf, notBlocked, seesPersonPage, signedIn, standingTo } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { boatPlaces } from "../boats/boatPlaces.ts";
import { noteBoatsHeard } from "../boats/live.ts";
import { boatsOf } from "./personPages.ts";

export const follows: Subject = {
  schema: [
    `CREATE TABLE follows (account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      person TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, at INTEGER NOT NULL,
      PRIMARY KEY (account, person)) STRICT`,
  ],
  calls: {
    follow_person: call({ p_user: uuid }, signedIn, ({ p_user }, asked) => {
      const { db, me, nowMs } = asked;
      // Somebody without a profile and somebody who may not be followed get the same refusal, so
      // the answer does not tell which it was. Only a stranger can be followed; any other standing
      // is refused.
      const isThere = db.get("SELECT 1 FROM profiles WHERE id = :p_user", { p_user }) !== undefined;
      if (!isThere || standingTo(asked, p_user) !== "stranger") throw refused("cannot_follow");
      const { n } = db.get<{ n: number }>("SELECT count(*) AS n FROM follows WHERE account = :me", { me }) ?? { n: 0 };
      if (n >= SOCIAL_LIMITS.follows) throw refused("follow_limit");
      // Following twice changes nothing, and the time of the first follow stays.
      db.run("INSERT INTO follows VALUES (:me, :p_user, :nowMs) ON CONFLICT DO NOTHING", { me, p_user, nowMs });
    }),
    unfollow_person: call({ p_user: uuid }, signedIn, ({ p_user }, { db, me }) => {
      // Unfollowing somebody who was not followed deletes no row and is not an error.
      db.run("DELETE FROM follows WHERE account = :me AND person = :p_user", { me, p_user });
    }),
    followed_people: call({}, signedIn, (_, asked) => {
      const { db, me } = asked;
      noteBoatsHeard(asked);
      // Picks one boat for each person, from the seat with the highest rowid, or null for somebody
      // without a seat. Blocked people are left out here, though their follow row stays in the
      // table.
      const people = db.all<{ id: string; vessel: string | null }>(
        `SELECT person AS id, display_name AS name, ${faceOf("person")} AS photo,
          (SELECT vessel FROM seats WHERE seats.account = person ORDER BY seats.rowid DESC LIMIT 1) AS vessel
        FROM follows JOIN profiles ON profiles.id = person
        WHERE follows.account = :me AND ${notBlocked("follows.person")} ORDER BY display_name`,
        { me },
      );
      // `vessel` is taken out of the row, as the caller should learn of the boat only through
      // `aboard`. That ends in one of three ways: the boat with her place, her name alone with
      // `shown` false, or null.
      return people.map(({ vessel, ...person }) => {
        const [boat] =
          vessel === null ? [] : boatPlaces(asked, `boat_live.vessel = :vessel AND ${BOATS_SEEN}`, { vessel });
        if (boat) return { ...person, aboard: { ...boat, shown: true } };
        // Where she does not show herself, her name is told to those who read it on the person's page.
        const named = seesPersonPage(person.id, asked) ? boatsOf(asked, person.id) : [];
        // Only a stay on this very boat that has no end counts; one from the past does not reveal
        // a name.
        const hidden = named.find((one) => one.vessel === vessel && one.to_ms === null);
        return { ...person, aboard: hidden ? { vessel_id: vessel, name: hidden.name, shown: false } : null };
      });
    }),
  },
};
