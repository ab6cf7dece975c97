// Lists of places, which friends may see or change.
import { PLACE_LIMITS } from "../../../../src/places/placeLimits.ts";
import { flag, list, oneOf, optional, record, text, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { refused } from "../../refusal.ts";
import { areFriends, mayChangeList, notBlocked, PLACES_SEEN, roleInList, seesPlace, signedIn } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { trimmedWords } from "./placeFields.ts";

/**
 * Keeps lists of places and shares them among friends. The owner stands in the list's own row,
 * everybody else in list_members with the role "view" or "edit", and the calls decide by the role
 * that roleInList finds. Places are filtered when a list is read, so one that the caller may not
 * see is left out of the answer but stays on the list.
 */
const LISTS_MAX = 200;
const PLACES_MAX = 1000;
const listName = trimmedWords(PLACE_LIMITS.listNameLength, 1);
/**
 * A minimum length of 0 lets a device send an empty note, by which list_change clears the old one.
 */
const note = record({ place: uuid, note: optional(text(500, 0)) });

interface ListRow {
  readonly id: string;
  readonly name: string;
  readonly owner: string;
  readonly owner_name: string;
}

/**
 * The condition goes into the SQL as it stands, so it must be fixed text, with values only through
 * :me and :id. For my_lists the limit covers own and shared lists together: of 150 own and 80
 * shared ones, the newest 200 come back.
 */
const listsWhere = (condition: string, { db, me }: Asked, id = ""): ListRow[] =>
  db.all<ListRow>(
    `SELECT lists.id, name, owner, display_name AS owner_name FROM lists JOIN profiles ON profiles.id = owner
    WHERE ${condition} ORDER BY lists.at DESC LIMIT ${LISTS_MAX}`,
    { me, id },
  );

export const lists: Subject = {
  schema: [
    `CREATE TABLE lists (id TEXT PRIMARY KEY, owner TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      name TEXT NOT NULL, at INTEGER NOT NULL) STRICT;
    CREATE INDEX lists_by_owner ON lists (owner);
    CREATE TABLE list_items (list TEXT NOT NULL REFERENCES lists ON DELETE CASCADE,
      place TEXT NOT NULL REFERENCES places ON DELETE CASCADE, note TEXT, at INTEGER NOT NULL,
      PRIMARY KEY (list, place)) STRICT;
    CREATE TABLE list_members (list TEXT NOT NULL REFERENCES lists ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, role TEXT NOT NULL, PRIMARY KEY (list, account)) STRICT;
    CREATE INDEX list_members_by_account ON list_members (account)`,
  ],
  calls: {
    my_lists: call({}, signedIn, (_, asked) =>
      listsWhere("owner = :me OR lists.id IN (SELECT list FROM list_members WHERE account = :me)", asked).map(
        ({ id, name, owner, owner_name }) => ({
          ...{ id, name, role: roleInList(id, asked), owner_name: owner === asked.me ? null : owner_name },
          places: asked.db
            .all<{ place: string }>(
              `SELECT place FROM list_items JOIN places ON places.id = place
              WHERE list = :id AND ${PLACES_SEEN} ORDER BY list_items.at DESC`,
              { id, me: asked.me },
            )
            .map(({ place }) => place),
        }),
      ),
    ),
    list_read: call({ p_id: uuid }, signedIn, ({ p_id: id }, asked) => {
      const { db, me } = asked;
      const role = roleInList(id, asked);
      // Without a role the query is not even made. A list that doesn't exist and one that isn't
      // shared with the caller both answer null.
      const [found] = role === null ? [] : listsWhere("lists.id = :id", asked, id);
      if (!found) return null;
      return {
        ...{ id, role, name: found.name, owner: { id: found.owner, name: found.owner_name } },
        members: db.all(
          `SELECT account AS user_id, display_name AS name, role FROM list_members
          JOIN profiles ON profiles.id = account WHERE list = :id AND ${notBlocked("list_members.account")}`,
          { id, me },
        ),
        items: db.all(
          `SELECT places.id AS place_id, name, kind, area, lon, lat, note FROM list_items
          JOIN places ON places.id = place WHERE list = :id AND ${PLACES_SEEN} ORDER BY list_items.at DESC`,
          { id, me },
        ),
      };
    }),
    list_create: call({ p_id: uuid, p_name: listName }, signedIn, ({ p_id, p_name }, { db, me, nowMs }) => {
      const { n } = db.get<{ n: number }>("SELECT count(*) AS n FROM lists WHERE owner = :me", { me }) ?? { n: 0 };
      // Counts only lists that the caller owns; those shared by others take no room.
      if (n >= LISTS_MAX) throw refused("day_limit");
      // An id that is already there adds no row and answers 0. If that list is the caller's own,
      // the call succeeds and the stored name stays; if it is somebody else's, it is refused.
      const added = db.run("INSERT INTO lists VALUES (:p_id, :me, :p_name, :nowMs) ON CONFLICT DO NOTHING", {
        ...{ p_id, me, p_name, nowMs },
      });
      // Sent again because the answer was lost.
      if (added === 0 && !db.get("SELECT 1 FROM lists WHERE id = :p_id AND owner = :me", { p_id, me })) {
        throw refused("not_yours");
      }
    }),
    list_item_add: call(
      { p_list: uuid, p_place: uuid },
      ({ p_list }, asked) => mayChangeList(p_list, asked),
      ({ p_list, p_place }, asked) => {
        // The right to change the list says nothing about the place, which the caller must be able
        // to see as well.
        if (!seesPlace(p_place, asked)) throw refused("gone");
        const { db, nowMs } = asked;
        const { n } = db.get<{ n: number }>("SELECT count(*) AS n FROM list_items WHERE list = :p_list", {
          p_list,
        }) ?? {
          n: 0,
        };
        if (n >= PLACES_MAX) throw refused("day_limit");
        // A new item starts without a note; list_change writes it later. A place that is already
        // on the list keeps its note and its time, and so its position in the order.
        db.run("INSERT INTO list_items VALUES (:p_list, :p_place, NULL, :nowMs) ON CONFLICT DO NOTHING", {
          ...{ p_list, p_place, nowMs },
        });
      },
    ),
    /** Only what is given changes. */
    list_change: call(
      {
        ...{ p_id: uuid, p_name: optional(listName), p_notes: optional(list(note, PLACES_MAX)) },
        ...{ p_remove: optional(list(uuid, PLACES_MAX)), p_delete: optional(flag) },
      },
      ({ p_id }, asked) => mayChangeList(p_id, asked),
      ({ p_id, p_name, p_notes, p_remove, p_delete }, asked) => {
        const { db } = asked;
        // Whoever may edit can write notes and remove places, but a new name and the deletion are
        // the owner's. Checked before the first write, so that a refused call leaves nothing half
        // changed.
        if ((p_delete || p_name !== null) && roleInList(p_id, asked) !== "owner") throw refused("not_yours");
        if (p_name !== null) db.run("UPDATE lists SET name = :p_name WHERE id = :p_id", { p_id, p_name });
        for (const one of p_notes ?? []) {
          // An empty note and a missing one both become null, so sending a place without a note
          // clears what was there. A place that is not on the list matches no row and is not
          // added.
          db.run("UPDATE list_items SET note = :note WHERE list = :p_id AND place = :place", {
            ...{ p_id, place: one.place, note: one.note || null },
          });
        }
        // Runs after the notes, so a place that is named in both goes.
        for (const place of p_remove ?? []) {
          db.run("DELETE FROM list_items WHERE list = :p_id AND place = :place", { p_id, place });
        }
        // Takes the items and the members with it by their foreign keys, so nothing else has to be
        // cleared.
        if (p_delete) db.run("DELETE FROM lists WHERE id = :p_id", { p_id });
      },
    ),
    /** Without a role it is not shared any more. A member may leave. */
    list_share: call(
      { p_list: uuid, p_user: uuid, p_role: optional(oneOf("view", "edit")) },
      ({ p_list, p_user, p_role }, asked) => {
        const role = roleInList(p_list, asked);
        // Answers true or the word for the refusal. An editor may send the own id without a role,
        // which is leaving; the same editor sending the own id with "view" gets "not_yours", since
        // roles are given by the owner.
        return role === null ? "gone" : role === "owner" || (p_role === null && p_user === asked.me) || "not_yours";
      },
      ({ p_list, p_user, p_role }, asked) => {
        const values = { p_list, p_user };
        // Stands before the test for friendship, so that somebody who is no longer a friend can
        // still be taken off the list.
        if (p_role === null) {
          asked.db.run("DELETE FROM list_members WHERE list = :p_list AND account = :p_user", values);
          return;
        }
        if (!areFriends(p_user, asked)) throw refused("not_friends");
        // A list has one row per member, so sharing again with another role replaces the old one.
        asked.db.run("INSERT OR REPLACE INTO list_members VALUES (:p_list, :p_user, :p_role)", { ...values, p_role });
      },
    ),
  },
};
