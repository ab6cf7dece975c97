// Which devices are aboard a boat, and which crews have ended.
import { b64url } from "../../../../src/bytes.ts";
import { flag, matching, text } from "../../arguments.ts";
import { call, type Feature, openCall } from "../../feature.ts";
import { countOne } from "../../limits.ts";
import { boatTicket, TICKET_LIFE_MS } from "../../relay/boatTickets.ts";
import { anybody, hasSeat, mayClaim, signedIn } from "../../rights.ts";

export const vessel = text(64);
export const device = matching(/^[0-9a-f]{12}$/);
/** Who is of the crew can make it; it changes with the crew's key. */
const proof = matching(/^[0-9a-f]{64}$/);
const token = matching(/^[\w-]{43}$/);
const ENDS_PER_DAY = 1000;

export const seats: Feature = {
  schema: [
    `CREATE TABLE boats (vessel TEXT PRIMARY KEY, name TEXT NOT NULL, proof TEXT NOT NULL,
      owner TEXT REFERENCES accounts ON DELETE SET NULL) STRICT;
    CREATE TABLE seats (vessel TEXT NOT NULL REFERENCES boats, device TEXT NOT NULL,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, captain INTEGER NOT NULL,
      PRIMARY KEY (vessel, device)) STRICT;
    CREATE TABLE crew_ends (token TEXT PRIMARY KEY, account TEXT REFERENCES accounts ON DELETE SET NULL,
      at INTEGER NOT NULL) STRICT`,
    `ALTER TABLE boats ADD COLUMN share TEXT NOT NULL DEFAULT 'nearby';
    ALTER TABLE boats ADD COLUMN shared_at INTEGER NOT NULL DEFAULT 0;
    ALTER TABLE boats ADD COLUMN about TEXT NOT NULL DEFAULT '';
    CREATE INDEX seats_by_account ON seats (account);
    CREATE INDEX boats_by_owner ON boats (owner)`,
    "ALTER TABLE boats ADD COLUMN revision INTEGER NOT NULL DEFAULT 0",
    // Nobody is left who could say that she shall not be shown.
    `CREATE TRIGGER boats_of_nobody AFTER DELETE ON accounts BEGIN
      DELETE FROM boats WHERE owner IS NULL AND vessel NOT IN (SELECT vessel FROM seats);
    END`,
    // Since when the account is aboard, and since when friends and flotillas are shown where the boat is.
    `ALTER TABLE seats ADD COLUMN since INTEGER NOT NULL DEFAULT 0;
    ALTER TABLE boats ADD COLUMN friends_at INTEGER NOT NULL DEFAULT 0;
    UPDATE boats SET friends_at = shared_at`,
  ],
  calls: {
    /**
     * Answers whether the device has the seat. The first captain who claims a boat owns her: a guest may be heard
     * earlier, and would keep the captain from ending the crew and from correcting her draft.
     */
    claim_boat: call(
      { p_vessel: vessel, p_device: device, p_name: text(60, 0), p_proof: proof, p_captain: flag },
      signedIn,
      (args, asked) => {
        if (!mayClaim(args, asked)) return false;
        const { p_vessel, p_device, p_name, p_proof, p_captain } = args;
        const { db, me, nowMs } = asked;
        db.run(
          `INSERT INTO boats (vessel, name, proof, owner) VALUES (:p_vessel, :p_name, :p_proof, :owner)
          ON CONFLICT DO UPDATE SET name = excluded.name, proof = excluded.proof, owner = coalesce(owner, excluded.owner)`,
          { p_vessel, p_name, p_proof, owner: p_captain ? me : null },
        );
        db.run(
          `INSERT OR REPLACE INTO seats VALUES (:p_vessel, :p_device, :me, :p_captain,
            coalesce((SELECT min(since) FROM seats WHERE vessel = :p_vessel AND account = :me), :nowMs))`,
          { p_vessel, p_device, me, p_captain, nowMs },
        );
        return true;
      },
    ),
    release_boat: call({ p_vessel: vessel, p_device: device }, signedIn, ({ p_vessel, p_device }, { db, me }) => {
      const seat = { p_vessel, p_device, me };
      db.run("DELETE FROM seats WHERE vessel = :p_vessel AND device = :p_device AND account = :me", seat);
      // Others would go on calling a device that left.
      db.run(
        `UPDATE boat_live SET device = NULL, call_token = NULL, lease_at = NULL, tier = 0
        WHERE vessel = :p_vessel AND device = :p_device AND account = :me`,
        seat,
      );
      // Her captain, who has not been heard yet, may bring another proof.
      db.run(
        "DELETE FROM boats WHERE vessel = :p_vessel AND owner IS NULL AND vessel NOT IN (SELECT vessel FROM seats)",
        { p_vessel },
      );
    }),
    crew_device_seat: call(
      { p_vessel: vessel, p_device: device, p_proof: proof },
      signedIn,
      ({ p_vessel, p_device }, { db, me }) => {
        const seat = db.get<{ account: string }>(
          "SELECT account FROM seats WHERE vessel = :p_vessel AND device = :p_device",
          { p_vessel, p_device },
        );
        if (!seat) return "none";
        return seat.account === me ? "mine" : "other";
      },
    ),
    /** With it a device comes onto the boat's topic of the relay. */
    relay_ticket: call({ p_topic: matching(/^boat-.{1,64}$/) }, hasSeat, ({ p_topic }, { accounts, me, nowMs }) => {
      const ticket = { vessel: p_topic.slice("boat-".length), account: me, untilMs: nowMs + TICKET_LIFE_MS };
      return b64url(boatTicket(ticket, accounts.ownSecret("boat tickets")));
    }),
    end_crew: call({ p_token: token }, signedIn, ({ p_token }, asked) => {
      const { db, me, nowMs } = asked;
      countOne(asked, "crew end", { perDay: ENDS_PER_DAY });
      db.run("INSERT INTO crew_ends VALUES (:p_token, :me, :nowMs) ON CONFLICT DO NOTHING", { p_token, me, nowMs });
    }),
    /** Only who was of the crew knows the token. */
    crew_ended: openCall({ p_token: token }, anybody, ({ p_token }, { db }) => {
      return db.get("SELECT 1 FROM crew_ends WHERE token = :p_token", { p_token }) !== undefined;
    }),
  },
};
