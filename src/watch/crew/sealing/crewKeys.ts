// What devices derive from the secrets they share: a crew's key, and the secret of an invite.
import { b64url, fromB64url, hex } from "../../../bytes.ts";
import { hkdf } from "../../../crypto.ts";
import { LABELS } from "./labels.ts";

const CREW_KEY_BYTES = 32;
const CHANNEL_BYTES = 16;
const TOKEN_BYTES = 32;

/** A crew key as text. */
export const CREW_KEY = /^[A-Za-z0-9_-]{43}$/;

export const newCrewKey = (random: (count: number) => Uint8Array): string => b64url(random(CREW_KEY_BYTES));

// Each throws for a text that is no base64url. Whoever reads a key from outside tests it by `CREW_KEY` first.

/** `channel` names the way of the crew's frames, in 32 hexadecimal digits; the relay admits whoever has the `token`. */
export function crewKeys(key: string) {
  const secret = fromB64url(key);
  return {
    frameKey: hkdf(secret, LABELS.frameKey, 32),
    channel: hex(hkdf(secret, LABELS.crewChannel, CHANNEL_BYTES)),
    token: b64url(hkdf(secret, LABELS.crewRelay, TOKEN_BYTES)),
  };
}

/** The same for the two devices of an invite. */
export function pairingKeys(secret: string) {
  const bytes = fromB64url(secret);
  return {
    sealKey: hkdf(bytes, LABELS.pairingSeal, 32),
    channel: hex(hkdf(bytes, LABELS.pairingChannel, CHANNEL_BYTES)),
    token: b64url(hkdf(bytes, LABELS.pairingRelay, TOKEN_BYTES)),
  };
}

/** Shows the server that a device is of the crew whose boat was claimed. */
export const boatProof = (key: string): string => hex(hkdf(fromB64url(key), LABELS.boatProof, TOKEN_BYTES));

/** Under which the server keeps that the crew has ended. */
export const crewEndToken = (key: string): string => token(key, LABELS.crewEnd);

/** Under which it keeps that the member was removed. */
export const crewRemovedToken = (key: string, memberId: string): string => token(key, LABELS.crewRemoved(memberId));

/** Of all these: one that is switched off asks the server, under whichever key it has. */
export const crewRemovedTokens = (keys: readonly { readonly key: string }[], members: readonly string[]): string[] =>
  members.flatMap((id) => keys.map(({ key }) => crewRemovedToken(key, id)));

const token = (key: string, label: string): string => b64url(hkdf(fromB64url(key), label, TOKEN_BYTES));
