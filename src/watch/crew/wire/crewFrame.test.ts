/*
 * Runs frames through `encodeFrame` and `decodeFrame`: against fixed bytes, there and back in
 * several schema tables, and at the limits of head and item count. The second half feeds the
 * decoder what another device could send: damaged bytes, tables that give the head's names other
 * types, packed text that swells, and altered schema tables. There the rule is that `decodeFrame`
 * returns a frame or null and does not throw. The head and its items share one stamp, and the
 * random cases have fixed seeds, so a failure repeats.
 */
import { zlibSync } from "fflate";
import { describe, expect, it } from "vitest";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { hex, unhex, utf8 } from "../../../bytes.ts";
import { decodeFrame, encodeFrame } from "./crewFrame.ts";
import type { FrameHead, ItemBodies, ItemKind } from "./crewItem.ts";
import { encodeBits } from "./perCodec.ts";
import { readTable } from "./schemaChecks.ts";
import { OWN_TABLE, tableOf, WIRE_PAST } from "./schemaTable.ts";
import { encodeItem } from "./wireItems.ts";
import { type WireBits, WireRange, type WireType } from "./wireType.ts";

const STAMP = 1_750_000_000_000;
const head: FrameHead = { sender: "0102030405ff", dev: "1112131415161718", seq: 2, hlc: STAMP };
const pos = { lat: 54, lon: -9.5, acc: null, sog: null, cog: null, observedAt: STAMP - 1200, uncertaintyMs: 8 };

/**
 * Encodes for `STAMP`, which is also the head's `hlc`; with another stamp the times would come
 * back shifted. A body that does not fit fails the test here, not later inside a frame.
 */
function item<Kind extends ItemKind>(kind: Kind, body: ItemBodies[Kind], table = OWN_TABLE): WireBits {
  const encoded = encodeItem(kind, body, STAMP, table);
  if (!encoded) throw new Error("does not fit");
  return encoded;
}

it("is to the bit what was worked out by hand", () => {
  // A heartbeat: 205 bits.
  expect(hex(encodeFrame(head, []))).toBe("004080c1017fc44484c5054585c600000000004cbba106e00000");
  // To one member, a position of 99 bits and "{}" as JSON, neither of them beginning with an octet.
  const items = [item("pos", pos), item("cam", {})];
  // The first byte is 40 where the heartbeat has 00: the second bit says that `to` is there.
  expect(hex(encodeFrame({ ...head, to: "aabbccddeeff" }, items))).toBe(
    "404080c1017fc44484c5054585c600000000004cbba106e00555de66ef77f810055d4a80065a03c403b500086098d85b40009edf40",
  );
});

it("comes out as it went in, by every table that this build writes in", () => {
  for (const table of [...WIRE_PAST, OWN_TABLE]) {
    const to = "aabbccddeeff";
    const ask = { id: "0123abcd" };
    const items = [
      item("pos", pos, table),
      item("doc", { kind: "digest", d: "1" }, table),
      item("wire-want", ask, table),
    ];
    // Items, frame and reader must all use the same table, because the bits do not say by which
    // one they were written.
    expect(decodeFrame(encodeFrame({ ...head, to }, items, table), table)).toEqual({
      head: { ...head, to },
      items: [
        { kind: "pos", body: pos },
        { kind: "doc", body: { kind: "digest", d: "1" } },
        { kind: "wire-want", body: ask },
      ],
    });
  }
});

it("refuses a head or a number of items that does not fit", () => {
  // One more than `WIRE_MAX_ITEMS`; without its first entry the list is just full, and goes.
  const many = new Array<WireBits>(256).fill(item("cam", {}));
  expect(() => encodeFrame(head, many)).toThrow("256 items in a frame");
  // `encodeFrame` itself checks only the count; a `seq` out of range is refused by the codec, with
  // the same kind of error.
  expect(() => encodeFrame({ ...head, seq: 0 }, [])).toThrow(WireRange);
  expect(decodeFrame(encodeFrame(head, many.slice(1)), OWN_TABLE)?.items).toHaveLength(255);
});

describe("bytes from outside", () => {
  it("are a frame or none, whatever they are", () => {
    const random = new SeededRandom(5);
    const sent = encodeFrame(head, [
      item("pos", pos),
      item("hist", { b: '{"t":"R","w":[["ada",0]]}' }),
      item("cam", {}),
    ]);
    // Counts the frames that still decode. Without the check at the end, a decoder that refused
    // everything would pass.
    let read = 0;
    for (let i = 0; i < 20_000; i += 1) {
      const cut = random.chance(0.2) ? random.whole(0, sent.length) : sent.length;
      // `slice` copies, so the damage done below does not reach `sent`.
      const bytes = random.chance(0.2) ? random.bytes(cut) : sent.slice(0, cut);
      for (let flips = random.whole(0, 3); flips > 0; flips -= 1) {
        // A cut may leave no bytes at all; a write past the end of a `Uint8Array` is simply
        // dropped.
        bytes[random.whole(0, bytes.length)] = random.whole(0, 255);
      }
      const table = random.pick([OWN_TABLE, ...WIRE_PAST]);
      if (decodeFrame(bytes, table)) read += 1;
    }
    expect(read).toBeGreaterThan(1000);
  });

  it("are none where another table has other things under the head's names", () => {
    // Gives each value a type that it fits, so that encoding succeeds and a null can only come
    // from the checks on the head. The upper bound 2 ** 43, about 8.8e12, leaves room for `STAMP`
    // at 1.75e12.
    const field = (name: string, value: unknown): readonly [string, WireType, unknown] =>
      value instanceof Uint8Array
        ? [name, { t: "octets", lb: 0, ub: 255 }, value]
        : [name, { t: "int", lb: 0, ub: 2 ** 43 }, value];
    const read = (changed: object) => {
      const whole = { sender: unhex(head.sender), dev: unhex(head.dev), seq: 2, hlc: STAMP, ...changed };
      const fields = Object.entries(whole).map(([name, value]) => field(name, value));
      const root = fields.map(([name, type]) => [name, type, false] as const);
      const table = tableOf("00".repeat(8), new Map([["Frame", { t: "seq", root, ext: false, add: [] }]]));
      return decodeFrame(
        encodeBits(table.types, "Frame", Object.fromEntries(fields.map(([n, , v]) => [n, v]))).bytes,
        table,
      );
    };
    expect(read({})).toEqual({ head, items: [] });
    // A number where the list should be counts as no items; the head still stands.
    expect(read({ items: 5 })).toEqual({ head, items: [] });
    // In turn: a number for an id, an id of 3 octets where 8 are due, octets for a number, and a
    // `to` that is present but no id. The last must not pass for a frame to all.
    for (const changed of [{ sender: 5 }, { dev: new Uint8Array(3) }, { seq: new Uint8Array(2) }, { to: 0 }]) {
      expect(read(changed)).toBeNull();
    }
  });

  it("hold no more packed text than may be read at once", () => {
    // Unpacks to 60,008 bytes. The 17 items that are kept make 1,020,136 bytes together; an
    // eighteenth would make 1,080,144. The items of a frame draw on one allowance, and those it no
    // longer covers are left out while the frame itself is still read.
    const body = zlibSync(utf8(`{"a":"${"x".repeat(60_000)}"}`));
    const doc = encodeBits(OWN_TABLE.types, "Item", ["doc", { body }]);
    expect(decodeFrame(encodeFrame(head, Array(255).fill(doc)), OWN_TABLE)?.items).toHaveLength(17);
  });

  it("are read by any table that another device can make up", () => {
    const random = new SeededRandom(9);
    const rows = [...OWN_TABLE.types];
    const kinds = rows.map(([, type]) => type) as [WireType];
    const made = encodeFrame(head, [item("pos", pos), item("lnk", { have: 1, need: 2, reach: 1, use: [] })]);
    let tables = 0;
    for (let i = 0; i < 400; i += 1) {
      // Some types become others, so that items hold what their readers never expect.
      const changed = rows.map(([name, type]) => [name, random.chance(0.05) ? random.pick(kinds) : type] as const);
      // Goes through JSON text and `readTable`, so that only tables which pass its checks reach
      // the decoder; the others are skipped.
      const types = readTable(JSON.stringify(changed));
      if (!types) continue;
      tables += 1;
      const table = tableOf("00".repeat(8), types);
      // No result is compared: the test fails if a call throws.
      for (const bytes of [made, random.bytes(200), new Uint8Array(200)]) decodeFrame(bytes, table);
    }
    // Makes sure that enough altered tables got past `readTable` for the loop to have tested
    // something.
    expect(tables).toBeGreaterThan(100);
  });
});
