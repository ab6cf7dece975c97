/*
 * Checks that `inflate` gives back data up to its limit, throws `TooLong` one byte beyond it, and
 * throws for damaged or cut streams.
 */
import { deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { inflate, TooLong } from "./inflate.ts";

/**
 * Copied out of the Node buffer, whose own `slice` would share memory instead of copying.
 */
const swollen = (length: number) => Uint8Array.from(deflateSync(new Uint8Array(length)));

test("inflates up to the limit and no further", () => {
  expect(inflate(swollen(65_535), 65_535)).toHaveLength(65_535);
  expect(() => inflate(swollen(65_536), 65_535)).toThrow(TooLong);
  // These zeros still take some 45 kB compressed, so they skip the short way and meet the limit in
  // the stream loop.
  expect(() => inflate(swollen(46_000_000), 65_535)).toThrow(TooLong);
  expect(inflate(swollen(100), 100)).toEqual(new Uint8Array(100));
  expect(() => inflate(swollen(101), 100)).toThrow(TooLong);
  expect(() => inflate(Uint8Array.of(1, 2, 3), 100)).toThrow();
  for (const end of [3, -5]) expect(() => inflate(swollen(100).slice(0, end), 100)).toThrow();
});
