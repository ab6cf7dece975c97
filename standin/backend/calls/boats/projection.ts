// What the backend tells the devices aboard of their boat: who asks to join, and who watches her.
import type { Asked } from "../../asked.ts";
import { tellDelta } from "../../deltas.ts";
import { awaitsNextKey, passedKeys } from "../../rights.ts";

/** A request to join that nobody answered in this time is over. */
export const JOIN_REQUEST_MS = 300_000;
/** Of those that left, the last ones. A crew has no more. */
const LEFT_MAX = 32;

/** For that device aboard. */
export function projectionOf({ db, nowMs }: Asked<string | null>, vessel: string, device: string): object {
  const boat = db.get<{ owner: string | null; sold_at: number; revision: number }>(
    "SELECT owner, sold_at, revision FROM boats WHERE vessel = :vessel",
    { vessel },
  );
  const requests = db.all<{ user_id: string; created_at: number }>(
    `SELECT account AS user_id, device AS device_id, key AS join_key, at AS created_at FROM join_requests
    WHERE vessel = :vessel AND answer IS NULL AND at > :clock - ${JOIN_REQUEST_MS} ORDER BY at`,
    { vessel },
  );
  const { start } = db.get<{ start: number | null }>(
    "SELECT min(start) AS start FROM boat_starts WHERE vessel = :vessel",
    { vessel },
  ) ?? { start: null };
  const links = db.all<{ hash: string; viewed_until: number }>(
    "SELECT hash, viewed_until FROM live_links WHERE vessel = :vessel AND viewed_until > :clock",
    { vessel },
  );
  const seat = db.get<{ proof: string }>("SELECT proof FROM seats WHERE vessel = :vessel AND device = :device", {
    ...{ vessel, device },
  });
  return {
    at: nowMs,
    requests: requests.map((request) => ({
      ...request,
      created_at: new Date(request.created_at).toISOString(),
      from_owner: request.user_id === boat?.owner,
    })),
    owner: boat?.owner ?? null,
    start,
    revision: boat?.revision ?? 0,
    viewed_until: links.length > 0 ? Math.max(...links.map((link) => link.viewed_until)) : null,
    links: links.map(({ hash }) => hash),
    sold_at: boat?.sold_at ?? 0,
    key_over: seat !== undefined && awaitsNextKey({ p_vessel: vessel, p_proof: seat.proof }, { db }),
    // A device that slept over a change of the key would make one without whoever joined since.
    left: db.all(
      `SELECT device, at FROM left_devices JOIN crew_proofs USING (vessel)
      WHERE vessel = :vessel AND proof = :proof AND NOT is_over ORDER BY at DESC LIMIT ${LEFT_MAX}`,
      { vessel, proof: seat?.proof ?? null },
    ),
    keys: passedKeys(vessel, device, { db }),
  };
}

/** To each device with a seat, after every change. */
export function boatChanged(asked: Asked<string | null>, vessel: string): void {
  const { db } = asked;
  db.run("UPDATE boats SET revision = revision + 1 WHERE vessel = :vessel", { vessel });
  const seats = db.all<{ account: string; device: string }>(
    "SELECT account, device FROM seats WHERE vessel = :vessel",
    { vessel },
  );
  for (const { account, device } of seats) {
    const data = projectionOf(asked, vessel, device);
    tellDelta(asked, account, { family: "boat", stream: `${vessel}:${device}`, data });
  }
}
