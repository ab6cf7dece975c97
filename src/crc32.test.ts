/*
 * Checks `crc32` against known values, that a seed continues an earlier CRC, and that no bytes
 * give 0.
 */
import { expect, test } from "vitest";
import { utf8 } from "./bytes.ts";
import { crc32 } from "./crc32.ts";

test("published values, whole and in pieces", () => {
  expect(crc32(utf8("123456789"))).toBe(0xcbf43926);
  expect(crc32(utf8("abc"))).toBe(0x352441c2);
  expect(crc32(utf8("6789"), crc32(utf8("12345")))).toBe(0xcbf43926);
  expect(crc32(new Uint8Array())).toBe(0);
});
