// The ties that rights come from: what ends each of them, and what hung on it and ends in the same transaction.
import type { Asked } from "../asked.ts";
import type { SqlValues } from "../store/database.ts";
import { NOT_ABOARD } from "./aboard.ts";
import { LEADER } from "./flotillas.ts";

/** What happens between people and boats, with the values that its statements take beside `:me` and `:nowMs`. */
export interface Endings {
  /** A device leaves the boat by itself. */
  left: { readonly vessel: string; readonly device: string };
  /** A crew of hers goes on under another key. */
  newKey: Readonly<Record<"vessel" | "proof" | "crew", string>>;
  /** A crew of hers said who is aboard. */
  told: { readonly vessel: string };
  /** Her owner's block did, of which no crew tells. */
  shutOut: { readonly vessel: string };
  /** Somebody goes on with a boat of nobody without the proof of her last crew. */
  begunAnew: { readonly vessel: string; readonly proof: string };
  sold: { readonly vessel: string; readonly buyer: string };
  blocked: { readonly person: string };
  accountDeleted: Readonly<Record<never, never>>;
  linkCancelled: { readonly link: string };
}

interface Tie {
  /** The statements that end it, by what happened. */
  readonly ends: { readonly [What in keyof Endings]?: readonly string[] };
  /** By its name, what ends with it. */
  readonly hangs: Readonly<Record<string, string>>;
}

const OWNER = "(SELECT owner FROM boats WHERE vessel = :vessel)";
const WITHOUT_CREW = `DELETE FROM seats WHERE vessel = :vessel AND ${NOT_ABOARD}`;
const LED_BY_OTHERS = `UPDATE flotillas SET owner = ${LEADER} WHERE owner = :me`;
const NO_LEASE = "device = NULL, call_token = NULL, lease_at = NULL, tier = 0";
const OF_NOBODY = "owner IS NULL AND vessel NOT IN (SELECT vessel FROM seats)";
const OF_NO_BOAT = "thread GLOB 'c:*' AND substr(thread, 3) NOT IN (SELECT vessel FROM boats)";
const IS_EMPTY = "thread NOT IN (SELECT thread FROM messages)";
/** Those in which somebody who sold her was aboard stay theirs, for as long as they have an account. */
const READINGS_KEPT = `INSERT OR IGNORE INTO kept_samples SELECT account, vessel, at, row
  FROM boats JOIN crew_stays USING (vessel) JOIN boat_samples USING (vessel)
  WHERE is_kept AND at >= from_at AND at < until_at`;

/** Those who have no seat any more, and are not merely late for the crew's next key: no later word of hers changes that. */
const AWAY = `INSERT OR IGNORE INTO crew_absences SELECT vessel, account, :nowMs, NULL FROM crew_stays
  WHERE vessel = :vessel AND until_at IS NULL AND account IS NOT ${OWNER}
    AND account NOT IN (SELECT account FROM seats WHERE vessel = :vessel)`;

/**
 * In this order. Friends share nothing that outlives them but lists, which stay shared until somebody ends it; what else
 * they see is asked each time.
 */
const TIES: Readonly<Record<string, Tie>> = {
  /** Between an account and all that is its own: the database knows what that is. */
  account: {
    ends: {
      accountDeleted: [
        "DELETE FROM sent_places WHERE kind = 'account' AND id = :me",
        LED_BY_OTHERS,
        // Whoever stays aboard and leaves her later leaves her to no stranger either.
        "INSERT OR IGNORE INTO gone_boats SELECT vessel FROM boats WHERE owner = :me",
        "DELETE FROM messages WHERE sender = :me AND thread GLOB 'd:*'",
        // Who was given a boat still hears so.
        "UPDATE notices SET actor = NULL WHERE actor = :me AND kind = 'boat_transferred'",
        "DELETE FROM accounts WHERE id = :me",
      ],
    },
    hangs: {
      "saying where a boat is": `UPDATE boat_live SET ${NO_LEASE} WHERE device IS NOT NULL AND account IS NULL`,
    },
  },
  /**
   * Between a boat and her owner. Whoever gets her shows her to nobody before choosing so. The owner's photos of her go with
   * her, as her description does; those of her captains stay theirs.
   */
  ownership: {
    ends: {
      sold: [
        `UPDATE boats SET owner = :buyer, share = 'crew', shared_at = :nowMs, friends_at = :nowMs,
          sold_at = :nowMs, owned_at = :nowMs WHERE vessel = :vessel`,
        "UPDATE photos SET author = :buyer WHERE kind = 'boat' AND vessel = :vessel AND author = :me",
      ],
    },
    hangs: {
      "what the crew wrote and read": "UPDATE crew_stays SET is_kept = TRUE WHERE vessel = :vessel AND account = :me",
      "live links":
        "UPDATE live_links SET revoked_at = :nowMs, viewed_until = 0 WHERE vessel = :vessel AND revoked_at IS NULL",
      "her flotillas": "DELETE FROM flotilla_boats WHERE vessel = :vessel",
      "leading flotillas": LED_BY_OTHERS,
      "flotillas of her alone": "DELETE FROM flotillas WHERE id NOT IN (SELECT flotilla FROM flotilla_boats)",
      "her line on the chart": "DELETE FROM boat_tracks WHERE vessel_id = :vessel",
      "when her trip began": "DELETE FROM boat_starts WHERE vessel = :vessel",
      "requests to join": "DELETE FROM join_requests WHERE vessel = :vessel",
      "watches aboard": "DELETE FROM watch_spans WHERE vessel = :vessel",
      "what she told of her crew": "UPDATE boat_live SET crew = NULL WHERE vessel = :vessel",
    },
  },
  /** Between a boat and those who have the key of a crew of hers. */
  crew: {
    ends: {
      // Where nobody owns her, who was taken off may have been quicker.
      newKey: [
        `UPDATE crew_proofs SET is_over = TRUE, has_lost_id = has_lost_id OR ${OWNER} IS NULL
          WHERE vessel = :vessel AND crew = :crew AND proof <> :proof AND NOT is_over`,
      ],
      shutOut: [],
      begunAnew: [
        "DELETE FROM crew_proofs WHERE vessel = :vessel AND proof = :proof",
        "UPDATE crew_proofs SET is_over = TRUE, has_lost_id = TRUE WHERE vessel = :vessel",
      ],
      sold: [
        // Her buyer brings the next one, and his crew says with it who is aboard. It may have the seller's devices still.
        "UPDATE crew_proofs SET is_over = TRUE WHERE vessel = :vessel",
        "INSERT OR REPLACE INTO crew_words VALUES (:vessel, :me, '', '', 'off', NULL)",
      ],
    },
    hangs: {
      "her present key": `DELETE FROM passed_keys WHERE vessel = :vessel
        AND proof IN (SELECT proof FROM crew_proofs WHERE vessel = :vessel AND is_over)`,
      "readings of a time to come": "DELETE FROM boat_samples WHERE vessel = :vessel AND at > :nowMs",
    },
  },
  /** Between a boat and a device aboard. Those of her owner stay. */
  seat: {
    ends: {
      left: [
        `INSERT OR REPLACE INTO left_devices SELECT vessel, device, :nowMs FROM seats
          WHERE vessel = :vessel AND device = :device AND account = :me`,
        // Or they lost their seat as she was sold, and no phone of her buyer's crew has heard that they go.
        `INSERT OR REPLACE INTO left_devices SELECT vessel, device, :nowMs FROM sold_seats
          WHERE vessel = :vessel AND device = :device AND account = :me`,
        "DELETE FROM seats WHERE vessel = :vessel AND device = :device AND account = :me",
        `UPDATE crew_stays SET has_left = TRUE WHERE vessel = :vessel AND account = :me AND until_at IS NULL
          AND account NOT IN (SELECT account FROM seats WHERE vessel = :vessel)`,
        AWAY,
      ],
      newKey: [WITHOUT_CREW],
      told: [WITHOUT_CREW],
      shutOut: [WITHOUT_CREW, AWAY],
      // Her mates are merely late for the key of her buyer.
      sold: [
        `INSERT OR REPLACE INTO sold_seats SELECT vessel, device, account FROM seats
          WHERE vessel = :vessel AND account IS NOT ${OWNER}`,
        `DELETE FROM seats WHERE vessel = :vessel AND account IS NOT ${OWNER}`,
        `${AWAY} AND account = :me`,
      ],
    },
    hangs: {
      // Others would go on calling a device that left.
      "saying where she is": `UPDATE boat_live SET ${NO_LEASE}
        WHERE vessel = :vessel AND device NOT IN (SELECT device FROM seats WHERE vessel = :vessel)`,
      "the crew's messages and readings": `UPDATE crew_stays SET until_at = :nowMs WHERE vessel = :vessel
        AND until_at IS NULL AND account IS NOT ${OWNER} AND account NOT IN (SELECT account FROM seats WHERE vessel = :vessel)`,
    },
  },
  /** Between a boat and whoever could say that she shall not be shown. Who sold her keeps what is theirs. */
  care: {
    ends: {
      left: [
        `${READINGS_KEPT} AND vessel = :vessel AND ${OF_NOBODY}`,
        `DELETE FROM boats WHERE vessel = :vessel AND ${OF_NOBODY}`,
      ],
      accountDeleted: [
        `${READINGS_KEPT} AND ${OF_NOBODY}`,
        `INSERT OR IGNORE INTO gone_boats SELECT vessel FROM boats WHERE ${OF_NOBODY}`,
        `DELETE FROM boats WHERE ${OF_NOBODY}`,
      ],
    },
    hangs: {
      "where she was": "DELETE FROM sent_places WHERE kind = 'boat' AND id NOT IN (SELECT vessel FROM boats)",
      "who was aboard": "DELETE FROM crew_stays WHERE NOT is_kept AND vessel NOT IN (SELECT vessel FROM boats)",
      "the crew's messages": `DELETE FROM messages WHERE ${OF_NO_BOAT} AND NOT EXISTS (SELECT 1 FROM crew_stays
        WHERE vessel = substr(thread, 3) AND sent_ms >= from_at AND sent_ms < until_at)`,
      "their files": `DELETE FROM message_files WHERE ${OF_NO_BOAT} AND ${IS_EMPTY}`,
      "what of them was read": `DELETE FROM read_marks WHERE ${OF_NO_BOAT} AND ${IS_EMPTY}`,
    },
  },
  /** Between two people of whom neither blocked the other. */
  peace: {
    ends: { blocked: ["INSERT INTO blocks VALUES (:me, :person, :nowMs) ON CONFLICT DO NOTHING"] },
    hangs: {
      "lists that one shares with the other": `DELETE FROM list_members WHERE (account, (SELECT owner FROM lists WHERE id = list))
        IN ((:me, :person), (:person, :me))`,
    },
  },
  /** Between a boat and who has a link to her. */
  link: {
    ends: { linkCancelled: ["UPDATE live_links SET revoked_at = :nowMs, viewed_until = 0 WHERE id = :link"] },
    hangs: {},
  },
};

/** Ends what this ends, with all that hung on it. Live topics ask anew who may be there. */
export function endTies<What extends keyof Endings>(asked: Asked, what: What, values: Endings[What]): void {
  const { db, me, nowMs } = asked;
  const all: SqlValues = { ...values, me, nowMs };
  for (const { ends, hangs } of Object.values(TIES)) {
    const statements = ends[what];
    if (statements) for (const statement of [...statements, ...Object.values(hangs)]) db.run(statement, all);
  }
  asked.readmit();
}
