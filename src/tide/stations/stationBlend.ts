// The tide near tide stations: a blend of the nearest ones by water.
import type { NotYet } from "../../data/blocks/answers.ts";
import { deltaLon } from "../../geo.ts";
import { laggedTide, sumOfWaves } from "../harmonic/laggedTide.ts";
import type { HarmonicTideModel, TideConstituent } from "../tideModel.ts";
import { insertInOrder, type NearStation, nearestStations, noaaCovers } from "./stationCover.ts";
import { type StationRow, stations } from "./stationTable.ts";
import { type StationRecord, StationsError } from "./stationTiles.ts";
import { fieldHeld, waterKm } from "./waterDistance.ts";

const BLEND_STATIONS = 6;
/** Of the nearest stations in a straight line, how many may turn out to be the nearest by water. */
const MAX_CANDIDATES = 40;

export interface StationBlendPart {
  readonly id: string;
  readonly name: string;
  /** The great-circle distance. */
  readonly km: number;
  /** The weights of a blend add up to 1. */
  readonly w: number;
  /** How its tide follows from another station's; only a subordinate station has it. */
  readonly via?: Via;
}

export interface Via {
  readonly ref: string;
  readonly minutes: number;
  readonly a: number;
  readonly b: number;
  readonly skew: number;
}

/** How many new water distances a blend may work out: each takes a search. The blend counts it down. */
export interface FieldBudget {
  fields: number;
}

interface Candidate extends NearStation {
  /** The distance by water. */
  readonly eff: number;
}

/** Null where no station speaks for the place. "not yet": the budget ran out, and another call goes further. */
export function stationBlend(
  lon: number,
  lat: number,
  table?: readonly StationRow[],
): readonly StationBlendPart[] | null;
export function stationBlend(
  lon: number,
  lat: number,
  table: readonly StationRow[] | undefined,
  budget: FieldBudget,
): readonly StationBlendPart[] | null | NotYet;
export function stationBlend(
  lon: number,
  lat: number,
  table: readonly StationRow[] = stations(),
  budget?: FieldBudget,
): readonly StationBlendPart[] | null | NotYet {
  if (!noaaCovers(lon, lat, table)) return null;
  const near = nearestByWater(lon, lat, table, budget);
  return near === "not yet" ? near : weigh(near);
}

/** The stations of the blend and the one behind them, which sets where their weights end. */
function nearestByWater(
  lon: number,
  lat: number,
  table: readonly StationRow[],
  budget: FieldBudget | undefined,
): readonly Candidate[] | NotYet {
  const near: Candidate[] = [];
  for (const { row, km } of nearestStations(lon, lat, MAX_CANDIDATES, table)) {
    // By water no station is nearer than in a straight line.
    const last = near[BLEND_STATIONS];
    if (last && km >= last.eff) break;
    const [, stationLat, stationLon] = row;
    if (budget && !fieldHeld(stationLon, stationLat)) {
      if (budget.fields <= 0) return "not yet";
      budget.fields -= 1;
    }
    const eff = waterKm(stationLon, stationLat, deltaLon(stationLon, lon), lat - stationLat, km);
    insertInOrder(near, { row, km, eff }, (station) => station.eff, BLEND_STATIONS + 1);
  }
  return near;
}

function weigh(near: readonly Candidate[]): readonly StationBlendPart[] {
  const [first] = near;
  if (!first) return [];
  if (first.eff === 0) return [partOf(first, 1)];
  const behind = near[BLEND_STATIONS];
  const end = behind ? 1 / behind.eff : 0;
  const blended = near.slice(0, BLEND_STATIONS);
  const raw = blended.map(({ eff }) => (1 / eff - end) ** 2);
  const sum = raw.reduce((total, weight) => total + weight, 0);
  if (!(sum > 0)) return [partOf(first, 1)];
  return blended.map((station, i) => partOf(station, (raw[i] ?? 0) / sum)).filter(({ w }) => w > 0);
}

function partOf({ row, km }: Candidate, w: number): StationBlendPart {
  const [id, , , name] = row;
  if (row.length === 4) return { id, name, km, w };
  const [, , , , ref, minutes, a, b, skew] = row;
  return { id, name, km, w, via: { ref, minutes, a, b, skew } };
}

/** The id whose constants the station reads. */
export const recordOf = ({ id, via }: StationBlendPart): string => via?.ref ?? id;

export function subordinate(reference: StationRecord, { minutes, a, b, skew }: Via): StationRecord {
  const cons = laggedTide(reference.cons, minutes, b, skew);
  return { cons, z0: a + b * reference.z0, obtainedAt: reference.obtainedAt };
}

export interface WeighedRecord {
  readonly w: number;
  readonly record: StationRecord;
}

/** Constituents add up as waves; one that a station lacks is summed over the others. */
export function blendStations(parts: readonly [WeighedRecord, ...WeighedRecord[]]): StationRecord {
  const [first, ...others] = parts;
  if (others.length === 0) return first.record;
  const waves = new Map<string, (TideConstituent & { readonly w: number })[]>();
  for (const { w, record } of parts) {
    for (const wave of record.cons) {
      const alike = waves.get(wave.name);
      if (alike) alike.push({ ...wave, w });
      else waves.set(wave.name, [{ ...wave, w }]);
    }
  }
  return {
    cons: [...waves].map(([name, alike]) => ({ name, ...sumOfWaves(alike), nodal: alike[0]?.nodal ?? "year" })),
    z0: parts.reduce((sum, { w, record }) => sum + w * record.z0, 0),
    obtainedAt: Math.min(...parts.map(({ record }) => record.obtainedAt)),
  };
}

/** The model of a blend on mean lower low water. Throws where a station's constants are not among the records. */
export function noaaModel(
  blend: readonly StationBlendPart[],
  records: ReadonlyMap<string, StationRecord>,
): HarmonicTideModel {
  const [nearest] = blend;
  const [first, ...others] = blend.map((part): WeighedRecord => {
    const record = records.get(recordOf(part));
    if (!record) throw new StationsError(`NOAA station ${recordOf(part)} (${part.name}): not in the piece read for it`);
    return { w: part.w, record: part.via ? subordinate(record, part.via) : record };
  });
  if (!nearest || !first) throw new StationsError("NOAA stations: none to blend");
  const { cons, z0, obtainedAt } = blendStations([first, ...others]);
  const origin = { station: nearest.name, distanceM: nearest.km * 1000 };
  return { kind: "harmonic", cons, z0, datum: "MLLW", origin, obtainedAt };
}
