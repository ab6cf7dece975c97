// Terrain rasters: 24-bit codes, each coded as its difference from what its neighbours foretell.
import { BlockCorrupt } from "./blockErrors.ts";
import { FLUSH_BYTES, Freq, RangeDecoder } from "./rangeDecoder.ts";
import { type ByteCursor, readVarint } from "./varint.ts";

/** The flags' two low bits: every cell holds a value, none does, or each says whether it does. */
export const MASK_ALL = 0;
export const MASK_NONE = 1;
export const MASK_MIXED = 2;
/** The planar predictor instead of the median one. */
export const FLAG_PLANAR = 8;

/** Classes of a difference's magnitude, and the contexts they are counted in. */
export const T_NB = 26;
export const T_NACT = 14;
export const T_NMASK = 16;

export const MAX_SIDE = 4096;
const MAX_VALUE = 2 ** 24 - 1;

export interface TerrainGrid {
  readonly w: number;
  readonly h: number;
  /** Row by row from the north. */
  readonly C: Int32Array;
  /** 1 where a cell holds a value; absent when all do. */
  readonly V?: Uint8Array;
}

export interface Raster {
  readonly width: number;
  readonly height: number;
  /** Red, green, blue and alpha of each texel, row by row from the north. */
  readonly rgba: Uint8Array<ArrayBuffer>;
}

// What a cell's neighbours say about it: left, above, above left and above right.

export function magnitudeContext(l: number, t: number, tl: number, tr: number): number {
  const bits = 32 - Math.clz32(((2 * l + 2 * t + tl + tr) / 3) | 0);
  return bits < T_NACT ? bits : T_NACT - 1;
}

export function maskContext(l: number, t: number, tl: number, tr: number): number {
  return l + 2 * t + 4 * tl + 8 * tr;
}

export function medPredictor(a: number, b: number, c: number): number {
  const low = Math.min(a, b);
  const high = Math.max(a, b);
  return c >= high ? low : c <= low ? high : a + b - c;
}

export function planarPredictor(a: number, b: number, c: number): number {
  const value = a + b - c;
  return value < 0 ? 0 : Math.min(value, MAX_VALUE);
}

/**
 * Row buffers reach one cell beyond each side, and begin with a row above the first: no cell at an edge is a special
 * case. Off the grid, values and magnitudes are 0 and masks are 1.
 */
interface Row {
  readonly values: Int32Array;
  readonly magnitudes: Uint32Array;
  readonly valid: Uint8Array;
}

function emptyRow(w: number): Row {
  return {
    values: new Int32Array(w + 2),
    magnitudes: new Uint32Array(w + 2),
    valid: new Uint8Array(w + 2).fill(1),
  };
}

/** Decodes a payload a few rows at a time. Nothing is set aside for the grid before the first row is asked for. */
export class TerrainDecode {
  readonly w: number;
  readonly h: number;
  readonly #mask: number;
  readonly #planar: boolean;
  readonly #decoder: RangeDecoder;
  readonly #magnitudes = new Freq(T_NB, T_NACT);
  readonly #masks = new Freq(2, T_NMASK);
  /** The one being decoded and the one above. They change places after each row. */
  #row: Row;
  #above: Row;
  #grid: TerrainGrid | undefined;
  #done = 0;

  constructor(bytes: Uint8Array, start = 0, end = bytes.length) {
    if (end <= start) throw new BlockCorrupt("empty terrain payload");
    const flags = bytes[start] as number;
    const cursor: ByteCursor = { bytes, end, at: start + 1 };
    this.w = readSize(cursor);
    this.h = readSize(cursor);
    if (!validSide(this.w) || !validSide(this.h)) throw new BlockCorrupt(`terrain size ${this.w}x${this.h}`);
    this.#mask = flags & 3;
    this.#planar = (flags & FLAG_PLANAR) !== 0;
    if (this.#mask === 3 || (flags & ~(3 | FLAG_PLANAR)) !== 0) throw new BlockCorrupt(`terrain flags ${flags}`);
    this.#decoder = new RangeDecoder(bytes, cursor.at, end);
    this.#row = emptyRow(this.w);
    this.#above = emptyRow(this.w);
  }

  /** Whether the grid is whole. */
  rows(count: number): boolean {
    const { w, h } = this;
    this.#grid ??= {
      w,
      h,
      C: new Int32Array(w * h),
      ...(this.#mask === MASK_ALL ? {} : { V: new Uint8Array(w * h) }),
    };
    if (this.#mask === MASK_NONE) return true;
    const { C, V } = this.#grid;
    for (const stop = Math.min(h, this.#done + count); this.#done < stop; this.#done += 1) {
      this.#decodeRow(this.#above, this.#row);
      C.set(this.#row.values.subarray(1, w + 1), this.#done * w);
      V?.set(this.#row.valid.subarray(1, w + 1), this.#done * w);
      [this.#above, this.#row] = [this.#row, this.#above];
    }
    if (this.#done < h) return false;
    if (this.#decoder.overrun > FLUSH_BYTES) throw new BlockCorrupt("terrain payload short");
    return true;
  }

  /** Once whole. */
  grid(): TerrainGrid {
    if (!this.#grid) throw new Error("terrain grid asked for before its rows");
    return this.#grid;
  }

  /** The grid's own arrays are empty afterwards, where the engine can do that. */
  free(): void {
    if (this.#grid) for (const cells of [this.#grid.C, this.#grid.V]) if (cells) freeNow(cells.buffer);
    this.#grid = undefined;
  }

  #decodeRow(above: Row, row: Row): void {
    const decoder = this.#decoder;
    const planar = this.#planar;
    const mixed = this.#mask === MASK_MIXED;
    const { values, magnitudes, valid } = row;
    for (let i = 1; i <= this.w; i += 1) {
      const a = values[i - 1] as number;
      const b = above.values[i] as number;
      const c = above.values[i - 1] as number;
      const foretold = planar ? planarPredictor(a, b, c) : medPredictor(a, b, c);
      if (mixed) {
        const context = maskContext(
          valid[i - 1] as number,
          above.valid[i] as number,
          above.valid[i - 1] as number,
          above.valid[i + 1] as number,
        );
        valid[i] = decoder.sym(this.#masks, context);
        if (valid[i] === 0) {
          values[i] = foretold;
          magnitudes[i] = 0;
          continue;
        }
      }
      const context = magnitudeContext(
        magnitudes[i - 1] as number,
        above.magnitudes[i] as number,
        above.magnitudes[i - 1] as number,
        above.magnitudes[i + 1] as number,
      );
      const size = decoder.sym(this.#magnitudes, context);
      const u = size < 2 ? size : (1 << (size - 1)) + decoder.bits(size - 1);
      magnitudes[i] = u;
      values[i] = foretold + ((u >>> 1) ^ -(u & 1));
    }
  }
}

/** Gives memory back at once instead of at the next clean-up: a phone decodes many tiles in a row. */
function freeNow(buffer: ArrayBufferLike): void {
  const transfer: unknown = Reflect.get(buffer, "transfer");
  if (typeof transfer === "function") Reflect.apply(transfer, buffer, [0]);
}

const validSide = (side: number): boolean => side >= 1 && side <= MAX_SIDE && side % 2 === 0;

export function readSize(cursor: ByteCursor): number {
  const value = readVarint(cursor);
  if (value < 0) throw new BlockCorrupt("varint cut short or too long");
  return value;
}

export function terrainRgba({ C, V }: TerrainGrid): Uint8Array<ArrayBuffer> {
  const rgba = new Uint8Array(C.length * 4);
  for (let i = 0, at = 0; i < C.length; i += 1, at += 4) {
    if (V && V[i] === 0) continue;
    const value = C[i] as number;
    if (value < 0 || value > MAX_VALUE) throw new BlockCorrupt(`terrain value ${value} out of range`);
    rgba[at] = value >> 16;
    rgba[at + 1] = value >> 8;
    rgba[at + 2] = value;
    rgba[at + 3] = 255;
  }
  return rgba;
}

/** A terrain payload decoded whole. */
export function terrainPixels(bytes: Uint8Array, start = 0, end = bytes.length): Raster {
  const parts = terrainParts(bytes, start, end);
  parts.rows(parts.height);
  return { width: parts.width, height: parts.height, rgba: parts.rgba() };
}

/** A terrain payload that is decoded over several steps. */
export interface TerrainParts {
  readonly width: number;
  readonly height: number;
  /** Decodes the next rows; true once the raster is whole. */
  rows(count: number): boolean;
  /** Once, when whole: the grids go with it. */
  rgba(): Uint8Array<ArrayBuffer>;
}

export function terrainPayloadParts(payload: Uint8Array): TerrainParts {
  return terrainParts(payload, 0, payload.length);
}

function terrainParts(bytes: Uint8Array, start: number, end: number): TerrainParts {
  const decode = new TerrainDecode(bytes, start, end);
  return {
    width: decode.w,
    height: decode.h,
    rows: (count) => decode.rows(count),
    rgba() {
      const rgba = terrainRgba(decode.grid());
      decode.free();
      return rgba;
    },
  };
}
