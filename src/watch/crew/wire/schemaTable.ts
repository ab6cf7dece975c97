// A schema table with the fingerprint that tells it from every other.
import type { WireTypes } from "./wireType.ts";

export interface SchemaTable {
  /** 16 hexadecimal digits, of the table's text. */
  readonly fp: string;
  /** Its first 8: what travels in front of a frame. */
  readonly id: string;
  readonly fpBytes: Uint8Array;
  readonly types: WireTypes;
}
