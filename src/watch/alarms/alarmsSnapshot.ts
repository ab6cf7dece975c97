// What the alarms keep for a restart.
import { type JsonRecord, withoutInfinities } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { StepClock } from "../context.ts";
import type { DepthFeedSnapshot } from "../depth/depthFeed.ts";
import { type AlarmState, readWeatherAlarm, type SoundedWeather } from "./alarmState.ts";
import { type ArmedWatch, readArmedWatch } from "./armedWatch.ts";
import { feedsSnapshot, readFeeds } from "./crewFeeds.ts";
import type { LivenessSnapshot, SilenceSnapshot, StallSnapshot } from "./liveness.ts";
import type { StandingWarning } from "./standingWarnings.ts";
import type { ToldDoubtsSnapshot } from "./toldDoubts.ts";
import type { VoiceSnapshot } from "./voiceLockout.ts";

/** Beside what the depth judges keep. */
export interface AlarmsSnapshot extends Partial<ToldDoubtsSnapshot> {
  readonly watch: ArmedWatch;
  readonly instrumentSources: ReturnType<typeof feedsSnapshot>;
  readonly anchor: LivenessSnapshot;
  readonly grounding: LivenessSnapshot;
  readonly sounderSilence: SilenceSnapshot;
  readonly stall: StallSnapshot;
  readonly source: SilenceSnapshot;
  readonly standing?: readonly StandingWarning[];
  readonly weather: SoundedWeather;
  readonly stallSinceWall: number;
  readonly spoken: VoiceSnapshot;
  /** The wall time at which the monotonic clock began. */
  readonly bootAt: number;
  readonly savedM: number;
}

export const alarmsSnapshot = (state: AlarmState, depth: DepthFeedSnapshot, { t, m }: StepClock): AlarmsSnapshot => ({
  // A touch that never comes is an infinite number of seconds away.
  ...withoutInfinities(depth),
  watch: state.watch,
  instrumentSources: feedsSnapshot(state.feeds),
  anchor: state.anchorLive.snapshot(),
  grounding: state.groundLive.snapshot(),
  sounderSilence: state.sounderSilence.snapshot(),
  stall: state.stall.snapshot(),
  source: state.source.snapshot(),
  ...state.doubtsTold.snapshot(m),
  ...(state.standing.isAny && { standing: state.standing.snapshot() }),
  weather: state.weather,
  stallSinceWall: state.stallSinceWall,
  spoken: state.voice.snapshot(),
  bootAt: t - m,
  savedM: m,
});

/** How far the wall clock may have moved against the monotonic one within one boot. */
const BOOT_TOLERANCE_MS = 10_000;

/** After a longer break the times of the run before count for nothing: nobody watched, and nothing sounded. */
const BREAK_MAX_MS = 15_000;

/** So often it is kept that the core lives, while something was told. */
export const ALIVE_EVERY_MS = 5000;

/** Whether the stored monotonic times are still on this clock, and the core has hardly been away. */
export function sameRun({ savedM, bootAt }: JsonRecord, { t, m }: StepClock): boolean {
  if (isFiniteNumber(savedM) && (savedM > m || m - savedM > BREAK_MAX_MS)) return false;
  return isFiniteNumber(bootAt) && Math.abs(t - m - bootAt) <= BOOT_TOLERANCE_MS;
}

/** Everything but the depth judges' own. Answers whether the stored monotonic times still hold. */
export function restoreAlarms(state: AlarmState, stored: JsonRecord, c: StepClock): boolean {
  const { anchorLive, groundLive, stall, source, sounderSilence } = state;
  const { savedM, stallSinceWall } = stored;
  const { m } = c;
  state.feeds = readFeeds(stored.instrumentSources);
  state.watch = readArmedWatch(stored.watch);
  anchorLive.restore(stored.anchor, m);
  groundLive.restore(stored.grounding, m);
  stall.restore(stored.stall, m);
  source.restore(stored.source, m, savedM);
  sounderSilence.restore(stored.sounderSilence, m, savedM);
  state.doubtsTold.restore(stored);
  state.weather = readWeatherAlarm(stored.weather);
  state.standing.restore(stored.standing);
  state.stallSinceWall = isFiniteNumber(stallSinceWall) ? stallSinceWall : 0;
  state.voice.restore(stored.spoken);
  if (state.watch.grounding) {
    // The depth window is not kept: it must be read and judged again.
    groundLive.owe(m);
    state.dirty = true;
  }
  const isSameRun = sameRun(stored, c);
  if (!isSameRun) startAnew(state, m);
  return isSameRun;
}

/** What was heard, or silenced, before a new start is told again if it lasts. */
export function startAnew(state: AlarmState, m: number): void {
  const { anchorLive, groundLive, stall, source } = state;
  for (const live of [anchorLive, groundLive]) live.rebase(m);
  stall.reset();
  source.tellAgain(m);
  state.doubtsTold.clear();
}
