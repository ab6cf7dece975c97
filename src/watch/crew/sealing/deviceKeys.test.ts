/*
 * Checks device ids, stored key pairs and shared tags, with Node's crypto as the second opinion.
 * The tests share one pair and one seeded source, so adding or reordering draws changes the bytes
 * that later ones get.
 */
import { createECDH, createHash, createHmac, hkdfSync } from "node:crypto";
import { expect, test } from "vitest";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { b64url, fromB64url } from "../../../bytes.ts";
import { DEVICE_ID, deviceIdFrom, deviceTag, newDeviceKeyPair, parseDeviceKeyPair, sharedTag } from "./deviceKeys.ts";

const random = new SeededRandom(5);
const bytes = (count: number) => random.bytes(count);
const pair = newDeviceKeyPair(bytes);

test("a device's names are short and its own", () => {
  expect(deviceIdFrom(bytes(6))).toMatch(DEVICE_ID);
  const hash = createHash("sha256").update(fromB64url(pair.pub)).digest("hex");
  expect(deviceTag(pair.pub)).toBe(hash.slice(0, 16));
});

test("a stored pair is taken only whole", () => {
  expect(parseDeviceKeyPair({ ...pair })).toEqual(pair);
  const other = newDeviceKeyPair(bytes);
  // Dropping one byte leaves 31, which the length check refuses.
  const short = b64url(fromB64url(pair.priv).subarray(1));
  // The other pair's `pub` is well formed and fails only because it does not belong to this
  // `priv`.
  for (const bad of [{ pub: other.pub }, { priv: short }, { priv: b64url(new Uint8Array(32)) }, { priv: 5 }]) {
    expect(parseDeviceKeyPair({ ...pair, ...bad })).toBeNull();
  }
  expect(parseDeviceKeyPair(null)).toBeNull();
});

test("a tag proves the private key to the platform too", () => {
  const other = createECDH("prime256v1");
  const otherPub = Uint8Array.from(other.generateKeys());
  const data = bytes(40);
  // Node takes the other private key with our public one, `sharedTag` the reverse; both reach the
  // same secret.
  const key = hkdfSync("sha256", other.computeSecret(fromB64url(pair.pub)), "", "quillomarn shared tag", 32);
  const tag = createHmac("sha256", Buffer.from(key)).update(data).digest().subarray(0, 16);
  expect(Buffer.from(sharedTag(fromB64url(pair.priv), otherPub, data) ?? [])).toEqual(tag);
  // 65 bytes is the length of an uncompressed point, but these are random and form no public key.
  expect(sharedTag(fromB64url(pair.priv), bytes(65), data)).toBeNull();
});
