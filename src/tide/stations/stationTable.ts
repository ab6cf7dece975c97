// The built-in tide stations.
import { parseJson } from "../../json.ts";
import { STATIONS } from "./stationTable.generated.ts";

export type ReferenceRow = readonly [id: string, lat: number, lon: number, name: string];
/** Its tide is its reference's: `minutes` later, `b` times as high and `a` metres up; `skew` bends rise and fall. */
export type SubordinateRow = readonly [
  ...ReferenceRow,
  ref: string,
  minutes: number,
  a: number,
  b: number,
  skew: number,
];
export type StationRow = ReferenceRow | SubordinateRow;

let rows: readonly StationRow[] | undefined;

/** Read when first asked for. */
export function stations(): readonly StationRow[] {
  rows ??= parseJson(STATIONS) as readonly StationRow[];
  return rows;
}
