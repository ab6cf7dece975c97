// Pictures of eight bits a colour as PNG. Who has one made deflates its rows, with what the platform has for that.
import { joinedBytes, utf8 } from "./bytes.ts";
import { crc32 } from "./crc32.ts";

/** By bytes for a pixel: red, green and blue, or alpha too. */
const COLOUR_TYPE = { 3: 2, 4: 6 } as const;
type PixelBytes = keyof typeof COLOUR_TYPE;

const SIGNATURE = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];

/** `pixels` row by row from the top. Each row gets its filter before it, here none. */
export function pngRows(pixels: Uint8Array | Uint8ClampedArray, rowBytes: number): Uint8Array<ArrayBuffer> {
  const height = pixels.length / rowBytes;
  const rows = new Uint8Array(pixels.length + height);
  for (let y = 0; y < height; y += 1) {
    rows.set(pixels.subarray(y * rowBytes, (y + 1) * rowBytes), y * (rowBytes + 1) + 1);
  }
  return rows;
}

/** `deflated`: what `pngRows` gave, in the format of zlib. */
export function pngOf(
  width: number,
  height: number,
  pixelBytes: PixelBytes,
  deflated: Uint8Array,
): Uint8Array<ArrayBuffer> {
  const head = new Uint8Array(13);
  const view = new DataView(head.buffer);
  view.setUint32(0, width);
  view.setUint32(4, height);
  head.set([8, COLOUR_TYPE[pixelBytes]], 8);
  return joinedBytes([SIGNATURE, chunk("IHDR", head), chunk("IDAT", deflated), chunk("IEND", new Uint8Array())]);
}

function chunk(type: string, data: Uint8Array): Uint8Array {
  const body = joinedBytes([utf8(type), data]);
  const bytes = new Uint8Array(body.length + 8);
  const view = new DataView(bytes.buffer);
  view.setUint32(0, data.length);
  bytes.set(body, 4);
  view.setUint32(body.length + 4, crc32(body));
  return bytes;
}
