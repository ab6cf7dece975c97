// Decides when the page hears of the core's outputs: soon, not too often, and only when there is news.

import type { DragView } from "../anchor/anchorView.ts";
import type { CoreOutput, WatchState } from "../watchState.ts";
import { coalesceWatchState, DELTA_SECTIONS, type OpenState } from "../watchStateChanges.ts";
import type { HostTimers } from "./shell/hostClock.ts";

/** The least time between two sends, unless what sounds changed or somebody is called. */
const PAGE_OUTPUT_MS = 250;

const URGENT_REQUESTS: ReadonlySet<string> = new Set(["ring", "crew-raise", "crew-silence"]);

export interface PageOutputOptions {
  readonly timers: HostTimers;
  /** Monotonic milliseconds. */
  readonly now: () => number;
  readonly send: (output: CoreOutput) => void;
  /** The page gets requests and log rows by another way, so that they alone are no news. */
  readonly stateOnly?: boolean;
}

export class WatchPageOutput {
  private readonly options: PageOutputOptions;
  private pending: CoreOutput | undefined;
  private timer: number | undefined;
  private sentAt = Number.NEGATIVE_INFINITY;
  private lastKey = "";
  private presented = "";

  constructor(options: PageOutputOptions) {
    this.options = options;
  }

  /** Takes the outputs in the order in which the core made them. */
  push(output: CoreOutput): void {
    this.pending = merged(this.pending, output);
    const presented = soundAndAlarm(output);
    const urgent = presented !== this.presented || output.requests.some(({ kind }) => URGENT_REQUESTS.has(kind));
    this.presented = presented;
    const waitMs = Math.max(0, this.sentAt + PAGE_OUTPUT_MS - this.options.now());
    if (urgent || waitMs === 0) this.flush();
    else this.timer ??= this.options.timers.set(() => this.flush(), waitMs);
  }

  /** Another page listens from now on: the next output is news to it, also when nothing changed. */
  anew(): void {
    this.lastKey = "";
    this.presented = "";
  }

  /** Sends what waits now, unless it is no news. */
  flush(): void {
    const { pending } = this;
    this.close();
    if (pending === undefined) return;
    const { rest, sections } = withoutDeltaSections(pending.state);
    const key = stateKey(rest) + soundAndAlarm(pending);
    const carriesMore = !this.options.stateOnly && (pending.requests.length > 0 || pending.log.length > 0);
    if (sections === 0 && key === this.lastKey && !carriesMore) return;
    this.lastKey = key;
    this.sentAt = this.options.now();
    this.options.send(pending);
  }

  /** Forgets what waits. */
  close(): void {
    if (this.timer !== undefined) this.options.timers.clear(this.timer);
    this.timer = undefined;
    this.pending = undefined;
  }
}

/** The words for a dead core come only when they changed, so those of the older output stay. */
function merged(pending: CoreOutput | undefined, output: CoreOutput): CoreOutput {
  if (pending === undefined) return output;
  return {
    ...pending,
    ...output,
    state: coalesceWatchState(pending.state, output.state),
    requests: [...pending.requests, ...output.requests],
    log: [...pending.log, ...output.log],
  };
}

const soundAndAlarm = ({ sound, alarm }: CoreOutput) => JSON.stringify([sound, alarm]);

function withoutDeltaSections(state: WatchState): { rest: WatchState; sections: number } {
  const rest: OpenState = { ...state };
  let sections = 0;
  for (const section of DELTA_SECTIONS) {
    if (!(section in rest)) continue;
    sections += 1;
    delete rest[section];
  }
  return { rest, sections };
}

/**
 * A text that stays the same while a state without its delta sections tells the page nothing new. Its clock goes on by
 * itself, and how long a phone's background service runs is no page's business.
 */
function stateKey(state: WatchState): string {
  const { stepCount: _steps, lastInputKind: _kind, lastMonotonicMs: _m, drag, ...others } = state;
  const { observationClock: clock, foreground: _service, ...rest } = others;
  const aheadS = clock && Math.round((clock.gpsTime - clock.at) / 1000);
  return JSON.stringify({ ...rest, aheadS, ...(drag !== undefined && { drag: steadyDrag(drag) }) });
}

/** The anchor watch's view without its heartbeat: another judged position at the same spot is no news. */
export function steadyDrag(drag: DragView) {
  const { judged: _judged, judgedFixAt: _at, judgedFix, ...rest } = drag;
  if (!judgedFix) return { ...rest, judgedFix: null };
  const { lat, lon, time } = judgedFix;
  return { ...rest, judgedFix: drag.judgedFixQuiet ? { lat, lon, time } : { lat, lon } };
}
