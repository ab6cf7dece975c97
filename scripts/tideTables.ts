// Makes the built-in tables of the tide: the stations, and a coarse mask of the land about them.
import { writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { fileURLToPath } from "node:url";
import { type Station, stationsById } from "@neaps/tide-database";
import type { MultiPolygon, Polygon, Position } from "geojson";
import { feature } from "topojson-client";
import type { Topology } from "topojson-specification";
import { DEG, wrap } from "../src/geo.ts";
import { round } from "../src/numbers.ts";
import type { StationRow } from "../src/tide/stations/stationTable.ts";
import { freeStations, isFree, stationId } from "../standin/data/freeStations.ts";

const CELLS = 100;
/** Degrees from a station to the edge of its search for ways by water; a column is as wide as a row is high. */
const FIELD_DEG = 0.55;

function write(name: string, source: string, constant: string, value: unknown): void {
  const path = fileURLToPath(new URL(`../src/tide/stations/${name}.generated.ts`, import.meta.url));
  const text = JSON.stringify(value).replaceAll("\\", "\\\\").replaceAll("'", "\\'");
  writeFileSync(path, `// Made by scripts/tideTables.ts from ${source}.\nexport const ${constant} = '${text}';\n`);
  console.log(`${name}: ${text.length} characters`);
}

// ---- stations

/** Heights of mean high and mean low water above mean lower low water. */
function meanWaters({ datums }: Station): { high: number; low: number } | null {
  const { MHW, MLW, MLLW } = datums ?? {};
  return MHW === undefined || MLW === undefined || MLLW === undefined ? null : { high: MHW - MLLW, low: MLW - MLLW };
}

/**
 * The tables give a subordinate station's high and low water apart. Both follow from one lag and one skew, and from one
 * line through the heights of its reference's mean high and mean low water.
 */
function rowOf(station: Station): StationRow | null {
  const place = [stationId(station.id), round(station.latitude, 4), round(station.longitude, 4), station.name] as const;
  if (station.type === "reference") return place;
  const reference = station.offsets && stationsById.get(station.offsets.reference);
  const waters = reference && isFree(reference) ? meanWaters(reference) : null;
  if (!station.offsets || !waters) return null;
  const { time, height, reference: ref } = station.offsets;
  const moved = (level: number, offset: number) => (height.type === "ratio" ? level * offset : level + offset);
  const high = moved(waters.high, height.high);
  const b = (high - moved(waters.low, height.low)) / (waters.high - waters.low);
  const lag = (time.high + time.low) / 2;
  const skew = (time.high - time.low) / 2;
  return [...place, stationId(ref), lag, round(high - b * waters.high, 3), round(b, 3), skew];
}

const rows = freeStations.map(rowOf).filter((row) => row !== null);
write("stationTable", "the stations of @neaps/tide-database that are in the public domain", "STATIONS", rows);

// ---- land

interface Edge {
  readonly from: Position;
  readonly to: Position;
}

function landRings(): Position[][] {
  const topology: Topology = createRequire(import.meta.url)("world-atlas/land-10m.json");
  const land = topology.objects.land;
  if (!land) throw new Error("world-atlas has no land");
  const collection = feature(topology, land);
  const features = collection.type === "FeatureCollection" ? collection.features : [collection];
  return features.flatMap(({ geometry }) => {
    const { type, coordinates } = geometry as Polygon | MultiPolygon;
    return type === "Polygon" ? coordinates : coordinates.flat();
  });
}

const middle = (index: number) => (index + 0.5) / CELLS;

/** Where the coast crosses the middle of each row of cells, from the west. */
function crossingsByRow(rings: readonly Position[][]): Map<number, number[]> {
  const byRow = new Map<number, number[]>();
  const edges = rings.flatMap((ring) => ring.slice(1).map((to, i): Edge => ({ from: ring[i] ?? to, to })));
  for (const { from, to } of edges) {
    const [[x0 = 0, y0 = 0], [x1 = 0, y1 = 0]] = [from, to];
    for (let row = Math.floor(Math.min(y0, y1) * CELLS) - 1; middle(row) <= Math.max(y0, y1); row += 1) {
      const y = middle(row);
      if (y0 > y === y1 > y) continue;
      const crossings = byRow.get(row) ?? [];
      if (crossings.length === 0) byRow.set(row, crossings);
      crossings.push(x0 + ((y - y0) / (y1 - y0)) * (x1 - x0));
    }
  }
  for (const crossings of byRow.values()) crossings.sort((a, b) => a - b);
  return byRow;
}

const crossings = crossingsByRow(landRings());

/** Runs of water and land in turn, from the south-west; "0" and "1" for a block of one kind. */
function blockText(row: number, column: number): string {
  const runs = [0];
  let value = 0;
  for (let j = row * CELLS; j < (row + 1) * CELLS; j += 1) {
    const coast = crossings.get(j) ?? [];
    let passed = 0;
    for (let i = column * CELLS; i < (column + 1) * CELLS; i += 1) {
      while ((coast[passed] ?? Number.POSITIVE_INFINITY) <= middle(i)) passed += 1;
      if (passed % 2 !== value) {
        value = passed % 2;
        runs.push(0);
      }
      runs[runs.length - 1] = (runs.at(-1) ?? 0) + 1;
    }
  }
  if (runs.length === 1) return "0";
  return runs.length === 2 && runs[0] === 0 ? "1" : runs.join(",");
}

const blocks = new Map<string, string>();
for (const [, lat, lon] of rows) {
  const halfWidth = FIELD_DEG / Math.max(0.2, Math.cos(lat * DEG));
  for (let row = Math.floor(lat - FIELD_DEG); row <= lat + FIELD_DEG; row += 1) {
    for (let column = Math.floor(lon - halfWidth); column <= lon + halfWidth; column += 1) {
      const wrapped = wrap(column + 180, 360) - 180;
      const key = `${row},${wrapped}`;
      if (!blocks.has(key)) blocks.set(key, blockText(row, wrapped));
    }
  }
}
const withLand = [...blocks].filter(([, text]) => text !== "0").sort(([a], [b]) => (a < b ? -1 : 1));
write("landMaskBlocks", "the coast of world-atlas, which is Natural Earth's", "BLOCKS", Object.fromEntries(withLand));
