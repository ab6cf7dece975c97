// Palette rasters, and the choice of a raster's decoder by the name of its codec.
import { BlockCorrupt } from "./blockErrors.ts";
import { FLUSH_BYTES, Freq, RangeDecoder } from "./rangeDecoder.ts";
import { MAX_SIDE, type Raster, readSize, TerrainDecode, terrainPixels } from "./terrainPayload.ts";

/** As the cell to the left, as the one above, or a new palette index. */
export const U_FLAGS = 3;
export const U_CONTEXTS = 6;
/** A larger palette's indices are coded as raw bits. */
export const U_MODELLED = 256;

const LITTLE_ENDIAN = new Uint8Array(new Uint32Array([1]).buffer)[0] === 1;

interface PaletteHead {
  readonly w: number;
  readonly h: number;
  /** The number of colours, and where they begin. */
  readonly n: number;
  readonly at: number;
}

function paletteHead(bytes: Uint8Array, start: number, end: number): PaletteHead {
  const cursor = { bytes, end, at: start };
  const [w, h, n] = [readSize(cursor), readSize(cursor), readSize(cursor)];
  if (w < 1 || h < 1 || w > MAX_SIDE || h > MAX_SIDE || n < 1 || n > w * h) {
    throw new BlockCorrupt(`u32 tile ${w}x${h}, ${n} values`);
  }
  if (cursor.at + 4 * n > end) throw new BlockCorrupt("u32 palette short");
  return { w, h, n, at: cursor.at };
}

export function decodeU32(bytes: Uint8Array, start = 0, end = bytes.length): Raster {
  const { w, h, n, at } = paletteHead(bytes, start, end);
  const palette = new Uint32Array(n);
  const colours = new DataView(bytes.buffer, bytes.byteOffset + at, 4 * n);
  // Read so that writing a colour as one number lays its bytes down in the payload's order.
  for (let i = 0; i < n; i += 1) palette[i] = colours.getUint32(4 * i, LITTLE_ENDIAN);
  const texels = new Uint32Array(w * h);
  if (n === 1) texels.fill(palette[0] as number);
  else decodeIndices(texels, w, n, new RangeDecoder(bytes, at + 4 * n, end));
  if (n > 1) for (let i = 0; i < texels.length; i += 1) texels[i] = palette[texels[i] as number] as number;
  return { width: w, height: h, rgba: new Uint8Array(texels.buffer) };
}

function decodeIndices(cells: Uint32Array, w: number, n: number, decoder: RangeDecoder): void {
  const flags = new Freq(U_FLAGS, U_CONTEXTS);
  const indices = n <= U_MODELLED ? new Freq(n, 1) : undefined;
  const width = 32 - Math.clz32(n - 1);
  let flag = 0;
  for (let i = 0, x = 0; i < cells.length; i += 1, x = x + 1 === w ? 0 : x + 1) {
    const top = i >= w ? (cells[i - w] as number) : i > 0 ? (cells[i - 1] as number) : 0;
    const left = x > 0 ? (cells[i - 1] as number) : top;
    flag = decoder.sym(flags, (left === top ? 0 : U_FLAGS) + flag);
    const index = flag === 0 ? left : flag === 1 ? top : indices ? decoder.sym(indices, 0) : decoder.bits(width);
    if (index >= n) throw new BlockCorrupt("u32 index past the palette");
    cells[i] = index;
  }
  if (decoder.overrun > FLUSH_BYTES) throw new BlockCorrupt("u32 payload short");
}

function noCodec(codec: string): BlockCorrupt {
  return new BlockCorrupt(`no raster codec ${codec}`);
}

/** A payload's width and height, read from its head alone: look before decoding, for a few bytes can ask for 64 MB. */
export function rasterSize(codec: string, payload: Uint8Array): { readonly width: number; readonly height: number } {
  if (codec !== "terrain" && codec !== "u32") throw noCodec(codec);
  const { w, h } = codec === "terrain" ? new TerrainDecode(payload) : paletteHead(payload, 0, payload.length);
  return { width: w, height: h };
}

export function decodePayload(codec: string, payload: Uint8Array): Raster {
  if (codec === "terrain") return terrainPixels(payload);
  if (codec === "u32") return decodeU32(payload);
  throw noCodec(codec);
}
