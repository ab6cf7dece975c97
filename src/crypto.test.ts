/*
 * Runs the same inputs through the crypto module and through Node's own crypto, and expects equal
 * bytes. Hashing, key derivation and sealing are compared first, then key pairs and their shared
 * secret. Altered or too short input must give null, not throw.
 */
import { createCipheriv, createECDH, createHash, createHmac, hkdfSync } from "node:crypto";
import { expect, test } from "vitest";
import { SeededRandom } from "../test/made/seededRandom.ts";
import * as own from "./crypto.ts";

const random = new SeededRandom(7);
const bytes = (count: number) => random.bytes(count);
/**
 * Turns Buffers and Uint8Arrays alike into number arrays, so only the bytes count.
 */
const plain = (value: Uint8Array | null) => value && [...value];

test("every primitive agrees with the platform's", () => {
  const [key, data, nonce, bound] = [bytes(32), bytes(500), bytes(12), bytes(9)];
  const parts = own.sha256Parts();
  // The cut at 77 falls inside SHA-256's second block of 64 bytes, so the running digest has to
  // carry 13 bytes over to the next piece.
  parts.update(data.subarray(0, 77));
  parts.update(data.subarray(77));
  const hash = plain(createHash("sha256").update(data).digest());
  expect([plain(own.sha256(data)), plain(parts.digest())]).toEqual([hash, hash]);
  expect(plain(own.hmac(key, data))).toEqual(plain(createHmac("sha256", key).update(data).digest()));
  // An empty salt equals a missing one, since HMAC pads both to the same zeros. 40 bytes exceed
  // one 32-byte hash, so a second round is tested too.
  const derived = new Uint8Array(hkdfSync("sha256", key, new Uint8Array(0), "a label", 40));
  expect(plain(own.hkdf(key, "a label", 40))).toEqual(plain(derived));

  const cipher = createCipheriv("aes-256-gcm", key, nonce).setAAD(bound);
  const sealed = Buffer.concat([cipher.update(data), cipher.final(), cipher.getAuthTag()]);
  expect(plain(own.aesGcmSeal(key, nonce, bound, data))).toEqual(plain(sealed));
  expect(plain(own.aesGcmOpen(key, nonce, bound, Uint8Array.from(sealed)))).toEqual(plain(data));
  // One flipped bit must fail the tag check; the 3 bytes below are shorter than the tag itself.
  sealed[3] = Number(sealed[3]) ^ 1;
  expect(own.aesGcmOpen(key, nonce, bound, Uint8Array.from(sealed))).toBeNull();
  expect(own.aesGcmOpen(key, nonce, bound, bytes(3))).toBeNull();
});

test("two key pairs share one secret, also with the platform's", () => {
  const pair = own.newEcKeyPair(bytes);
  const other = createECDH("prime256v1");
  const otherPub = Uint8Array.from(other.generateKeys());
  expect([pair.priv.length, pair.pub.length, pair.pub[0]]).toEqual([32, 65, 4]);
  expect(plain(own.ecdh(pair.priv, otherPub))).toEqual(plain(other.computeSecret(pair.pub)));
  expect(plain(own.ecPublicKey(Uint8Array.from(other.getPrivateKey())))).toEqual(plain(otherPub));
  // Byte 40 lies in the y half, after the leading 4 and the 32 bytes of x, so the point leaves the
  // curve.
  otherPub[40] = Number(otherPub[40]) ^ 1;
  expect(own.ecdh(pair.priv, otherPub)).toBeNull();
});
