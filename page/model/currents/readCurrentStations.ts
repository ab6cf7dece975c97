// Reads the stations of tidal currents out of the data release.
import { fromUtf8 } from "../../../src/bytes.ts";
import { parseJson } from "../../../src/json.ts";
import {
  CURRENTS_DOC,
  CURRENTS_SOURCE,
  type CurrentStation,
  currentsFile,
  parseCurrentStations,
} from "../../../src/tide/currents/currentStations.ts";
import { readReleaseDoc, readTile } from "../../../storage/blocks/blockReads.ts";

export interface StationList {
  /** Named by its content: the same name, the same stations. */
  readonly file: string;
  readonly stations: readonly CurrentStation[];
}

const PIECE = { source: CURRENTS_SOURCE, z: 0, x: 0, y: 0 } as const;

/** `known`: what was read from an earlier release. */
export async function readCurrentStations(known: StationList | null): Promise<StationList> {
  const file = currentsFile(await readReleaseDoc(CURRENTS_DOC, "margin"));
  if (known?.file === file) return known;
  const piece = await readTile(PIECE, "margin");
  if (piece === "absent") throw new Error("currents: the stations are not in their block");
  return { file, stations: parseCurrentStations(parseJson(fromUtf8(piece.bytes))) };
}
