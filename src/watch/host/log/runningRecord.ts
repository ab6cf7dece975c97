// What a phone had running, as it last told the core: it reads the record after a restart, before any core is there.
import { asText, isRecord, parseJson } from "../../../json.ts";

/** The key under which the core keeps it for the phone. */
export const RUNNING_KEY = "service.running";

/** A watch of the anchor, of grounding or of the sounder, with what it needs to start again. */
export interface RunningWatch {
  readonly anchor: boolean;
  /** The anchor is set and its alarm is off. */
  readonly alarmOff: boolean;
  readonly grounding: boolean;
  readonly sounder: boolean;
  /** Of the notification that stands while the watch is on. */
  readonly title: string;
  readonly body: string;
  /** Whose position the watch judges, and the key of that source. */
  readonly source: string;
  readonly sourceKey: string;
}

export interface RunningRecord {
  readonly watch: RunningWatch | null;
  readonly tracking: boolean;
  readonly instruments: boolean;
}

/** Nothing for a text that is no such record. */
export function readRunningRecord(text: string | null | undefined): RunningRecord | undefined {
  const record = parseJson(text);
  if (!isRecord(record)) return undefined;
  const { watch, tracking, instruments } = record;
  if (watch !== undefined && watch !== null && !isRecord(watch)) return undefined;
  const words = (field: string) => asText(watch?.[field]) ?? "";
  return {
    watch: watch
      ? {
          ...{ anchor: watch.anchor === true, alarmOff: watch.alarmOff === true },
          ...{ grounding: watch.grounding === true, sounder: watch.sounder === true },
          ...{ title: words("title"), body: words("body"), source: words("source"), sourceKey: words("sourceKey") },
        }
      : null,
    tracking: tracking === true,
    // The host may hold the link's settings in the place of a plain yes.
    instruments: instruments === true || isRecord(instruments),
  };
}

/** Whether anything is on that this phone must watch over. */
export const isWatching = (watch: RunningWatch | null): watch is RunningWatch =>
  watch !== null && (watch.anchor || watch.grounding || watch.sounder);
