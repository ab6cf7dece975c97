// Writes the compact file of one plate of hachures.
import type { Plate } from "../../../src/chart/hachure/plate.ts";
import { PLATE_FILE } from "../../../src/chart/hachure/plateFile.ts";
import { varint } from "./varint.ts";

/** Whole numbers are so many halvings of a pixel, of a width and of an ink. */
const EXPONENTS = [4, 7, 6] as const;

/** Seven bits a byte, the lowest first. Plates have hundreds of thousands of numbers. */
function put(bytes: number[], value: number): void {
  // Division is used instead of shifts, which would cut numbers to 32 bits. 300 becomes 172, which
  // is 44 with the mark that more follows, and then 2.
  let rest = value;
  for (; rest >= 128; rest = Math.floor(rest / 128)) bytes.push((rest % 128) + 128);
  bytes.push(rest);
}

const putSigned = (bytes: number[], value: number): void => put(bytes, value < 0 ? -2 * value - 1 : 2 * value);

export function encodePlate({ n, off, pts, width, ink }: Plate): Uint8Array {
  const [position, thickness, strength] = EXPONENTS.map((exponent) => 2 ** exponent) as [number, number, number];
  const [counts, firsts, turns, widths, inks]: [number[], number[], number[], number[], number[]] = [
    [],
    [],
    [],
    [],
    [],
  ];
  // Points lie in one flat list, x at 2i and y at 2i + 1. With 16 parts to a pixel, 2.5 becomes
  // 40.
  const at = (i: number) => Math.round((pts[i] as number) * position);
  let [firstX, firstY, lastWidth, lastInk] = [0, 0, 0, 0];
  for (let line = 0; line < n; line += 1) {
    // The offsets need one entry more than there are lines, as a line ends where the next begins.
    // Each line needs at least one point, since its first is read without a check.
    const [from, to] = [off[line] as number, off[line + 1] as number];
    const [x, y] = [at(2 * from), at(2 * from + 1)];
    const [thick, dark] = [
      Math.round((width[line] as number) * thickness),
      Math.round((ink[line] as number) * strength),
    ];
    put(counts, to - from);
    putSigned(firsts, x - firstX);
    putSigned(firsts, y - firstY);
    putSigned(widths, thick - lastWidth);
    putSigned(inks, dark - lastInk);
    [firstX, firstY, lastWidth, lastInk] = [x, y, thick, dark];
    // What is written is the change of the step, not the step, so a straight line of even steps
    // gives zeros: x at 10, 13, 16, 20 has steps 3, 3, 4 and is written as 3, 0, 1.
    let [stepX, stepY] = [0, 0];
    for (let i = from + 1; i < to; i += 1) {
      const [dx, dy] = [at(2 * i) - at(2 * i - 2), at(2 * i + 1) - at(2 * i - 1)];
      putSigned(turns, dx - stepX);
      putSigned(turns, dy - stepY);
      [stepX, stepY] = [dx, dy];
    }
  }
  const sections = [counts, firsts, turns, widths, inks];
  // The length before each section counts its bytes, not its numbers.
  return Uint8Array.from([
    PLATE_FILE,
    ...EXPONENTS,
    ...varint(n),
    ...sections.flatMap((section) => [...varint(section.length), ...section]),
  ]);
}
