// The harmonic constants of tide stations, as a data release holds them.
import { isRecord, parseJson, recordOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { blockZoom, type TideManifestKind } from "../tideManifest.ts";
import type { TideConstituent } from "../tideModel.ts";

export const NOAA_SOURCE = "tide/v1/noaa";
export const NOAA_DOC = "tide/v1/noaa/manifest.json";
export const NOAA_FORMAT = "quillomarn-noaa-stations";

/**
 * Also thrown by noaaModel when a blend needs a station that was not read, so one class covers
 * both an unusable file and a missing record.
 */
export class StationsError extends Error {
  override readonly name = "StationsError";
}

const MANIFEST: TideManifestKind = {
  format: NOAA_FORMAT,
  name: "NOAA stations",
  absent: "NOAA stations: not in the chart release",
  failure: StationsError,
};

/** The zoom of the station tiles. `manifest` is null where the release has none. */
export const noaaZoom = (manifest: unknown): number => blockZoom(manifest, MANIFEST);

export interface StationRecord {
  readonly cons: readonly TideConstituent[];
  /** Mean water above mean lower low water. */
  readonly z0: number;
  /**
   * The stamp of the whole file, given to each of its stations. A blend carries the oldest among
   * its parts.
   */
  readonly obtainedAt: number;
}

/** The tile's stations by id. `what` names the tile in messages. */
export function parseStations(what: string, text: string): ReadonlyMap<string, StationRecord> {
  const json = parseJson(text);
  if (json === undefined) throw new StationsError(`${what} is not JSON`);
  const file = recordOf(json);
  const { obtained, stations } = file;
  if (file.format !== NOAA_FORMAT || file.schema !== 1 || !isFiniteNumber(obtained) || !isRecord(stations))
    throw new StationsError(`${what}: not a stations file`);
  // One unusable station refuses the whole tile, so a caller does not get a map with a station
  // silently left out.
  return new Map(
    Object.entries(stations).map(([id, value]) => {
      const record = parseRecord(value, obtained);
      if (!record) throw new StationsError(`${what}: station ${id} is not a usable record`);
      return [id, record];
    }),
  );
}

function parseRecord(value: unknown, obtainedAt: number): StationRecord | null {
  if (!Array.isArray(value)) return null;
  const [z0, rows]: unknown[] = value;
  if (!isAmount(z0) || !Array.isArray(rows) || rows.length === 0) return null;
  // A row that cannot be read adds nothing to the list, so the lengths then differ: three rows
  // with one bad give two constituents, and the station is refused rather than kept with a wave
  // missing.
  const cons = rows.flatMap((row) => parseRow(row) ?? []);
  return cons.length === rows.length ? { cons, z0, obtainedAt } : null;
}

/**
 * The phase may be any finite number, also a negative one or one past 360, while the amplitude
 * must not be below zero.
 */
function parseRow(row: unknown): TideConstituent | null {
  if (!Array.isArray(row)) return null;
  const [name, H, g]: unknown[] = row;
  return typeof name === "string" && name !== "" && isAmount(H) && isFiniteNumber(g)
    ? { name, H, g, nodal: "year" }
    : null;
}

/**
 * Zero passes, both as an amplitude and as the mean level.
 */
const isAmount = (value: unknown): value is number => isFiniteNumber(value) && value >= 0;
