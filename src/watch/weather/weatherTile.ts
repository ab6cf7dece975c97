// A tile of the weather frame: squall edges, the storm cells of the nowcast, and a grid of probabilities.

import { fromB64url } from "../../bytes.ts";
import type { LatLon } from "../../geo.ts";
import { asText, isRecord, listOf } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import { numberField, objectField, wholeField } from "./weatherFields.ts";

export interface SquallEdge {
  readonly id: string;
  /** The radar reflectivity at which it is drawn. */
  readonly thresholdDbz: number;
  /** The highest behind it. */
  readonly maxDbz: number;
  /** Lightning in the last ten minutes. */
  readonly flashes10m: number;
  /** Its radar frame, wall ms. */
  readonly atMs: number;
  readonly edge: readonly LatLon[];
  /** Where it was ten minutes earlier. */
  readonly edge10: readonly LatLon[];
  /** Outlines of the heavy rain behind it. */
  readonly core45: readonly LatLon[];
  readonly core50: readonly LatLon[];
}

export interface NowcastCell extends LatLon {
  readonly id: string;
  readonly rKm: number;
  readonly dbz: number | null;
  /** From the radar frame to the predicted one. */
  readonly leadMin: number;
}

/** How probable heavy rain is within reach of each cell of the tile, soon. */
export interface ProbabilityGrid {
  readonly nx: number;
  readonly ny: number;
  /** Row by row from the south west; 255 is certain. */
  readonly values: Uint8Array;
  readonly dbz: number;
  readonly rangeKm: number;
  readonly horizonMin: number;
  readonly probability: number;
  readonly resolutionDeg: number;
}

export interface WeatherTile {
  /** Its key: column, "_" and row. */
  readonly tile: string;
  readonly edges: readonly SquallEdge[];
  readonly nowcastCells: readonly NowcastCell[];
  readonly alarm: ProbabilityGrid | null;
}

/** Throws for a malformed tile: it is taken whole or not at all. */
export function parseTile(text: string): WeatherTile {
  const tile = objectField(JSON.parse(text), "tile");
  if (tile.v !== 1) throw new Error(`weather tile version ${tile.v}`);
  const t = numberField(tile.t, "t");
  return {
    tile: String(tile.tile),
    edges: listOf(tile.edges).map((edge) => edgeOf(edge, t)),
    nowcastCells: listOf(tile.nowcastCells).map(nowcastCellOf),
    alarm: alarmGrid(tile.alarm),
  };
}

function edgeOf(value: unknown, tileT: number): SquallEdge {
  const edge = objectField(value, "edge");
  if (edge.v !== 1) throw new Error(`weather edge version ${edge.v}`);
  return {
    id: String(edge.id),
    thresholdDbz: wholeField(edge.thresholdDbz, "thresholdDbz"),
    maxDbz: numberField(edge.maxDbz, "maxDbz"),
    flashes10m: wholeField(edge.flashes10m, "flashes10m"),
    atMs: Math.trunc(1000 * (isFiniteNumber(edge.t) ? edge.t : tileT)),
    edge: pointsOf(edge.edge, "edge"),
    edge10: pointsOf(edge.edge10, "edge10"),
    core45: pointsOf(edge.core45, "core45"),
    core50: pointsOf(edge.core50, "core50"),
  };
}

const pointsOf = (value: unknown, list: string): LatLon[] =>
  listOf(value).map((point) => {
    const [lat, lon]: readonly unknown[] = listOf(point);
    if (!isFiniteNumber(lat) || !isFiniteNumber(lon)) throw new Error(`weather edge ${list} point`);
    return { lat, lon };
  });

function nowcastCellOf(value: unknown): NowcastCell {
  const cell = objectField(value, "nowcastCell");
  return {
    id: String(cell.id),
    lat: numberField(cell.lat, "lat"),
    lon: numberField(cell.lon, "lon"),
    rKm: numberField(cell.rKm, "rKm"),
    dbz: finiteOrNull(cell.dbz),
    leadMin: numberField(cell.leadMin, "leadMin"),
  };
}

/** Null where the tile has none; throws for a malformed one. */
export function alarmGrid(grid: unknown): ProbabilityGrid | null {
  if (!isRecord(grid)) return null;
  if (grid.v !== 1) throw new Error(`weather alarm version ${grid.v}`);
  if (grid.kind !== "core-range-probability") throw new Error(`weather alarm kind ${grid.kind}`);
  const nx = wholeField(grid.nx, "alarm.nx");
  const ny = wholeField(grid.ny, "alarm.ny");
  if (nx <= 0 || ny <= 0) throw new Error("weather alarm dimensions");
  if (grid.origin !== "sw") throw new Error(`weather alarm origin ${grid.origin}`);
  if (grid.encoding !== "uint8-base64") throw new Error(`weather alarm encoding ${grid.encoding}`);
  const values = fromB64url(asText(grid.values) ?? "");
  if (values.length !== nx * ny) {
    throw new Error(`weather alarm values length ${values.length}, expected ${nx * ny}`);
  }
  return {
    nx,
    ny,
    values,
    dbz: numberField(grid.dbz, "alarm.dbz"),
    rangeKm: numberField(grid.rangeKm, "alarm.rangeKm"),
    horizonMin: numberField(grid.horizonMin, "alarm.horizonMin"),
    probability: numberField(grid.probability, "alarm.probability"),
    resolutionDeg: numberField(grid.resolutionDeg, "alarm.resolutionDeg"),
  };
}
