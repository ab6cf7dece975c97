// Values written and read by a schema table, in the unaligned packed encoding of ASN.1 (ITU-T X.691).
import { joinedBytes } from "../../../bytes.ts";
import { isRecord, type JsonRecord } from "../../../json.ts";
import { BitReader, BitWriter, widthOf } from "./perBits.ts";
import { type WireBits, type WireField, WireRange, type WireType, type WireTypes } from "./wireType.ts";

/** A few octets may claim to hold billions of values. A full frame has under 400,000. */
export const DECODED_MAX = 1_000_000;
/** A value takes a bit at least, and few names lead to it. The densest frame of today's tables has under 4. */
export const VALUES_PER_OCTET = 32;

/** Lengths from here on are written in pieces of up to four times as much. */
const FRAGMENT = 16_384;
const FRAGMENTS_MAX = 4;
/** A whole number that no range bounds has at most so many. */
const NUMBER_OCTETS = 6;
/** Small lengths and indexes take six bits. */
const SMALL = 64;

type Of<Kind extends WireType["t"]> = Extract<WireType, { readonly t: Kind }>;
type SizeRange = { readonly lb: number; readonly ub: number };

const EMPTY = new Uint8Array(0);

/** A record is an object, a choice a pair of an alternative's name and its value. */
export function encodeBits(types: WireTypes, name: string, value: unknown): WireBits {
  const writer = new BitWriter();
  put(writer, types, typeNamed(types, name), value);
  return writer.finish();
}

/** How many values may still be read. An octet of a text that was packed counts as one. */
export interface Allowance {
  valuesLeft: number;
}

export const newAllowance = (valuesLeft = DECODED_MAX): Allowance => ({ valuesLeft });

/** The value at the start of the octets; what follows it is passed over. Whoever reads many at once gives them one allowance. */
export function decode(types: WireTypes, name: string, octets: Uint8Array, allowance = newAllowance()): unknown {
  const run: Decoding = { types, valuesLeft: allowance.valuesLeft };
  try {
    return get(run, new BitReader(octets), typeNamed(types, name));
  } finally {
    allowance.valuesLeft = run.valuesLeft;
  }
}

function typeNamed(types: WireTypes, name: string): WireType {
  const type = types.get(name);
  if (!type) throw new WireRange(`no type ${name}`);
  return type;
}

// ---- writing

function put(writer: BitWriter, types: WireTypes, type: WireType, value: unknown): void {
  switch (type.t) {
    case "ref":
      put(writer, types, typeNamed(types, type.name), value);
      break;
    case "int":
      putInteger(writer, type, value);
      break;
    case "bool":
      if (typeof value !== "boolean") throw new WireRange("not a boolean");
      writer.put(value ? 1 : 0, 1);
      break;
    case "octets":
      if (!(value instanceof Uint8Array)) throw new WireRange("not octets");
      putCount(writer, type, value.length);
      writer.putBits(value, value.length * 8);
      break;
    case "seqOf":
      if (!Array.isArray(value)) throw new WireRange("not a list");
      putCount(writer, type, value.length);
      for (const item of value) put(writer, types, type.of, item);
      break;
    case "seq":
      putRecord(writer, types, type, value);
      break;
    case "choice":
      if (isEncoded(value)) writer.putBits(value.bytes, value.bits);
      else putChoice(writer, types, type, value);
  }
}

function putInteger(writer: BitWriter, { lb, ub, ext }: Of<"int">, value: unknown): void {
  if (!isWhole(value)) throw new WireRange(`not an integer: ${value}`);
  const inside = value >= lb && value <= ub;
  if (ext) writer.put(inside ? 0 : 1, 1);
  if (inside) writer.put(value - lb, widthOf(ub - lb + 1));
  else if (ext) putUnconstrained(writer, value);
  else throw new WireRange(`${value} outside ${lb}..${ub}`);
}

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value);

function putRecord(writer: BitWriter, types: WireTypes, { root, ext, add }: Of<"seq">, value: unknown): void {
  if (!isRecord(value) || value instanceof Uint8Array) throw new WireRange("not a record");
  const added = add.map(({ fields }) => fields.some(([name]) => value[name] !== undefined));
  const extended = added.includes(true);
  if (ext) writer.put(extended ? 1 : 0, 1);
  putFields(writer, types, root, value);
  if (!extended) return;
  putSmallLength(writer, add.length);
  for (const present of added) writer.put(present ? 1 : 0, 1);
  add.forEach(({ group, fields }, i) => {
    const [single] = fields;
    if (!added[i] || !single) return;
    if (group) putOpen(writer, (inner) => putFields(inner, types, fields, value));
    else putOpen(writer, (inner) => put(inner, types, single[1], value[single[0]]));
  });
}

/** Which of the optional fields are there, then all that are. */
function putFields(writer: BitWriter, types: WireTypes, fields: readonly WireField[], value: JsonRecord): void {
  for (const [name, , optional] of fields) {
    const present = value[name] !== undefined;
    if (optional) writer.put(present ? 1 : 0, 1);
    else if (!present) throw new WireRange(`${name} missing`);
  }
  for (const [name, type] of fields) if (value[name] !== undefined) put(writer, types, type, value[name]);
}

function putChoice(writer: BitWriter, types: WireTypes, { root, ext, add }: Of<"choice">, value: unknown): void {
  if (!Array.isArray(value) || typeof value[0] !== "string") throw new WireRange("not a choice");
  const [name, chosen] = value;
  const known = root.findIndex(([one]) => one === name);
  const [, type] = root[known] ?? [];
  if (type) {
    if (ext) writer.put(0, 1);
    writer.put(known, widthOf(root.length));
    put(writer, types, type, chosen);
    return;
  }
  const later = add.findIndex(([one]) => one === name);
  const [, addedType] = add[later] ?? [];
  if (!addedType) throw new WireRange(`no alternative ${name}`);
  writer.put(1, 1);
  putSmall(writer, later);
  putOpen(writer, (inner) => put(inner, types, addedType, chosen));
}

/** A choice may be given as the bits that it was encoded to before. */
const isEncoded = (value: unknown): value is WireBits => isRecord(value) && value.bytes instanceof Uint8Array;

function putCount(writer: BitWriter, { lb, ub }: SizeRange, count: number): void {
  if (count < lb || count > ub) throw new WireRange(`size ${count} outside ${lb}..${ub}`);
  writer.put(count - lb, widthOf(ub - lb + 1));
}

/** Any length. `part` writes what is counted, piece by piece. */
function putLength(writer: BitWriter, count: number, part: (from: number, count: number) => void): void {
  let from = 0;
  while (count - from >= FRAGMENT) {
    const fragments = Math.min(FRAGMENTS_MAX, Math.floor((count - from) / FRAGMENT));
    writer.put(0b1100_0000 + fragments, 8);
    part(from, fragments * FRAGMENT);
    from += fragments * FRAGMENT;
  }
  const rest = count - from;
  if (rest < 128) writer.put(rest, 8);
  else writer.put(0x8000 + rest, 16);
  part(from, rest);
}

const uncounted = () => undefined;

function putSmallLength(writer: BitWriter, count: number): void {
  writer.put(count <= SMALL ? 0 : 1, 1);
  if (count <= SMALL) writer.put(count - 1, 6);
  else putLength(writer, count, uncounted);
}

function putSmall(writer: BitWriter, value: number): void {
  const octets = Math.ceil(widthOf(value + 1) / 8);
  writer.put(value < SMALL ? 0 : 1, 1);
  if (value >= SMALL) writer.put(octets, 8);
  writer.put(value, value < SMALL ? 6 : octets * 8);
}

function putUnconstrained(writer: BitWriter, value: number): void {
  let octets = 1;
  while (value < -(2 ** (octets * 8 - 1)) || value >= 2 ** (octets * 8 - 1)) octets += 1;
  if (octets > NUMBER_OCTETS) throw new WireRange(`${value} beyond 48 bits`);
  writer.put(octets, 8);
  writer.put(value < 0 ? value + 2 ** (octets * 8) : value, octets * 8);
}

/** A value that a reader can pass over without knowing its type: in octets of its own, with their number in front. */
function putOpen(writer: BitWriter, write: (inner: BitWriter) => void): void {
  const inner = new BitWriter();
  write(inner);
  if (inner.bits === 0) inner.put(0, 8);
  const { bytes } = inner.finish();
  putLength(writer, bytes.length, (from, count) => writer.putBits(bytes.subarray(from, from + count), count * 8));
}

// ---- reading

interface Decoding {
  readonly types: WireTypes;
  valuesLeft: number;
}

function get(run: Decoding, reader: BitReader, type: WireType): unknown {
  // A name counts as well: a table may lead through dozens of them to each value.
  run.valuesLeft -= 1;
  if (run.valuesLeft < 0) throw new WireRange("too many values");
  switch (type.t) {
    case "ref":
      return get(run, reader, typeNamed(run.types, type.name));
    case "int":
      return getInteger(reader, type);
    case "bool":
      return reader.get(1) === 1;
    case "octets": {
      const count = getCount(reader, type);
      return count === 0 ? EMPTY : reader.octets(count);
    }
    case "seqOf": {
      const list: unknown[] = [];
      for (let left = getCount(reader, type); left > 0; left -= 1) list.push(get(run, reader, type.of));
      return list;
    }
    case "seq":
      return getRecord(run, reader, type);
    case "choice":
      return getChoice(run, reader, type);
  }
}

function getInteger(reader: BitReader, { lb, ub, ext }: Of<"int">): number {
  if (ext && reader.get(1) === 1) return getUnconstrained(reader);
  const value = lb + reader.get(widthOf(ub - lb + 1));
  if (value > ub) throw new WireRange(`${value} above ${ub}`);
  return value;
}

function getRecord(run: Decoding, reader: BitReader, { root, ext, add }: Of<"seq">): JsonRecord {
  const record: Record<string, unknown> = {};
  const extended = ext && reader.get(1) === 1;
  getFields(run, reader, root, record);
  if (!extended) return record;
  const present: boolean[] = [];
  for (let left = getSmallLength(reader); left > 0; left -= 1) present.push(reader.get(1) === 1);
  present.forEach((isThere, i) => {
    if (!isThere) return;
    const inner = new BitReader(getOpen(reader));
    const { group, fields } = add[i] ?? { group: true, fields: [] };
    const [single] = fields;
    if (group) getFields(run, inner, fields, record);
    else if (single) record[single[0]] = get(run, inner, single[1]);
  });
  return record;
}

function getFields(
  run: Decoding,
  reader: BitReader,
  fields: readonly WireField[],
  record: Record<string, unknown>,
): void {
  const present = fields.map(([, , optional]) => !optional || reader.get(1) === 1);
  fields.forEach(([name, type], i) => {
    if (present[i]) record[name] = get(run, reader, type);
  });
}

/** "?" in the place of an alternative that the table does not list. */
function getChoice(run: Decoding, reader: BitReader, { root, ext, add }: Of<"choice">): readonly [string, unknown] {
  if (ext && reader.get(1) === 1) {
    const later = add[getSmall(reader)];
    const octets = getOpen(reader);
    return later ? [later[0], get(run, new BitReader(octets), later[1])] : ["?", undefined];
  }
  const known = root[reader.get(widthOf(root.length))];
  if (!known) throw new WireRange("no such alternative");
  return [known[0], get(run, reader, known[1])];
}

function getCount(reader: BitReader, { lb, ub }: SizeRange): number {
  const count = lb + reader.get(widthOf(ub - lb + 1));
  if (count > ub) throw new WireRange("size out of range");
  return count;
}

function getLength(reader: BitReader, part: (count: number) => void): void {
  while (reader.get(1) === 1) {
    if (reader.get(1) === 0) {
      part(reader.get(14));
      return;
    }
    const fragments = reader.get(6);
    if (fragments < 1 || fragments > FRAGMENTS_MAX) throw new WireRange("bad fragment");
    part(fragments * FRAGMENT);
  }
  part(reader.get(7));
}

function getSmallLength(reader: BitReader): number {
  if (reader.get(1) === 0) return reader.get(6) + 1;
  let sum = 0;
  getLength(reader, (count) => {
    sum += count;
  });
  return sum;
}

function getSmall(reader: BitReader): number {
  return reader.get(1) === 0 ? reader.get(6) : reader.get(getNumberOctets(reader, "too large") * 8);
}

/** Any number of octets is taken, not only the least that hold the value. */
function getUnconstrained(reader: BitReader): number {
  const bits = getNumberOctets(reader, "integer too large") * 8;
  if (bits === 0) throw new WireRange("integer too large");
  const value = reader.get(bits);
  return value >= 2 ** (bits - 1) ? value - 2 ** bits : value;
}

function getNumberOctets(reader: BitReader, refusal: string): number {
  let octets = 0;
  getLength(reader, (count) => {
    if (count > NUMBER_OCTETS) throw new WireRange(refusal);
    octets = count;
  });
  return octets;
}

function getOpen(reader: BitReader): Uint8Array {
  const pieces: Uint8Array[] = [];
  getLength(reader, (count) => pieces.push(reader.octets(count)));
  const [only] = pieces;
  return pieces.length === 1 && only ? only : joinedBytes(pieces);
}
