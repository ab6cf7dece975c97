// The text of the watch's notification.
import { clockText, localTime } from "../../i18n/dateWords.ts";
import { t as words } from "../../i18n/index.ts";
import type { DragFacts } from "../anchor/anchorWatch.ts";
import type { StepClock } from "../context.ts";
import type { DepthFeed } from "../depth/depthFeed.ts";
import { STALL_MS } from "../host/guardTimings.ts";
import { type AlarmState, anchorOn, anchorOnOwnGps, groundWatched } from "./alarmState.ts";
import { lacksData } from "./dataLoss.ts";
import type { WatchLiveness } from "./liveness.ts";

/** A gap of the GPS or of the judging is told in its second minute, before it counts as a stop. */
const GAP_TOLD_MS = STALL_MS / 2;

const isGapTold = (ageMs: number) => ageMs > GAP_TOLD_MS && ageMs <= STALL_MS;

/** The lines of sources that fell silent. */
export interface QuietLines {
  readonly source: string | null;
  readonly sounder: string | null;
}

const lines = (...parts: readonly (string | null)[]): string => parts.filter((part) => part).join("\n");

/** While a watch has stopped: that, what else keeps the alarms from watching, and how the anchor watch goes on. */
export const stalledText = (
  { lag, storage }: AlarmState,
  stallLine: string | null,
  quiet: QuietLines,
  anchorLine: string | null,
): string => lines(words("core.notWatchingOpen"), stallLine, anchorLine, quiet.sounder, lag.line(), storage.line());

/** `stoodDown`: the titles of the depth alarms that stood down by themselves. */
export function watchText(
  state: AlarmState,
  depth: DepthFeed,
  m: number,
  { dragLine, quiet, stoodDown }: { dragLine: string | null; quiet: QuietLines; stoodDown: readonly string[] },
): string {
  const { watch, recordLine, weather, lag, storage } = state;
  const { anchor, grounding, sounder, body } = watch;
  const isOnlyRecording = recordLine !== null && !anchor && !grounding && !sounder;
  return lines(
    quiet.source ?? (anchor ? dragLine : null) ?? (isOnlyRecording ? "" : body),
    recordLine,
    quiet.sounder ?? (depth.soundersDiffer(m) ? words("core.soundersDiffer") : null),
    lag.line(),
    watchStatusLine(state, depth, m, quiet),
    ...stoodDown.map((title) => words("core.depthStoodDown", { title })),
    weather.status,
    storage.line(),
  );
}

/** What of all this a page with a chart says nowhere else: a line for each. */
export function watchNotes(
  state: AlarmState,
  depth: DepthFeed,
  m: number,
  { doubts, quiet }: { doubts: readonly string[]; quiet: QuietLines },
): string[] {
  const notes = [
    ...doubts,
    depth.soundersDiffer(m) ? words("core.soundersDiffer") : null,
    state.lag.line(),
    watchStatusLine(state, depth, m, quiet),
    state.weather.status,
    state.storage.line(),
  ];
  return notes.filter((note) => note !== null);
}

/** The GPS that the watch's line speaks of. */
export function gpsLiveness(state: AlarmState, depth: DepthFeed): WatchLiveness | null {
  if (groundWatched(state, depth)) return state.groundLive;
  return anchorOnOwnGps(state) ? state.anchorLive : null;
}

function watchStatusLine(state: AlarmState, depth: DepthFeed, m: number, quiet: QuietLines): string | null {
  const gps = gpsLiveness(state, depth);
  if (gps && !gps.gpsOff() && isGapTold(gps.fixAgeMs(m))) {
    return words("core.statusNoGps", { s: Math.round(gps.fixAgeMs(m) / 1000) });
  }
  const isAnchorTimed = anchorOn(state) && quiet.source === null;
  const timed = groundWatched(state, depth) ? state.groundLive : isAnchorTimed ? state.anchorLive : null;
  const beatAgeMs = timed?.beatAgeMs(m) ?? 0;
  if (!isGapTold(beatAgeMs)) return null;
  if (timed === state.groundLive && lacksData(depth.groundVerdict)) return words("core.dataLossLine");
  return words("core.statusNotChecking", { s: Math.round(beatAgeMs / 1000) });
}

const SILENT = {
  refused: "core.sourceSilentRefused",
  unreachable: "core.sourceSilentUnreachable",
} as const;

export function sourceLine(
  state: AlarmState,
  c: StepClock,
  { boatProblem: problem, isOwnOutside }: Pick<DragFacts, "boatProblem" | "isOwnOutside">,
): string | null {
  const { source, sourceKey } = state.watch;
  if (!anchorOn(state) || source === null) return null;
  const sinceWall = state.source.lineSince(c.m);
  if (sinceWall === -1) return null;
  const key = problem !== null && sourceKey === "boat" ? SILENT[problem] : "core.sourceSilent";
  const line = words(key, { source, since: clockAt(c, sinceWall) });
  return isOwnOutside ? `${line} · ${words("core.ownOutside")}` : line;
}

export function sounderLine({ watch, sounderSilence }: AlarmState, c: StepClock): string | null {
  const sinceWall = watch.sounder ? sounderSilence.lineSince(c.m) : -1;
  return sinceWall === -1 ? null : words("core.sounderSilent", { since: clockAt(c, sinceWall) });
}

/** In the step's time zone, or in the device's where the host gives none. */
const clockAt = ({ z }: StepClock, wallMs: number): string =>
  clockText(localTime(wallMs, z ?? -new Date(wallMs).getTimezoneOffset()));

/** A distance in a notification changes at most this often. */
const DRAG_LINE_EVERY_MS = 2000;

/** The drag judge's line, held back while it changes too fast. */
export class DragLine {
  shown: string | null = null;
  /** When a newer line may be shown, monotonic; null while none waits. */
  due: number | null = null;
  private shownAt = 0;

  take(m: number, line: string | null): void {
    if (line === this.shown && this.due === null) return;
    const freeAt = this.shownAt + DRAG_LINE_EVERY_MS;
    if (line !== null && this.shown !== null && m < freeAt) {
      this.due = freeAt;
      return;
    }
    this.due = null;
    this.shown = line;
    this.shownAt = m;
  }
}
