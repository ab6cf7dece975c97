// What tells a device from every other: its member id and its key pair, and what proves that it holds the private key.
import { b64url, fromB64url, hex, parseB64url } from "../../../bytes.ts";
import { ecdh, ecPublicKey, hkdf, hmac, newEcKeyPair, sha256 } from "../../../crypto.ts";
import { isRecord } from "../../../json.ts";
import { LABELS } from "./labels.ts";

/** A member id. */
export const DEVICE_ID = /^[0-9a-f]{12}$/;
export const DEVICE_ID_BYTES = 6;

export const deviceIdFrom = (random: Uint8Array): string => hex(random.subarray(0, DEVICE_ID_BYTES));

/** Both base64url: the uncompressed point, and the private key, which never leaves the device. */
export interface DeviceKeyPair {
  readonly pub: string;
  readonly priv: string;
}

const PRIVATE_KEY_BYTES = 32;

export function newDeviceKeyPair(random: (count: number) => Uint8Array): DeviceKeyPair {
  const { pub, priv } = newEcKeyPair(random);
  return { pub: b64url(pub), priv: b64url(priv) };
}

/** A stored pair; null unless its halves belong together. */
export function parseDeviceKeyPair(value: unknown): DeviceKeyPair | null {
  if (!isRecord(value)) return null;
  const { pub, priv } = value;
  const key = parseB64url(priv);
  if (typeof pub !== "string" || typeof priv !== "string" || key?.length !== PRIVATE_KEY_BYTES) return null;
  try {
    return b64url(ecPublicKey(key)) === pub ? { pub, priv } : null;
  } catch {
    // Zero, or beyond the curve's order.
    return null;
  }
}

/** Bytes of a key's hash and of a shared tag. */
export const TAG_BYTES = 16;
const DEVICE_TAG_BYTES = 8;

export const keyHash = (pub: Uint8Array): Uint8Array => sha256(pub).subarray(0, TAG_BYTES);

/** The short name of a key pair: 16 hexadecimal digits. */
export const deviceTag = (pub: string): string => hex(keyHash(fromB64url(pub)).subarray(0, DEVICE_TAG_BYTES));

/**
 * Both sides come to the same tag, each from its own private key and the other's public one: it proves that the other
 * has the private key too. Null when `pub` is no public key.
 */
export function sharedTag(priv: Uint8Array, pub: Uint8Array, data: Uint8Array): Uint8Array | null {
  const key = tagKey(priv, pub);
  return key && tagBy(key, data);
}

/** What both sides make their tags with. It takes milliseconds: whoever makes many keeps it. */
export function tagKey(priv: Uint8Array, pub: Uint8Array): Uint8Array | null {
  const secret = ecdh(priv, pub);
  return secret && hkdf(secret, LABELS.sharedTag, 32);
}

export const tagBy = (key: Uint8Array, data: Uint8Array): Uint8Array => hmac(key, data).subarray(0, TAG_BYTES);
