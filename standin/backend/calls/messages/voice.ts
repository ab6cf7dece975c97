// Calls between accounts. The backend carries their signals, and remembers what rings.
import { CALL_ID } from "../../../../src/watch/calls/callIdentity.ts";
import { json, matching, optional, text, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { refused } from "../../refusal.ts";
import { mayCall, notBlocked, signedIn, standingTo } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";

const RING_MS = 45_000;
/** A call that nobody has heard of for so long is over. */
const CALL_KEPT_MS = 86_400_000;
const RINGS_PER_MINUTE = 10;
const SIGNAL_MAX = 60_000;
/** After a block the two only hear that their call is over. */
const ENDS: readonly string[] = ["cancel", "decline", "hangup"];

interface Ring {
  readonly caller: string;
  readonly called: string;
  /** "ringing", "taken" or "over". */
  readonly state: string;
  readonly at: number;
}

const ringOf = ({ db }: Asked, id: string): Ring | undefined =>
  db.get<Ring>("SELECT * FROM call_rings WHERE id = :id", { id });

/** Words for the caller, or nothing. */
function whyNoRing(asked: Asked, id: string, to: string): string | null {
  const { db, me } = asked;
  if (ringOf(asked, id)) return "This call is over.";
  if (!mayCall(to, asked)) return "They don't take calls from you.";
  const { n } = db.get<{ n: number }>(
    "SELECT count(*) AS n FROM call_rings WHERE caller = :me AND at > :clock - 60000",
    { me },
  ) ?? { n: 0 };
  return n >= RINGS_PER_MINUTE ? "Too many calls. Try again in a minute." : null;
}

const setState = ({ db }: Asked, id: string, state: string): void => {
  db.run("UPDATE call_rings SET state = :state WHERE id = :id", { id, state });
};

export const voice: Subject = {
  schema: [
    `CREATE TABLE call_rings (id TEXT PRIMARY KEY, caller TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      called TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, state TEXT NOT NULL, at INTEGER NOT NULL) STRICT;
    CREATE INDEX call_rings_by_called ON call_rings (called, at)`,
  ],
  services: {
    // Without a relay of ours: clients then take the public servers that they know.
    "POST calls/credentials": { answer: () => ({ json: { iceServers: [] } }) },
  },
  calls: {
    call_signal: call(
      { p_to: uuid, p_call_id: matching(CALL_ID), p_event: text(40), p_payload: optional(json(SIGNAL_MAX)) },
      signedIn,
      ({ p_to, p_call_id: id, p_event: event, p_payload: payload }, asked) => {
        const { db, me, nowMs } = asked;
        const tell = (account: string, said: string, what: unknown = payload) =>
          asked.tell(`calls-${account}`, said, { call_id: id, from: me, payload: what });
        if (event === "ring") {
          const held = ringOf(asked, id);
          // Sent again because the answer was lost.
          if (held?.caller === me && held.called === p_to && held.state === "ringing") return null;
          const why = whyNoRing(asked, id, p_to);
          if (why !== null) return { refused: { why } };
          db.run("DELETE FROM call_rings WHERE at < :clock - :kept", { kept: CALL_KEPT_MS });
          db.run("INSERT INTO call_rings VALUES (:id, :me, :p_to, 'ringing', :nowMs)", { id, me, p_to, nowMs });
          const caller = db.get("SELECT display_name AS name FROM profiles WHERE id = :me", { me });
          tell(p_to, "ring", caller);
          return null;
        }
        const ring = ringOf(asked, id);
        const other = ring?.caller === me ? ring.called : ring?.called === me ? ring.caller : null;
        if (!ring || other === null || other !== p_to) throw refused("gone");
        const isCalled = ring.called === me;
        // Of two devices that answer at once the first has the call.
        if (ring.state === "over" || (event === "accept" && isCalled && ring.state === "taken")) return null;
        const isEnd = ENDS.includes(event);
        if (!isEnd && standingTo(asked, other) === "blocked") return null;
        tell(other, event);
        if (event === "accept" && isCalled) {
          setState(asked, id, "taken");
          tell(me, "taken");
        } else if (isEnd) {
          setState(asked, id, "over");
          // The other devices of the called account stop ringing.
          if (isCalled) tell(me, event);
        }
        return null;
      },
    ),
    call_rings_open: call({}, signedIn, (_, { db, me }) =>
      db.all(
        `SELECT call_rings.id AS call_id, caller AS "from", display_name AS name FROM call_rings
        JOIN profiles ON profiles.id = caller
        WHERE called = :me AND ${notBlocked("call_rings.caller")} AND state = 'ringing' AND at > :clock - ${RING_MS} ORDER BY at`,
        { me },
      ),
    ),
  },
};
