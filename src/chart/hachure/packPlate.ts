// A plate as the graphics processor takes it.
import type { Bbox } from "../../geo.ts";
import { GRAIN_SALT, HACHURE, hash32 } from "./pencil.ts";
import { PLATE_PX, type Plate } from "./plate.ts";

/** Numbers to a stroke: both ends, half width, ink, a hash of where it begins, and how many grains it has, 0 for a solid line. */
export const PACKED_NUMBERS = 8;
/** Ends are compared in steps of this many to a pixel. */
const SNAP = 128;
const snapped = (px: number): number => Math.round(px * SNAP);

/** Strokes are ordered by the cell in which they begin, so many a side: whoever draws a part of the plate takes its own. */
export const PLATE_CELLS = 8;

export interface PackedPlate {
  readonly segs: Float32Array<ArrayBuffer>;
  /** The first stroke of each cell, row by row, that of the solid lines, which may reach anywhere, and the end. */
  readonly cells: Uint32Array<ArrayBuffer>;
  /** What the strokes cover, in plate pixels; nothing at all for a plate without any. */
  readonly box: Bbox;
}

/** Each pair of points in turn is a stroke. `solid`: lines of the same plate that are drawn without grains. */
export function packPlate(hachures: Plate, solid?: Plate): PackedPlate {
  const plates = solid ? [hachures, solid] : [hachures];
  let pairs = 0;
  for (const { n, off } of plates) pairs += Math.max(0, (off[n] as number) - n);
  const segs = new Float32Array(PACKED_NUMBERS * pairs);
  const box: [number, number, number, number] = [0, 0, 0, 0];
  let at = 0;
  for (const plate of plates) {
    const { tx, ty, n, off, pts, width, ink } = plate;
    for (let line = 0; line < n; line += 1) {
      const half = (width[line] as number) / 2;
      for (let i = off[line] as number; i < (off[line + 1] as number) - 1; i += 1) {
        const x0 = pts[2 * i] as number;
        const y0 = pts[2 * i + 1] as number;
        const x1 = pts[2 * i + 2] as number;
        const y1 = pts[2 * i + 3] as number;
        if (x0 === x1 && y0 === y1) continue;
        const length = Math.hypot(snapped(x1) - snapped(x0), snapped(y1) - snapped(y0)) / SNAP;
        const seed = hash32(tx * PLATE_PX * SNAP + snapped(x0), ty * PLATE_PX * SNAP + snapped(y0), GRAIN_SALT.seed);
        segs[at] = x0;
        segs[at + 1] = y0;
        segs[at + 2] = x1;
        segs[at + 3] = y1;
        segs[at + 4] = half;
        segs[at + 5] = ink[line] as number;
        segs[at + 6] = seed >>> 8;
        segs[at + 7] = plate === solid ? 0 : Math.max(1, Math.round(length / HACHURE.GRAIN));
        const around = Math.max(half, 0.05);
        if (at === 0) box.splice(0, 4, x0, y0, x0, y0);
        box[0] = Math.min(box[0], x0 - around, x1 - around);
        box[1] = Math.min(box[1], y0 - around, y1 - around);
        box[2] = Math.max(box[2], x0 + around, x1 + around);
        box[3] = Math.max(box[3], y0 + around, y1 + around);
        at += PACKED_NUMBERS;
      }
    }
  }
  return { ...byCell(segs.subarray(0, at)), box };
}

const cellOf = (px: number): number =>
  Math.min(PLATE_CELLS - 1, Math.max(0, Math.floor((px * PLATE_CELLS) / PLATE_PX)));

function byCell(segs: Float32Array): Pick<PackedPlate, "segs" | "cells"> {
  const cells = new Uint32Array(PLATE_CELLS ** 2 + 2);
  const cellAt = (i: number) =>
    segs[i + 7] === 0 ? PLATE_CELLS ** 2 : cellOf(segs[i + 1] as number) * PLATE_CELLS + cellOf(segs[i] as number);
  for (let i = 0; i < segs.length; i += PACKED_NUMBERS) {
    const next = cellAt(i) + 1;
    cells[next] = (cells[next] as number) + 1;
  }
  for (let cell = 1; cell < cells.length; cell += 1)
    cells[cell] = (cells[cell] as number) + (cells[cell - 1] as number);
  const free = cells.slice();
  const ordered = new Float32Array(segs.length);
  for (let i = 0; i < segs.length; i += PACKED_NUMBERS) {
    const cell = cellAt(i);
    const to = free[cell] as number;
    free[cell] = to + 1;
    for (let k = 0; k < PACKED_NUMBERS; k += 1) ordered[to * PACKED_NUMBERS + k] = segs[i + k] as number;
  }
  return { segs: ordered, cells };
}
