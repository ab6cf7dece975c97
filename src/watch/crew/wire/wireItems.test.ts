/*
 * Sends item bodies through `encodeItem`, `decode` and `itemFromWire` and compares what comes out
 * with what went in. Most cases also check which alternative carried the item, since a body that
 * fails its compact form still arrives, as JSON. The last part skips the encoder and hands
 * `itemFromWire` damaged values directly.
 */
import { zlibSync } from "fflate";
import { describe, expect, it } from "vitest";
import type { AttitudeReading } from "../../../nmea/reading.ts";
import { KNOT_MPS } from "../../../units.ts";
import type { AisItemBody } from "../../ais/aisItem.ts";
import type { DocPayload } from "../document/crewRecord.ts";
import { FWD_LAG_MAX, type InstrumentsBody, type ItemBodies, type ItemKind, type Shared } from "./crewItem.ts";
import { decode, encodeBits } from "./perCodec.ts";
import { OWN_TABLE, WIRE_PAST } from "./schemaTable.ts";
import { encodeItem, itemFromWire } from "./wireItems.ts";
import type { WireType } from "./wireType.ts";

/**
 * Times in the fixtures are written as offsets from this stamp, because the compact forms carry
 * them relative to it.
 */
const STAMP = 1_750_000_000_000;
const OWN = OWN_TABLE.types;

/** Under which alternative an item travels, and what comes out of it. */
function travelled<Kind extends ItemKind>(kind: Kind, body: ItemBodies[Kind], table = OWN_TABLE) {
  // Encoding and decoding must use the same table, or the bits would be read by other rules than
  // they were written by.
  const encoded = encodeItem(kind, body, STAMP, table);
  if (!encoded) return null;
  const item = decode(table.types, "Item", encoded.bytes);
  // `as` is taken from the decoded pair, because `itemFromWire` gives the same kind and body for
  // the JSON and the compact form and so hides which was used.
  return { as: Array.isArray(item) ? item[0] : null, item: itemFromWire(item, STAMP, table.types) };
}

/**
 * The seven decimals of `lat` must survive the scaling exactly, and the null `cog` must come back
 * as null and not be missing.
 */
const pos = { lat: 54.1234567, lon: -9.5, acc: 3.5, sog: 0.25, cog: null, observedAt: STAMP - 1200, uncertaintyMs: 8 };
const origin = { observedAt: STAMP - 250, uncertaintyMs: 12, source: "DBT", talker: "SD" };
/**
 * Twelve lower-case hexadecimal digits, the only shape of member that the compact "lnk" accepts.
 */
const mate = "0123456789ab";

const instruments: InstrumentsBody = {
  readings: {
    depth: { ...origin, depthBelowTransducerM: 4.31, offsetM: -0.4, reference: "keel" },
    heading: { ...origin, source: "HDG", magneticDeg: 271.5, variationDeg: -2.25 },
    apparentWind: { ...origin, source: "MWV", angleDeg: 40, speedKt: 12, speedMps: 12 * KNOT_MPS },
    trueWindDirection: {
      ...origin,
      source: "MWD",
      directionTrueDeg: 230,
      speedKt: 9,
      speedMps: 9 * KNOT_MPS,
      headingReference: "cog",
      gpsReference: "boat",
    },
    pressure: { ...origin, source: "BARO", talker: "", hpa: 1013.25 },
    position: { ...origin, source: "RMC", lat: 54.1, lon: -9.25, hdop: 0.9, errorM: 2.5 },
  },
  attitudeHistory: [{ ...origin, source: "XDR", heelDeg: 4.5, trimDeg: -1 }] as Shared<AttitudeReading>[],
};

/**
 * Covers both kinds of channel: "B" travels as its character code 66, and the empty one as 0.
 */
const ais: AisItemBody = {
  m: [
    { t: STAMP - 900, u: 3, o: false, c: "B", f: 2, p: "13u?etPv2;0n:dDPwUM1U1Cb069D" },
    { t: STAMP - 100, u: 3, o: true, c: "", f: 0, p: "0W`w" },
  ],
  o: [{ t: STAMP, u: 0, i: 235_009_812 }],
};

describe("items come out as they went in, in their compact form", () => {
  // The history is sent without `time` and is expected back with one equal to `observedAt`, so
  // this is the expected result and not the input.
  const history = instruments.attitudeHistory.map((reading) => ({ ...reading, time: reading.observedAt }));
  const digest: DocPayload = { kind: "digest", d: "Öl" };
  // Each row holds kind, body, expected alternative and, only where it differs from the input, the
  // expected body. An empty `o` is dropped, and a lag of -5 becomes 0 while one of 20,000,000 is
  // cut to `FWD_LAG_MAX`.
  it.each<[ItemKind, unknown, string, unknown?]>([
    ["doc", digest, "doc"],
    ["pos", pos, "pos"],
    ["inst", instruments, "inst", { ...instruments, attitudeHistory: history }],
    ["clock-query", { id: "0a1b2c3d4e5f" }, "clockQuery"],
    ["clock-reply", { id: "0a1b", gpsTime: STAMP + 37_000, uncertaintyMs: 40 }, "clockReply"],
    ["ais", ais, "ais"],
    ["ais", { m: [] }, "ais"],
    ["ais", { m: [], o: [] }, "ais", { m: [] }],
    ["fwd", { f: Uint8Array.of(1, 2, 255), lag: 250 }, "fwd"],
    ["fwd", { f: Uint8Array.of(1), lag: -5 }, "fwd", { f: Uint8Array.of(1), lag: 0 }],
    ["fwd", { f: Uint8Array.of(1), lag: 20_000_000 }, "fwd", { f: Uint8Array.of(1), lag: FWD_LAG_MAX }],
    ["wire-want", { id: "49ad737d" }, "wireWant"],
    ["wire-table", { id: "49ad737d", part: 1, parts: 3, text: Uint8Array.of(91) }, "wireTable"],
    ["lnk", { have: 1023, need: 0, reach: 2, use: [[mate, 4097]] }, "lnk"],
    // Times may lie further from the stamp than usual, with a larger error.
    ["pos", { ...pos, observedAt: STAMP - 90_000, uncertaintyMs: 5000 }, "pos"],
    // A time between two milliseconds is rounded, and its error grows by as much.
    ["pos", { ...pos, observedAt: STAMP + 0.25 }, "pos", { ...pos, observedAt: STAMP, uncertaintyMs: 9 }],
  ])("%s %j", (kind, body, as, back = body) => {
    expect(travelled(kind, body as never)).toEqual({ as, item: { kind, body: back } });
  });
});

describe("what the compact form cannot hold goes as JSON", () => {
  // Without its uncertainty the position fails the check for finite numbers in `to`, which then
  // gives nothing.
  const { uncertaintyMs: _, ...undated } = pos;
  const strange = { readings: { depth: { ...origin, source: "ZZZ" } }, attitudeHistory: [] };
  // "raise" has no entry in `ITEMS`, so it goes as JSON whatever its body holds.
  const silent = { id: "press", age: 12 };
  // The bodies fail at different points: some are turned down by `to` itself, others, like the id
  // of 64 characters, only when the bits are written. The upper-case id must go as JSON because
  // `hex` would give it back in lower case.
  it.each<[ItemKind, unknown]>([
    ["pos", undated],
    ["pos", { ...pos, sog: -1 }],
    ["inst", strange],
    ["ais", { m: [{ ...ais.m[0], p: "13u?etPv2;0n:dDPwUM1U1Cb069D\n" }] }],
    ["clock-query", { id: "x".repeat(64) }],
    ["wire-want", { id: "49AD737D" }],
    ["lnk", { have: 0, need: 0, reach: 0, use: [["mate", 1]] }],
    ["raise", silent],
  ])("%s %j", (kind, body) => {
    expect(travelled(kind, body as never)).toEqual({ as: "json", item: { kind, body } });
  });

  it("also what an older table lacks", () => {
    const { readings } = instruments;
    const body = { readings: { pressure: readings.pressure }, attitudeHistory: [] } as unknown as InstrumentsBody;
    // The table decides, not only the body: the same pressure reading goes in compact form with
    // the own table.
    expect(travelled("inst", body, WIRE_PAST[0])).toEqual({ as: "json", item: { kind: "inst", body } });
  });
});

it("leaves out a reading that does not say when it was", () => {
  const { observedAt: _, ...undated } = origin;
  const readings = { depth: undated, stw: { ...origin, source: "VHW", speedKt: 1 } } as never;
  const { item } = travelled("inst", { readings, attitudeHistory: [] }) ?? {};
  // Only part of the body is compared, so that the dated reading is shown to survive while the
  // undated one beside it is lost.
  expect(item?.body).toMatchObject({ readings: { stw: { speedKt: 1 } } });
  expect(item?.body).not.toHaveProperty("readings.depth");
});

it("sends nothing for a heartbeat, nor for what is too long", () => {
  expect(encodeItem("hb", null, STAMP)).toBeNull();
  // The wrapping `{"b":""}` takes 8 bytes, so the text has 65,536, one more than an item may have.
  // "chat" has no compact form to fall back on.
  expect(encodeItem("chat", { b: "x".repeat(65_528) }, STAMP)).toBeNull();
  // The text would compress to very little, but its length counts before compression, and the JSON
  // form then refuses it as well.
  expect(encodeItem("doc", { kind: "digest", d: "x".repeat(65_536) }, STAMP)).toBeNull();
});

describe("the track history's texts", () => {
  const r = "00112233445566778899aabbccddeeff";
  // A multiple of 600,000. The compact form takes such starts, while `start + 1` below has to go
  // as plain text.
  const start = 600_000 * 2_900_000;
  it.each([
    [
      "days",
      `{"t":"S","r":"${r}","i":0,"n":1,"w":20000,"d":[["ada",20001,5,4294967295],["ben",20002,70000,0],["ada",20003,1,1]]}`,
    ],
    ["chunks", `{"t":"C","b":"","r":"${r}","p":[["ada",20001],["ben",20002,5,6]],"c":[["cy",${start},7,8]]}`],
    ["chunks", `{"t":"C","b":"${r}","r":"${r}","p":[],"c":[]}`],
    ["inventoryAck", `{"t":"A","r":"${r}"}`],
    ["inventoryAck", `{"t":"N","r":"${r}"}`],
    ["want", `{"t":"R","w":[["ada",${start}],["",0]]}`],
    ["chunk", `{"t":"D","s":"ada","nm":"Adas Öl","c":${start},"x":"AAECAw"}`],
    // Anything else, however slight, goes as it is written.
    ["text", `{"r":"${r}","t":"A"}`],
    ["text", `{"t":"A","r":"${r}","x":1}`],
    ["text", `{"t":"A","r":"${r.toUpperCase()}"}`],
    ["text", `{"t":"R","w":[["ada",${start + 1}]]}`],
    ["text", `{"t":"R","w":[["ada",6e5]]}`],
    ["text", '{"t":"R","w":[["ada","0"]]}'],
    ["text", '{"t":"D","s":"ada","nm":"","c":0,"x":"AAECA"}'],
    ["text", '{"t":"constructor"}'],
    ["text", "no JSON"],
  ])("go as %s: %s", (as, b) => {
    // Whichever form was chosen, the text must come back character for character. This is why
    // another order of keys, `6e5` for a number or an extra member rules out the structured forms.
    expect(travelled("hist", { b })?.item).toEqual({ kind: "hist", body: { b } });
    // Decoded a second time to see the form inside "hist", which `travelled` does not report.
    const item = decode(OWN, "Item", encodeItem("hist", { b }, STAMP)?.bytes ?? new Uint8Array());
    expect(item).toEqual(["hist", [as, expect.anything()]]);
  });

  it("never swell beyond what could be sent", () => {
    // Written by a table of its own, in which a row takes no bits and its source 60,000 octets.
    const row: WireType = { t: "seq", root: [["src", { t: "int", lb: 0, ub: 0 }, false]], ext: false, add: [] };
    const source: WireType = { t: "seqOf", lb: 1, ub: 1, of: { t: "octets", lb: 0, ub: 65_535 } };
    // With both bounds equal, the number of rows is fixed at 65,535.
    const wants: WireType = { t: "seqOf", lb: 65_535, ub: 65_535, of: row };
    const type: WireType = {
      t: "seq",
      root: [
        ["source", source, false],
        ["wants", wants, false],
      ],
      ext: false,
      add: [],
    };
    const types = new Map([["Want", type]]);
    // Each row points at source 0, the only one there is.
    const rows = Array.from({ length: 65_535 }, () => ({ src: 0 }));
    // The bytes hold the 40,000 octets once, but written out per row they would come to over 2.6
    // billion characters.
    const { bytes } = encodeBits(types, "Want", { source: [new Uint8Array(40_000).fill(65)], wants: rows });
    expect(itemFromWire(["hist", ["want", decode(types, "Want", bytes)]], STAMP, types)).toBeNull();
  });
});

it("drops alone an item that does not read", () => {
  // Builds the value as `decode` would give it, with the kind "a", so that texts can be tried that
  // `jsonItem` would not write.
  const json = (text: string) => ["json", { kind: Uint8Array.of(97), body: new TextEncoder().encode(text) }];
  // Inflates to 65,543 bytes, 8 more than allowed, from a very short compressed form.
  const swollen = ["doc", { body: zlibSync(new TextEncoder().encode(`{"a":"${"a".repeat(65_535)}"}`)) }];
  // Besides unreadable texts there are a list where a record is needed, nesting 4,000 deep, an
  // unknown alternative, one without its value, and something that is no pair at all.
  const items = [
    json("[]"),
    json("{"),
    json(`{"a":${"[".repeat(4000)}${"]".repeat(4000)}}`),
    swollen,
    ["doc", { body: Uint8Array.of(1, 2, 3) }],
    ["?", undefined],
    ["pos"],
    3,
  ];
  for (const item of items) expect(itemFromWire(item, STAMP, OWN)).toBeNull();
  // A kind that this build has no form for still passes as JSON; the caller has to decide what to
  // do with it.
  expect(itemFromWire(json("{}"), STAMP, OWN)).toEqual({ kind: "a", body: {} });
});
