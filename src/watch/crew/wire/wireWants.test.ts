/*
 * Holds frames for tables that are not there yet, with a clock that the tests move by hand, and
 * follows the asking, the joining of parts and the sending of the own table. Each test begins with
 * a new clock and an empty store; within one the order of calls counts, as pass moves the time
 * that later calls read.
 */
import { beforeEach, expect, test } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { utf8 } from "../../../bytes.ts";
import { WireWants } from "./wireWants.ts";

const ID = "0123abcd";

let c: MadeStep;
let wants: WireWants<string>;
beforeEach(() => {
  c = new MadeStep();
  wants = new WireWants();
});
const rows = () => c.logs.map(({ action, id, n, why }) => [action, id, n, why].filter((field) => field !== undefined));

test("a table is asked for every 3 s, as long as a frame waits for it", () => {
  wants.hold(c, ID, "first", 100);
  expect(wants.tick(c)).toEqual([ID]);
  wants.hold(c.pass(2000), ID, "second", 100);
  expect([wants.tick(c), wants.tick(c.pass(1000)), wants.tick(c)]).toEqual([[], [ID], []]);

  expect(wants.said(9999)).toEqual([]);
  expect(wants.said(10_000)).toEqual([{ from: null }]);
  expect(wants.due()).toEqual([6000, 20_000, 10_000, null]);
  // At 20 000 the first frame has waited its 20 s and goes; the second, held since 2000, stays
  // until 22 000. With the last frame the want itself ends, so no time is due any more.
  wants.tick(c.pass(17_000));
  expect(wants.held(ID)).toEqual(["second"]);
  expect(wants.tick(c.pass(2000))).toEqual([]);
  expect(wants.due()).toEqual([null]);
  expect(rows()).toEqual([
    ["unknown-table", ID],
    ["dropped", ID, 1, "held-ms"],
    ["dropped", ID, 1, "held-ms"],
  ]);
});

test("what is held is bounded", () => {
  const half = 256 * 1024;
  // Two halves fill the 512 KiB exactly, which is allowed; the third goes beyond, and the oldest
  // frame makes room.
  for (const frame of ["a", "b", "c"]) wants.hold(c, ID, frame, half);
  expect(wants.held(ID)).toEqual(["b", "c"]);
  for (const id of ["1", "2", "3", "4"]) wants.hold(c, id, "d", 50);
  expect(wants.tick(c)).toEqual([ID, "1", "2", "3"]);
  expect(rows()).toContainEqual(["dropped", ID, 1, "held-bytes"]);
  expect(rows().at(-1)).toEqual(["dropped", "4", 1, "too-many-tables"]);
  expect([wants.take(ID), wants.held(ID), wants.tick(c)]).toEqual([["b", "c"], [], []]);
});

test("the own table goes once in 3 s, however many ask", () => {
  expect([wants.answer(c, false), wants.answer(c, true)]).toEqual([false, true]);
  // Both requests come before 3000 and stay owed as one answer, which is why nothing goes out at
  // 12 000.
  expect([wants.answer(c.pass(1000), true), wants.answer(c.pass(1500), true)]).toEqual([false, false]);
  expect(wants.due()).toEqual([3000]);
  expect([wants.answer(c.pass(499), false), wants.answer(c.pass(1), false)]).toEqual([false, true]);
  expect(wants.answer(c.pass(9000), false)).toBe(false);
});

test("a text is put together from the parts of one member", () => {
  const part = (from: string, n: number, parts = 3, text: unknown = utf8(`${from}${n} `)) =>
    wants.part(from, { id: ID, part: n, parts, text });
  expect(part("ada", 0, 1)).toBeNull();
  wants.hold(c, ID, "frame", 1);
  expect([part("ada", 0), part("ben", 1), part("ada", 2)]).toEqual([null, null, null]);
  expect(wants.said(10_000)).toEqual([{ from: "ada" }]);
  // Refused parts leave ada's gathered ones alone: a count of 17 is turned down before it could
  // begin her text anew.
  expect([part("ada", 3), part("ada", -1), part("ada", 1, 17), part("ada", 1, 3, "text")]).toEqual(Array(4).fill(null));
  expect(part("ada", 1)).toEqual({ id: ID, text: "ada0 ada1 ada2 " });
  // Another number of parts is another text.
  expect([part("ben", 0, 2), part("ben", 1, 2)]).toEqual([null, { id: ID, text: "ben0 ben1 " }]);
});
