// Terrain rasters: 24-bit codes, each coded as its difference from what its neighbours foretell.
import { usedUint32 } from "../../chart/depth/spareArrays.ts";
import { BlockCorrupt } from "./blockErrors.ts";
import { FLUSH_BYTES, Freq, RangeDecoder } from "./rangeDecoder.ts";
import { type ByteCursor, readSize } from "./varint.ts";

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
/** The alpha of a texel as one number, whose lowest byte is its red. */
const OPAQUE = 255 << 24;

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

interface TerrainHead {
  readonly width: number;
  readonly height: number;
  readonly flags: number;
  /** Where the codes begin. */
  readonly at: number;
}

export function terrainHead(payload: Uint8Array): TerrainHead {
  const [flags] = payload;
  if (flags === undefined) throw new BlockCorrupt("empty terrain payload");
  const cursor: ByteCursor = { bytes: payload, end: payload.length, at: 1 };
  const [width, height] = [readSize(cursor), readSize(cursor)];
  if (!validSide(width) || !validSide(height)) throw new BlockCorrupt(`terrain size ${width}x${height}`);
  if ((flags & 3) === 3 || (flags & ~(3 | FLAG_PLANAR)) !== 0) throw new BlockCorrupt(`terrain flags ${flags}`);
  return { width, height, flags, at: cursor.at };
}

/** Decodes a payload a few rows at a time. Nothing is set aside for the cells before the first row is asked for. */
export class TerrainDecode {
  readonly width: number;
  readonly height: number;
  readonly #mask: number;
  readonly #planar: boolean;
  readonly #decoder: RangeDecoder;
  readonly #magnitudes = new Freq(T_NB, T_NACT);
  readonly #masks = new Freq(2, T_NMASK);
  /** The one being decoded and the one above. They change places after each row. */
  #row: Row;
  #above: Row;
  #texels: Uint32Array<ArrayBuffer> | undefined;
  #done = 0;

  constructor(payload: Uint8Array) {
    const { width, height, flags, at } = terrainHead(payload);
    this.width = width;
    this.height = height;
    this.#mask = flags & 3;
    this.#planar = (flags & FLAG_PLANAR) !== 0;
    this.#decoder = new RangeDecoder(payload, at, payload.length);
    this.#row = emptyRow(width);
    this.#above = emptyRow(width);
  }

  /** Decodes the next rows; true once the raster is whole. */
  rows(count: number): boolean {
    const { width, height } = this;
    this.#texels ??= usedUint32(width * height).fill(0);
    if (this.#mask === MASK_NONE) return true;
    for (const stop = Math.min(height, this.#done + count); this.#done < stop; this.#done += 1) {
      this.#decodeRow(this.#above, this.#row, this.#texels, this.#done * width);
      [this.#above, this.#row] = [this.#row, this.#above];
    }
    if (this.#done < height) return false;
    if (this.#decoder.overrun > FLUSH_BYTES) throw new BlockCorrupt("terrain payload short");
    return true;
  }

  /** Once, when whole: the decoder lets go of them. */
  rgba(): Uint8Array<ArrayBuffer> {
    const texels = this.#texels;
    if (!texels) throw new Error("a terrain raster was asked for before its rows");
    this.#texels = undefined;
    return new Uint8Array(texels.buffer, 0, texels.byteLength);
  }

  /** Cells without a value stay transparent. */
  #decodeRow(above: Row, row: Row, texels: Uint32Array, start: number): void {
    const decoder = this.#decoder;
    const planar = this.#planar;
    const mixed = this.#mask === MASK_MIXED;
    const { values, magnitudes, valid } = row;
    for (let i = 1; i <= this.width; i += 1) {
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
      const value = foretold + ((u >>> 1) ^ -(u & 1));
      if (value < 0 || value > MAX_VALUE) throw new BlockCorrupt(`terrain value ${value} out of range`);
      magnitudes[i] = u;
      values[i] = value;
      texels[start + i - 1] = OPAQUE | ((value & 255) << 16) | (value & 0xff00) | (value >> 16);
    }
  }
}

const validSide = (side: number): boolean => side >= 1 && side <= MAX_SIDE && side % 2 === 0;

/** A terrain payload decoded whole. */
export function terrainPixels(payload: Uint8Array): Raster {
  const terrain = new TerrainDecode(payload);
  const { width, height } = terrain;
  terrain.rows(height);
  return { width, height, rgba: terrain.rgba() };
}
