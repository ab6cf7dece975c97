/*
 * Sends messages through `lineText` and back through `LanLine.parse`, then checks the size rule of
 * `fitsEveryPath`. A line is salt, tag and message in base64url: the tag picks the channel among
 * those offered, the salt lets a `LanLine` refuse a copy.
 */
import { describe, expect, test } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { b64url, utf8 } from "../../../bytes.ts";
import { lineRecord } from "../lanRuntime/lanRecord.ts";
import { fitsEveryPath, LanLine, lineText } from "./lanLine.ts";

const CREW = "ab".repeat(16);
const PAIRING = "cd".repeat(16);
/**
 * 123 is "{", but here in second place: the first byte alone decides between raw bytes and JSON.
 */
const FRAME = Uint8Array.of(2, 123, 0, 255);

test.each([FRAME, { join: "né" }])("carries %j to whoever has its channel", (message) => {
  const line = lineText(new MadeStep(), CREW, message);
  expect(lineRecord(line)).toBeDefined();
  expect(new LanLine().parse(line, [PAIRING, CREW])).toMatchObject({ channel: CREW, message });
  expect(new LanLine().parse(line, [PAIRING])).toBeNull();
});

test("a line is refused once it was taken, and not before", () => {
  const lan = new LanLine();
  const line = lineText(new MadeStep(), CREW, FRAME);
  expect(lan.parse(line, [CREW])).not.toBeNull();
  // Parsing remembers nothing; `taken` keeps the salt, so this second parse still succeeds.
  lan.parse(line, [CREW])?.taken();
  expect(lan.parse(line, [CREW])).toBeNull();
});

test("two lines of one message have nothing in common", () => {
  const c = new MadeStep();
  const [first, second] = [lineText(c, CREW, FRAME), lineText(c, CREW, FRAME)];
  expect(first.slice(0, 32)).not.toBe(second.slice(0, 32));
});

test("takes lines of a full record, and none that is longer, empty or broken", () => {
  const lan = new LanLine();
  const lineOf = (bytes: number) => lineText(new MadeStep(), CREW, new Uint8Array(bytes).fill(2));
  const isTaken = (line: string) => lan.parse(line, [CREW]) !== null;
  // The head takes 24 bytes, so 16,360 more fill a record of 16,384. With 0, nothing follows the
  // head.
  expect([0, 1, 16_360, 16_361].map((bytes) => isTaken(lineOf(bytes)))).toEqual([false, true, true, false]);
  expect(isTaken(lineText(new MadeStep(), CREW, utf8("{never")))).toBe(false);
  expect(isTaken(`${lineOf(8)}.`)).toBe(false);
  expect(isTaken(b64url(FRAME))).toBe(false);
});

describe("what fits every way", () => {
  // 5994 "é" are 11,988 bytes, in base64url 15,984; with 400 of overhead exactly 16,384.
  test.each([
    ["a text of", "é".repeat(5994), true],
    ["a byte more of", `${"é".repeat(5994)}e`, false],
    ["bytes of", new Uint8Array(15_984), true],
    ["one more of", new Uint8Array(15_985), false],
  ])("%s a full line", (_, body, fits) => {
    expect(fitsEveryPath(body)).toBe(fits);
  });
});
