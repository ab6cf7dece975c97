// A frame as one run of bits: who says it, when and to whom, then its items.
import { hex, unhex } from "../../../bytes.ts";
import { isRecord, listOf } from "../../../json.ts";
import { type FrameHead, WIRE_MAX_ITEMS } from "./crewItem.ts";
import { type Allowance, decode, encodeBits, newAllowance } from "./perCodec.ts";
import { OWN_TABLE, type SchemaTable } from "./schemaTable.ts";
import { itemFromWire } from "./wireItems.ts";
import { type WireBits, WireRange } from "./wireType.ts";

/** `items`: encoded for the stamp of the head, in the same table. Throws `WireRange` for a head or a count that does not fit. */
export function encodeFrame(head: FrameHead, items: readonly WireBits[], table: SchemaTable = OWN_TABLE): Uint8Array {
  if (items.length > WIRE_MAX_ITEMS) throw new WireRange(`${items.length} items in a frame`);
  const { sender, dev, seq, hlc, to } = head;
  const ids = { sender: unhex(sender), dev: unhex(dev), to: to === undefined ? undefined : unhex(to) };
  return encodeBits(table.types, "Frame", { ...ids, seq, hlc, items }).bytes;
}

export interface DecodedFrame {
  readonly head: FrameHead;
  /** Those that could be read. */
  readonly items: readonly { readonly kind: string; readonly body: unknown }[];
}

/** Null for bytes that are no frame of that table, which may be another device's. */
export function decodeFrame(
  bytes: Uint8Array,
  { types }: SchemaTable,
  allowance = newAllowance(),
): DecodedFrame | null {
  const frame = decodedFrame(bytes, types, allowance);
  if (!isRecord(frame)) return null;
  const { seq, hlc, to } = frame;
  const sender = idOf(frame.sender, 6);
  const dev = idOf(frame.dev, 8);
  const addressee = idOf(to, 6);
  if (!sender || !dev || !Number.isSafeInteger(seq) || !Number.isSafeInteger(hlc)) return null;
  if (to !== undefined && !addressee) return null;
  const head = { sender, dev, seq: Number(seq), hlc: Number(hlc), ...(addressee && { to: addressee }) };
  const items = listOf(frame.items).map((item) => itemFromWire(item, head.hlc, types, allowance));
  return { head, items: items.filter((item) => item !== null) };
}

function decodedFrame(bytes: Uint8Array, types: SchemaTable["types"], allowance: Allowance): unknown {
  try {
    return decode(types, "Frame", bytes, allowance);
  } catch (error) {
    if (error instanceof WireRange) return null;
    throw error;
  }
}

const idOf = (value: unknown, length: number): string | undefined =>
  value instanceof Uint8Array && value.length === length ? hex(value) : undefined;
