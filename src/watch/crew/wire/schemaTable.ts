// A schema table with the fingerprint that tells it from every other; this build's own, and those of earlier builds.
import { hex, unhex, utf8 } from "../../../bytes.ts";
import { sha256 } from "../../../crypto.ts";
import { WIRE, WIRE_FP } from "./currentSchema.generated.ts";
import { PAST, T } from "./pastSchemas.generated.ts";
import type { WireType, WireTypes } from "./wireType.ts";

export interface SchemaTable {
  /** 16 hexadecimal digits, of the table's text. */
  readonly fp: string;
  /** Its first 8: what travels in front of a frame. */
  readonly id: string;
  readonly fpBytes: Uint8Array;
  readonly types: WireTypes;
}

const FINGERPRINT_BYTES = 8;

/** In which a table is sent, and from which its fingerprint is taken: JSON without any space. */
export const tableText = (types: WireTypes): string => JSON.stringify([...types]);

export const fingerprintOf = (text: string): string => hex(sha256(utf8(text)).subarray(0, FINGERPRINT_BYTES));

export const tableOf = (fp: string, types: WireTypes): SchemaTable => ({
  fp,
  id: fp.slice(0, 8),
  fpBytes: unhex(fp),
  types,
});

export const OWN_TABLE: SchemaTable = tableOf(WIRE_FP, new Map(WIRE));

/** Those of earlier builds, the oldest first. */
export const WIRE_PAST: readonly SchemaTable[] = PAST.map(([fp, rows]) =>
  tableOf(fp, new Map(rows.map(([name, type]) => [name, T[type] as WireType]))),
);
