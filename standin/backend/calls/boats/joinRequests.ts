// Asking a boat's crew to be let in without a code. A device aboard answers with one that only the asker can open.

import { parseJson } from "../../../../src/json.ts";
import { jsonText, matching, uuid } from "../../arguments.ts";
import { countOne } from "../../limits.ts";
import { refused } from "../../refusal.ts";
import { hasSeatAt, isAboard, signedIn } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";
import { crewDevices } from "./live.ts";
import { boatChanged, JOIN_REQUEST_MS } from "./projection.ts";
import { device, vessel } from "./seats.ts";

const REQUESTS_PER_MINUTE = 10;
const ANSWER_MAX = 5000;
/**
 * Exactly 87 letters, digits, underscores or hyphens. The anchors refuse a key with anything
 * before or after it.
 */
const joinKey = matching(/^[\w-]{87}$/);
/**
 * Names the whole primary key, the asking account included. Status and cancel both splice it in,
 * so a caller who knows another person's device id still reaches only their own request.
 */
const mine = "vessel = :p_vessel AND device = :p_device AND account = :me";

export const joinRequests: Subject = {
  schema: [
    `CREATE TABLE join_requests (vessel TEXT NOT NULL REFERENCES boats ON DELETE CASCADE, device TEXT NOT NULL,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, key TEXT NOT NULL, at INTEGER NOT NULL,
      answer TEXT, PRIMARY KEY (vessel, device, account)) STRICT`,
  ],
  calls: {
    /** Answers whether a device aboard hears of it now. */
    request_crew_join: call({ p_vessel: vessel, p_device: device, p_key: joinKey }, signedIn, (args, asked) => {
      const { db, me, nowMs, aboard } = asked;
      const { p_vessel } = args;
      if (!db.get("SELECT 1 FROM boats WHERE vessel = :p_vessel", { p_vessel })) throw refused("gone");
      // Counted before it is checked who is aboard, so that requests turned away there as
      // "offline" use up the limit too.
      countOne(asked, "join request", { perMinute: REQUESTS_PER_MINUTE });
      // Devices aboard answer their own account and the owner. Others don't learn either whether anybody is there.
      if (!isAboard(p_vessel, asked)) return "offline";
      // Asking again replaces the row: the new key goes in, the time starts afresh and the answer
      // falls back to NULL. An answer made for the old key is thus never handed out for the new
      // one.
      db.run("INSERT OR REPLACE INTO join_requests VALUES (:p_vessel, :p_device, :me, :p_key, :nowMs, NULL)", {
        ...{ ...args, me, nowMs },
      });
      boatChanged(asked, p_vessel);
      // The request is stored in both cases. "offline" says here that nobody listens at this
      // moment; a device that reads the projection later can still answer until the request
      // lapses.
      return aboard(p_vessel).isListening ? "sent" : "offline";
    }),
    crew_join_status: call({ p_vessel: vessel, p_device: device }, signedIn, (args, { db, me, aboard }) => {
      // A lapsed request gives null, just like one that was cancelled or never made.
      const request = db.get<{ answer: string | null }>(
        `SELECT answer FROM join_requests WHERE ${mine} AND at > :clock - ${JOIN_REQUEST_MS}`,
        { ...args, me },
      );
      if (!request) return null;
      const listening = aboard(args.p_vessel).isListening;
      // While nobody has answered, the field is left out instead of being sent as null.
      return request.answer === null ? { listening } : { listening, answer: parseJson(request.answer) };
    }),
    cancel_crew_join: call({ p_vessel: vessel, p_device: device }, signedIn, (args, asked) => {
      const gone = asked.db.run(`DELETE FROM join_requests WHERE ${mine}`, { ...args, me: asked.me });
      // A second cancel deletes nothing and so announces no change.
      if (gone > 0) boatChanged(asked, args.p_vessel);
    }),
    /** False: nobody asks any more, so that the code is withdrawn. */
    answer_crew_join: call(
      { p_vessel: vessel, p_device: device, p_for: device, p_from: uuid, p_answer: jsonText(ANSWER_MAX) },
      hasSeatAt,
      ({ p_vessel, p_for, p_from, p_answer }, asked) => {
        // p_device is the seat that answers, p_for and p_from name who asked. They match one row
        // at most, so the count is 0 or 1. A second answer in time overwrites the first and gives
        // true again.
        const answered = asked.db.run(
          `UPDATE join_requests SET answer = :p_answer
          WHERE vessel = :p_vessel AND device = :p_for AND account = :p_from AND at > :clock - ${JOIN_REQUEST_MS}`,
          { p_vessel, p_for, p_from, p_answer },
        );
        if (answered > 0) boatChanged(asked, p_vessel);
        return answered > 0;
      },
    ),
    /** All devices of the account that are aboard somewhere. */
    my_seats: call({}, signedIn, (_, { db, me }) =>
      db
        .all<{ vessel: string; device: string; crew: string | null }>(
          `SELECT seats.vessel, seats.device, crew FROM seats LEFT JOIN boat_live ON boat_live.vessel = seats.vessel
          WHERE seats.account = :me ORDER BY seats.rowid`,
          { me },
        )
        .map(({ vessel: boat, device: id, crew }) => ({
          ...{ vessel: boat, device: id, device_name: crewDevices(parseJson(crew)).get(id)?.name ?? "" },
        })),
    ),
  },
};
