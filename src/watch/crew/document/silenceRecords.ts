// A Silence pressed on a crew device, as the crew's devices tell it to each other.
import { isRecord, listOf } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { CELL, parseStage, type WeatherSilence } from "../../weather/crewSilences.ts";

/** What one press silences. */
export interface CrewSilence {
  /** A drag, held at this distance in metres; null when none sounded there. */
  readonly drag: { readonly d: number } | null;
  readonly weather: readonly WeatherSilence[];
}

/** A pressed Silence in its device's entry, for those that were away. */
export interface SilenceRecord {
  /** The press's own id. */
  readonly id: string;
  readonly silence: CrewSilence;
  /** When the crew's anchor was set; null without one. */
  readonly set: number | null;
  /** GPS time of the press, with its uncertainty; absent where nobody knew it. */
  readonly observedAt?: number;
  readonly uncertaintyMs?: number;
}

/** In one device's entry. */
export const SILENCE_RECORDS_KEPT = 4;

const WEATHER_SILENCES_MAX = 16;
const PRESS_ID = /^[\w-]{1,64}$/;

/** One record that is none refuses the list. */
export function parseSilenceRecords(value: unknown): readonly SilenceRecord[] | null {
  if (!Array.isArray(value) || value.length > SILENCE_RECORDS_KEPT) return null;
  const records: SilenceRecord[] = [];
  for (const entry of value) {
    const record = parseSilenceRecord(entry);
    if (record === null) return null;
    records.push(record);
  }
  return records;
}

function parseSilenceRecord(value: unknown): SilenceRecord | null {
  if (!isRecord(value)) return null;
  const { id, set, observedAt, uncertaintyMs } = value;
  const silence = parseCrewSilence(value.silence);
  if (silence === null || typeof id !== "string" || !PRESS_ID.test(id)) return null;
  if (set !== null && !isFiniteNumber(set)) return null;
  const isTimed = isFiniteNumber(observedAt) && isFiniteNumber(uncertaintyMs) && uncertaintyMs >= 0;
  return { id, silence, set, ...(isTimed && { observedAt, uncertaintyMs }) };
}

/** Null for what is no record; a part of it that is malformed counts as not there. */
export function parseCrewSilence(value: unknown): CrewSilence | null {
  if (!isRecord(value)) return null;
  const { drag, weather } = value;
  const held = isRecord(drag) && isFiniteNumber(drag.d) && drag.d >= 0 ? { d: drag.d } : null;
  return { drag: held, weather: parseWeatherSilences(weather) };
}

export function parseWeatherSilences(value: unknown): WeatherSilence[] {
  const silences: WeatherSilence[] = [];
  for (const entry of listOf(value).slice(0, WEATHER_SILENCES_MAX)) {
    if (!isRecord(entry) || entry.k !== "warning") continue;
    const { cell } = entry;
    const stage = parseStage(Array.isArray(entry.stage) ? [...new Set(entry.stage)] : null);
    if (typeof cell === "string" && CELL.test(cell) && stage) silences.push({ k: "warning", cell, stage });
  }
  return silences;
}
