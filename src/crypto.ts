// The one door to the cryptographic packages: hashes, AES-256-GCM and P-256 keys.
import { gcm } from "@noble/ciphers/aes.js";
import { p256 } from "@noble/curves/nist.js";
import { hkdf as deriveKey } from "@noble/hashes/hkdf.js";
import { hmac as authenticate } from "@noble/hashes/hmac.js";
import { sha256 as digest } from "@noble/hashes/sha2.js";
import { utf8 } from "./bytes.ts";

export const sha256 = (bytes: Uint8Array): Uint8Array => digest(bytes);

/** A digest of data that comes in pieces. */
export interface RunningDigest {
  update(piece: Uint8Array): unknown;
  digest(): Uint8Array;
}

export const sha256Parts = (): RunningDigest => digest.create();

/** HMAC-SHA-256. */
export const hmac = (key: Uint8Array, data: Uint8Array): Uint8Array => authenticate(digest, key, data);

/** HKDF-SHA-256 without a salt: another key for each label. */
export const hkdf = (key: Uint8Array, label: string, length: number): Uint8Array =>
  deriveKey(digest, key, undefined, utf8(label), length);

/** The sealed bytes end in their tag of 16 bytes. `bound` is not in them, and must be the same when they are opened. */
export const aesGcmSeal = (key: Uint8Array, nonce: Uint8Array, bound: Uint8Array, plain: Uint8Array): Uint8Array =>
  gcm(key, nonce, bound).encrypt(plain);

/** Null for whatever was not sealed so. */
export const aesGcmOpen = (
  key: Uint8Array,
  nonce: Uint8Array,
  bound: Uint8Array,
  sealed: Uint8Array,
): Uint8Array | null => nullWhenThrown(() => gcm(key, nonce, bound).decrypt(sealed));

/** A P-256 key pair. */
export interface EcKeyPair {
  /** 32 bytes. */
  readonly priv: Uint8Array;
  /** The point, uncompressed: 65 bytes. */
  readonly pub: Uint8Array;
}

/** More random bytes than a key has, so that each key is equally likely. */
const KEY_SEED_BYTES = 48;

export function newEcKeyPair(random: (count: number) => Uint8Array): EcKeyPair {
  const priv = p256.utils.randomSecretKey(random(KEY_SEED_BYTES));
  return { priv, pub: ecPublicKey(priv) };
}

export const ecPublicKey = (priv: Uint8Array): Uint8Array => p256.getPublicKey(priv, false);

/** The secret that two key pairs share, 32 bytes. Null when `pub` is no public key. */
export const ecdh = (priv: Uint8Array, pub: Uint8Array): Uint8Array | null =>
  nullWhenThrown(() => p256.getSharedSecret(priv, pub, true).subarray(1));

/** What meets bytes from outside answers instead of throwing. */
function nullWhenThrown(make: () => Uint8Array): Uint8Array | null {
  try {
    return make();
  } catch {
    return null;
  }
}
