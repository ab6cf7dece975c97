// A frame as it travels: its version, its schema table and a nonce in the clear, then all else sealed by the crew's key.
import { hex, joinedBytes, utf8 } from "../../../bytes.ts";
import { aesGcmOpen, aesGcmSeal } from "../../../crypto.ts";
import { type DecodedFrame, decodeFrame } from "../wire/crewFrame.ts";
import type { Allowance } from "../wire/perCodec.ts";
import type { SchemaTable } from "../wire/schemaTable.ts";
import { crewKeys } from "./crewKeys.ts";
import { LABELS } from "./labels.ts";

/** A crew key as the crew's record holds it. */
export interface EpochKey {
  readonly crewId: string;
  readonly epoch: number;
  /** 32 bytes, base64url. */
  readonly key: string;
}

export interface EpochKeys extends EpochKey {
  readonly frameKey: Uint8Array;
  /** Under which its frames travel: 32 hexadecimal digits. It tells one key from every other; the number does not. */
  readonly channel: string;
  /** What the relay admits a device to the channel by. */
  readonly token: string;
  /** What each frame is bound to. */
  readonly ad: Uint8Array;
}

export function openEpoch({ crewId, epoch, key }: EpochKey): EpochKeys {
  const ad = utf8(`${LABELS.frameBinding}|${crewId}|${epoch}|`);
  return { crewId, epoch, key, ad, ...crewKeys(key) };
}

const WIRE_VERSION = 2;
/** Where the nonce begins: behind the version and the first 4 bytes of the table's fingerprint. */
const NONCE_AT = 5;
const BODY_AT = 17;
export const NONCE_BYTES = BODY_AT - NONCE_AT;
/** That of a frame in which nothing is sealed but the tag. */
const WIRE_MIN = 33;

/** The largest sealed frame that is taken, bytes. */
export const MAX_WIRE = 48_000;

export const isWireSealed = (value: unknown): value is Uint8Array =>
  value instanceof Uint8Array && value.length >= WIRE_MIN && value.length <= MAX_WIRE && value[0] === WIRE_VERSION;

/** The first 8 digits of the fingerprint of its table. */
export const schemaIdOf = (sealed: Uint8Array): string => hex(sealed.subarray(1, NONCE_AT));

/** `nonce`: another one for each frame. */
export function sealFrame(keys: EpochKeys, nonce: Uint8Array, table: SchemaTable, plain: Uint8Array): Uint8Array {
  const tableId = table.fpBytes.subarray(0, NONCE_AT - 1);
  return joinedBytes([[WIRE_VERSION], tableId, nonce, aesGcmSeal(keys.frameKey, nonce, boundTo(keys, table), plain)]);
}

/**
 * `tables`: those that the frame may be written in. Null for what is no frame of this key in one of them; "unreadable": it is
 * one, but cannot be read by it.
 */
export function openFrame(
  keys: EpochKeys,
  sealed: Uint8Array,
  tables: readonly SchemaTable[],
  allowance: Allowance,
): DecodedFrame | "unreadable" | null {
  const nonce = sealed.subarray(NONCE_AT, BODY_AT);
  const body = sealed.subarray(BODY_AT);
  for (const table of tables) {
    const plain = aesGcmOpen(keys.frameKey, nonce, boundTo(keys, table), body);
    if (plain) return decodedFrame(plain, table, allowance) ?? "unreadable";
  }
  return null;
}

/** Only a part of the fingerprint travels, but all of it counts: two tables may begin alike. */
const boundTo = ({ ad }: EpochKeys, { fpBytes }: SchemaTable): Uint8Array => joinedBytes([ad, fpBytes]);

const ITEM_KIND = /^[a-z_-]{1,24}$/;

function decodedFrame(plain: Uint8Array, table: SchemaTable, allowance: Allowance): DecodedFrame | null {
  const frame = decodeFrame(plain, table, allowance);
  if (!frame || frame.head.seq < 1) return null;
  return { head: frame.head, items: frame.items.filter(({ kind }) => ITEM_KIND.test(kind)) };
}
