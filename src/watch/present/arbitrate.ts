// Chooses the one alarm to present, and words it. A warning that a louder alarm masks stays owed by whoever owes it.
import { t } from "../../i18n/index.ts";
import type { StallKind, StoppedWatch } from "../alarms/liveness.ts";
import type { SourceDoubt } from "../anchor/anchorWatchLine.ts";
import type { DepthJudge } from "../depth/depthFeed.ts";
import { type DepthTouch, depthTiming, firstLeads, touchAground, touchShown } from "../depth/depthTouch.ts";
import { type AlarmKind, made, type PresentedAlarm, toneOf } from "./alarmKinds.ts";
import { type AlarmSound, soundOf } from "./alarmSound.ts";
import { notChecking, type SpokenKey } from "./alarmWords.ts";

/** A warning that shows a line while it lasts, and is due until it was heard. */
export interface OwedWarning {
  readonly due: boolean;
  readonly line: string;
}

export interface StalledWatch {
  readonly kind: StallKind;
  readonly watch: StoppedWatch;
  /** The phone already tracks the GPS fully. */
  readonly fullTracking: boolean;
  /** What the host says while all is well. */
  readonly plain: string;
}

/** Everything that sounds or is owed at a moment. */
export interface AlarmFacts {
  readonly m: number;
  readonly drag: { readonly title: string; readonly body: string; readonly level: number } | null;
  readonly grounding: DepthTouch | null;
  readonly sounder: DepthTouch | null;
  readonly weather: { readonly text: string } | null;
  /** The line is worded from the rest where it is null. */
  readonly stall: (StalledWatch & { readonly due: boolean; readonly line: string | null }) | null;
  /** A remote source that fell silent, or a GPS that is doubtful, while its warning is owed. */
  readonly source: {
    readonly kind: "anchor-stall" | "sounder-stall";
    readonly title: string;
    readonly line: string;
    readonly spoken: SpokenKey;
  } | null;
  /** The anchor watch of this device, or of another on which people here rely, was ended. */
  readonly watchEnd: (OwedWarning & { readonly title: string }) | null;
  readonly dataLoss: OwedWarning | null;
  readonly coreLag: OwedWarning | null;
  /** Which quiet lines show. */
  readonly silent: { readonly anchor: boolean; readonly sounder: boolean } | null;
  /** Why the watched GPS is doubtful. */
  readonly doubts: readonly SourceDoubt["kind"][];
}

export const NO_ALARM_FACTS: Omit<AlarmFacts, "m"> = {
  drag: null,
  grounding: null,
  sounder: null,
  weather: null,
  stall: null,
  source: null,
  watchEnd: null,
  dataLoss: null,
  coreLag: null,
  silent: null,
  doubts: [],
};

/** Who owed the warning that was chosen. */
export type HeardWarning = "stall" | "source" | "watchEnd" | "dataLoss" | "coreLag";

export interface AlarmDecision {
  readonly alarm: PresentedAlarm | null;
  readonly sound: AlarmSound | null;
  readonly heard: HeardWarning | null;
  readonly spoken: SpokenKey | null;
}

interface Choice {
  readonly kind: AlarmKind;
  readonly title: string;
  readonly body: string;
  readonly spoken: SpokenKey;
  readonly heard?: HeardWarning;
}

const NOTHING: AlarmDecision = { alarm: null, sound: null, heard: null, spoken: null };

export function arbitrate(facts: AlarmFacts): AlarmDecision {
  const choice = choose(facts);
  if (choice === null) return NOTHING;
  const { kind, title, body, spoken, heard = null } = choice;
  const { grounding, sounder, drag, m } = facts;
  const touches = [grounding, sounder].filter((touch) => touch !== null);
  const level = kind === "drag" && drag ? { level: drag.level } : {};
  return { alarm: made(kind, title, body), sound: soundOf(toneOf(kind), { ...level, touches, m }), heard, spoken };
}

/** The first that holds. */
function choose({
  m,
  grounding,
  sounder,
  drag,
  weather,
  coreLag,
  stall,
  watchEnd,
  dataLoss,
  source,
}: AlarmFacts): Choice | null {
  if (grounding && (!sounder || firstLeads(grounding, sounder, m))) return depthChoice("grounding", grounding, m);
  if (sounder) return depthChoice("sounder", sounder, m);
  if (drag) return { kind: "drag", title: drag.title, body: drag.body, spoken: "drag" };
  if (weather) return { kind: "weather", title: t("core.weatherTitle"), body: weather.text, spoken: "weather" };
  if (coreLag?.due) {
    return { kind: "core-lag", title: t("core.coreLagTitle"), body: coreLag.line, spoken: "lag", heard: "coreLag" };
  }
  if (stall?.due) {
    const { watch } = stall;
    const body = stall.line ?? stallText(stall);
    return {
      kind: watch === "anchor" ? "anchor-stall" : "grounding-stall",
      title: t(`core.${watch}StoppedTitle`),
      body,
      spoken: `${watch}Stopped`,
      heard: "stall",
    };
  }
  if (watchEnd?.due) {
    const { title, line: body } = watchEnd;
    return { kind: "anchor-stall", title, body, spoken: "anchorStopped", heard: "watchEnd" };
  }
  if (dataLoss?.due) {
    const { line: body } = dataLoss;
    return { kind: "grounding-stall", title: t("core.dataLossTitle"), body, spoken: "dataLoss", heard: "dataLoss" };
  }
  if (source) {
    const { kind, title, line: body, spoken } = source;
    return { kind, title, body, spoken, heard: "source" };
  }
  return null;
}

const depthChoice = (judge: DepthJudge, touch: DepthTouch, m: number): Choice => ({
  kind: judge,
  title: depthTitle(judge, touch, m),
  body: depthBody(touch, m),
  spoken: "shallow",
});

/** What is said of every condition that lasts, presented or not. */
export function spokenOn(facts: AlarmFacts): SpokenKey[] {
  const { drag, grounding, sounder, weather, coreLag, stall, silent, watchEnd, dataLoss, doubts } = facts;
  const on: SpokenKey[] = [...doubts];
  if (drag) on.push("drag");
  if (grounding || sounder) on.push("shallow");
  if (weather) on.push("weather");
  if (coreLag) on.push("lag");
  if (stall && stall.kind !== "NONE") on.push(`${stall.watch}Stopped`);
  if (silent?.anchor) on.push("noPosition");
  if (silent?.sounder) on.push("noDepth");
  if (watchEnd) on.push("anchorStopped");
  if (dataLoss) on.push("dataLoss");
  return on;
}

/** Why the watch stopped, and what to do. */
export function stallText(
  { kind, watch, fullTracking, plain }: StalledWatch,
  { anchorNoFixAction = "", fixAgeMs = 0 }: { anchorNoFixAction?: string | null; fixAgeMs?: number } = {},
): string {
  if (kind === "GPS_OFF") return t(`core.stall.${watch}.gpsOff`);
  if (kind === "APP_NOT_CHECKING") return notChecking(watch === "both" ? ["anchor", "grounding"] : [watch]);
  if (kind === "NONE") return plain;
  if (watch !== "grounding" && anchorNoFixAction) {
    const min = Math.max(1, Math.round(fixAgeMs / 60_000));
    return t("core.stall.anchor.noFix", { min, action: anchorNoFixAction });
  }
  const line = t(`core.stall.${watch}.noGps`);
  return fullTracking ? line : `${line} ${t("core.noGpsFullTracking")}`;
}

export function depthTitle(judge: DepthJudge, touch: DepthTouch, m: number): string {
  return t(`core.${judge}${touchAground(touch, m) ? "Aground" : "Shallow"}`);
}

function depthBody(touch: DepthTouch, m: number): string {
  const word = touchAground(touch, m) ? "Aground" : "Shallow";
  const shown = touchShown(touch, m);
  const timing = depthTiming(shown);
  if (timing === "NO_TIME") return t("core.bodyNoTime");
  return timing === "NOW" ? t(`core.body${word}Now`) : t(`core.body${word}In`, { s: Math.ceil(shown) });
}
