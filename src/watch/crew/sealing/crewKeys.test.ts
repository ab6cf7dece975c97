/*
 * Checks the key derivations against Node's own HKDF, so that an error in the project's crypto
 * code cannot confirm itself. One random key and one random secret go through both, and the
 * results are compared as bytes, hexadecimal or base64url text.
 */
import { hkdfSync } from "node:crypto";
import { expect, test } from "vitest";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import * as own from "./crewKeys.ts";

const random = new SeededRandom(3);
const bytes = (count: number) => random.bytes(count);
const ADA = "0a0a0a0a0a0a";

test("what is derived from a key is what the platform derives", () => {
  const key = own.newCrewKey(bytes);
  const secret = Buffer.from(bytes(16)).toString("base64url");
  expect(key).toMatch(own.CREW_KEY);
  // The labels are written out here instead of taken from `LABELS`, so a changed label fails the
  // test. A length of 16 bytes gives a channel of 32 hexadecimal digits.
  const derived = (from: string, label: string, length = 32) =>
    Buffer.from(hkdfSync("sha256", Buffer.from(from, "base64url"), "", label, length));

  expect({ ...own.crewKeys(key), frameKey: Buffer.from(own.crewKeys(key).frameKey) }).toEqual({
    frameKey: derived(key, "quillomarn crew frame"),
    channel: derived(key, "quillomarn crew channel", 16).toString("hex"),
    token: derived(key, "quillomarn crew relay").toString("base64url"),
  });
  expect({ ...own.pairingKeys(secret), sealKey: Buffer.from(own.pairingKeys(secret).sealKey) }).toEqual({
    sealKey: derived(secret, "quillomarn pairing seal v2"),
    channel: derived(secret, "quillomarn pairing channel v2", 16).toString("hex"),
    token: derived(secret, "quillomarn pairing relay v2").toString("base64url"),
  });
  expect(own.boatProof(key)).toBe(derived(key, "quillomarn boat proof").toString("hex"));
  expect(own.crewEndToken(key)).toBe(derived(key, "quillomarn crew end").toString("base64url"));
  // The member id is part of the label, so one key gives each member a different token.
  const removed = derived(key, `quillomarn crew removed ${ADA}`).toString("base64url");
  expect(own.crewRemovedToken(key, ADA)).toBe(removed);
});
