// Writes rasters of a few colours, with the models of their decoder.

import { joinedBytes } from "../../../src/bytes.ts";
import { Freq } from "../../../src/data/blocks/rangeDecoder.ts";
import { U_CONTEXTS, U_FLAGS, U_MODELLED } from "../../../src/data/blocks/rasterPayload.ts";
import { RangeEncoder } from "./rangeEncoder.ts";
import { varint } from "./varint.ts";

/** A colour as the palette holds it. */
export const colour = (red: number, green: number, blue: number, alpha = 255): number =>
  ((alpha << 24) | (blue << 16) | (green << 8) | red) >>> 0;

/** `cells` are places in the palette, row by row from the north. */
export function encodePalette(w: number, h: number, cells: ArrayLike<number>, palette: readonly number[]): Uint8Array {
  const colours = Buffer.alloc(4 * palette.length);
  for (const [i, value] of palette.entries()) colours.writeUInt32LE(value, 4 * i);
  const head = [...varint(w), ...varint(h), ...varint(palette.length)];
  return joinedBytes([head, colours, palette.length > 1 ? encodeCells(w, cells, palette.length) : []]);
}

function encodeCells(w: number, cells: ArrayLike<number>, colours: number): Uint8Array {
  const encoder = new RangeEncoder();
  const flags = new Freq(U_FLAGS, U_CONTEXTS);
  const indices = colours <= U_MODELLED ? new Freq(colours, 1) : undefined;
  let flag = 0;
  for (let i = 0; i < cells.length; i += 1) {
    const cell = cells[i] as number;
    const top = cells[i >= w ? i - w : i - 1] ?? 0;
    const left = i % w > 0 ? cells[i - 1] : top;
    const next = cell === left ? 0 : cell === top ? 1 : 2;
    encoder.sym(flags, (left === top ? 0 : U_FLAGS) + flag, next);
    if (next === 2 && indices) encoder.sym(indices, 0, cell);
    else if (next === 2) encoder.bits(cell, 32 - Math.clz32(colours - 1));
    flag = next;
  }
  return encoder.finish();
}

/** A raster of one colour. */
export const plainRaster = (w: number, h: number, value: number): Uint8Array => encodePalette(w, h, [], [value]);
