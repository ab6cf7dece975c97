// The published places as they are read: one index names each cell's file, and each file holds the cell's places.
import { type Bbox, bboxIntersects } from "../geo.ts";
import { isRecord, parseJson } from "../json.ts";
import { CELL_FILE, CELL_NAME, placeCellAt } from "./placeCells.ts";
import { type PlaceRecord, parsePlaceRecord } from "./placeRecord.ts";

/**
 * What the index says of one cell. The count is compared with what the file really holds, so a
 * file that lacks places is refused.
 */
export interface PlaceCell {
  readonly file: string;
  readonly places: number;
}

export interface PlacesIndex {
  readonly cells: ReadonlyMap<string, PlaceCell>;
  readonly flags: { readonly sailor_places_need_chart: boolean };
}

/**
 * Degrees along each side of a cell. It has to agree with the grid by which placeCellAt names
 * cells.
 */
const CELL_DEG = 5;

/** Nothing for what is no cell's name. */
export function cellBounds(cell: string): Bbox | null {
  // The slices below take fixed positions, so the form is checked first.
  if (!CELL_NAME.test(cell)) return null;
  const south = Number(cell.slice(1, 3)) * (cell[0] === "s" ? -1 : 1);
  const west = Number(cell.slice(4)) * (cell[3] === "w" ? -1 : 1);
  // Naming the corner again must give the same name. That turns away well-formed names off the
  // grid, such as n46w030, and the second spelling of zero, s00e000.
  return placeCellAt(west, south) === cell ? [west, south, west + CELL_DEG, south + CELL_DEG] : null;
}

/**
 * False also for a name that is no cell's.
 */
export function cellMeets(cell: string, box: Bbox): boolean {
  const bounds = cellBounds(cell);
  return bounds !== null && bboxIntersects(bounds, box);
}

/** The cell that a file belongs to. */
export const cellOfFile = (file: string): string | null => CELL_FILE.exec(file)?.[1] ?? null;

/**
 * The first fault throws, so an index is taken whole or not at all. The result is built anew and
 * carries only the fields that were checked.
 */
export function parsePlacesIndex(value: unknown): PlacesIndex {
  const refuse = (why: string) => new Error(`places index: ${why}`);
  if (!isRecord(value)) throw refuse("not an object");
  const { built, cells, flags } = value;
  if (typeof built !== "string" || built === "") throw refuse("no build id");
  if (!isRecord(cells)) throw refuse("no cells");
  if (!isRecord(flags) || typeof flags.sailor_places_need_chart !== "boolean") throw refuse("no flags");
  const held = new Map<string, PlaceCell>();
  for (const [name, cell] of Object.entries(cells)) {
    if (!cellBounds(name)) throw refuse(`bad cell name ${JSON.stringify(name)}`);
    // An entry that is no object becomes an empty one here, and the missing file name refuses it
    // on the next line.
    const { file, places } = isRecord(cell) ? cell : {};
    if (typeof file !== "string" || cellOfFile(file) !== name) throw refuse(`cell ${name} names no file of its own`);
    // A cell with zero places is accepted.
    if (!Number.isInteger(places) || Number(places) < 0) throw refuse(`cell ${name} has no place count`);
    held.set(name, { file, places: Number(places) });
  }
  return { cells: held, flags: { sailor_places_need_chart: flags.sailor_places_need_chart } };
}

/** One bad place refuses the whole file. */
export function parsePlacesCellFile(cell: string, { file, places }: PlaceCell, text: string): readonly PlaceRecord[] {
  const refuse = (why: string) => new Error(`places ${cell}: ${file} ${why}`);
  const value = parseJson(text);
  if (value === undefined) throw refuse("is not JSON");
  // The file names its cell itself, which catches the content of one cell stored under the name of
  // another.
  if (!isRecord(value) || value.cell !== cell || !Array.isArray(value.places)) throw refuse("is not this cell's file");
  const rows: readonly unknown[] = value.places;
  // The label carries the row's index from zero, so a bad record can be found in the file.
  const held = rows.map((row, i) => parsePlaceRecord(row, `places ${cell} #${i}`));
  // Compared after the rows were read, so a faulty place is told before a wrong count.
  if (held.length !== places) throw refuse(`holds ${held.length} places, the index says ${places}`);
  return held;
}
