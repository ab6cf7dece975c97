// What a schema table is made of: the types of the values that travel in a crew frame.

export type WireType =
  | {
      readonly t: "int";
      readonly lb: number;
      readonly ub: number;
      /** Values outside the range may come. */
      readonly ext?: true;
      /** Names of single values. The codec passes them over. */
      readonly names?: Readonly<Record<string, number>>;
    }
  | { readonly t: "bool" }
  | { readonly t: "octets"; readonly lb: number; readonly ub: number }
  | { readonly t: "seqOf"; readonly lb: number; readonly ub: number; readonly of: WireType }
  /** `ext`: fields may be added. `add`: those that were. */
  | {
      readonly t: "seq";
      readonly root: readonly WireField[];
      readonly ext: boolean;
      readonly add: readonly { readonly group: boolean; readonly fields: readonly WireField[] }[];
    }
  | {
      readonly t: "choice";
      readonly root: readonly WireAlternative[];
      readonly ext: boolean;
      readonly add: readonly WireAlternative[];
    }
  /** Another type of the same table. */
  | { readonly t: "ref"; readonly name: string };

export type WireField = readonly [name: string, type: WireType, optional: boolean];
export type WireAlternative = readonly [name: string, type: WireType];

export type WireRow = readonly [name: string, type: WireType];

/** The types of one table by their names, in the table's order. */
export type WireTypes = ReadonlyMap<string, WireType>;

/** Bits that need not fill their last byte; the rest of it is zero. */
export interface WireBits {
  readonly bytes: Uint8Array;
  readonly bits: number;
}

/** A value does not fit its type, or the input ends too early. */
export class WireRange extends Error {}
