// Reads the compact file of one plate: whole numbers, each told as the difference from what went before.
import { type ByteCursor, readSize } from "../../data/blocks/varint.ts";
import type { Plate } from "./plate.ts";

export const PLATE_FILE = 3;
/** Point counts, first points, turns, widths and inks. */
const SECTIONS = 5;

const FAULTY = "plate: its counts do not fit its length";

/** Even numbers stand for 0, 1, 2, odd ones for -1, -2, -3. */
function readSigned(cursor: ByteCursor): number {
  const value = readSize(cursor);
  return value % 2 === 0 ? value / 2 : -(value + 1) / 2;
}

export function decodePlate(bytes: Uint8Array, tx: number, ty: number): Plate {
  if (bytes[0] !== PLATE_FILE) throw new Error("plate: version");
  const header: ByteCursor = { bytes, end: bytes.length, at: 4 };
  const [position = 1, thickness = 1, strength = 1] = [...bytes.subarray(1, 4)].map((exponent) => 2 ** exponent);
  const n = readSize(header);
  const [counts, firsts, turns, widths, inks] = readSections(header) as [
    ByteCursor,
    ByteCursor,
    ByteCursor,
    ByteCursor,
    ByteCursor,
  ];
  // Each number takes a byte at least. Checked before there is an array of that size.
  if (n > counts.end - counts.at) throw new Error(FAULTY);
  const off = new Int32Array(n + 1);
  const most = n + (turns.end - turns.at) / 2;
  let points = 0;
  for (let line = 0; line < n; line += 1) {
    points += readSize(counts);
    if (points > most) throw new Error(FAULTY);
    off[line + 1] = points;
  }
  const plate = {
    tx,
    ty,
    n,
    off,
    pts: new Float32Array(2 * points),
    width: new Float32Array(n),
    ink: new Float32Array(n),
  };
  let [firstX, firstY, width, ink] = [0, 0, 0, 0];
  for (let line = 0; line < n; line += 1) {
    firstX += readSigned(firsts);
    firstY += readSigned(firsts);
    width += readSigned(widths);
    ink += readSigned(inks);
    plate.width[line] = width / thickness;
    plate.ink[line] = ink / strength;
    let [x, y, stepX, stepY] = [firstX, firstY, 0, 0];
    const end = off[line + 1] as number;
    for (let i = off[line] as number; i < end; i += 1) {
      if (i > (off[line] as number)) {
        stepX += readSigned(turns);
        stepY += readSigned(turns);
        x += stepX;
        y += stepY;
      }
      plate.pts[2 * i] = x / position;
      plate.pts[2 * i + 1] = y / position;
    }
  }
  return plate;
}

/** Each begins with its length. */
function readSections(header: ByteCursor): ByteCursor[] {
  return Array.from({ length: SECTIONS }, () => {
    const length = readSize(header);
    const at = header.at;
    if (at + length > header.end) throw new Error(FAULTY);
    header.at = at + length;
    return { bytes: header.bytes, at, end: at + length };
  });
}
