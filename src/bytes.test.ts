/*
 * Checks the byte and text conversions against Node's Buffer where the two should agree, and
 * against fixed values where the rules are this module's own: lone surrogates, malformed UTF-8 and
 * the wording of errors.
 */
import { expect, test } from "vitest";
import { b64url, fromB64url, fromUtf8, hex, six, unhex, utf8, utf8Length } from "./bytes.ts";

/**
 * 31 is odd, so each full run of 256 holds every byte value; adding i >> 8 shifts the pattern from
 * run to run.
 */
const ALL = Uint8Array.from({ length: 70_000 }, (_, i) => (i * 31 + (i >> 8)) & 255);

test("base64url agrees with Node for every length", () => {
  // The short lengths cover each remainder by three, and so each form of the last group.
  for (const bytes of [0, 1, 2, 3, 4, 5, 70_000].map((length) => ALL.subarray(0, length))) {
    const text = b64url(bytes);
    expect(text).toBe(Buffer.from(bytes).toString("base64url"));
    expect(fromB64url(text)).toEqual(Uint8Array.from(bytes));
  }
});

test("padding and standard base64 are read as well", () => {
  expect(fromB64url("==")).toEqual(new Uint8Array(0));
  expect(fromB64url("QQ==")).toEqual(Uint8Array.of(65));
  // R differs from Q only in the low bits that two letters leave over, and those are dropped.
  expect(fromB64url("QR")).toEqual(Uint8Array.of(65));
  expect(fromB64url("a+/b")).toEqual(fromB64url("a-_b"));
  expect(["-", "_", "+", "/"].map((letter) => six(letter.charCodeAt(0)))).toEqual([62, 63, 62, 63]);
});

// Five letters leave a single one at the end, whose 6 bits cannot fill a byte.
test.each([
  ["AAAAA", "bad base64url length"],
  ["AAAA*", "bad base64url"],
  ["A*", "bad base64url"],
  ["A=AA", "bad base64url"],
  ["AA A", "bad base64url"],
  ["AAé", "bad base64url"],
])("%j is %s", (text, message) => {
  expect(() => fromB64url(text)).toThrow(new Error(message));
});

test("hexadecimal is written small and read in either case", () => {
  expect(hex(Uint8Array.of(0, 15, 16, 255))).toBe("000f10ff");
  expect(unhex("000F10fF")).toEqual(Uint8Array.of(0, 15, 16, 255));
  expect(unhex("")).toEqual(new Uint8Array(0));
  // parseInt would read "0g" and "0\n" as 0, so these need a stricter check.
  for (const text of ["abc", "0g", "0\n"]) expect(() => unhex(text)).toThrow(new Error("bad hex"));
});

test("UTF-8 agrees with Node, and its length needs no encoding", () => {
  // In the last text the three bytes of € take offsets 8190 to 8192, across a multiple of 4096.
  for (const text of [
    "",
    "plain",
    "é",
    "Ankerplatz bei Σύρος ⚓ 🛥️ end",
    "日本".repeat(9000),
    `${"a".repeat(8190)}€ and ö`,
  ]) {
    expect(utf8(text)).toEqual(Uint8Array.from(Buffer.from(text)));
    expect(utf8Length(text)).toBe(Buffer.byteLength(text));
    expect(fromUtf8(utf8(text))).toBe(text);
  }
});

// TextEncoder would put U+FFFD here, and the round trip would lose the value.
test("a lone surrogate keeps its value", () => {
  for (const text of ["\ud83d", "\udea5x", "\ud83d\ud83d\udea5"]) {
    expect(utf8(text).length).toBe(utf8Length(text));
    expect(fromUtf8(utf8(text))).toBe(text);
  }
  expect(utf8Length("\ud83d")).toBe(3);
});

// A cut-off sequence gives one mark for each byte, but a complete one beyond U+10FFFF gives a
// single mark.
test.each([
  [[226, 130], "\ufffd\ufffd"],
  [[244, 144, 128, 128], "\ufffd"],
  [[128, 65, 255], "\ufffdA\ufffd"],
  [[195], "\ufffd"],
  [[240, 159, 155, 165, 65], "🛥A"],
])("bytes %j are read as %j", (bytes, text) => {
  expect(fromUtf8(Uint8Array.from(bytes))).toBe(text);
});
