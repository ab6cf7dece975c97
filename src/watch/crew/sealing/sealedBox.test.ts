/*
 * Seals and opens boxes here and with Node's crypto, to show that both agree on the bytes. The key
 * is an ECDH secret on P-256 put through HKDF with the use in its info; AES-256-GCM then binds the
 * use once more.
 */
import { createCipheriv, createDecipheriv, createECDH, type ECDH, hkdfSync } from "node:crypto";
import { expect, test } from "vitest";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { b64url, fromB64url, utf8 } from "../../../bytes.ts";
import { newDeviceKeyPair } from "./deviceKeys.ts";
import { BOX_USES } from "./labels.ts";
import { isSealedBox, openBox, type SealedBox, sealBox } from "./sealedBox.ts";

const random = new SeededRandom(9);
const bytes = (count: number) => random.bytes(count);
const USE = BOX_USES.directMessage("m1");
const words = utf8("Kettle's on");

const pair = newDeviceKeyPair(bytes);
const priv = fromB64url(pair.priv);
const platform = createECDH("prime256v1");
const platformPub = b64url(platform.generateKeys());
const keyWith = (own: ECDH, pub: string) =>
  Buffer.from(hkdfSync("sha256", own.computeSecret(fromB64url(pub)), "", `quillomarn box ${USE}`, 32));

const sealed = (): SealedBox => {
  const box = sealBox(bytes, pair.pub, words, USE);
  if (!box) throw new Error("not sealed");
  return box;
};

test("the platform opens what is sealed here, and the other way about", () => {
  const box = sealBox(bytes, platformPub, words, USE) as SealedBox;
  const x = fromB64url(box.x);
  const opening = createDecipheriv("aes-256-gcm", keyWith(platform, box.p), fromB64url(box.n));
  // `x` ends with the 16 bytes of the tag, which Node wants apart from the rest.
  opening.setAAD(utf8(USE)).setAuthTag(x.subarray(-16));
  expect(Buffer.concat([opening.update(x.subarray(0, -16)), opening.final()]).toString()).toBe("Kettle's on");

  const n = bytes(12);
  const sealing = createCipheriv("aes-256-gcm", keyWith(platform, pair.pub), n).setAAD(utf8(USE));
  const theirs = Buffer.concat([sealing.update(words), sealing.final(), sealing.getAuthTag()]);
  expect(openBox(priv, { p: platformPub, n: b64url(n), x: b64url(theirs) }, USE)).toEqual(words);
});

test("a box opens for its one device and its one use", () => {
  const box = sealed();
  expect(isSealedBox(box) && openBox(priv, box, USE)).toEqual(words);
  // Another use gives another key, so this fails even with the right private key.
  expect(openBox(priv, box, BOX_USES.directMessage("m2"))).toBeNull();
  expect(openBox(fromB64url(newDeviceKeyPair(bytes).priv), box, USE)).toBeNull();
});

test("what is no box, or no key, gives nothing", () => {
  const box = sealed();
  const first = box.x.startsWith("A") ? "B" : "A";
  // All four would pass `isSealedBox`, which looks at types and lengths alone: a changed text, 12
  // bytes that are no public key, 16 characters outside base64url, and nothing sealed.
  for (const bad of [{ x: first + box.x.slice(1) }, { p: box.n }, { n: "????????????????" }, { x: "" }]) {
    expect(openBox(priv, { ...box, ...bad }, USE)).toBeNull();
  }
  // Each is just past its limit, 15 characters for 16, 101 for 100 and 100,001 for 100,000, or is
  // no string.
  for (const bad of [{ n: box.n.slice(1) }, { p: "A".repeat(101) }, { x: "A".repeat(100_001) }, { x: 1 }]) {
    expect(isSealedBox({ ...box, ...bad })).toBe(false);
  }
  // 65 bytes is the length of an uncompressed point, so the length alone does not settle it.
  for (const pub of ["no key!", b64url(bytes(65)), ""]) expect(sealBox(bytes, pub, words, USE)).toBeNull();
});
