// Writes a picture without transparency as PNG.
import { deflateSync } from "node:zlib";
import { pngOf, pngRows } from "../../../src/png.ts";

/** `rgb` row by row from the top. */
export const writePng = (width: number, height: number, rgb: Uint8Array): Uint8Array =>
  pngOf(width, height, 3, deflateSync(pngRows(rgb, 3 * width)));
