// What the two judges of the grounding alarm are doing, in one line: the chart's, and the echo sounder's.
import { chartAlarmOn, sounderAlarmOn } from "../../../src/compute/depthAlarmSettings.ts";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { type MessageKey, t } from "../../../src/i18n/index.ts";
import type { GroundAlarmMode } from "../../../src/settings/boatParams.ts";
import { GPS_TIMEOUT_MS } from "../../../src/time/freshness.ts";
import { fmtLen } from "../../../src/units.ts";
import type { DepthEpisodeView } from "../../../src/watch/depth/depthEpisode.ts";
import type { SounderGap } from "../../../src/watch/depth/depthFeed.ts";
import type { DepthSection } from "../../../src/watch/depth/depthSection.ts";

/** What the chart's judge lacks. */
type LostInput =
  | "gps-wait"
  | "gps-blocked"
  | "gps-none"
  | "gps-lost"
  | "failed-ahead"
  | NonNullable<DepthSection["ground"]["groundGap"]>;

/**
 * Each judge brings its own list of lacks as `Why`, so its words can be looked up in its own
 * table. `armedState` and `commonWords` use `never` there: they deal only in states without a
 * lack, so one version of each serves both judges.
 */
type JudgeState<Why> =
  | { readonly state: "off" | "idle" | "pending" | "stood-down" | "watching" }
  | { readonly state: "muted"; readonly remainingSec: number }
  | { readonly state: "quiet"; readonly clearM: number }
  | ({ readonly state: "blind" } & Lack<Why>)
  /** The alarm goes on sounding without what it lacks. */
  | ({ readonly state: "held" } & Lack<Why>);

/**
 * `arm` goes along because the sounder's words differ between a judge that was armed when its
 * input went and one that was not.
 */
interface Lack<Why> {
  readonly why: Why;
  readonly arm: DepthEpisodeView["arm"];
}

/** Where the boat's position comes from, as far as the judges need one. */
export interface PositionStatus {
  readonly hasPosition: boolean;
  /** Something on the page needs positions now: an anchor, or an armed alarm. */
  readonly isExpected: boolean;
  readonly isBlocked: boolean;
  readonly hasNone: boolean;
  /** Wall ms; null: never. */
  readonly lastAt: number | null;
}

/**
 * Only the mode is read, so the whole boat settings will do, and so will a bare object with this
 * one field, as in the tests.
 */
type Modes = { readonly groundAlarmMode: GroundAlarmMode };

/**
 * The order of the checks is the order of precedence: off, muted, no position, no depths, failed
 * depths ahead, and only then what the episode itself says. The first that holds hides the later
 * ones, so with neither a position nor a tide the line speaks of GPS alone.
 */
export function groundingWatchState(
  settings: Modes,
  depth: DepthSection | null,
  position: PositionStatus,
  now: number,
): JudgeState<LostInput> {
  if (!chartAlarmOn(settings)) return { state: "off" };
  // Without a depth section both names are undefined: the arm then counts as pending, and with a
  // position at hand the result is blind with "depth-failed".
  const { grounding, ground: verdict } = depth ?? {};
  const arm = grounding?.arm ?? "pending";
  // Asked before any lack, so a muted alarm goes on showing its remaining time even when the
  // position is lost meanwhile.
  if (arm === "locked") return { state: "muted", remainingSec: grounding?.lockRemainingSec ?? 0 };
  // The same lack weighs differently by `alarm`: "held" while the alarm sounds, which later
  // becomes an error, and "blind" otherwise.
  const lacks = (why: LostInput): JudgeState<LostInput> => {
    return { state: grounding?.alarm ? "held" : "blind", why, arm };
  };
  if (!position.hasPosition) {
    // With nothing on the page needing a position, its absence is not worth a word. A sounding
    // alarm is the exception: it must not be reported as idle.
    if (!position.isExpected && !grounding?.alarm) return { state: "idle" };
    // Blocked comes before none, as both flags can be set at once. Both come before the age of the
    // last fix, so a fresh `lastAt` does not turn them into waiting.
    if (position.isBlocked) return lacks("gps-blocked");
    if (position.hasNone) return lacks("gps-none");
    // A fix that never came is waited for; one that came and is now as old as the timeout, or
    // older, is lost. With `lastAt` 21 s back the tests expect "gps-lost", with null "gps-wait".
    const isLost = position.lastAt !== null && now - position.lastAt >= GPS_TIMEOUT_MS;
    return lacks(isLost ? "gps-lost" : "gps-wait");
  }
  // A verdict without a ground names its own gap. If the verdict is missing altogether, or names
  // none, the depths count as failed.
  if (!verdict?.ground) return lacks(verdict?.groundGap ?? "depth-failed");
  // This matters only before arming: a judge already armed or in an episode passes on to
  // `armedState` despite the failed part.
  if (arm === "pending" && verdict.ground.failed) return lacks("failed-ahead");
  return armedState(grounding);
}

/**
 * Takes no position status, unlike the chart's judge: what this one lacks, speed included, arrives
 * ready in `sounderGap`, where null means nothing. The lock is again asked before the gap, so
 * muted wins over "no-bottom".
 */
export function sounderWatchState(settings: Modes, depth: DepthSection | null): JudgeState<SounderGap> {
  if (!sounderAlarmOn(settings)) return { state: "off" };
  const { sounder, sounderGap: why } = depth ?? {};
  const arm = sounder?.arm ?? "pending";
  if (arm === "locked") return { state: "muted", remainingSec: sounder?.lockRemainingSec ?? 0 };
  if (why) return { state: sounder?.alarm ? "held" : "blind", why, arm };
  return armedState(sounder);
}

/**
 * Expects that the caller has dealt with off, locked and every lack. A missing view counts as
 * pending, not as watching, so the line does not claim a watch that nobody has confirmed.
 */
function armedState(view: DepthEpisodeView | undefined): JudgeState<never> {
  if (!view || view.arm === "pending") return { state: view?.stoodDown ? "stood-down" : "pending" };
  const { burst, shallow } = view;
  // Quiet needs both an episode and a burst of that kind; any other episode is plain watching. The
  // clearance of `shallow` is preferred, and that of the burst stands in when there is none.
  if (view.arm === "episode" && burst?.kind === "quiet") {
    return { state: "quiet", clearM: shallow?.clearM ?? burst.clearM };
  }
  return { state: "watching" };
}

// Words ----------------------------------------------------------------------------------------------------------------

type Severity = "error" | "warn" | "info";

/**
 * `short` goes into the visible strip, `full` into its title and its label for screen readers.
 */
interface WatchWords {
  readonly short: string;
  readonly full: string;
  readonly severity: Severity;
}

/** What comes by itself in a moment is no reason to worry. */
const LOST = {
  "gps-wait": ["grounding.noteNoGps", "grounding.blindGpsWait", "info"],
  "gps-blocked": ["grounding.noteNoGps", "grounding.blindGpsBlocked", "warn"],
  "gps-none": ["grounding.noteNoGps", "grounding.blindGpsNone", "warn"],
  "gps-lost": ["grounding.noteNoGps", "grounding.blindNoFix", "warn"],
  "failed-ahead": ["grounding.noteDepthFailed", "grounding.blindFailedAhead", "warn"],
  "depth-loading": ["grounding.noteLoadingDepth", "grounding.blindDepthLoading", "info"],
  "depth-failed": ["grounding.noteDepthFailed", "grounding.blindDepthFailed", "warn"],
  nodata: ["grounding.noteNoDepth", "grounding.blindNoData", "warn"],
  "no-chart": ["grounding.noteNoChart", "grounding.blindNoChart", "warn"],
  "tide-pending": ["grounding.noteLoadingTide", "grounding.blindTidePending", "info"],
  "tide-failed": ["grounding.noteNoTide", "grounding.blindTideFailed", "warn"],
  "course-unknown": ["grounding.noteNoCourse", "grounding.blindNoCourse", "info"],
  "ahead-loading": ["grounding.noteLoadingDepth", "grounding.blindAheadLoading", "info"],
  "ahead-failed": ["grounding.noteDepthFailed", "grounding.blindAheadFailed", "warn"],
} as const satisfies Readonly<Record<LostInput, readonly [MessageKey, MessageKey, Severity]>>;

/**
 * No severity here, unlike in the chart's table: `sounderWatchWords` gives each of these lacks
 * "warn", or "error" while the alarm sounds.
 */
const SOUNDER_LOST = {
  "no-speed": ["grounding.noteNoGpsSpeed", "grounding.sounderNoSpeed"],
  "no-bottom": ["grounding.noteNoBottom", "grounding.sounderNoBottom"],
  "no-depth": ["grounding.noteNoSounder", "grounding.sounderNoReturn"],
} as const satisfies Readonly<Record<SounderGap, readonly [MessageKey, MessageKey]>>;

/** Nothing while the judge watches as it should. */
function depthWatchWords(judge: JudgeState<LostInput>): WatchWords | null {
  if (judge.state !== "blind" && judge.state !== "held") return commonWords(judge);
  // For "tide-failed" a blind judge gives "not watching: no tide" with the table's "warn". A held
  // one drops the table's severity for "error", even where the lack alone would be mere "info",
  // such as "tide-pending".
  const [note, reason, severity] = LOST[judge.why];
  const why = t(note);
  return judge.state === "held"
    ? {
        short: t("grounding.soundingShort", { why }),
        full: t("grounding.soundingFull", { why: t(reason) }),
        severity: "error",
      }
    : { short: t("grounding.notWatching", { why }), full: t("grounding.notWatching", { why: t(reason) }), severity };
}

function sounderWatchWords(judge: JudgeState<SounderGap>): WatchWords | null {
  if (judge.state !== "blind" && judge.state !== "held") return commonWords(judge);
  const [note, reason] = SOUNDER_LOST[judge.why];
  const why = t(reason);
  if (judge.state === "held") {
    return { short: t(note), full: t("grounding.sounderSounding", { why }), severity: "error" };
  }
  // Only a judge that was armed gets the sentence around the reason; in any other arm state the
  // reason stands alone.
  const full = judge.arm === "armed" ? t("grounding.sounderArmed", { why }) : why;
  return { short: t(note), full, severity: "warn" };
}

/**
 * Off, idle and watching fall to the default and give null, which the strip takes as nothing to
 * report.
 */
function commonWords(judge: Exclude<JudgeState<never>, { readonly state: "blind" | "held" }>): WatchWords | null {
  switch (judge.state) {
    case "pending":
      return { short: t("grounding.pending"), full: t("grounding.armsOnceClear"), severity: "info" };
    case "muted": {
      const time = durationText(judge.remainingSec);
      return { short: t("grounding.mutedShort", { time }), full: t("grounding.mutedFull", { time }), severity: "warn" };
    }
    case "stood-down":
      return { short: t("grounding.standDown"), full: t("grounding.standDownFull"), severity: "warn" };
    case "quiet": {
      // The clearance can be negative once the water is shallower than the limit: -0.3 is shown as
      // 0, not as a negative depth.
      const depth = fmtLen(Math.max(0, judge.clearM));
      return { short: t("grounding.shallowShort", { depth }), full: t("grounding.shallowQuiet"), severity: "warn" };
    }
    default:
      return null;
  }
}

export interface StatusStrip {
  readonly text: string;
  readonly full: string;
  readonly severity: Severity | "";
  /** Mode: nothing is wrong, but not both judges run. */
  readonly kind: "status" | "mode" | "";
}

/**
 * Empty text is what makes the HUD draw no line at all; the other fields are then not read for
 * drawing.
 */
export const NO_STRIP: StatusStrip = { text: "", full: "", severity: "", kind: "" };
const SEPARATOR = " · ";

/** `isAlarming`: the alarm itself says enough. */
export function groundingStrip(
  chart: JudgeState<LostInput>,
  sounder: JudgeState<SounderGap>,
  isAlarming: boolean,
): StatusStrip {
  if (isAlarming) return NO_STRIP;
  const isChartOn = chart.state !== "off";
  const isSounderOn = sounder.state !== "off";
  const chartWords = isChartOn ? depthWatchWords(chart) : null;
  const sounderWords = isSounderOn ? sounderWatchWords(sounder) : null;
  const parts = [chartWords, sounderWords].filter((words) => words !== null);
  // Searches from the worst level down, so one "info" and one "warn" give "warn". With no parts at
  // all it ends at "info", which the plain mode lines use.
  const severity =
    (["error", "warn"] as const).find((level) => parts.some((part) => part.severity === level)) ?? "info";
  if (isChartOn && isSounderOn) {
    if (parts.length === 0) return NO_STRIP;
    return { ...bothWords(chartWords, sounderWords), severity, kind: "status" };
  }
  // At most one judge is on from here, so `parts` holds one entry or none. A state takes the place
  // of the mode in `text` ("muted 2 min" instead of "chart"), while `full` keeps the mode and adds
  // the state after it.
  const [short, full] = isChartOn
    ? [t("grounding.stripChartOnly"), t("grounding.fullChartOnly")]
    : isSounderOn
      ? [t("grounding.stripSounderOnly"), t("grounding.fullSounderOnly")]
      : [t("grounding.stripOff"), t("grounding.fullOff")];
  const state = parts.map((part) => part.short).join(SEPARATOR);
  return {
    text: state ? t("grounding.stripState", { state }) : short,
    full: [full, ...parts.map((part) => part.full)].join(SEPARATOR),
    severity,
    kind: parts.length > 0 || (!isChartOn && !isSounderOn) ? "status" : "mode",
  };
}

/**
 * At least one of the two must have words; `groundingStrip` leaves before this when neither has. A
 * single one is not attributed to its judge ("no bottom found"), while two are each named: "chart
 * not watching: no tide · sounder no GPS speed".
 */
function bothWords(chart: WatchWords | null, sounder: WatchWords | null): Pick<StatusStrip, "text" | "full"> {
  const only = chart && sounder ? null : (chart ?? sounder);
  if (only) {
    return {
      text: t("grounding.stripState", { state: only.short }),
      full: t("grounding.fullState", { state: only.full }),
    };
  }
  const joined = (words: readonly string[]) => words.join(SEPARATOR);
  return {
    text: t("grounding.stripState", {
      state: joined([
        t("grounding.stripChartState", { state: chart?.short ?? "" }),
        t("grounding.stripSounderState", { state: sounder?.short ?? "" }),
      ]),
    }),
    full: joined([
      t("grounding.fullChartState", { state: chart?.full ?? "" }),
      t("grounding.fullSounderState", { state: sounder?.full ?? "" }),
    ]),
  };
}
