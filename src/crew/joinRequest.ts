// A request to join a boat's crew without a code, left at the backend, and its sealed answer: a code.
import { fromUtf8, utf8 } from "../bytes.ts";
import { asText, recordsOf } from "../json.ts";
import type { PairingView } from "../watch/crew/crewView.ts";
import { DEVICE_ID } from "../watch/crew/sealing/deviceKeys.ts";
import { BOX_USES } from "../watch/crew/sealing/labels.ts";
import { openBox, type SealedBox, sealBox } from "../watch/crew/sealing/sealedBox.ts";

/** Older requests are not answered: nobody waits for them any longer. */
export const JOIN_REQUEST_TTL_MS = 300_000;
/** The public key that a requester makes for one request, base64url. */
export const JOIN_KEY = /^[\w-]{87}$/;

export interface JoinRequest {
  /** Tells it from every other one. */
  readonly id: string;
  /** The requester's account. */
  readonly userId: string;
  /** The member id that the device will have. */
  readonly deviceId: string;
  readonly key: string;
  /** Wall ms. */
  readonly createdAt: number;
  /** The backend says that it comes from the boat's owner. */
  readonly fromOwner: boolean;
}

/** Those of the backend's rows that are requests. */
export const readJoinRequests = (rows: readonly unknown[]): readonly JoinRequest[] =>
  recordsOf(rows).flatMap(({ user_id, device_id, join_key, created_at, from_owner }) => {
    const [userId, deviceId, key, created] = [user_id, device_id, join_key, created_at].map(asText);
    if (userId == null || deviceId == null || key == null || created == null) return [];
    const createdAt = Date.parse(created);
    const id = [userId, deviceId, createdAt].join(":");
    return { id, userId, deviceId, key, createdAt, fromOwner: from_owner === true };
  });

export interface AnswerFacts {
  /** This device's account; empty while signed out. */
  readonly me: string;
  readonly selfId: string;
  /** Wall ms. */
  readonly now: number;
  /** When each active member came aboard, wall ms, by its id. */
  readonly members: ReadonlyMap<string, number>;
  readonly pairing: Pick<PairingView, "phase">;
}

/**
 * The oldest that this device may answer: of its own account's other devices, and of the boat's owner. A member that asks has
 * left since it came aboard, and nobody here heard it.
 */
export function requestToAnswer(requests: readonly JoinRequest[], facts: AnswerFacts): JoinRequest | null {
  const { me, selfId, now, members, pairing } = facts;
  if (me === "" || selfId === "" || pairing.phase !== "idle") return null;
  const answerable = requests.filter(
    ({ userId, fromOwner, deviceId, key, createdAt }) =>
      (userId === me || fromOwner) &&
      DEVICE_ID.test(deviceId) &&
      deviceId !== selfId &&
      createdAt > (members.get(deviceId) ?? Number.NEGATIVE_INFINITY) &&
      JOIN_KEY.test(key) &&
      now - createdAt < JOIN_REQUEST_TTL_MS,
  );
  return answerable.sort((a, b) => a.createdAt - b.createdAt)[0] ?? null;
}

/** Null when the key is none. */
export const sealJoinAnswer = (random: (count: number) => Uint8Array, key: string, code: string): SealedBox | null =>
  sealBox(random, key, utf8(code), BOX_USES.joinAnswer);

/** The code, for who holds the request's private key. */
export function openJoinAnswer(priv: Uint8Array, answer: SealedBox): string | null {
  const code = openBox(priv, answer, BOX_USES.joinAnswer);
  return code && fromUtf8(code);
}
