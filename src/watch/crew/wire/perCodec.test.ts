/*
 * Holds the codec to its bits from four sides. Patterns worked out by hand are compared with what
 * is written and are then read back, so an error that writer and reader share cannot hide. Made
 * values for the names in the program's own table go through both. Pairs of small tables, one with
 * more additions than the other, show that a reader can pass over what it does not know. The last
 * cases pin the refusals, by their messages, in both directions.
 */
import { describe, expect, it } from "vitest";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { DECODED_MAX, decode, encodeBits, newAllowance } from "./perCodec.ts";
import { OWN_TABLE } from "./schemaTable.ts";
import type { WireField, WireRow, WireType, WireTypes } from "./wireType.ts";

const OWN = OWN_TABLE.types;

/** The bits as text, without the zeros that fill the last octet. */
function bitsOf(name: string, value: unknown, types: WireTypes = OWN): string {
  // `bits` leaves out the filling, so a case states the exact length; 9 bits arrive in two octets
  // and come back as nine characters.
  const { bytes, bits } = encodeBits(types, name, value);
  expect(bytes.length).toBe(Math.ceil(bits / 8));
  return Array.from(bytes, (octet) => octet.toString(2).padStart(8, "0"))
    .join("")
    .slice(0, bits);
}

/** Octets of bits that were worked out by hand; blanks only part the fields. */
function octets(text: string): Uint8Array {
  const bits = text.replaceAll(" ", "");
  const count = Math.ceil(bits.length / 8);
  return Uint8Array.from({ length: count }, (_, i) => Number.parseInt(bits.slice(i * 8, i * 8 + 8).padEnd(8, "0"), 2));
}

const one = (type: WireType): WireTypes => new Map([["One", type]]);
const int = (lb: number, ub: number): WireType => ({ t: "int", lb, ub });
/**
 * Giving `add`, even an empty list, makes the record extensible: `seq([], [])` writes a bit that
 * says whether additions follow, `seq([])` writes nothing.
 */
const seq = (root: readonly WireField[], add?: Extract<WireType, { t: "seq" }>["add"]): WireType => ({
  t: "seq",
  root,
  ext: add !== undefined,
  add: add ?? [],
});
const bool: WireType = { t: "bool" };

describe("the encoding, worked out by hand", () => {
  const revision = Uint8Array.from({ length: 16 }, () => 0b10100101);
  const days = { part: 0, parts: 1, fromDay: 1, source: [], days: [] };
  const fewDays = "0000000000000000 0000000000000001 0 0000000000000001 00000000 000000000000";
  // One addition more than the 64 that a six-bit count can tell, so the count of 65 goes out as a
  // 1 and then a full length octet, 01000001.
  const manyAdded = one(
    seq(
      [["a", bool, true]],
      Array.from({ length: 65 }, (_, i) => ({ group: i === 0, fields: [[`b${i}`, bool, i === 0]] })),
    ),
  );
  const nested = one(
    seq(
      [],
      [
        {
          group: true,
          fields: [
            ["a", int(0, 255), false],
            ["b", bool, true],
          ],
        },
      ],
    ),
  );

  // Within the range the lower bound is taken off: 5 in RelMs becomes 5 + 16384 = 16389, in 15
  // bits. Outside it come a 1, a number of octets and the two's complement: -20000 is 65536 -
  // 20000 = 45536 in two octets. 32768 takes three, since two signed octets end at 32767.
  it.each<[string, unknown, string, WireTypes?]>([
    ["RelMs", 5, "0 100000000000101"],
    ["RelMs", -16384, "0 000000000000000"],
    ["RelMs", 20000, "1 00000010 0100111000100000"],
    ["RelMs", -20000, "1 00000010 1011000111100000"],
    ["RelMs", 32768, "1 00000011 000000001000000000000000"],
    ["RelMs", -(2 ** 47), `1 00000110 1${"0".repeat(47)}`],
    ["UncMs", 5000, "1 00000010 0001001110001000"],
    ["DeviceId", Uint8Array.of(1, 2, 3, 4, 5, 255), "00000001 00000010 00000011 00000100 00000101 11111111"],
    ["Talker", Uint8Array.of(71, 80), "010 01000111 01010000"],
    ["One", 2 ** 53 - 1, "1".repeat(53), one(int(0, 2 ** 53 - 1))],
    ["One", 7, "", one(int(7, 7))],
    ["HistDays", days, `0 ${fewDays}`],
    ["HistDays", { ...days, revision }, `1 ${fewDays} 0000000 1 00010000 ${"10100101".repeat(16)}`],
    ["Item", ["wireWant", { id: Uint8Array.of(0, 0, 0, 1) }], `1 0 000010 00000101 0${"0".repeat(31)}1 0000000`],
    // An addition without any bits takes an octet, and a group has its own list of what is there.
    ["One", {}, "0", nested],
    ["One", { a: 3, b: true }, "1 0000000 1 00000010 1 00000011 1 000000", nested],
    ["One", { b64: true }, `1 0 1 01000001 ${"0".repeat(64)}1 00000001 10000000`, manyAdded],
  ])("%s of %j", (name, value, bits, types = OWN) => {
    expect(bitsOf(name, value, types)).toBe(bits.replaceAll(" ", ""));
    expect(decode(types, name, octets(bits))).toEqual(value);
  });

  it("cuts an addition of 16,384 octets or more into pieces", () => {
    const doc = (length: number) => ["doc", { body: new Uint8Array(length).fill(1) }];
    const { bytes, bits } = encodeBits(OWN, "Item", doc(20_000));
    // The first octet marks an addition with index 4; the second announces one piece of 16,384
    // octets.
    expect([bits, ...bytes.subarray(0, 2)]).toEqual([20_007 * 8, 0b1000_0100, 0b1100_0001]);
    // The encoded body is three octets longer than its content, 20,003 in all. After the first
    // piece 3,619 are left, and 0x8000 + 3,619 is 0x8E23.
    expect([...bytes.subarray(2 + 16_384, 4 + 16_384)]).toEqual([0b1000_1110, 0b0010_0011]);
    expect(decode(OWN, "Item", bytes)).toEqual(doc(20_000));

    // The last determinant says that nothing follows.
    const whole = encodeBits(OWN, "Item", doc(16_381));
    // 16,381 and those three octets fill one piece exactly. The zero must still be written,
    // because a reader goes on to another length after each piece.
    expect([whole.bits, whole.bytes.at(-1)]).toEqual([(2 + 16_384 + 1) * 8, 0]);
    expect(decode(OWN, "Item", whole.bytes)).toEqual(doc(16_381));
  });
});

it("reads back whatever it wrote, for every type", () => {
  const random = new SeededRandom(17);
  for (const [name] of OWN) {
    for (let i = 0; i < 20; i += 1) {
      const value = madeValue(random, OWN, { t: "ref", name });
      // The number of bits is not handed on: the type alone tells the reader where to stop, and
      // the filling is passed over.
      expect(decode(OWN, name, encodeBits(OWN, name, value).bytes), name).toEqual(value);
    }
  }
});

function madeValue(random: SeededRandom, types: WireTypes, type: WireType): unknown {
  switch (type.t) {
    case "ref":
      return madeValue(random, types, types.get(type.name) as WireType);
    case "int":
      // Up to 2 ** 40 either way stays well inside the 48 bits that an unbounded number may take,
      // yet mostly leaves the range.
      if (type.ext && random.chance(0.3)) return random.whole(-(2 ** 40), 2 ** 40);
      // Both bounds are drawn on purpose, as an error in the width or the offset shows there
      // first.
      return random.pick([type.lb, type.ub, random.whole(type.lb, type.ub)]);
    case "bool":
      return random.chance(0.5);
    case "octets":
      return random.bytes(madeCount(random, type));
    case "seqOf":
      return Array.from({ length: madeCount(random, type) }, () => madeValue(random, types, type.of));
    case "seq": {
      const record: Record<string, unknown> = {};
      // Fields of additions land in the same flat record as those of the root, just as the reader
      // puts them. An absent field is left out.
      for (const [field, of, optional] of [...type.root, ...type.add.flatMap(({ fields }) => fields)]) {
        if (!optional || random.chance(0.6)) record[field] = madeValue(random, types, of);
      }
      return record;
    }
    case "choice": {
      const [name, of] = random.pick([...type.root, ...type.add] as [[string, WireType]]);
      return [name, madeValue(random, types, of)];
    }
  }
}

/**
 * At most 40 above the lower bound, or lists within lists would grow out of hand.
 */
const madeCount = (random: SeededRandom, { lb, ub }: { lb: number; ub: number }) =>
  random.whole(lb, Math.min(ub, lb + random.pick([0, 3, 40])));

describe("newer tables", () => {
  const choice = (names: readonly string[]): WireTypes => {
    const add = names.map((name) => [name, int(0, 200)] as const);
    return new Map<string, WireType>([
      ["One", { t: "choice", root: [["a", bool]], ext: true, add }],
      ["Two", { t: "seqOf", lb: 0, ub: 3, of: { t: "ref", name: "One" } }],
    ]);
  };

  it("passes over an alternative that it does not know, and reads on", () => {
    // With 300 alternatives, index 299 is past the 63 that six bits hold and goes out in two
    // octets, with their number in front.
    const newer = choice(Array.from({ length: 300 }, (_, i) => `b${i}`));
    const sent = encodeBits(newer, "Two", [
      ["b1", 7],
      ["b299", 9],
      ["b0", 5],
    ]);
    // That b0 is read correctly after two unknown ones proves that their octets were skipped to
    // the exact end.
    expect(decode(choice(["b0"]), "Two", sent.bytes)).toEqual([
      ["?", undefined],
      ["?", undefined],
      ["b0", 5],
    ]);
    expect(decode(newer, "Two", sent.bytes)).toEqual([
      ["b1", 7],
      ["b299", 9],
      ["b0", 5],
    ]);
  });

  it("passes over fields that it does not know", () => {
    const fields = ["b", "c", "d"].map((name) => ({ group: false, fields: [[name, bool, true]] as const }));
    // `false` counts as present and c, left out, does not: the presence bits are 1 0 1. The
    // shorter table reads the octet of d and drops it.
    const sent = encodeBits(one(seq([["a", bool, false]], fields)), "One", { a: true, b: true, d: false });
    expect(decode(one(seq([["a", bool, false]], fields.slice(0, 1))), "One", sent.bytes)).toEqual({ a: true, b: true });
  });
});

describe("what does not fit is refused", () => {
  it.each<[string, unknown, string]>([
    ["RelMs", 2 ** 47, "140737488355328 beyond 48 bits"],
    ["RelMs", 1.5, "not an integer: 1.5"],
    ["Lat", 900_000_001, "900000001 outside -900000000..900000000"],
    ["HistInventoryAck", { revision: new Uint8Array(16), accepted: 1 }, "not a boolean"],
    ["Talker", "GP", "not octets"],
    ["Talker", new Uint8Array(8), "size 8 outside 0..7"],
    ["HistSources", {}, "not a list"],
    ["HistSources", new Array(256).fill(new Uint8Array()), "size 256 outside 0..255"],
    ["ClockQuery", new Uint8Array(3), "not a record"],
    ["ClockQuery", {}, "id missing"],
    ["Item", "pos", "not a choice"],
    ["Item", ["pose", {}], "no alternative pose"],
  ])("writing %s: %s", (name, value, message) => {
    // A text given to `toThrow` needs to be just a part of the message.
    expect(() => encodeBits(OWN, name, value)).toThrow(message);
  });

  const three: WireType = {
    t: "choice",
    root: [
      ["a", bool],
      ["b", bool],
      ["c", bool],
    ],
    ext: false,
    add: [],
  };

  // Each pattern fits its width but not its type: 0..4 has five values and so takes three bits,
  // which can also say 5. Where 7 octets are claimed, the count itself is refused before any of
  // them is read. 11000101 claims five pieces, where four are the most.
  it.each<[string, WireType, string, string]>([
    ["a range", int(0, 4), "101", "5 above 4"],
    ["a size", { t: "octets", lb: 0, ub: 4 }, "111", "size out of range"],
    ["an alternative", three, "11", "no such alternative"],
    ["the input", int(0, 2 ** 40), "11111111", "past the end"],
    ["a number without octets", { t: "int", lb: 0, ub: 1, ext: true }, "1 00000000", "integer too large"],
    ["a number of 7 octets", { t: "int", lb: 0, ub: 1, ext: true }, "1 00000111", "integer too large"],
    ["an index of 7 octets", { t: "choice", root: [["a", bool]], ext: true, add: [] }, "1 1 00000111", "too large"],
    ["a piece", seq([], []), "1 0000000 1 11000101", "bad fragment"],
  ])("reading beyond %s", (_, type, bits, message) => {
    expect(() => decode(one(type), "One", octets(bits))).toThrow(message);
  });

  it("gives up on a few octets that claim to hold billions of values", () => {
    // A range of one value takes no bits, and neither does the size of a list whose bounds are
    // equal. So 65,535 ** 4 values fit in no input at all, "past the end" never comes, and the
    // allowance alone ends the reading.
    const rows: WireRow[] = [["Last", int(1, 1)]];
    for (const name of ["D", "C", "B", "One"]) {
      rows.push([name, { t: "seqOf", lb: 65_535, ub: 65_535, of: { t: "ref", name: rows.at(-1)?.[0] ?? "" } }]);
    }
    expect(DECODED_MAX).toBe(1_000_000);
    // `decode` hands back what is left even when it throws, so the second call, for a single
    // value, finds nothing left.
    const allowance = newAllowance();
    expect(() => decode(new Map(rows), "One", new Uint8Array(4), allowance)).toThrow("too many values");
    // All that are read with one allowance are bounded together.
    expect(() => decode(new Map(rows), "Last", new Uint8Array(4), allowance)).toThrow("too many values");
  });
});
