// A grid of hexagons with a time in each, and the few bytes that it is packed into.
import { fromB64url } from "../../bytes.ts";

/** A hexagon by its axial coordinates: q runs east, r north-east. */
export interface Hex {
  readonly q: number;
  readonly r: number;
}

export interface HexTime extends Hex {
  readonly ms: number;
}

const AXIS_MAX = 30_000;
const HEXES_MAX = 8192;

// ---- geometry: x is east and y north of the grid's origin, m the distance between neighbours' centres, all metres

export function hexOf(x: number, y: number, m: number): Hex {
  const size = m / Math.sqrt(3);
  const exactQ = ((x * Math.sqrt(3)) / 3 - y / 3) / size;
  const exactR = (y * 2) / 3 / size;
  const exactS = -exactQ - exactR;
  let q = Math.round(exactQ);
  let r = Math.round(exactR);
  const s = Math.round(exactS);
  // The three coordinates add up to 0: the one that was rounded furthest gives way.
  const offQ = Math.abs(q - exactQ);
  const offR = Math.abs(r - exactR);
  const offS = Math.abs(s - exactS);
  if (offQ > offR && offQ > offS) q = -r - s;
  else if (offR > offS) r = -q - s;
  // Adding 0 clears the sign of a zero.
  return { q: q + 0, r: r + 0 };
}

export function hexCentre({ q, r }: Hex, m: number): { readonly x: number; readonly y: number } {
  return { x: m * (q + r / 2), y: m * (Math.sqrt(3) / 2) * r };
}

// ---- one number for a hexagon; it needs more than 32 bits

const KEY_SPAN = 65_536;

/** Nothing for a hexagon too far from the origin. */
export function hexKey({ q, r }: Hex): number | undefined {
  if (!isOnAxis(q) || !isOnAxis(r)) return undefined;
  return (q + AXIS_MAX) * KEY_SPAN + (r + AXIS_MAX);
}

export function hexOfKey(key: number): Hex {
  return { q: Math.floor(key / KEY_SPAN) - AXIS_MAX, r: (key % KEY_SPAN) - AXIS_MAX };
}

const isOnAxis = (value: number): boolean => value >= -AXIS_MAX && value <= AXIS_MAX;

// ---- times as one byte each, from a second to two days

const TIME_STEP = Math.log(172_800) / 254;

export function timeCode(ms: number): number {
  return Math.min(255, 1 + Math.max(0, Math.round(Math.log(Math.max(1000, ms) / 1000) / TIME_STEP)));
}

export function codeTime(code: number): number {
  return Math.round(1000 * Math.exp((code - 1) * TIME_STEP));
}

// ---- packing: rows of equal r, each in runs of neighbours, with the differences between them as varints

export function packHexes(cells: readonly HexTime[]): Uint8Array {
  const bytes: number[] = [];
  let lastR = 0;
  for (const runs of rowsOf(cells)) {
    const r = runs[0]?.[0]?.r ?? lastR;
    putVarint(bytes, runs.length);
    putVarint(bytes, zigzag(r - lastR));
    lastR = r;
    let end: number | undefined;
    for (const run of runs) {
      const start = run[0]?.q ?? 0;
      putVarint(bytes, end === undefined ? zigzag(start) : start - end - 2);
      putVarint(bytes, run.length - 1);
      for (const { ms } of run) bytes.push(timeCode(ms));
      end = start + run.length - 1;
    }
  }
  return Uint8Array.from(bytes);
}

/** The rows from south to north, each as its runs from west to east. */
function rowsOf(cells: readonly HexTime[]): HexTime[][][] {
  const rows: HexTime[][][] = [];
  let last: HexTime | undefined;
  for (const cell of cells.toSorted((a, b) => a.r - b.r || a.q - b.q)) {
    if (cell.r !== last?.r) rows.push([[cell]]);
    else if (cell.q === last.q + 1) rows.at(-1)?.at(-1)?.push(cell);
    else rows.at(-1)?.push([cell]);
    last = cell;
  }
  return rows;
}

/** Nothing for bytes that are no whole grid, or one with more hexagons than anyone packs. */
export function unpackHexes(bytes: Uint8Array): HexTime[] | undefined {
  const cells: HexTime[] = [];
  const reader = new VarintReader(bytes);
  let r = 0;
  while (reader.at < bytes.length) {
    const runs = reader.next();
    const step = reader.next();
    if (runs === undefined || runs < 1 || step === undefined) return undefined;
    r += unzigzag(step);
    let end: number | undefined;
    for (let run = 0; run < runs; run += 1) {
      const start = reader.next();
      const more = reader.next();
      if (start === undefined || more === undefined) return undefined;
      const length = more + 1;
      if (cells.length + length > HEXES_MAX || reader.at + length > bytes.length) return undefined;
      const first = end === undefined ? unzigzag(start) : end + 2 + start;
      end = first + more;
      if (!isOnAxis(first) || !isOnAxis(end) || !isOnAxis(r)) return undefined;
      for (let q = first; q <= end; q += 1) {
        const code = bytes[reader.at] ?? 0;
        reader.at += 1;
        if (code === 0) return undefined;
        cells.push({ q, r, ms: codeTime(code) });
      }
    }
  }
  return cells;
}

/** The same out of base64url. */
export function unpackGrid(text: string): HexTime[] | undefined {
  try {
    return unpackHexes(fromB64url(text));
  } catch {
    return undefined;
  }
}

const VARINT_BYTES = 5;

function putVarint(bytes: number[], value: number): void {
  let rest = value;
  for (; rest >= 128; rest = Math.floor(rest / 128)) bytes.push((rest % 128) + 128);
  bytes.push(rest);
}

class VarintReader {
  at = 0;
  private readonly bytes: Uint8Array;

  constructor(bytes: Uint8Array) {
    this.bytes = bytes;
  }

  /** Nothing when the bytes end inside the number, or it is too long. */
  next(): number | undefined {
    let value = 0;
    let unit = 1;
    for (let i = 0; i < VARINT_BYTES; i += 1, unit *= 128) {
      const byte = this.bytes[this.at];
      if (byte === undefined) return undefined;
      this.at += 1;
      value += (byte % 128) * unit;
      if (byte < 128) return value;
    }
    return undefined;
  }
}

/** Small numbers of either sign as small positive ones. */
const zigzag = (n: number): number => (n >= 0 ? 2 * n : -2 * n - 1);

const unzigzag = (value: number): number => (value % 2 === 0 ? value / 2 : -(value + 1) / 2);
