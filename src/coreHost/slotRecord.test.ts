/*
 * Checks the text form of one slot record and what a slot yields when records are put one behind
 * another in a made file. The wanted values are written out by hand, so a change to the format or
 * to the order rules shows here.
 */
import { expect, test } from "vitest";
import { MadeDisk } from "../../test/made/madeDisk.ts";
import { fromUtf8, utf8 } from "../bytes.ts";
import { readSlot, recordIn, type SlotRecord, slotBytes } from "./slotRecord.ts";

const put = (gen: number, key: string, value: string | null): SlotRecord => ({ gen, key, value });

test("a record is its checksum without leading zeros, its JSON and two line feeds", () => {
  const first = slotBytes(put(1, "a", "b"));
  expect(fromUtf8(first)).toBe('e621dfb7\n{"gen":1,"key":"a","value":"b"}\n');
  // 8 checksum digits, 31 bytes of JSON and a line feed after each make 41.
  expect(first.length).toBe(41);
  const short = fromUtf8(slotBytes(put(35, "k", "v")));
  expect(short).toMatch(/^8f846f1\n/);
  expect(recordIn(utf8(short))).toEqual({ gen: 35, key: "k", value: "v" });
  // With the extra zero the head has 8 characters and passes the length check, so only the
  // comparison of the text refuses it. The last two fail because nothing stands before their first
  // line feed.
  for (const bad of [
    `0${short}`,
    short.replace("8f846f1", "8F846F1"),
    short.slice(0, -1),
    `${short}x`,
    "\n{}\n",
    "\n",
  ]) {
    expect(recordIn(utf8(bad)), bad).toBeUndefined();
  }
});

test("a slot is read without the records that cannot stand there", () => {
  const one = put(1, "a", "1");
  const copies: SlotRecord[] = [
    { key: "a", value: "1" },
    { key: "b", value: "2" },
    { key: "b", value: null },
  ];
  const complete = { gen: 7, complete: true } as const;
  // A numbered write must follow by exactly one: 3 behind 1 is refused, and so is a 5 at the
  // start. Copies carry no number and count only while the slot is still at 0, so `d` behind the
  // end at 7 is dropped, as is a second end with the same 7.
  const cases: [records: SlotRecord[], gen: number | undefined, values: Record<string, string>][] = [
    [[], undefined, {}],
    [[one, put(2, "b", "2"), put(3, "a", null)], 3, { b: "2" }],
    [[one, put(3, "b", "2")], 1, { a: "1" }],
    [[put(5, "a", "1")], undefined, {}],
    [copies, 0, { a: "1" }],
    [[...copies, complete, put(8, "c", "3")], 8, { a: "1", c: "3" }],
    [[...copies, complete, { key: "d", value: "4" }], 7, { a: "1" }],
    [[...copies, complete, complete], 7, { a: "1" }],
  ];
  for (const [records, gen, values] of cases) {
    const [file] = new MadeDisk().files;
    for (const record of records) file.write(slotBytes(record), file.getSize());
    const slot = readSlot(file);
    expect(slot?.gen, JSON.stringify(records)).toBe(gen);
    expect(Object.fromEntries([...(slot?.values ?? [])].map(([key, { value }]) => [key, value]))).toEqual(values);
  }
});
