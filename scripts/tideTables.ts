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
import { subordinate, type Via } from "../src/tide/stations/stationBlend.ts";
import type { StationRow } from "../src/tide/stations/stationTable.ts";
import { type TideTurn, tideExtremes } from "../src/tide/tideExtremes.ts";
import type { TideConstituent } from "../src/tide/tideModel.ts";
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

/** Years with a strong and a weak moon's orbit: between them every low and high water of a station lies. */
const YEARS = [2025, 2034];

const DAILY = new Set(["K1", "O1", "P1"]);
const NOTHING_M = 0.02;
/** A year between those that are looked at may bring so much more. */
const BETWEEN = 1.3;

/** Turns that lie closer are one. */
const SAME_TURN_MS = 2 * 3_600_000;

/** A subordinate station's height at one of its reference's. */
interface Corner {
  readonly at: number;
  readonly printed: number;
}

interface Waters {
  readonly cons: readonly TideConstituent[];
  /** Mean sea level. */
  readonly z0: number;
  readonly lowTurns: readonly TideTurn[];
  /** The lowest, the mean and the highest of each kind, above mean lower low water. */
  readonly low: readonly [number, number, number];
  readonly high: readonly [number, number, number];
}

function spanOf(heights: readonly number[]): [number, number, number] {
  const mean = heights.reduce((sum, height) => sum + height, 0) / heights.length;
  return [Math.min(...heights), mean, Math.max(...heights)];
}

const waters = new Map<string, Waters | null>();

function watersOf(reference: Station): Waters | null {
  const known = waters.get(reference.id);
  if (known !== undefined) return known;
  const { MSL, MLLW, MHW, MLW } = reference.datums ?? {};
  let found: Waters | null = null;
  // A release may lack the record of a station whose datums are not complete.
  if (MSL !== undefined && MLLW !== undefined && MHW !== undefined && MLW !== undefined) {
    const cons = reference.harmonic_constituents.map(({ name, amplitude, phase }) => ({
      name,
      H: amplitude,
      g: phase,
      nodal: "year" as const,
    }));
    const z0 = MSL - MLLW;
    const turns = turnsOf(cons, z0);
    const heights = (kind: string) => spanOf(turns.filter((turn) => turn.kind === kind).map(({ h }) => h));
    const lowTurns = turns.filter(({ kind }) => kind === "low");
    found = { cons, z0, lowTurns, low: heights("low"), high: heights("high") };
  }
  waters.set(reference.id, found);
  return found;
}

const turnsOf = (cons: readonly TideConstituent[], z0: number): readonly TideTurn[] =>
  YEARS.flatMap((year) =>
    Array.from({ length: 12 }, (_, month) =>
      tideExtremes(cons, z0, Date.UTC(year, month), Date.UTC(year, month + 1)),
    ).flat(),
  );

/**
 * So far bending the tide, for high and low water to come at their times, brings a low water above the printed one: the
 * daily waves stay, and low water then meets them at another height.
 */
function bentAbove(waters: Waters, via: Omit<Via, "ref" | "minutes">, printedAt: (low: number) => number): number {
  const dailyM = waters.cons.reduce((sum, { name, H }) => sum + (DAILY.has(name) ? H : 0), 0);
  if (via.b * dailyM * Math.sin((15 / 60) * Math.abs(via.skew) * DEG) < NOTHING_M) return 0;
  const { cons, z0 } = subordinate({ ...waters, obtainedAt: 0 }, { ...via, ref: "", minutes: 0 });
  const lows = turnsOf(cons, z0).filter(({ kind }) => kind === "low");
  let above = 0;
  let next = 0;
  for (const { t, h } of waters.lowTurns) {
    const at = t - via.skew * 60_000;
    while (next + 1 < lows.length && Math.abs((lows[next + 1]?.t ?? 0) - at) < Math.abs((lows[next]?.t ?? 0) - at)) {
      next += 1;
    }
    const low = lows[next];
    if (low && Math.abs(low.t - at) < SAME_TURN_MS) above = Math.max(above, low.h - printedAt(h));
  }
  return above;
}

/**
 * The tables give the heights of high and of low water apart, each by a rule of its own. One line stands for both: the
 * highest that no water of the reference brings above the printed height, for a boat grounds on water that is not there.
 */
function lineBelow(corners: readonly Corner[], lowM: number, highM: number): { a: number; b: number } {
  let best = { a: Number.NaN, b: Number.NaN, sum: Number.NEGATIVE_INFINITY };
  for (const [i, from] of corners.entries()) {
    for (const to of corners.slice(i + 1)) {
      const b = (to.printed - from.printed) / (to.at - from.at);
      const a = from.printed - b * from.at;
      const sum = 2 * a + b * (lowM + highM);
      const isBelow = corners.every(({ at, printed }) => a + b * at <= printed + 1e-6);
      if (b > 0 && isBelow && sum > best.sum) best = { a, b, sum };
    }
  }
  return best;
}

// Printed times are those of each station's own zone.

/** Minutes by which clocks lay ahead of UTC where the tables were made, if not as today. */
const PRINTED_ZONES: Readonly<Record<string, number>> = { "America/Port-au-Prince": -240, "Pacific/Easter": -420 };
/** Islands west of Unalaska, printed in her time: gauges to both sides show it. */
const IN_REFERENCE_TIME = new Set(["9462144", "9462161", "9462239", "TWC2223", "TWC2229"]);
/** The source has these half around the world, or beyond 180°. */
const LONGITUDES: Readonly<Record<string, number>> = {
  TPT2871: 177.4167,
  TPT2891: -169.9167,
};

/** Without daylight saving. */
function zoneMinutes(timezone: string): number {
  const offsetAt = (month: number) => {
    const format = new Intl.DateTimeFormat("en", { timeZone: timezone, timeZoneName: "longOffset" });
    const name = format.formatToParts(Date.UTC(2024, month)).find(({ type }) => type === "timeZoneName")?.value ?? "";
    const [, sign, hours = 0, minutes = 0] = /([+-])(\d+):(\d+)/.exec(name) ?? [];
    return (sign === "-" ? -1 : 1) * (60 * Number(hours) + Number(minutes));
  };
  return PRINTED_ZONES[timezone] ?? Math.min(offsetAt(0), offsetAt(6));
}

/** What the printed time differences hold of the clocks alone. Zones of the open sea are the source's own guess. */
function clockDifference(station: Station, reference: Station): number {
  const id = stationId(station.id);
  if (station.timezone.startsWith("Etc/") || id in LONGITUDES || IN_REFERENCE_TIME.has(id)) return 0;
  const minutes = zoneMinutes(station.timezone) - zoneMinutes(reference.timezone);
  return wrap(minutes + 720, 1440) - 720;
}

function rowOf(station: Station): StationRow | null {
  const id = stationId(station.id);
  const lon = LONGITUDES[id] ?? round(station.longitude, 4);
  const place = [id, round(station.latitude, 4), lon, station.name] as const;
  // Without datums a station's record holds no heights: one that is missing takes the tide about it away.
  if (station.type === "reference") return station.datums?.MLLW === undefined ? null : place;
  const reference = station.offsets && stationsById.get(station.offsets.reference);
  const waters = reference && isFree(reference) ? watersOf(reference) : null;
  if (!station.offsets || !reference || !waters) return null;
  const { time, height } = station.offsets;
  const corner = (at: number, offset: number): Corner => ({
    at,
    printed: height.type === "ratio" ? at * offset : at + offset,
  });
  const [lowest, low, highestLow] = waters.low;
  const [lowestHigh, high, highest] = waters.high;
  const lows = [lowest, highestLow].map((at) => corner(at, height.low));
  const highs = [lowestHigh, highest].map((at) => corner(at, height.high));
  const { a, b } = lineBelow([...lows, ...highs], low, high);
  const lag = (time.high + time.low) / 2 - clockDifference(station, reference);
  const skew = (time.high - time.low) / 2;
  const above = BETWEEN * bentAbove(waters, { a, b, skew }, (at) => corner(at, height.low).printed);
  return [...place, stationId(reference.id), lag, round(a - above, 3), round(b, 3), skew];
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
