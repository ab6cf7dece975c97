// Depth tiles as they are published, four bytes a texel, and decoded to centimetres.
import { TILE } from "../../data/tiles/tileGrid.ts";
import { UNKNOWN } from "../depthCodes.ts";

/** The elevations that a tile can hold, in centimetres. */
export const E_MIN = -(1 << 20);
export const E_MAX = (1 << 20) - 1;
/** What code 0 stands for. */
const LOWEST_CM = -1_000_000;
const TEXELS = TILE * TILE;

/** 256 x 256 texels of red, green, blue and alpha, row by row from the north. */
export type TileBytes = Uint8Array;

/** Centimetres a code, of a route's interval in metres. */
export function intervalCm(interval: number): number {
  const cm = Math.round(interval * 100);
  if (cm >= 1 && Math.abs(interval * 100 - cm) < 1e-6) return cm;
  throw new Error(`tile interval ${interval} m is not a whole number of cm`);
}

/** The elevation of one texel that is not transparent. */
export function decodeTerrainCm(red: number, green: number, blue: number, k: number): number {
  return Math.min(E_MAX, Math.max(E_MIN, (red * 65536 + green * 256 + blue) * k + LOWEST_CM));
}

/** The tile's texels as numbers of 32 bits: a byte array may begin anywhere in its buffer. */
export function tileWords(bytes: TileBytes): Uint32Array {
  if (bytes.length !== 4 * TEXELS) throw new Error(`a tile of ${bytes.length} bytes`);
  const whole = bytes.byteOffset % 4 === 0 ? bytes : bytes.slice();
  return new Uint32Array(whole.buffer, whole.byteOffset, TEXELS);
}

export interface DecodedDepths {
  /** `UNKNOWN` where the tile is transparent. They hold until the next tile is decoded. */
  readonly values: Int32Array;
  readonly allKnown: boolean;
}

/** Serves one tile after the other: the first touch of fresh memory costs many times what the decoding does. */
const values = new Int32Array(TEXELS);

export function decodeTileCm(bytes: TileBytes, k: number): DecodedDepths {
  const words = tileWords(bytes);
  // Larger codes pass the greatest elevation, and would pass 32 bits.
  const greatest = Math.floor((E_MAX - LOWEST_CM) / k);
  let allKnown = true;
  for (let from = 0; from < TEXELS; from += TILE) {
    if (!decodeRow(words, from, k, greatest)) allKnown = false;
  }
  return { values, allKnown };
}

/** Answers whether each texel has a depth. */
function decodeRow(words: Uint32Array, from: number, k: number, greatest: number): boolean {
  let allKnown = true;
  for (let i = from; i < from + TILE; i += 1) {
    const word = words[i] as number;
    if (word >>> 24 === 0) {
      values[i] = UNKNOWN;
      allKnown = false;
      continue;
    }
    const code = ((word & 255) << 16) | (word & 0xff00) | ((word >>> 16) & 255);
    values[i] = code > greatest ? E_MAX : Math.imul(code, k) + LOWEST_CM;
  }
  return allKnown;
}

/** Whether the tile has a depth at every texel. */
export function isAllKnown(bytes: TileBytes): boolean {
  const words = tileWords(bytes);
  for (let i = 0; i < TEXELS; i += 1) if ((words[i] as number) >>> 24 === 0) return false;
  return true;
}

const numbers = new WeakMap<TileBytes, number>();
let numbered = 0;

/** Stands for a byte array without keeping it in memory. */
export function tileNumber(bytes: TileBytes): number {
  let number = numbers.get(bytes);
  if (number === undefined) {
    numbered += 1;
    number = numbered;
    numbers.set(bytes, number);
  }
  return number;
}

/**
 * The tile that lies `k` zooms below a coarser one, at column x and row y of its own zoom: each texel repeated, and paler,
 * so that it can be told from a native one.
 */
export function subSquare(rgba: TileBytes, k: number, x: number, y: number): Uint8Array<ArrayBuffer> {
  const words = tileWords(rgba);
  const out = new Uint32Array(TEXELS);
  const alpha = (255 - Math.min(k, 8)) << 24;
  const [left, top] = [(x % 2 ** k) * TILE, (y % 2 ** k) * TILE];
  for (let j = 0; j < TILE; j += 1) {
    const row = Math.floor((top + j) / 2 ** k) * TILE;
    for (let i = 0; i < TILE; i += 1) {
      const word = words[row + Math.floor((left + i) / 2 ** k)] as number;
      out[j * TILE + i] = word >>> 24 === 0 ? word : (word & 0xffffff) | alpha;
    }
  }
  return new Uint8Array(out.buffer);
}
