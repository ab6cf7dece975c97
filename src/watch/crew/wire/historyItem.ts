// Messages of the track history: texts, of which those in a known form travel compactly.
import { b64url, fromUtf8, hex, parseB64url, unhex, utf8 } from "../../../bytes.ts";
import { isRecord, type JsonRecord, listOf, parseJson, recordsOf } from "../../../json.ts";
import { decode, encodeBits } from "./perCodec.ts";
import { type WireBits, WireRange, type WireTypes } from "./wireType.ts";

/** Positions are kept in chunks of ten minutes, which travel as their number. */
const CHUNK_MS = 600_000;
/** Characters. A text that is sent is shorter, but rows that all name one long source could swell without end. */
const NAMES_MAX = 65_535;

const REVISION = /^[0-9a-f]{32}$/;

/** The value of the table's history type: bits where the text has a known form and comes back exactly, else the text. */
export function histToWire(text: string, types: WireTypes): WireBits | readonly ["text", Uint8Array] {
  return compactBits(text, types) ?? ["text", utf8(text)];
}

function compactBits(text: string, types: WireTypes): WireBits | null {
  const message = parseJson(text);
  try {
    const form = isRecord(message) ? FORMS.get(message.t)?.(message) : undefined;
    if (!form) return null;
    const bits = encodeBits(types, "Hist", form);
    return histFromWire(decode(types, "Hist", bits.bytes)) === text ? bits : null;
  } catch (error) {
    if (error instanceof WireRange) return null;
    throw error;
  }
}

// ---- to the wire. What is no whole number or no text there, the codec or the comparison refuses

/** By the message's `t`: what travels of it, as an alternative with its value. */
const FORMS: ReadonlyMap<unknown, (message: JsonRecord) => readonly [alternative: string, value: JsonRecord]> = new Map(
  Object.entries({
    S: ({ r, i, n, w, d }: JsonRecord) => {
      const { source, index } = sources();
      const days = listOf(d).map((row) => {
        const [name, day, count, hash] = listOf(row);
        return { src: index(name), day, count, hash };
      });
      return ["days", { revision: revisionBytes(r), part: i, parts: n, fromDay: w, source, days }];
    },
    C: ({ b, r, p, c }: JsonRecord) => {
      const { source, index } = sources();
      const spans = listOf(p).map((row) => {
        const [name, day, fromMs, toMs] = listOf(row);
        return { src: index(name), day, fromMs, toMs };
      });
      const chunks = listOf(c).map((row) => {
        const [name, start, count, hash] = listOf(row);
        return { src: index(name), start: chunkNumber(start), count, hash };
      });
      const baseline = b === "" ? undefined : revisionBytes(b);
      return ["chunks", { revision: revisionBytes(r), baseline, source, spans, chunks }];
    },
    A: ({ r }: JsonRecord) => ["inventoryAck", { revision: revisionBytes(r), accepted: true }],
    N: ({ r }: JsonRecord) => ["inventoryAck", { revision: revisionBytes(r), accepted: false }],
    R: ({ w }: JsonRecord) => {
      const { source, index } = sources();
      const wants = listOf(w).map((row) => {
        const [name, start] = listOf(row);
        return { src: index(name), start: chunkNumber(start) };
      });
      return ["want", { source, wants }];
    },
    D: ({ s, nm, c, x }: JsonRecord) => {
      const names = { source: utf8(String(s)), name: utf8(String(nm)) };
      return ["chunk", { ...names, start: chunkNumber(c), fixes: parseB64url(x) }];
    },
  } satisfies Record<string, (message: JsonRecord) => readonly [string, JsonRecord]>),
);

/** Each name goes once; the rows refer to it by its place. */
function sources(): { readonly source: Uint8Array[]; readonly index: (name: unknown) => number } {
  const source: Uint8Array[] = [];
  const places = new Map<unknown, number>();
  const index = (name: unknown) => {
    const known = places.get(name);
    if (known !== undefined) return known;
    places.set(name, source.length);
    return source.push(utf8(String(name))) - 1;
  };
  return { source, index };
}

const chunkNumber = (start: unknown): number => Number(start) / CHUNK_MS;

function revisionBytes(revision: unknown): Uint8Array {
  if (typeof revision !== "string" || !REVISION.test(revision)) throw new WireRange("no revision");
  return unhex(revision);
}

// ---- from the wire

/** The text as it was sent; null for a form that this build does not know. Throws for values of another table's making. */
export function histFromWire(value: unknown): string | null {
  const [alternative, form] = listOf(value);
  if (alternative === "text") return fromUtf8(octets(form));
  const message = isRecord(form) ? MESSAGES.get(alternative)?.(form) : undefined;
  return message ? JSON.stringify(message) : null;
}

/** By the alternative's name. The order of the keys is that of the text. */
const MESSAGES: ReadonlyMap<unknown, (form: JsonRecord) => JsonRecord | undefined> = new Map(
  Object.entries({
    days: ({ revision, part, parts, fromDay, source, days }: JsonRecord) => {
      const name = names(source);
      const d = recordsOf(days).map(({ src, day, count, hash }) => [name(src), day, count, hash]);
      return { t: "S", r: revisionText(revision), i: part, n: parts, w: fromDay, d };
    },
    chunks: ({ revision, baseline, source, spans, chunks }: JsonRecord) => {
      const name = names(source);
      const p = recordsOf(spans).map(({ src, day, fromMs, toMs }) =>
        fromMs === undefined || toMs === undefined ? [name(src), day] : [name(src), day, fromMs, toMs],
      );
      const c = recordsOf(chunks).map(({ src, start, count, hash }) => [name(src), chunkStart(start), count, hash]);
      return { t: "C", b: revisionText(baseline) ?? "", r: revisionText(revision), p, c };
    },
    inventoryAck: ({ revision, accepted }: JsonRecord) =>
      revision === undefined ? undefined : { t: accepted === true ? "A" : "N", r: revisionText(revision) },
    want: ({ source, wants }: JsonRecord) => {
      const name = names(source);
      return { t: "R", w: recordsOf(wants).map(({ src, start }) => [name(src), chunkStart(start)]) };
    },
    chunk: ({ source, name, start, fixes }: JsonRecord) => {
      const texts = { s: fromUtf8(octets(source)), nm: fromUtf8(octets(name)) };
      return { t: "D", ...texts, c: chunkStart(start), x: b64url(octets(fixes)) };
    },
  }),
);

function names(source: unknown): (place: unknown) => string {
  const texts = listOf(source).map((name) => fromUtf8(octets(name)));
  let used = 0;
  return (place) => {
    const name = texts[Number(place)];
    used += name?.length ?? 0;
    if (name === undefined || used > NAMES_MAX) throw new WireRange("no such source");
    return name;
  };
}

const chunkStart = (chunk: unknown): number => Number(chunk) * CHUNK_MS;

const revisionText = (revision: unknown): string | undefined =>
  revision === undefined ? undefined : hex(octets(revision));

function octets(value: unknown): Uint8Array {
  if (!(value instanceof Uint8Array)) throw new WireRange("not octets");
  return value;
}
