// Palette rasters, and the choice of a raster's decoder by the name of its codec.
import { usedUint32 } from "../../chart/depth/spareArrays.ts";
import { BlockCorrupt } from "./blockErrors.ts";
import { FLUSH_BYTES, Freq, RangeDecoder } from "./rangeDecoder.ts";
import { MAX_SIDE, type Raster, terrainHead, terrainPixels } from "./terrainPayload.ts";
import { readSize } from "./varint.ts";

/** As the cell to the left, as the one above, or a new palette index. */
export const U_FLAGS = 3;
export const U_CONTEXTS = 6;
/** A larger palette's indices are coded as raw bits. */
export const U_MODELLED = 256;

const LITTLE_ENDIAN = new Uint8Array(new Uint32Array([1]).buffer)[0] === 1;

interface PaletteHead {
  readonly width: number;
  readonly height: number;
  /** The number of colours, and where they begin. */
  readonly n: number;
  readonly at: number;
}

function paletteHead(payload: Uint8Array): PaletteHead {
  const cursor = { bytes: payload, end: payload.length, at: 0 };
  const [width, height, n] = [readSize(cursor), readSize(cursor), readSize(cursor)];
  if (width < 1 || height < 1 || width > MAX_SIDE || height > MAX_SIDE || n < 1 || n > width * height) {
    throw new BlockCorrupt(`u32 tile ${width}x${height}, ${n} values`);
  }
  if (cursor.at + 4 * n > payload.length) throw new BlockCorrupt("u32 palette short");
  return { width, height, n, at: cursor.at };
}

export function decodeU32(payload: Uint8Array): Raster {
  const { width, height, n, at } = paletteHead(payload);
  const palette = new Uint32Array(n);
  const colours = new DataView(payload.buffer, payload.byteOffset + at, 4 * n);
  // Read so that writing a colour as one number lays its bytes down in the payload's order.
  for (let i = 0; i < n; i += 1) palette[i] = colours.getUint32(4 * i, LITTLE_ENDIAN);
  const texels = usedUint32(width * height);
  if (n === 1) texels.fill(palette[0] as number);
  else decodeIndices(texels, width, n, new RangeDecoder(payload, at + 4 * n, payload.length));
  if (n > 1) for (let i = 0; i < texels.length; i += 1) texels[i] = palette[texels[i] as number] as number;
  return { width, height, rgba: new Uint8Array(texels.buffer, 0, texels.byteLength) };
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
  const { width, height } = codec === "terrain" ? terrainHead(payload) : paletteHead(payload);
  return { width, height };
}

export function decodePayload(codec: string, payload: Uint8Array): Raster {
  if (codec === "terrain") return terrainPixels(payload);
  if (codec === "u32") return decodeU32(payload);
  throw noCodec(codec);
}
