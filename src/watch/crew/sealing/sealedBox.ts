// Bytes sealed to one device's public key, for one use.
import { b64url, parseB64url, utf8 } from "../../../bytes.ts";
import { aesGcmOpen, aesGcmSeal, type EcKeyPair, ecdh, hkdf, newEcKeyPair } from "../../../crypto.ts";
import { isRecord } from "../../../json.ts";
import { LABELS } from "./labels.ts";

/** Each field is base64url. */
export interface SealedBox {
  /** The sender's public key. */
  readonly p: string;
  /** The nonce. */
  readonly n: string;
  /** What is sealed. */
  readonly x: string;
}

const NONCE_BYTES = 12;
const NONCE_CHARS = 16;
const KEY_CHARS_MAX = 100;
const SEALED_CHARS_MAX = 100_000;

/** A box from outside is opened only if it is one. */
export function isSealedBox(value: unknown): value is SealedBox {
  if (!isRecord(value)) return false;
  const { p, n, x } = value;
  return (
    typeof p === "string" &&
    p.length <= KEY_CHARS_MAX &&
    typeof n === "string" &&
    n.length === NONCE_CHARS &&
    typeof x === "string" &&
    x.length <= SEALED_CHARS_MAX
  );
}

/**
 * `use`: of `BOX_USES`. `sender`: whose key the receiver knows, or who seals many boxes at once; without it the box has a
 * key pair of its own. Null when `toPub` is no public key.
 */
export function sealBox(
  random: (count: number) => Uint8Array,
  toPub: string,
  data: Uint8Array,
  use: string,
  sender: EcKeyPair = newEcKeyPair(random),
): SealedBox | null {
  const key = boxKey(sender.priv, toPub, use);
  if (!key) return null;
  const nonce = random(NONCE_BYTES);
  return { p: b64url(sender.pub), n: b64url(nonce), x: b64url(aesGcmSeal(key, nonce, utf8(use), data)) };
}

/** Null for a box that was sealed to another key, for another use, or changed on its way. */
export function openBox(priv: Uint8Array, box: SealedBox, use: string): Uint8Array | null {
  const key = boxKey(priv, box.p, use);
  const nonce = parseB64url(box.n);
  const sealed = parseB64url(box.x);
  return key && nonce && sealed ? aesGcmOpen(key, nonce, utf8(use), sealed) : null;
}

function boxKey(priv: Uint8Array, otherPub: string, use: string): Uint8Array | null {
  const pub = parseB64url(otherPub);
  const secret = pub && ecdh(priv, pub);
  return secret ? hkdf(secret, LABELS.box(use), 32) : null;
}
