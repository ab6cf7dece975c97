// What crew devices say to each other, item by item: the compact form of those sent often, and JSON for all others.
import { zlibSync } from "fflate";
import { fromUtf8, hex, unhex, utf8 } from "../../../bytes.ts";
import { inflate } from "../../../inflate.ts";
import { isRecord, type JsonRecord, listOf, parseSentJson, recordsOf } from "../../../json.ts";
import { aisPayloadOf, aisSymbolsOf } from "../../../nmea/ais/sixBit.ts";
import { clamp, finiteOrNull, isFiniteNumber } from "../../../numbers.ts";
import { FWD_LAG_MAX, type ItemBodies, type ItemKind } from "./crewItem.ts";
import { E7, MILLI, relativeTime, scaled, uncertaintyBound, unscaled } from "./fixedPoint.ts";
import { histFromWire, histToWire } from "./historyItem.ts";
import { instFromWire, instToWire } from "./instrumentItem.ts";
import { type Allowance, encodeBits, newAllowance } from "./perCodec.ts";
import { OWN_TABLE } from "./schemaTable.ts";
import { type WireBits, WireRange, type WireTypes } from "./wireType.ts";

/** Bytes of the JSON text of one item. */
const TEXT_MAX = 65_535;

/**
 * Lower case only, since `hex` writes lower case and another spelling would not come back as it
 * was sent.
 */
const SCHEMA_ID = /^[0-9a-f]{8}$/;
/**
 * Six octets once packed.
 */
const MEMBER_ID = /^[0-9a-f]{12}$/;

/** `stamp`: of the frame, from which all times in it count. */
interface CompactForm<Kind extends ItemKind> {
  /** Its name among the alternatives of a schema table. */
  readonly alternative: string;
  /** Nothing, or `WireRange`, for a body that goes as JSON instead. */
  to(body: ItemBodies[Kind], stamp: number, types: WireTypes): unknown;
  /** Nothing for what is none. The value may have been written by a table that this build never saw. */
  from(value: JsonRecord, stamp: number, types: WireTypes, allowance: Allowance): JsonRecord | undefined;
}

/**
 * The kinds that must have an entry in `ITEMS`, which its mapped type enforces. A kind not named
 * here goes as JSON.
 */
type CompactKind =
  "doc" | "pos" | "inst" | "hist" | "clock-query" | "clock-reply" | "ais" | "fwd" | "wire-want" | "wire-table" | "lnk";

/**
 * `to` and `from` of one entry must mirror each other: what `to` drops or rounds is lost for the
 * receiver. Limits that `to` does not check itself are left to `encodeBits`, whose `WireRange`
 * leads to JSON just as `undefined` does.
 */
export const ITEMS: { readonly [Kind in CompactKind]: CompactForm<Kind> } = {
  doc: {
    alternative: "doc",
    to: (body) => {
      // Measured before compression, because the receiver inflates no more than `TEXT_MAX` bytes
      // and could not read a longer text.
      const text = utf8(JSON.stringify(body));
      return text.length > TEXT_MAX ? undefined : { body: zlibSync(text) };
    },
    from: ({ body }, _stamp, _types, allowance) => {
      // Some octets may hold a thousand times as many, and a frame has room for hundreds of such texts.
      if (allowance.valuesLeft <= 0) throw new WireRange("too many values");
      const text = inflate(octets(body), TEXT_MAX);
      // Charged after inflating, by the real length. The last text may take the count below zero,
      // and the next one is then refused before any work is done.
      allowance.valuesLeft -= text.length;
      return jsonRecord(text);
    },
  },
  pos: {
    alternative: "pos",
    // Only place, time and uncertainty are required here; accuracy, speed and course may be null.
    // A time of `stamp + 0.25` with an uncertainty of 8 travels as 0 and 9.
    to: ({ lat, lon, acc, sog, cog, observedAt, uncertaintyMs }, stamp) =>
      [lat, lon, observedAt, uncertaintyMs].every(isFiniteNumber)
        ? {
            lat: scaled(lat, E7),
            lon: scaled(lon, E7),
            at: relativeTime(observedAt, stamp),
            unc: uncertaintyBound(uncertaintyMs, observedAt),
            accMm: scaled(acc, MILLI),
            sogMms: scaled(sog, MILLI),
            cogMdeg: scaled(cog, MILLI),
          }
        : undefined,
    // A field that was left out reads as undefined, and `?? null` restores the null that the body
    // had. An `at` of -1200 with the stamp 1,750,000,000,000 gives 1,749,999,998,800.
    from: ({ lat, lon, at, unc, accMm, sogMms, cogMdeg }, stamp) => ({
      lat: unscaled(lat, E7),
      lon: unscaled(lon, E7),
      acc: unscaled(accMm, MILLI) ?? null,
      sog: unscaled(sogMms, MILLI) ?? null,
      cog: unscaled(cogMdeg, MILLI) ?? null,
      observedAt: stamp + Number(at),
      uncertaintyMs: unc,
    }),
  },
  inst: { alternative: "inst", to: instToWire, from: instFromWire },
  hist: {
    alternative: "hist",
    to: ({ b }, _stamp, types) => (typeof b === "string" ? histToWire(b, types) : undefined),
    // Null means that no text could be made of the value; turned into `undefined`, it makes
    // `itemFromWire` drop the item.
    from: (value) => {
      const b = histFromWire(value);
      return b === null ? undefined : { b };
    },
  },
  "clock-query": {
    alternative: "clockQuery",
    // The length is not checked here: an id too long for the table makes `encodeBits` throw, and
    // the item goes as JSON.
    to: ({ id }) => (typeof id === "string" ? { id: utf8(id) } : undefined),
    from: ({ id }) => ({ id: fromUtf8(octets(id)) }),
  },
  "clock-reply": {
    alternative: "clockReply",
    to: ({ id, gpsTime, uncertaintyMs }, stamp) =>
      typeof id === "string" && isFiniteNumber(gpsTime) && isFiniteNumber(uncertaintyMs)
        ? { id: utf8(id), gps: relativeTime(gpsTime, stamp), unc: uncertaintyBound(uncertaintyMs, gpsTime) }
        : undefined,
    from: ({ id, gps, unc }, stamp) => ({
      id: fromUtf8(octets(id)),
      gpsTime: stamp + Number(gps),
      uncertaintyMs: unc,
    }),
  },
  ais: {
    alternative: "ais",
    to: ({ m, o }, stamp) => {
      if (!Array.isArray(m)) return undefined;
      // One message that throws `WireRange`, say for a channel of two characters, sends the whole
      // item as JSON, not just that message.
      const messages = m.map(({ t, u, o: vdo, c, f, p }) => ({
        ...timed(t, u, stamp),
        vdo,
        channel: channelCode(c),
        fill: f,
        payload: aisSymbolsOf(p),
      }));
      const own = o?.map(({ t, u, i }) => ({ ...timed(t, u, stamp), mmsi: i }));
      // An empty list is left out like a missing one, so `{ m: [], o: [] }` arrives as `{ m: []
      // }`.
      return { messages, own: own?.length ? own : undefined };
    },
    // Channel 0 becomes the empty text again and 66 becomes "B". `o` is added only if it was sent,
    // so the key is absent rather than undefined.
    from: ({ messages, own }, stamp) => ({
      m: recordsOf(messages).map(({ at, unc, vdo, channel, fill, payload }) => ({
        t: stamp + Number(at),
        u: unc,
        o: vdo,
        c: channel === 0 ? "" : String.fromCharCode(Number(channel)),
        f: fill,
        p: aisPayloadOf(listOf(payload).map(Number)),
      })),
      ...(own !== undefined && {
        o: recordsOf(own).map(({ at, unc, mmsi }) => ({ t: stamp + Number(at), u: unc, i: mmsi })),
      }),
    }),
  },
  fwd: {
    alternative: "fwd",
    // A lag that is no finite number counts as 0, and one out of range is cut to the nearest
    // bound, so it never forces the frame into JSON.
    to: ({ f, lag }) =>
      f instanceof Uint8Array
        ? { frame: f, lagMs: Math.round(clamp(finiteOrNull(lag) ?? 0, 0, FWD_LAG_MAX)) }
        : undefined,
    from: ({ frame, lagMs }) => ({ f: octets(frame), lag: lagMs }),
  },
  "wire-want": {
    alternative: "wireWant",
    to: ({ id }) => (SCHEMA_ID.test(id) ? { id: unhex(id) } : undefined),
    from: ({ id }) => ({ id: hex(octets(id)) }),
  },
  "wire-table": {
    alternative: "wireTable",
    // Only the id is checked here; the part numbers and the text pass as they are, and the table's
    // bounds apply to them in `encodeBits`.
    to: ({ id, part, parts, text }) => (SCHEMA_ID.test(id) ? { id: unhex(id), part, parts, text } : undefined),
    from: ({ id, part, parts, text }) => ({ id: hex(octets(id)), part, parts, text }),
  },
  lnk: {
    alternative: "lnk",
    // A single member of another shape sends the whole list as JSON. The pairs become records for
    // the wire, and `from` turns them back into pairs.
    to: ({ have, need, reach, use }) =>
      Array.isArray(use) && use.every(([member]) => MEMBER_ID.test(member))
        ? { have, need, reach, use: use.map(([member, groups]) => ({ member: unhex(member), groups })) }
        : undefined,
    from: ({ have, need, reach, use }) => ({
      have,
      need,
      reach,
      use: recordsOf(use).map(({ member, groups }) => [hex(octets(member)), groups]),
    }),
  },
};

/**
 * The way back starts from the alternative's name, which can differ from the kind: "clockQuery"
 * leads to "clock-query". Being a `Map`, it finds nothing for names such as "constructor" that a
 * plain object would inherit.
 */
const BY_ALTERNATIVE = new Map(
  Object.entries(ITEMS).map(([kind, form]) => [form.alternative, { kind, from: form.from }]),
);

/** An item for a frame with that stamp, or null when it does not fit or is none: a heartbeat is the frame itself. */
export function encodeItem<Kind extends ItemKind>(
  kind: Kind,
  body: ItemBodies[Kind],
  stamp: number,
  table = OWN_TABLE,
): WireBits | null {
  if (kind === "hb") return null;
  // The cast widens the lookup to all kinds, so that one without a compact form gives `undefined`
  // instead of a type error.
  const form = (ITEMS as { readonly [Any in ItemKind]?: CompactForm<Any> })[kind];
  const compact =
    form &&
    nullBeyondRange(() => {
      // The receiver's table is passed on, as it may lack what the own one has; what it cannot
      // express then falls back to JSON.
      const value = form.to(body, stamp, table.types);
      return value === undefined ? null : encodeBits(table.types, "Item", [form.alternative, value]);
    });
  // Reached with null when there is no form, when the form declines, or when a value is out of
  // range. JSON has limits of its own, so the result may still be null.
  return compact ?? jsonItem(kind, body, table);
}

export function jsonItem(kind: string, body: unknown, table = OWN_TABLE): WireBits | null {
  // `JSON.stringify` gives `undefined`, not a text, for a body that is `undefined` or a function.
  const text = JSON.stringify(body);
  if (text === undefined) return null;
  return nullBeyondRange(() => encodeBits(table.types, "Item", ["json", { kind: utf8(kind), body: utf8(text) }]));
}

/**
 * Turns only `WireRange` into null. Other errors are thrown on, so that a programming error does
 * not pass for a body that merely does not fit.
 */
function nullBeyondRange(encode: () => WireBits | null): WireBits | null {
  try {
    return encode();
  } catch (error) {
    if (error instanceof WireRange) return null;
    throw error;
  }
}

/** An item as it came, or null for one that this build does not know or cannot read. */
export function itemFromWire(
  item: unknown,
  stamp: number,
  types: WireTypes,
  allowance = newAllowance(),
): { readonly kind: string; readonly body: unknown } | null {
  const [alternative, value] = listOf(item);
  // Everything that depends on the received value lies inside, so a broken item costs only itself
  // and the others of its frame can still be read.
  try {
    if (alternative === "json" && isRecord(value)) {
      const body = jsonRecord(octets(value.body));
      return body ? { kind: fromUtf8(octets(value.kind)), body } : null;
    }
    const form = BY_ALTERNATIVE.get(String(alternative));
    // The cast checks nothing. For a pair without a value, `from` throws when it takes the value
    // apart, and the `catch` below makes that null.
    const body = form?.from(value as JsonRecord, stamp, types, allowance);
    return form && body ? { kind: form.kind, body } : null;
  } catch {
    return null;
  }
}

/**
 * A list or a bare number is valid JSON but no body, so it gives `undefined` too.
 */
function jsonRecord(text: Uint8Array): JsonRecord | undefined {
  const value = parseSentJson(fromUtf8(text));
  return isRecord(value) ? value : undefined;
}

/**
 * Throwing here spares each `from` a check of its own; `itemFromWire` catches it.
 */
function octets(value: unknown): Uint8Array {
  if (!(value instanceof Uint8Array)) throw new WireRange("not octets");
  return value;
}

/** Throws `WireRange` for a time that is none. */
function timed(time: number, uncertaintyMs: number, stamp: number) {
  return { at: relativeTime(time, stamp), unc: uncertaintyBound(uncertaintyMs, time) };
}

/** 0: no channel is known. */
function channelCode(channel: string): number {
  // Only one character code travels, so a longer name would be cut without notice. The throw sends
  // the item as JSON, which keeps it whole.
  if (channel.length > 1) throw new WireRange("no channel");
  return channel === "" ? 0 : channel.charCodeAt(0);
}
