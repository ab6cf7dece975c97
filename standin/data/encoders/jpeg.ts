// Writes a picture as JPEG, as small a writer as can be: no colour is thinned out, and all codes are equally long.
import { clamp } from "../../../src/numbers.ts";

export interface Picture {
  readonly width: number;
  readonly height: number;
  /** Red, green and blue of each pixel, row by row, from 0 to 255. */
  readonly rgb: Uint8ClampedArray;
}

/** The order in which the frequencies of a block are written, from coarse to fine. */
const ZIGZAG = Array.from({ length: 64 }, (_, i) => [i % 8, i >> 3] as const)
  .sort(([ax, ay], [bx, by]) => ax + ay - bx - by || ((ax + ay) % 2 ? ay - by : ax - bx))
  .map(([x, y]) => y * 8 + x);
/** Fine detail is kept less exactly. */
const STEPS = ZIGZAG.map((at) => 3 + 2 * ((at % 8) + (at >> 3)));
const COSINES = Array.from({ length: 64 }, (_, i) => {
  const [frequency, at] = [i >> 3, i % 8];
  return Math.cos(((2 * at + 1) * frequency * Math.PI) / 16) * (frequency === 0 ? Math.SQRT1_2 : 1) * 0.5;
});
const DC_BITS = 4;
const AC_BITS = 8;
const DC_CODES = Array.from({ length: 12 }, (_, size) => size);
/** The end of a block, sixteen zeros, and each run of zeros with each size of the value after it. */
const AC_CODES = [0x00, 0xf0, ...Array.from({ length: 160 }, (_, i) => ((i / 10) << 4) | ((i % 10) + 1))];
const AC_PLACES = new Map(AC_CODES.map((code, at) => [code, at]));

export function encodeJpeg({ width, height, rgb }: Picture): Buffer {
  const bits = new Bits();
  const last = [0, 0, 0];
  const block = new Float64Array(64);
  for (let y = 0; y < height; y += 8) {
    for (let x = 0; x < width; x += 8) {
      for (const [part, weights] of [
        [0.299, 0.587, 0.114, -128],
        [-0.168736, -0.331264, 0.5, 0],
        [0.5, -0.418688, -0.081312, 0],
      ].entries()) {
        const [red = 0, green = 0, blue = 0, level = 0] = weights;
        for (let i = 0; i < 64; i += 1) {
          const row = Math.min(height - 1, y + (i >> 3));
          const at = 3 * (row * width + Math.min(width - 1, x + (i % 8)));
          block[i] = red * (rgb[at] ?? 0) + green * (rgb[at + 1] ?? 0) + blue * (rgb[at + 2] ?? 0) + level;
        }
        last[part] = writeBlock(bits, block, last[part] ?? 0);
      }
    }
  }
  const size = [height >> 8, height & 255, width >> 8, width & 255];
  return Buffer.concat([
    Buffer.from([0xff, 0xd8]),
    segment(0xdb, [0, ...STEPS]),
    segment(0xc0, [8, ...size, 3, 1, 0x11, 0, 2, 0x11, 0, 3, 0x11, 0]),
    segment(0xc4, [0x00, ...countsOf(DC_BITS, DC_CODES.length), ...DC_CODES]),
    segment(0xc4, [0x10, ...countsOf(AC_BITS, AC_CODES.length), ...AC_CODES]),
    segment(0xda, [3, 1, 0, 2, 0, 3, 0, 0, 63, 0]),
    bits.end(),
    Buffer.from([0xff, 0xd9]),
  ]);
}

const segment = (marker: number, body: readonly number[]): Buffer =>
  Buffer.from([0xff, marker, (body.length + 2) >> 8, (body.length + 2) & 255, ...body]);

const countsOf = (length: number, n: number): number[] =>
  Array.from({ length: 16 }, (_, i) => (i + 1 === length ? n : 0));

/** Answers the block's mean, from which the next one counts. */
function writeBlock(bits: Bits, block: Float64Array, before: number): number {
  const values = frequencies(block);
  const mean = values[0] ?? 0;
  const size = sizeOf(mean - before);
  bits.write(size, DC_BITS);
  bits.writeValue(mean - before, size);
  let zeros = 0;
  for (const value of values.subarray(1)) {
    if (value === 0) {
      zeros += 1;
      continue;
    }
    for (; zeros > 15; zeros -= 16) bits.write(AC_PLACES.get(0xf0) ?? 0, AC_BITS);
    const valueSize = sizeOf(value);
    bits.write(AC_PLACES.get((zeros << 4) | valueSize) ?? 0, AC_BITS);
    bits.writeValue(value, valueSize);
    zeros = 0;
  }
  if (zeros > 0) bits.write(0, AC_BITS);
  return mean;
}

const sizeOf = (value: number): number => (value === 0 ? 0 : 32 - Math.clz32(Math.abs(value)));

const rows = new Float64Array(64);
const values = new Int32Array(64);

/** Good until the next block. */
function frequencies(block: Float64Array): Int32Array {
  for (let y = 0; y < 8; y += 1) {
    for (let u = 0; u < 8; u += 1) {
      let sum = 0;
      for (let x = 0; x < 8; x += 1) sum += (block[y * 8 + x] ?? 0) * (COSINES[u * 8 + x] ?? 0);
      rows[y * 8 + u] = sum;
    }
  }
  for (let i = 0; i < 64; i += 1) {
    const at = ZIGZAG[i] ?? 0;
    const u = at % 8;
    const v = at >> 3;
    let sum = 0;
    for (let y = 0; y < 8; y += 1) sum += (rows[y * 8 + u] ?? 0) * (COSINES[v * 8 + y] ?? 0);
    values[i] = clamp(Math.round(sum / (STEPS[i] ?? 1)), -1023, 1023);
  }
  return values;
}

class Bits {
  private readonly bytes: number[] = [];
  private held = 0;
  private count = 0;

  write(value: number, length: number): void {
    this.held = (this.held << length) | value;
    this.count += length;
    while (this.count >= 8) {
      this.count -= 8;
      const byte = (this.held >> this.count) & 255;
      this.bytes.push(byte);
      // Otherwise it would read as the beginning of a segment.
      if (byte === 255) this.bytes.push(0);
    }
    this.held &= 2 ** this.count - 1;
  }

  /** Below zero the bits are turned round. */
  writeValue(value: number, size: number): void {
    this.write(value < 0 ? value + 2 ** size - 1 : value, size);
  }

  end(): Buffer {
    if (this.count > 0) this.write(2 ** (8 - this.count) - 1, 8 - this.count);
    return Buffer.from(this.bytes);
  }
}
