// The cells into which the published places are cut: their names, and those of their files.
import { clamp } from "../numbers.ts";

/** Who published a place: a sailor, a partner, or Quillomarn itself. */
export const PLACE_SOURCES = ["sailor", "partner", "quillomarn"] as const;
export type PlaceSource = (typeof PLACE_SOURCES)[number];

const CELL_DEG = 5;
/** Such as "n45w030". */
export const CELL_NAME = /^[ns]\d{2}[ew]\d{3}$/;
/** Such as "n45w030-0123456789ab.json": the cell, and 12 digits of the content's SHA-256. */
export const CELL_FILE = /^([ns]\d{2}[ew]\d{3})-[0-9a-f]{12}\.json$/;

/** By its south-west corner. */
export function placeCellAt(lon: number, lat: number): string {
  const south = clamp(Math.floor(lat / CELL_DEG) * CELL_DEG, -90, 90 - CELL_DEG);
  const west = clamp(Math.floor(lon / CELL_DEG) * CELL_DEG, -180, 180 - CELL_DEG);
  const part = (value: number, [plus, minus]: readonly [string, string], digits: number) =>
    `${value < 0 ? minus : plus}${String(Math.abs(value)).padStart(digits, "0")}`;
  return part(south, ["n", "s"], 2) + part(west, ["e", "w"], 3);
}
