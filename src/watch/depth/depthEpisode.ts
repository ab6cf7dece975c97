// The life of a depth alarm: it arms on clear water, sounds while a touch stands, and stands down by itself.
import { isRecord } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import type { StepClock } from "../context.ts";
import { SLEPT_MS } from "../host/guardTimings.ts";
import type { DepthJudgement } from "./depthJudgement.ts";
import { type DepthTouch, shownSec, touchShown } from "./depthTouch.ts";
import { burstDue, type ShallowBurst, type ShallowFacts, stepShallow } from "./shallowBurst.ts";

/** An alarm aground, or without news, sounds no longer than this. */
const DEPTH_SOUND_MS = 60_000;
/** How long a Silence holds. */
const DEPTH_LOCKOUT_MS = 120_000;
/**
 * Water beside a shoal is never surely clear, yet after so long without a touch the alarm arms. After so long over merely
 * shallow water it arms for going aground.
 */
const TOUCH_FREE_MS = 60_000;

const ARMS = ["pending", "armed", "episode", "locked"] as const;
/**
 * Pending: a clear judgement, or a minute without a touch, must come first. Armed: the next touch alarms. Episode: it
 * alarms. Locked: the skipper silenced it.
 */
export type DepthArm = (typeof ARMS)[number];

/** As stored. Infinite numbers do not survive the text: `coerceDepth` brings them back. */
export interface DepthEpisodeSnapshot {
  readonly arm: DepthArm;
  readonly down: boolean;
  readonly held: boolean;
  readonly bareNow: boolean;
  readonly lockUntil: number;
  readonly lockWall: number;
  readonly agroundSince: number;
  readonly news: number;
  readonly since: number;
  readonly touch: DepthTouch | null;
  readonly burst: ShallowBurst | null;
  readonly shallow: ShallowFacts | null;
  readonly groundingOwed: boolean;
}

/** What the page shows. Seconds are null where there is no count. */
export interface DepthEpisodeView {
  readonly arm: DepthArm;
  readonly alarm: boolean;
  readonly stoodDown: boolean;
  readonly muted: boolean;
  readonly held: boolean;
  readonly bareNow: boolean;
  readonly afloatNow: boolean;
  readonly touchSec: number | null;
  readonly bareTouchSec: number | null;
  readonly horizonSec: number | null;
  readonly shownSec: number | null;
  readonly bareShownSec: number | null;
  readonly lockRemainingSec: number;
  readonly burst: ShallowBurst | null;
  readonly shallow: ShallowFacts | null;
}

export class DepthEpisode {
  arm: DepthArm = "pending";
  /** The last alarm stood down by itself. */
  down = false;
  /** It runs on without news. */
  held = false;
  /** The bare keel touches now. */
  bareNow = false;
  touch: DepthTouch | null = null;
  burst: ShallowBurst | null = null;
  shallow: ShallowFacts | null = null;
  /** When the Silence ends, on the monotonic clock and on the wall's. */
  private lockUntil = 0;
  private lockWall = 0;
  /** -1 while she floats. */
  private agroundSince = -1;
  /** Nothing worse than shallow water is known of: going aground is something new. */
  private groundingOwed = false;
  /** Since when a pending alarm has seen no touch, and none of the bare keel; -1 while it sees one. */
  private touchFreeSince = -1;
  private bareFreeSince = -1;
  private newsAt = 0;
  private soundingSinceWall = 0;
  /** When time was last let do its part. */
  private lastM = 0;
  /** The host told nothing else. */
  private isAudible = true;

  inEpisode(): boolean {
    return this.arm === "episode" || this.arm === "locked";
  }

  sounding(): boolean {
    return (
      this.arm === "episode" && this.touch !== null && Number.isFinite(this.touch.sec) && this.burst?.kind !== "quiet"
    );
  }

  stoodDown(): boolean {
    return this.down || this.burst?.kind === "quiet";
  }

  /** Wall time at which the present alarm began. */
  since(): number {
    return this.soundingSinceWall;
  }

  /**
   * Takes a judgement, or the lack of one: then `afloat` says that the boat is known to float. Answers whether something
   * changed that must outlive a restart.
   */
  judge(c: StepClock, judgement: DepthJudgement | null, afloat = false): boolean {
    const { arm, down, held, agroundSince, burst } = this;
    this.advance(c.m);
    if (judgement === null) this.hold(afloat);
    else if (this.arm === "locked") {
      // She has left the shoal that was silenced: the next one is another.
      if (judgement.clear) this.groundingOwed = true;
      this.note(judgement);
    } else this.take(c, judgement);
    this.advance(c.m);
    return (
      arm !== this.arm ||
      down !== this.down ||
      held !== this.held ||
      agroundSince !== this.agroundSince ||
      burst !== this.burst
    );
  }

  private take(c: StepClock, judgement: DepthJudgement): void {
    this.followPending(c.m, judgement.touch);
    if (judgement.clear || lasts(this.touchFreeSince, c.m)) {
      this.clear();
      this.arm = "armed";
    } else if (this.isNews(judgement.touch)) {
      this.arm = "episode";
      this.soundingSinceWall = c.t;
      this.down = false;
      this.groundingOwed = false;
    }
    this.note(judgement);
    if (this.arm !== "episode") return;
    this.shallow = judgement.shallow;
    this.burst = stepShallow(this.burst, c.m, judgement.shallow);
    if (judgement.ashoreSec > 0) this.agroundSince = -1;
    else if (this.agroundSince < 0) this.agroundSince = c.m;
  }

  private followPending(m: number, { sec, bareSec }: DepthTouch): void {
    const since = (before: number, touchSec: number) => {
      if (this.arm !== "pending" || Number.isFinite(touchSec)) return -1;
      return before < 0 ? m : before;
    };
    this.touchFreeSince = since(this.touchFreeSince, sec);
    this.bareFreeSince = since(this.bareFreeSince, bareSec);
    if (lasts(this.bareFreeSince, m)) this.groundingOwed = true;
  }

  private isNews({ sec, bareSec }: DepthTouch): boolean {
    if (this.arm === "pending") return this.groundingOwed && Number.isFinite(bareSec);
    return this.arm === "armed" && Number.isFinite(sec);
  }

  private note({ touch, bareNow }: DepthJudgement): void {
    this.touch = touch;
    this.bareNow = bareNow;
    this.newsAt = touch.at;
    this.held = false;
  }

  private hold(afloat: boolean): void {
    this.held = this.inEpisode();
    this.bareNow = false;
    if (this.touch) this.touch = { ...this.touch, afloat };
  }

  /** Lets time alone do its part. Answers whether that changed something that must outlive a restart. */
  advance(m: number): boolean {
    const hasSlept = m - this.lastM > SLEPT_MS;
    this.lastM = m;
    if (this.arm === "locked" && m >= this.lockUntil) {
      this.startOver();
      return true;
    }
    if (this.arm !== "episode") return false;
    if (hasSlept || (!this.isAudible && m >= this.soundsUntil)) this.soundAnew(m);
    const isAgroundLong = this.agroundSince >= 0 && m - this.agroundSince >= DEPTH_SOUND_MS;
    if (isAgroundLong || (this.held && m - this.newsAt >= DEPTH_SOUND_MS)) {
      this.groundingOwed = this.isMerelyShallow;
      this.startOver();
      this.down = true;
      return true;
    }
    const { burst } = this;
    if (this.shallow) this.burst = stepShallow(burst, m, this.shallow);
    return burst !== this.burst;
  }

  /** Time in which nobody could hear the alarm is no sounding. */
  setAudible(m: number, on: boolean): void {
    if (on === this.isAudible) return;
    this.advance(m);
    this.isAudible = on;
    this.soundAnew(m);
  }

  private soundAnew(m: number): void {
    this.newsAt = m;
    this.agroundSince = -1;
    if (this.burst?.kind === "sounding") this.burst = { ...this.burst, since: m };
  }

  /** Advances, and answers whether the alarm fell silent by that. */
  standDown(m: number): boolean {
    const sounded = this.sounding();
    this.advance(m);
    return sounded && !this.sounding();
  }

  /** Milliseconds until time alone changes the episode, or -1. */
  remaining(m: number): number {
    // The seconds left of a Silence are shown.
    const soonest = this.arm === "locked" ? Math.min(this.lockUntil, m + 1000) : this.soundsUntil;
    return soonest === Number.POSITIVE_INFINITY ? -1 : Math.max(0, soonest - m);
  }

  /** When an alarm that gets no better and no worse falls silent by itself. */
  private get soundsUntil(): number {
    let soonest = Number.POSITIVE_INFINITY;
    if (this.arm !== "episode") return soonest;
    if (this.held) soonest = this.newsAt + DEPTH_SOUND_MS;
    if (this.agroundSince >= 0) soonest = Math.min(soonest, this.agroundSince + DEPTH_SOUND_MS);
    return this.shallow?.shallow ? Math.min(soonest, burstDue(this.burst) ?? soonest) : soonest;
  }

  /** Silence: only what sounds can be silenced. */
  mute(c: StepClock): void {
    if (!this.sounding()) return;
    this.arm = "locked";
    this.groundingOwed = this.isMerelyShallow;
    this.down = false;
    this.burst = null;
    this.shallow = null;
    this.agroundSince = -1;
    this.lockUntil = c.m + DEPTH_LOCKOUT_MS;
    this.lockWall = c.t + DEPTH_LOCKOUT_MS;
  }

  private get isMerelyShallow(): boolean {
    return this.touch?.bareSec === Number.POSITIVE_INFINITY;
  }

  /** Back to the start: a Raise, or a watch that is no longer armed. */
  clear(): void {
    this.startOver();
    this.groundingOwed = false;
  }

  private startOver(): void {
    this.arm = "pending";
    this.touchFreeSince = -1;
    this.bareFreeSince = -1;
    this.down = false;
    this.held = false;
    this.bareNow = false;
    this.touch = null;
    this.burst = null;
    this.shallow = null;
    this.lockUntil = 0;
    this.lockWall = 0;
    this.agroundSince = -1;
  }

  /** The boat's position is lost: a running alarm is held, anything else forgotten. */
  loseSight(): void {
    if (this.inEpisode()) this.hold(false);
    else this.startOver();
  }

  view(m: number): DepthEpisodeView {
    const { touch } = this;
    const bareShown = touch ? shownSec(touch.bareSec, m - touch.at, touch.afloat) : null;
    const isLocked = this.arm === "locked";
    return {
      arm: this.arm,
      alarm: this.sounding(),
      stoodDown: this.stoodDown(),
      muted: isLocked,
      held: this.held,
      bareNow: this.bareNow,
      afloatNow: touch?.afloat ?? false,
      touchSec: finiteOrNull(touch?.sec),
      bareTouchSec: finiteOrNull(touch?.bareSec),
      horizonSec: finiteOrNull(touch?.horizonSec),
      shownSec: finiteOrNull(touch && touchShown(touch, m)),
      bareShownSec: finiteOrNull(bareShown),
      lockRemainingSec: isLocked ? Math.max(0, Math.ceil((this.lockUntil - m) / 1000)) : 0,
      burst: this.burst,
      shallow: this.shallow,
    };
  }

  snapshot(): DepthEpisodeSnapshot {
    const { arm, down, held, bareNow, lockUntil, lockWall, agroundSince, touch, burst, shallow, groundingOwed } = this;
    const times = { lockUntil, lockWall, agroundSince, news: this.newsAt, since: this.soundingSinceWall };
    return { arm, down, held, bareNow, ...times, touch, burst, shallow, groundingOwed };
  }

  /** A restored alarm has had no news yet. */
  restore(stored: DepthEpisodeSnapshot | null, m: number): void {
    if (!stored) return;
    const { news, since, ...kept } = stored;
    Object.assign(this, kept);
    this.held = stored.held || stored.arm === "episode";
    this.newsAt = Math.min(news, m);
    this.lastM = this.newsAt;
    this.soundingSinceWall = since;
  }

  /** After a restart on another boot: every monotonic stamp belongs to a clock that is gone. */
  rebase(m: number, t: number): void {
    this.soundAnew(m);
    this.lockUntil = m + Math.min(DEPTH_LOCKOUT_MS, Math.max(0, this.lockWall - t));
    if (this.touch) this.touch = { ...this.touch, at: m };
  }
}

/** Whether what began then, or not at all, has gone on for long enough to arm a pending alarm. */
const lasts = (since: number, m: number): boolean => since >= 0 && m - since >= TOUCH_FREE_MS;

/** A stored episode made fit to restore, or null. */
export function coerceDepth(value: unknown): DepthEpisodeSnapshot | null {
  if (!isRecord(value)) return null;
  const arm = ARMS.find((name) => name === value.arm);
  if (arm === undefined) return null;
  return {
    arm,
    down: value.down === true,
    held: value.held === true,
    bareNow: value.bareNow === true,
    lockUntil: finiteOrNull(value.lockUntil) ?? 0,
    lockWall: finiteOrNull(value.lockWall) ?? 0,
    agroundSince: finiteOrNull(value.agroundSince) ?? -1,
    news: finiteOrNull(value.news) ?? 0,
    since: finiteOrNull(value.since) ?? 0,
    touch: storedTouch(value.touch),
    burst: storedBurst(value.burst),
    shallow: storedShallow(value.shallow),
    groundingOwed: value.groundingOwed === true,
  };
}

/** An infinite number is stored as null. */
const orInfinite = (value: unknown): number => finiteOrNull(value) ?? Number.POSITIVE_INFINITY;

function storedTouch(value: unknown): DepthTouch | null {
  if (!isRecord(value) || !isFiniteNumber(value.at)) return null;
  const { sec, bareSec, horizonSec, at, afloat } = value;
  return {
    sec: orInfinite(sec),
    bareSec: orInfinite(bareSec),
    horizonSec: orInfinite(horizonSec),
    at,
    afloat: afloat === true,
  };
}

function storedBurst(value: unknown): ShallowBurst | null {
  if (!isRecord(value)) return null;
  const { kind, since, leastM, clearM, at } = value;
  if (kind === "sounding" && isFiniteNumber(since)) return { kind, since, leastM: orInfinite(leastM) };
  if (kind === "quiet" && isFiniteNumber(clearM) && isFiniteNumber(at)) return { kind, clearM, at };
  return null;
}

function storedShallow(value: unknown): ShallowFacts | null {
  if (!isRecord(value)) return null;
  const clearM = finiteOrNull(value.clearM) ?? Number.NaN;
  return { shallow: value.shallow === true && !Number.isNaN(clearM), clearM, sigmaM: finiteOrNull(value.sigmaM) };
}
