// The stations that tidal currents are predicted for, and the file of a data release that lists them.

import type { LatLon } from "../../geo.ts";
import { isRecord, listOf, recordOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { TideConstituent } from "../tideModel.ts";

export const CURRENTS_DOC = "currents/v1/manifest.json";
export const CURRENTS_SOURCE = "currents/v1/stations";
export const CURRENTS_FORMAT = "quillomarn-current-stations";
export const CURRENTS_SCHEMA = 1;

interface Station extends LatLon {
  readonly id: string;
  readonly name: string;
  /** Degrees true: where the flood and the ebb run. */
  readonly floodDir: number;
  readonly ebbDir: number;
}

/** Speeds are in knots, positive with the flood. */
export interface HarmonicStation extends Station {
  readonly kind: "harmonic";
  /** False: others are predicted by it, and it stands on no chart itself. */
  readonly shown: boolean;
  readonly mean: number;
  /** `H` in knots. */
  readonly cons: readonly TideConstituent[];
}

export interface SubordinateStation extends Station {
  readonly kind: "subordinate";
  readonly ref: HarmonicStation;
  /** Minutes after the reference: at the strongest flood, slack before ebb, the strongest ebb, slack before flood. */
  readonly dt: readonly [flood: number, slackBeforeEbb: number, ebb: number, slackBeforeFlood: number];
  /** Of the reference's speeds. */
  readonly ratio: readonly [flood: number, ebb: number];
}

export type CurrentStation = HarmonicStation | SubordinateStation;

const FILE = /^[0-9a-f]{16}\/stations\.json$/;

/** The name of the station file. */
export function currentsFile(manifest: unknown): string {
  if (manifest === null || manifest === undefined) throw new Error("currents: not in the chart release");
  const { format, file } = recordOf(manifest);
  if (format !== CURRENTS_FORMAT || typeof file !== "string" || !FILE.test(file)) {
    throw new Error("currents: bad manifest");
  }
  return file;
}

/** Those that are shown. One bad row refuses the whole file. */
export function parseCurrentStations(json: unknown): readonly CurrentStation[] {
  const { format, schema, harmonic, subordinate } = recordOf(json);
  const isFile = isRecord(json) && format === CURRENTS_FORMAT && schema === CURRENTS_SCHEMA;
  if (!isFile || !Array.isArray(harmonic) || !Array.isArray(subordinate))
    throw new Error("currents: not a station file");
  const references = harmonic.map(harmonicStation);
  return [...references.filter(({ shown }) => shown), ...subordinate.map((row) => subordinateStation(row, references))];
}

function harmonicStation(row: unknown): HarmonicStation {
  const [id, , lat, lon, name, floodDir, ebbDir, shown, cons, mean] = listOf(row);
  const isGood =
    typeof id === "string" &&
    typeof name === "string" &&
    Array.isArray(cons) &&
    isFiniteNumber(lat) &&
    isFiniteNumber(lon) &&
    isFiniteNumber(floodDir) &&
    isFiniteNumber(ebbDir) &&
    isFiniteNumber(mean);
  if (!isGood) throw new Error(`currents: bad harmonic row ${String(id)}`);
  const constituents = cons.map((one): TideConstituent => {
    const [constituent, H, g] = listOf(one);
    if (!isFiniteNumber(H) || !isFiniteNumber(g)) throw new Error(`currents: bad harmonic row ${id}`);
    return { name: String(constituent), H, g, nodal: "year" };
  });
  return { kind: "harmonic", id, name, lat, lon, floodDir, ebbDir, shown: shown === 1, mean, cons: constituents };
}

function subordinateStation(row: unknown, references: readonly HarmonicStation[]): SubordinateStation {
  const [id, lat, lon, name, index, floodDir, ebbDir, dt, ratio] = listOf(row);
  const ref = isFiniteNumber(index) ? references[index] : undefined;
  const [flood, slackBeforeEbb, ebb, slackBeforeFlood] = listOf(dt).filter(isFiniteNumber);
  const [floodRatio, ebbRatio] = listOf(ratio).filter(isFiniteNumber);
  const isGood =
    ref &&
    isFiniteNumber(lat) &&
    isFiniteNumber(lon) &&
    isFiniteNumber(floodDir) &&
    isFiniteNumber(ebbDir) &&
    flood !== undefined &&
    slackBeforeEbb !== undefined &&
    ebb !== undefined &&
    slackBeforeFlood !== undefined &&
    floodRatio !== undefined &&
    ebbRatio !== undefined;
  if (!isGood) throw new Error(`currents: bad subordinate row ${String(id)}`);
  return {
    ...{ kind: "subordinate", id: String(id), name: String(name), lat, lon, floodDir, ebbDir, ref },
    dt: [flood, slackBeforeEbb, ebb, slackBeforeFlood],
    ratio: [floodRatio, ebbRatio],
  };
}
