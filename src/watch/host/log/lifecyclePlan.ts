// What a phone starts again and says after its restart, an update, or a start that the system refused.
import { useCoreLang } from "../../../i18n/coreLangs.ts";
import { t } from "../../../i18n/index.ts";
import { asText, type JsonRecord, parseJson, recordOf } from "../../../json.ts";
import { notChecking } from "../../present/alarmWords.ts";
import { type RestartNotice, restartNotice, unknownNotice } from "../../restartNotice.ts";
import { isWatching, type RunningRecord, type RunningWatch, readRunningRecord } from "./runningRecord.ts";

/** What a phone tells of itself; it comes from outside, so every field is looked at. */
export interface LifecycleFacts extends JsonRecord {
  /** "boot", "update", "refused", "rearm", "restart" or "restored"; others ask for nothing. */
  readonly event?: unknown;
  /** The text of the running record, as the store has it. */
  readonly running?: unknown;
  /** The text of the core's snapshot. */
  readonly snapshot?: unknown;
  /** The phone may use its location at any time, not only while the application is open. */
  readonly locationAlways?: unknown;
  /** Of a refused start: it came after an update. */
  readonly updated?: unknown;
}

export interface LifecyclePlan {
  /** To be started. */
  readonly arm: (RunningWatch & { readonly tracking: boolean }) | null;
  readonly notice: {
    readonly title: string;
    readonly text: string;
    /** The first rings, the other is quiet. */
    readonly channel: "lost" | "rearm";
    readonly chime: boolean;
  } | null;
  /** Earlier notices go. */
  readonly clear: boolean;
}

const NO_WATCH = { anchor: false, alarmOff: false, grounding: false, sounder: false, source: "", sourceKey: "" };
const NOTHING: LifecyclePlan = { arm: null, notice: null, clear: false };

export function lifecyclePlan({ event, running, snapshot, locationAlways, updated }: LifecycleFacts): LifecyclePlan {
  useCoreLang(asText(recordOf(parseJson(asText(snapshot))).lang));
  const text = asText(running);
  const record = readRunningRecord(text);
  const said = () => noticeOf(record, updated === true ? "update" : event);
  switch (event) {
    case "rearm":
      return armed(record) ?? NOTHING;
    case "restart":
      return armed(record) ?? (text && !record ? said() : NOTHING);
    case "boot":
    case "update":
      // A phone that never ran anything has no record.
      if (!text) return NOTHING;
      return (locationAlways === true && (armed(record) ?? recording(record))) || said();
    case "refused":
      return said();
    case "restored":
      return { ...NOTHING, clear: true };
    default:
      return NOTHING;
  }
}

function armed(record: RunningRecord | undefined): LifecyclePlan | undefined {
  if (!record || !isWatching(record.watch)) return undefined;
  const { watch, tracking } = record;
  const title = watch.title || t("opsCore.watchOnTitle");
  const body = watch.body || t("opsCore.watchOnBody");
  return { ...NOTHING, arm: { ...watch, title, body, tracking } };
}

/** A track alone goes on too. */
function recording(record: RunningRecord | undefined): LifecyclePlan | undefined {
  if (!record?.tracking) return undefined;
  const words = { title: t("core.recordingTitle"), body: t("core.trackStarting") };
  return { ...NOTHING, arm: { ...NO_WATCH, ...words, tracking: true } };
}

/** Only after these two events is it known what ended the program. */
function noticeOf(record: RunningRecord | undefined, event: unknown): LifecyclePlan {
  const key = record && keyOf(record);
  if (key === "") return NOTHING;
  const words: RestartNotice = key === undefined ? unknownNotice() : restartNotice(key);
  const { title, chime } = words;
  const text = event === "boot" || event === "update" ? words[event] : stoppedText(record?.watch);
  return { ...NOTHING, notice: { title, text, channel: chime ? "lost" : "rearm", chime } };
}

function stoppedText(watch: RunningWatch | null = null): string {
  return notChecking((["anchor", "grounding"] as const).filter((kind) => watch?.[kind])) || t("core.notWatchingOpen");
}

function keyOf({ watch, tracking }: RunningRecord): string {
  const anchor = watch?.anchor ? (watch.alarmOff ? "a" : "A") : "";
  return `${anchor}${watch?.grounding ? "g" : ""}${watch?.sounder ? "s" : ""}${tracking ? "t" : ""}`;
}
