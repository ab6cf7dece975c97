// Which devices are aboard a boat, and which crews have ended.
import { b64url } from "../../../../src/bytes.ts";
import { STAYS_MAX } from "../../../../src/watch/crew/document/crewPeople.ts";
import { flag, jsonText, list, matching, oneOf, optional, record, text, whole } from "../../arguments.ts";
import { countOne } from "../../limits.ts";
import { boatTicket, TICKET_LIFE_MS } from "../../relay/boatTickets.ts";
import {
  anybody,
  beginBoat,
  endTies,
  followKey,
  hasSeat,
  hasSeatAt,
  hasSeatStill,
  hearPeople,
  keepKey,
  mayClaim,
  outlivesBoat,
  signedIn,
  takeSeat,
} from "../../rights.ts";
import { call, openCall, type Subject } from "../../subject.ts";

export const vessel = text(64);
export const device = matching(/^[0-9a-f]{12}$/);
/** Who is of the crew can make it; it changes with the crew's key. */
const proof = matching(/^[0-9a-f]{64}$/);
/** A crew's stamps may be far ahead of any clock. */
const stamp = whole(0, Number.MAX_SAFE_INTEGER);
const person = record({
  ...{ account: text(64), word: oneOf("aboard", "left", "off") },
  stays: optional(list(record({ from: stamp, until: optional(stamp) }), STAYS_MAX)),
});
const PEOPLE_MAX = 64;
/** The document of the largest crew has less. */
const KEY_MAX = 60_000;
const sealedKey = record({ doc: jsonText(KEY_MAX), proofs: jsonText(KEY_MAX) });
const token = matching(/^[\w-]{43}$/);
const ENDS_PER_DAY = 1000;
/** Whoever made up one after the other would find all boats that show themselves to boats nearby. */
const NEW_BOATS_PER_DAY = 20;

export const seats: Subject = {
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
    // By which proofs devices are of a crew, and since when and until when accounts are. An era ends with who was taken off
    // the crew, and as the boat is sold.
    `DROP TRIGGER boats_of_nobody;
    CREATE TABLE crew_proofs (vessel TEXT NOT NULL, proof TEXT NOT NULL,
      account TEXT REFERENCES accounts ON DELETE SET NULL, is_over INTEGER NOT NULL, PRIMARY KEY (vessel, proof)) STRICT;
    CREATE TABLE crew_stays (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, from_at INTEGER NOT NULL, until_at INTEGER,
      is_kept INTEGER NOT NULL, PRIMARY KEY (vessel, account, from_at)) STRICT;
    CREATE INDEX crew_stays_by_account ON crew_stays (account);
    CREATE TABLE gone_boats (vessel TEXT PRIMARY KEY) STRICT;
    ALTER TABLE boats ADD COLUMN era_at INTEGER NOT NULL DEFAULT 0;
    ALTER TABLE boats ADD COLUMN is_taken INTEGER NOT NULL DEFAULT TRUE;
    ALTER TABLE seats ADD COLUMN proof TEXT NOT NULL DEFAULT '';
    INSERT INTO crew_proofs SELECT vessel, proof, owner, FALSE FROM boats;
    UPDATE seats SET proof = (SELECT proof FROM boats WHERE boats.vessel = seats.vessel);
    INSERT INTO crew_stays SELECT vessel, account, 0, NULL, FALSE FROM seats
      UNION SELECT vessel, owner, 0, NULL, FALSE FROM boats WHERE owner IS NOT NULL;
    ALTER TABLE boats DROP COLUMN proof`,
    "ALTER TABLE boats DROP COLUMN is_taken",
    // What she sailed before is no business of who has her now.
    `ALTER TABLE boats ADD COLUMN sold_at INTEGER NOT NULL DEFAULT 0;
    UPDATE boats SET sold_at = coalesce((SELECT max(until_at) FROM crew_stays WHERE crew_stays.vessel = boats.vessel AND is_kept), 0)`,
    // Who is aboard no longer knows her by the name that she had then.
    `ALTER TABLE crew_stays ADD COLUMN boat_name TEXT;
    UPDATE crew_stays SET boat_name = (SELECT name FROM boats WHERE boats.vessel = crew_stays.vessel) WHERE until_at IS NOT NULL;
    CREATE TRIGGER names_of_stays AFTER UPDATE OF until_at ON crew_stays BEGIN
      UPDATE crew_stays SET boat_name = iif(new.until_at IS NULL, NULL, (SELECT name FROM boats WHERE vessel = new.vessel))
      WHERE rowid = new.rowid;
    END`,
    "ALTER TABLE crew_proofs ADD COLUMN has_lost_id INTEGER NOT NULL DEFAULT FALSE",
    "CREATE TABLE sold_proofs (vessel TEXT NOT NULL, proof TEXT NOT NULL, PRIMARY KEY (vessel, proof)) STRICT",
    // Which devices were of a crew as the boat was sold.
    "CREATE TABLE sold_devices (vessel TEXT NOT NULL, device TEXT NOT NULL, PRIMARY KEY (vessel, device)) STRICT",
    // Keys that follow one another are one crew's.
    `ALTER TABLE crew_proofs DROP COLUMN account;
    ALTER TABLE crew_proofs ADD COLUMN crew TEXT NOT NULL DEFAULT '';
    ALTER TABLE crew_proofs ADD COLUMN is_beside INTEGER NOT NULL DEFAULT FALSE`,
    // Those of who sold a boat outlive her. Whoever owned her since and has no account any more leaves her to no stranger.
    `CREATE TABLE stays (vessel TEXT NOT NULL, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      from_at INTEGER NOT NULL, until_at INTEGER, is_kept INTEGER NOT NULL, boat_name TEXT,
      PRIMARY KEY (vessel, account, from_at)) STRICT;
    INSERT INTO stays SELECT vessel, account, from_at, until_at, is_kept, boat_name FROM crew_stays;
    DROP TABLE crew_stays;
    ALTER TABLE stays RENAME TO crew_stays;
    CREATE INDEX crew_stays_by_account ON crew_stays (account);
    CREATE TRIGGER names_of_stays AFTER UPDATE OF until_at ON crew_stays BEGIN
      UPDATE crew_stays SET boat_name = iif(new.until_at IS NULL, NULL, (SELECT name FROM boats WHERE vessel = new.vessel))
      WHERE rowid = new.rowid;
    END;
    INSERT OR IGNORE INTO gone_boats SELECT vessel FROM crew_stays JOIN boats USING (vessel) WHERE is_kept AND owner IS NULL`,
    // By which keys accounts had seats. A lost one lets its account in no more.
    `CREATE TABLE known_proofs (vessel TEXT NOT NULL, proof TEXT NOT NULL,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, is_lost INTEGER NOT NULL,
      PRIMARY KEY (vessel, proof, account)) STRICT;
    INSERT INTO known_proofs SELECT DISTINCT vessel, proof, account, FALSE FROM seats`,
    // Which devices lost their seats as a crew's key changed and have not followed, and to which key; null: nobody knows.
    `CREATE TABLE late_seats (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, device TEXT NOT NULL, next_proof TEXT,
      PRIMARY KEY (vessel, account, device)) STRICT;
    INSERT INTO late_seats SELECT vessel, account, '', NULL FROM crew_stays JOIN boats USING (vessel) WHERE until_at = era_at`,
    // What each device's crew says of people, by the stamps of its document, and when the backend first heard that. Within a
    // crew the latest stamp counts, between the crews of a boat what was heard last.
    `CREATE TABLE told_people (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, crew TEXT NOT NULL, device TEXT NOT NULL,
      teller TEXT REFERENCES accounts ON DELETE SET NULL, is_off INTEGER NOT NULL, stamp TEXT NOT NULL,
      heard_at INTEGER NOT NULL, PRIMARY KEY (vessel, account, crew, device)) STRICT;
    CREATE VIEW crew_words AS SELECT vessel, account, is_off, heard_at FROM (
      SELECT *, row_number() OVER (PARTITION BY vessel, account ORDER BY heard_at DESC, is_off DESC) AS place FROM (
        SELECT *, row_number() OVER (PARTITION BY vessel, account, crew ORDER BY stamp DESC, is_off DESC) AS place_in_crew
        FROM told_people)
      WHERE place_in_crew = 1)
    WHERE place = 1;
    CREATE TABLE heard_words (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, crew TEXT NOT NULL, is_off INTEGER NOT NULL,
      stamp TEXT NOT NULL, at INTEGER NOT NULL, PRIMARY KEY (vessel, account, crew, is_off, stamp)) STRICT;
    INSERT INTO told_people SELECT vessel, account, '', '', NULL, TRUE, '', max(until_at) FROM crew_stays
      WHERE (vessel, account) IN (SELECT vessel, account FROM known_proofs WHERE is_lost) AND vessel IN (SELECT vessel FROM boats)
      GROUP BY vessel, account HAVING max(until_at IS NULL) = 0;
    INSERT OR IGNORE INTO told_people SELECT DISTINCT vessel, account, '', '', NULL, FALSE, '', sold_at + 1
      FROM seats JOIN boats USING (vessel)
      WHERE account IS NOT owner AND (vessel, account) IN (SELECT vessel, account FROM crew_stays WHERE is_kept);
    DROP TABLE known_proofs;
    DROP TABLE late_seats;
    DROP TABLE sold_devices;
    ALTER TABLE crew_proofs DROP COLUMN is_beside`,
    // Who left by themselves has no seat that a sleeping device could have lost.
    "ALTER TABLE crew_stays ADD COLUMN has_left INTEGER NOT NULL DEFAULT FALSE",
    // What each crew says of people, the latest last, and under which key it said so last. A seller's keys let them aboard no more.
    `INSERT OR IGNORE INTO crew_proofs SELECT DISTINCT vessel, proof, FALSE, FALSE, proof FROM seats;
    UPDATE crew_proofs SET crew = 'first' WHERE crew = '';
    CREATE TABLE words (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, crew TEXT NOT NULL, proof TEXT NOT NULL, word TEXT NOT NULL,
      PRIMARY KEY (vessel, account, crew)) STRICT;
    INSERT INTO words SELECT vessel, account, '', '', 'off' FROM crew_words WHERE is_off;
    INSERT OR REPLACE INTO words SELECT vessel, account, told_people.crew, seats.proof, 'aboard'
      FROM told_people JOIN seats USING (vessel, account) WHERE NOT is_off;
    DROP VIEW crew_words;
    DROP TABLE told_people;
    DROP TABLE heard_words;
    ALTER TABLE words RENAME TO crew_words;
    CREATE TABLE keys_sold (vessel TEXT NOT NULL, proof TEXT NOT NULL,
      seller TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, PRIMARY KEY (vessel, proof, seller)) STRICT;
    INSERT INTO keys_sold SELECT DISTINCT vessel, proof, account FROM sold_proofs JOIN crew_stays USING (vessel)
      WHERE is_kept AND (vessel, account) NOT IN (SELECT vessel, account FROM seats);
    DROP TABLE sold_proofs;
    ALTER TABLE keys_sold RENAME TO sold_proofs`,
    // What a crew says counts under its present key alone, whichever of its devices says so.
    `ALTER TABLE crew_proofs ADD COLUMN document TEXT;
    UPDATE crew_proofs SET document = said.crew FROM crew_words AS said JOIN crew_proofs AS told USING (vessel, proof)
      WHERE told.vessel = crew_proofs.vessel AND told.crew = crew_proofs.crew;
    UPDATE OR REPLACE crew_words SET crew = told.crew FROM crew_proofs AS told
      WHERE told.vessel = crew_words.vessel AND told.proof = crew_words.proof;
    UPDATE crew_words SET proof = present.proof FROM crew_proofs AS present
      WHERE word = 'aboard' AND present.vessel = crew_words.vessel AND present.crew = crew_words.crew AND NOT present.is_over`,
    // A buyer's crew may have gone on with a key from before the sale: the seller stays out until it invites them.
    `INSERT OR REPLACE INTO crew_words SELECT DISTINCT vessel, seller, '', '', 'off' FROM sold_proofs
      WHERE vessel IN (SELECT vessel FROM boats) AND (vessel, seller) NOT IN (SELECT vessel, account FROM seats);
    DROP TABLE sold_proofs`,
    // Devices that left by themselves, and are not back. Of their crew nobody may have been there to hear it.
    `CREATE TABLE left_devices (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, device TEXT NOT NULL,
      at INTEGER NOT NULL, PRIMARY KEY (vessel, device)) STRICT`,
    // The present keys of crews, sealed for each device. By device, what proves who tells of it.
    `CREATE TABLE passed_keys (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, device TEXT NOT NULL,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, proof TEXT NOT NULL, doc TEXT NOT NULL,
      proofs TEXT NOT NULL, PRIMARY KEY (vessel, device)) STRICT`,
    // Since when what the crew says is so. Null: it does not tell.
    "ALTER TABLE crew_words ADD COLUMN since INTEGER",
    "ALTER TABLE boats DROP COLUMN era_at",
    // When people were aboard, as crews tell, and when they were away; null: they still are. Since when a boat is her owner's.
    `ALTER TABLE crew_words DROP COLUMN since;
    ALTER TABLE crew_words ADD COLUMN stays TEXT;
    CREATE TABLE crew_absences (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, from_at INTEGER NOT NULL, until_at INTEGER,
      PRIMARY KEY (vessel, account, from_at)) STRICT;
    INSERT INTO crew_absences SELECT vessel, account, until_at, NULL FROM crew_stays
      WHERE has_left AND until_at IS NOT NULL AND vessel IN (SELECT vessel FROM boats);
    ALTER TABLE boats ADD COLUMN owned_at INTEGER NOT NULL DEFAULT 0;
    UPDATE boats SET owned_at = coalesce((SELECT from_at FROM crew_stays
      WHERE crew_stays.vessel = boats.vessel AND account = owner AND until_at IS NULL), sold_at)`,
    // Whose devices lost their seats as the boat was sold, and are not back: they may leave her still.
    `CREATE TABLE sold_seats (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, device TEXT NOT NULL,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, PRIMARY KEY (vessel, device)) STRICT`,
  ],
  calls: {
    /**
     * Answers whether the device has the seat; "gone": nobody of this crew ever has one on her again. The first captain who claims a
     * boat owns her: a guest may be heard earlier, and would keep the captain from ending the crew and from correcting
     * her draft.
     */
    claim_boat: call(
      { p_vessel: vessel, p_device: device, p_name: text(60, 0), p_proof: proof, p_captain: flag },
      signedIn,
      (args, asked) => {
        const may = mayClaim(args, asked);
        if (may !== true) return may;
        const { p_vessel, p_name, p_captain } = args;
        const { db, me, nowMs } = asked;
        if (!db.get("SELECT 1 FROM boats WHERE vessel = :p_vessel", { p_vessel })) {
          countOne(asked, "new boat", { perDay: NEW_BOATS_PER_DAY });
          beginBoat(args, asked);
        }
        db.run(
          `INSERT INTO boats (vessel, name, owner, owned_at) VALUES (:p_vessel, :p_name, :owner, :nowMs)
          ON CONFLICT DO UPDATE SET name = excluded.name, owner = coalesce(owner, excluded.owner),
            owned_at = iif(owner IS NULL, excluded.owned_at, owned_at)`,
          { p_vessel, p_name, nowMs, owner: p_captain ? me : null },
        );
        takeSeat(args, asked);
        return true;
      },
    ),
    release_boat: call({ p_vessel: vessel, p_device: device }, signedIn, (args, asked) =>
      endTies(asked, "left", { vessel: args.p_vessel, device: args.p_device }),
    ),
    crew_device_seat: call({ p_vessel: vessel, p_device: device, p_proof: proof }, signedIn, (args, asked) => {
      const seat = asked.db.get<{ account: string }>(
        "SELECT account FROM seats WHERE vessel = :p_vessel AND device = :p_device",
        { p_vessel: args.p_vessel, p_device: args.p_device },
      );
      if (seat && seat.account !== asked.me) return "other";
      if (seat) {
        // Perhaps no page is open.
        followKey(args, asked);
        return "mine";
      }
      if (!hasSeatStill(args, asked)) return outlivesBoat(args, asked) ? "mine" : "none";
      takeSeat({ ...args, p_captain: false }, asked);
      return "mine";
    }),
    /** What the device's crew says of people, after each change and under each new key. Older builds hand over none. */
    crew_people: call(
      {
        ...{ p_vessel: vessel, p_device: device, p_crew: text(160), p_proof: proof },
        ...{ p_people: list(person, PEOPLE_MAX), p_key: optional(sealedKey) },
      },
      hasSeatAt,
      ({ p_people, p_key, ...claim }, asked) => {
        hearPeople(claim, p_people, asked);
        if (p_key) keepKey(claim, p_key, asked);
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
