/*
 * Opens a sealed JSON value, then changes the key, the topic or the document one at a time and
 * expects null.
 */
import { expect, test } from "vitest";
import { sealCrewDoc } from "./sealedDoc.ts";

/**
 * 43 characters of base64url hold 32 bytes.
 */
const KEY = "A".repeat(43);
const { seal, open } = sealCrewDoc((count) => new Uint8Array(count).fill(7));

test("what is sealed opens with the same key and topic alone", () => {
  const value = { to: "a", msg: [1, "ü"] };
  const sealed = seal(KEY, "flotilla-1", value);
  expect(open(KEY, "flotilla-1", JSON.parse(JSON.stringify(sealed)))).toEqual(value);
  const turned = `${sealed.x.startsWith("A") ? "B" : "A"}${sealed.x.slice(1)}`;
  // "torn" fails the key's pattern before anything is decrypted; "AAAA" is a nonce of 3 bytes.
  for (const [key, topic, doc] of [
    [`B${KEY.slice(1)}`, "flotilla-1", sealed],
    ["torn", "flotilla-1", sealed],
    [KEY, "flotilla-2", sealed],
    [KEY, "flotilla-1", { ...sealed, x: turned }],
    [KEY, "flotilla-1", { ...sealed, n: "AAAA" }],
    [KEY, "flotilla-1", { ...sealed, v: 2 }],
    [KEY, "flotilla-1", "text"],
  ] as const) {
    expect(open(key, topic, doc)).toBeNull();
  }
});

test("a source without enough random bytes seals nothing", () => {
  // One byte short of a nonce: `seal` throws before it encrypts.
  const poor = sealCrewDoc(() => new Uint8Array(11));
  expect(() => poor.seal(KEY, "flotilla-1", {})).toThrow("crew doc crypto nonce must be 12 bytes");
});
