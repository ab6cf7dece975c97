/*
 * Checks uuidv7 with every random bit set, so that the overwritten time, version and variant bits
 * stand out.
 */
import { expect, test } from "vitest";
import { uuidv7 } from "./uuidv7.ts";

const ones = (count: number) => new Uint8Array(count).fill(255);

test("the time comes first, then version, variant and random bits", () => {
  expect(uuidv7(0, ones)).toBe("00000000-0000-7fff-bfff-ffffffffffff");
  expect(uuidv7(0x0123_4567_89ab + 0.9, ones).slice(0, 14)).toBe("01234567-89ab-");
});
