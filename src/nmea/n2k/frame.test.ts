/*
 * Checks how a 29-bit CAN identifier splits into PGN and sender, and how hexadecimal text becomes
 * bytes, with input at and beyond the limits of both.
 */
import { expect, test } from "vitest";
import { frameFromCanId, parseHexBytes } from "./frame.ts";

test.each([
  [0x09f80123, { pgn: 129025, src: 35 }],
  [0x09f10d23, { pgn: 127245, src: 35 }],
  // Sent to one device: its address is no part of the PGN.
  [0x0cea1023, { pgn: 59904, src: 35 }],
  [0x1fffffff, { pgn: 131071, src: 255 }],
  [0x20000000, undefined],
  [-1, undefined],
  [Number.NaN, undefined],
])("CAN identifier %i", (canId, expected) => {
  const frame = frameFromCanId(canId, Uint8Array.of(1), 7, "bus", "yd-raw");
  if (expected) expect(frame).toEqual({ ...expected, data: Uint8Array.of(1), t: 7, source: "bus", format: "yd-raw" });
  else expect(frame).toBeUndefined();
});

test("bytes in hexadecimal", () => {
  expect(parseHexBytes("0a 1B\t")).toEqual(Uint8Array.of(0x0a, 0x1b));
  expect(parseHexBytes("0a 1B", true)).toEqual(Uint8Array.of(0x1b, 0x0a));
  // An odd count of digits, no digits at all, and characters that are neither digit nor blank.
  for (const text of ["0a1", "", "  ", "0g", "+1"]) expect(parseHexBytes(text)).toBeUndefined();
});
