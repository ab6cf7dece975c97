/*
 * Checks field reading on a few bytes written by hand: where values end and "not available"
 * begins, how wide fields keep their digits, and what happens at the edges of the data. The
 * plain-number path is also compared with the exact bigint one.
 */
import { expect, test } from "vitest";
import { N2kBits } from "./bits.ts";

const over = (...bytes: number[]) => new N2kBits(Uint8Array.from(bytes));

test("the top three values of an unsigned field are none, except in the shortest fields", () => {
  expect(over(0, 0xff, 0xff).u(8, 16)).toBeUndefined();
  // Low byte first, this is 65533, the lowest of the three values that mean none: 65536 - 3.
  expect(over(0, 0xfd, 0xff).u(8, 16)).toBeUndefined();
  expect(over(0, 0xfc, 0xff).u(8, 16)).toBe(65532);
  expect(over(0xff).u(3, 2)).toBe(3);
  expect([4, 5, 6, 7].map((value) => over(value << 2).u(2, 3))).toEqual([4, undefined, undefined, undefined]);
});

test("signed fields", () => {
  expect(over(0, 0xff, 0x7f).s(8, 16)).toBeUndefined();
  expect(over(0, 0xfc, 0x7f).s(8, 16)).toBe(32764);
  // The sign bit is set, and nothing is reserved at this end: the lowest value is still a value.
  expect(over(0, 0x00, 0x80).s(8, 16)).toBe(-32768);
  expect(over(0, 0xff, 0xff).s(8, 16)).toBe(-1);
});

test("wide fields are exact, or nothing as a plain number", () => {
  const bytes = [0x01, 0, 0, 0, 0, 0, 0x20, 0xc0];
  expect(over(...bytes).sBig(0, 64)).toBe(BigInt.asIntN(64, 0xc020000000000001n));
  expect(over(...bytes).s(0, 64)).toBeUndefined();
  expect(over(0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0x7f).sBig(0, 64)).toBeUndefined();
  expect(over(1, 2, 3, 4, 5, 6).u(0, 48)).toBe(0x060504030201);
  expect(over(0xff, 0xff, 0xff, 0xff, 0xff).u(0, 40)).toBeUndefined();
});

test("plain and exact reading agree wherever a field lies", () => {
  const bits = over(0x5a, 0x13, 0x88, 0x0f, 0xc4, 0x71, 0x2e);
  // The 768 fields end at bit 55 at most, inside the 56 bits given; those of 32 bits that start
  // off a byte boundary reach into a fifth byte.
  for (let offset = 0; offset < 24; offset += 1) {
    for (let length = 1; length <= 32; length += 1) {
      const raw = bits.raw(offset, length) ?? -1n;
      const none = length >= 3 && raw >= 2n ** BigInt(length) - 3n;
      expect(bits.u(offset, length)).toBe(none ? undefined : Number(raw));
    }
  }
});

test("a field lies wholly inside the data", () => {
  const bits = over(1, 2);
  expect([bits.u(1, 16), bits.s(1, 16), bits.u(-1, 4), bits.u(0, 0)]).toEqual(Array(4).fill(undefined));
  expect([bits.bytes(8, 1), bits.bytes(8, 2), bits.bytes(4, 1)]).toEqual([Uint8Array.of(2), undefined, undefined]);
});

test("text without its filler", () => {
  expect(over(0x41, 0x42, 0x40, 0x40, 0x40, 0x40, 0xff, 0xff).text(0, 8)).toBe("AB");
  expect(over(0, 0xff, 0x40, 0x20).text(0, 4)).toBeUndefined();
});
