// Boats that sail together. A flotilla's code is its id without the hyphens: only who is in it knows that.
import { randomBytes } from "node:crypto";
import { parseJson } from "../../../../src/json.ts";
import { text, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { tellDelta } from "../../deltas.ts";
import { countOne, VainTry } from "../../limits.ts";
import { refused } from "../../refusal.ts";
import {
  ABOARD_SEEN,
  FLEETS,
  isInFlotilla,
  LEADER,
  MY_FLOTILLAS,
  mayEditBoat,
  notBlocked,
  signedIn,
} from "../../rights.ts";
import { call, once, type Subject } from "../../subject.ts";
import { crewDevices } from "./live.ts";

const BOATS_MAX = 50;
/**
 * Founding and joining count under the same name, so they share these ten.
 */
const TRIES_PER_MINUTE = 10;
/**
 * Makes 43 characters in base64url.
 */
const KEY_BYTES = 32;

/** The boat that a device of the account came aboard last. */
function ownBoat(asked: Asked): string {
  const { db, me } = asked;
  // The highest rowid is the newest seat. Just that one is looked at: if the account may not edit
  // this boat, it is refused, even if it could edit another that it boarded earlier.
  const seat = db.get<{ vessel: string }>("SELECT vessel FROM seats WHERE account = :me ORDER BY rowid DESC", { me });
  if (!seat) throw refused("go_aboard");
  if (!mayEditBoat(seat.vessel, asked)) throw refused("only_boat_owner");
  return seat.vessel;
}

interface FlotillaRow {
  readonly id: string;
  readonly owner_id: string;
}

/**
 * A flotilla that exists but that the account is not in gives the same refusal as an unknown one.
 * `owner_id` is worked out by LEADER, and the callers below compare it with the account to decide
 * who may leave, disband or pass it on.
 */
function flotillaOf({ db, me }: Asked, id: string): FlotillaRow {
  const found = db.get<FlotillaRow>(
    `SELECT id, ${LEADER} AS owner_id FROM flotillas WHERE id = :id AND id IN ${MY_FLOTILLAS}`,
    { id, me },
  );
  if (!found) throw refused("not_found");
  return found;
}

/** Also in the place of somebody who brought her, and is of her crew no more. */
function addBoat({ db, me, nowMs }: Asked, flotilla: string, vessel: string): void {
  // Flotilla and vessel are the key, so an older row for the same boat gives way and she gets a
  // new captain and a new time.
  db.run("INSERT OR REPLACE INTO flotilla_boats VALUES (:flotilla, :vessel, :me, :nowMs)", {
    flotilla,
    vessel,
    me,
    nowMs,
  });
}

export const flotillasOf = ({ db }: Asked, vessel: string): readonly string[] =>
  db
    .all<{ flotilla: string }>("SELECT flotilla FROM flotilla_boats WHERE vessel = :vessel", { vessel })
    .map(({ flotilla }) => flotilla);

/**
 * Finds the people through the boats that are in the flotilla at this moment. So it has to run
 * after a boat is added and before one is taken out. Somebody with several devices or seats is
 * told once, and the null says that something changed, not what.
 */
export function tellBoats(asked: Asked, id: string): void {
  const people = asked.db.all<{ account: string }>(
    "SELECT DISTINCT account FROM seats WHERE vessel IN (SELECT vessel FROM flotilla_boats WHERE flotilla = :id)",
    { id },
  );
  for (const { account } of people) tellDelta(asked, account, { family: "records", stream: "flotillas", data: null });
}

function boatsOf({ db, me }: Asked, id: string): object[] {
  // The block is tested in the join, not in the WHERE: a captain who is blocked becomes null, but
  // the boat stays in the list. A boat without a live row stays as well, with no crew told.
  const boats = db.all<Record<"vessel_id" | "name" | "captain_id" | "captain_name" | "crew", string | null>>(
    `SELECT boats.vessel AS vessel_id, boats.name, profiles.id AS captain_id, display_name AS captain_name, crew
    FROM ${FLEETS} AS fleet JOIN boats ON boats.vessel = fleet.vessel
    LEFT JOIN profiles ON profiles.id = captain AND ${notBlocked("captain")} LEFT JOIN boat_live ON boat_live.vessel = boats.vessel
    WHERE flotilla = :id ORDER BY fleet.at`,
    { id, me },
  );
  return boats.map(({ crew, ...boat }) => {
    const seats = db.all<{ account: string; name: string; device: string }>(
      `SELECT account, display_name AS name, device FROM seats JOIN profiles ON profiles.id = account
      WHERE vessel = :vessel AND ${ABOARD_SEEN} ORDER BY seats.rowid`,
      { vessel: boat.vessel_id, me },
    );
    const devices = crewDevices(parseJson(crew));
    // The Map leaves one entry for each account, in the order of the first seat. An account with
    // two seats appears once with two devices; a device that the boat has not told of gets empty
    // words and counts as not aboard.
    const accounts = [...new Map(seats.map(({ account, name }) => [account, name]))].map(([user_id, name]) => ({
      ...{ user_id, name },
      devices: seats
        .filter(({ account }) => account === user_id)
        .map(({ device }) => devices.get(device) ?? { name: "", kind: "", aboard: false }),
    }));
    // Also of those who hide from this account. What a boat said of her crew outlasts the last one who left her.
    const taken = db.all<{ device: string }>("SELECT device FROM seats WHERE vessel = :vessel_id", {
      vessel_id: boat.vessel_id,
    });
    const isSeated = (id: string) => taken.some(({ device }) => device === id);
    // Devices that the boat names but that hold no seat. If she names A, B and C, and A and B have
    // seats but B's account is hidden, just C is listed here and B appears nowhere. With no seats
    // at all the list is empty.
    const unsigned =
      taken.length === 0 ? [] : [...devices].filter(([device]) => !isSeated(device)).map(([, device]) => device);
    return { ...boat, crew: { accounts, unsigned } };
  });
}

/**
 * A flotilla goes with its owner's account, but a captain's account that is deleted leaves the
 * boat in, without a captain. The index is there because the primary key starts with the flotilla
 * and does not help a search by vessel.
 */
export const flotillas: Subject = {
  schema: [
    `CREATE TABLE flotillas (id TEXT PRIMARY KEY, name TEXT NOT NULL,
      owner TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, key TEXT NOT NULL, at INTEGER NOT NULL) STRICT;
    CREATE TABLE flotilla_boats (flotilla TEXT NOT NULL REFERENCES flotillas ON DELETE CASCADE,
      vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, captain TEXT REFERENCES accounts ON DELETE SET NULL,
      at INTEGER NOT NULL, PRIMARY KEY (flotilla, vessel)) STRICT;
    CREATE INDEX flotilla_boats_by_vessel ON flotilla_boats (vessel)`,
  ],
  calls: {
    my_flotillas: call({}, signedIn, (_, asked) =>
      asked.db
        .all<FlotillaRow>(
          `SELECT id, name, ${LEADER} AS owner_id, key FROM flotillas WHERE id IN ${MY_FLOTILLAS} ORDER BY at`,
          { me: asked.me },
        )
        .map((flotilla) => ({ ...flotilla, boats: boatsOf(asked, flotilla.id) })),
    ),
    flotilla_create: once(
      call({ p_id: uuid, p_name: text(60, 0) }, signedIn, ({ p_id: id, p_name }, asked) => {
        // Trimmed before the test, so a name of nothing but spaces is refused too.
        const name = p_name.trim();
        if (name === "") throw refused("name_it");
        // Comes before the count, so a call that fails for want of a boat uses up none of the
        // tries.
        const vessel = ownBoat(asked);
        countOne(asked, "flotilla", { perMinute: TRIES_PER_MINUTE });
        const { db, me, nowMs } = asked;
        const key = randomBytes(KEY_BYTES).toString("base64url");
        db.run("INSERT INTO flotillas VALUES (:id, :name, :me, :key, :nowMs)", { id, name, me, key, nowMs });
        // After the flotilla's row, which this one refers to, and before the telling, which finds
        // the founder's crew through it.
        addBoat(asked, id, vessel);
        tellBoats(asked, id);
        return id;
      }),
    ),
    flotilla_join: call({ p_code: text(100, 0) }, signedIn, ({ p_code }, asked) => {
      // Forgives capitals, spaces and hyphens, so the id itself can be pasted as well: "AB12-34
      // cd" becomes "ab1234cd". The query strips the hyphens from the stored ids to match.
      const code = p_code.toLowerCase().replace(/[^0-9a-f]/g, "");
      if (code === "") throw refused("paste_code");
      const vessel = ownBoat(asked);
      // Counted before the search, so that wrong codes count as well.
      countOne(asked, "flotilla", { perMinute: TRIES_PER_MINUTE });
      const { db } = asked;
      const found = db.get<{ id: string; n: number }>(
        `SELECT id, (SELECT count(*) FROM ${FLEETS} WHERE flotilla = id) AS n FROM flotillas
        WHERE replace(id, '-', '') = :code`,
        { code },
      );
      if (!found) throw new VainTry("flotilla", refused("no_such_code"));
      const isIn = db.get(`SELECT 1 FROM ${FLEETS} WHERE flotilla = :id AND vessel = :vessel`, {
        ...{ id: found.id, vessel },
      });
      // Asked before the size, so a boat that is already in a full flotilla hears that she is in.
      // With 49 boats she becomes the fiftieth; with 50 she is refused.
      if (isIn) throw refused("already_in");
      if (found.n >= BOATS_MAX) throw refused("full");
      addBoat(asked, found.id, vessel);
      tellBoats(asked, found.id);
      return found.id;
    }),
    flotilla_leave: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => {
      const { db, me } = asked;
      // The leader has to pass the flotilla on or disband it instead.
      if (flotillaOf(asked, p_id).owner_id === me) throw refused("owner_cannot_leave");
      // Boats that the account brought or has a seat on; the next step keeps those that it may
      // edit. One call can thus take out several boats.
      const boats = db.all<{ vessel: string }>(
        `SELECT vessel FROM ${FLEETS} WHERE flotilla = :p_id
        AND (captain = :me OR vessel IN (SELECT vessel FROM seats WHERE account = :me))`,
        { p_id, me },
      );
      const own = boats.filter(({ vessel }) => mayEditBoat(vessel, asked));
      if (own.length === 0) throw refused("only_boat_owner");
      // Before the rows go, or the crews of the leaving boats would not be told.
      tellBoats(asked, p_id);
      for (const { vessel } of own) {
        db.run("DELETE FROM flotilla_boats WHERE flotilla = :p_id AND vessel = :vessel", { p_id, vessel });
      }
    }),
    flotilla_disband: call({ p_id: uuid }, signedIn, ({ p_id }, asked) => {
      if (flotillaOf(asked, p_id).owner_id !== asked.me) throw refused("only_owner_disbands");
      // Also before the delete, which takes the flotilla's boats along and with them the way to
      // their people.
      tellBoats(asked, p_id);
      asked.db.run("DELETE FROM flotillas WHERE id = :p_id", { p_id });
    }),
    flotilla_transfer: call({ p_id: uuid, p_captain: uuid }, signedIn, ({ p_id, p_captain }, asked) => {
      if (flotillaOf(asked, p_id).owner_id !== asked.me) throw refused("only_owner_passes");
      if (p_captain === asked.me) throw refused("pick_other");
      const captain = asked.db.get(`SELECT 1 FROM ${FLEETS} WHERE flotilla = :p_id AND captain = :p_captain`, {
        ...{ p_id, p_captain },
      });
      // The new leader must be captain of a boat here and also be in the flotilla by the usual
      // rule, which is asked as if that person were calling.
      if (!captain || !isInFlotilla(p_id, { ...asked, me: p_captain })) throw refused("captain_not_in");
      asked.db.run("UPDATE flotillas SET owner = :p_captain WHERE id = :p_id", { p_id, p_captain });
      tellBoats(asked, p_id);
    }),
  },
};
