/*
 * Pins the relay's messages byte for byte: what a device sends is compared with literal octets,
 * and literal octets are read back through `serverFrame`. Numbers, bodies and tickets are checked
 * apart, since a frame leaves its payload undecoded for `fromBody`.
 */
import { expect, test } from "vitest";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { utf8 } from "../../../bytes.ts";
import { readVarint, varint } from "./relayFields.ts";
import {
  auth,
  body,
  data,
  fromBody,
  hello,
  join,
  KIND,
  leave,
  PING,
  presence,
  serverFrame,
  ticketExpiry,
} from "./relayMessages.ts";

const bytes = (...values: readonly number[]) => Uint8Array.from(values);

// 300 travels as 172, 2: its low seven bits, 44, plus 128 for "more follows", then 300 / 128 = 2.
// A presence has no length and runs to the end.
test.each([
  ["hello", hello("ab"), [1, 1, 1, 2, 97, 98]],
  ["auth", auth("ab"), [7, 2, 97, 98]],
  ["join", join(300, KIND.SECRET, bytes(9)), [2, 172, 2, 1, 0, 1, 9]],
  ["join, to be told who is there", join(1, KIND.PUBLIC, bytes(), true), [2, 1, 3, 1, 0]],
  ["leave", leave(128), [3, 128, 1]],
  ["bytes", data(5, bytes(7, 8)), [4, 5, 0, 7, 8]],
  ["JSON", data(5, { é: 1 }), [4, 5, 1, ...utf8('{"é":1}')]],
  ["presence", presence(5, "{}"), [5, 5, 123, 125]],
  ["no presence", presence(5, ""), [5, 5]],
  ["ping", PING, [6]],
])("a device sends: %s", (_, sent, expected) => {
  expect([...sent]).toEqual(expected);
});

// A missing field makes the whole frame null, but a short list does not: the welcome announces 3
// kinds, carries 2 and is still read. A number may take 8 bytes at most, so nine of 255 break it.
test.each([
  ["pong", [6, 1], { type: "pong" }],
  ["data", [4, 172, 2, 0, 7], { type: "data", topic: 300, payload: bytes(0, 7) }],
  ["presence", [5, 1, 2, 123, 125], { type: "pres", topic: 1, member: 2, blob: bytes(123, 125) }],
  ["who left", [5, 1, 2], { type: "pres", topic: 1, member: 2, blob: bytes() }],
  ["joined", [130, 1, 0, 9], { type: "joined", req: 1, status: 0, topic: 9 }],
  ["joined without a status", [130, 1], null],
  ["welcome", [129, 1, 1, 7, 3, 1, 2], { type: "welcome", version: 1, features: 1, conn: 7, kinds: [1, 2] }],
  ["welcome without kinds", [129, 1, 1, 7], null],
  ["a number without an end", [4, ...Array(9).fill(255)], null],
  ["a device's own code", [1, 1], null],
  ["nothing", [], null],
])("the relay sends: %s", (_, sent, expected) => {
  expect(serverFrame(bytes(...sent))).toEqual(expected);
});

test("numbers come back exactly up to 2^53", () => {
  // The largest value needs all 8 bytes that `readVarint` accepts.
  for (const value of [0, 127, 128, 2 ** 32, Number.MAX_SAFE_INTEGER]) {
    const sent = varint(value);
    expect(readVarint(sent, 0)).toEqual({ value, end: sent.length });
  }
  expect([...varint(128)]).toEqual([128, 1]);
});

test("bodies come back; what is none gives nothing", () => {
  expect([bytes(1, 2), { a: [1] }, "text"].map((payload) => fromBody(body(payload)))).toEqual([
    bytes(1, 2),
    { a: [1] },
    "text",
  ]);
  // In turn: no marker, an unknown marker, broken JSON, and a JSON null, which cannot be told from
  // no body.
  expect([[], [2, 1], [1, 123], [1, ...utf8("null")]].map((sent) => fromBody(bytes(...sent)))).toEqual(
    Array(4).fill(null),
  );
});

test("random octets are read without harm", () => {
  const random = new SeededRandom(1);
  // Nothing is compared: a throw fails the test, and the fixed seed repeats it.
  for (let i = 0; i < 20_000; i += 1) serverFrame(random.bytes(random.whole(0, 24)));
});

test("a ticket tells when it ends", () => {
  // The seconds are four bytes from offset 2, highest first and unsigned; 0x80000001 read as
  // signed would be negative.
  expect(ticketExpiry(bytes(1, 0, 0x80, 0, 0, 1, 7))).toBe((2 ** 31 + 1) * 1000);
  // The second has the right format but ends with its 6-byte head.
  expect([bytes(2, 0, 0, 0, 0, 1, 7), bytes(1, 0, 0, 0, 0, 1), bytes()].map(ticketExpiry)).toEqual([0, 0, 0]);
});
