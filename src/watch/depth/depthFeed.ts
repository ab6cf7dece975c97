// Feeds both depth judges from the boat's fix, the echo sounder, the tide and the charted depth window.

import type { GroundVerdict } from "../../compute/courseJudgement.ts";
import {
  DEFAULT_DEPTH_PARAMS,
  type DepthParams,
  depthParamsFrom,
  isGroundAlarmMode,
} from "../../compute/depthAlarmSettings.ts";
import type { DepthNeed, DepthWindow, DepthWindowFact } from "../../compute/depthWindowFact.ts";
import { NO_TIDE, onDatum, tideKnown, tideLevels, tideStatusOf } from "../../compute/tideDatum.ts";
import type { JsonRecord } from "../../json.ts";
import type { DepthReading, InstrumentSnapshot, MotionReading } from "../../nmea/reading.ts";
import { earliest, finiteOrNull } from "../../numbers.ts";
import { type BoatPosition, isBoatGps } from "../../position/boatPosition.ts";
import { CourseFilter, courseOf } from "../../position/courseFilter.ts";
import type { Velocity } from "../../position/velocityFilter.ts";
import type { GroundAlarmMode } from "../../settings/boatParams.ts";
import type { TideState, TideStatus } from "../../tide/tideModel.ts";
import { FRESHNESS_MS, GPS_TIMEOUT_MS, observationFresh } from "../../time/freshness.ts";
import type { StepClock } from "../context.ts";
import type { CoreCommand } from "../input.ts";
import { coerceDepth, DepthEpisode, type DepthEpisodeSnapshot, type DepthEpisodeView } from "./depthEpisode.ts";
import { groundingVerdict, groundResult, judgeSounderSample } from "./depthJudgement.ts";
import {
  type DepthFix,
  type DepthSample,
  fixKey,
  fixSourceOf,
  leastSounding,
  nextFix,
  nextSample,
  seesDeeper,
} from "./depthReadings.ts";
import { type DepthTouch, nextCountChangeMs } from "./depthTouch.ts";

/** The core's tide. */
export interface TideAt {
  at(lon: number, lat: number, wallMs: number): TideState;
}

/** What the feed asks the alarm hub, and tells it. Times are monotonic where nothing else is said. */
export interface DepthFeedHub {
  readonly watch: { readonly grounding: boolean; readonly sounder: boolean };
  /** The armed grounding watch has a fix of that time. */
  groundFix(m: number): void;
  /** It judged one: a beat of its liveness, and of the stall episode. */
  groundBeat(m: number): void;
  /** A boat is known again, ashore or not: the grounding liveness starts afresh on this device's fixes. */
  boatKnown(m: number): void;
  /** The armed sounder watch has a depth of that time: an end of its silence, and a beat of the stall episode. */
  sounderBeat(m: number, wallMs: number): void;
  /** A new fix of the boat's GPS: the anchor's source is heard where that is "boat". */
  boatGpsHeard(c: StepClock, fixWallMs: number): void;
  /** Something that must outlive a restart changed. */
  changed(): void;
}

/** What a snapshot of the alarms keeps of the feed. */
export interface DepthFeedSnapshot {
  readonly depthGrounding: DepthEpisodeSnapshot;
  readonly depthSounder: DepthEpisodeSnapshot;
  readonly depthParams: DepthParams;
  readonly groundAlarmMode: GroundAlarmMode | null;
  readonly hazardNotices: boolean | null;
}

/** What the hazard notices judge on. */
export interface HazardBasis {
  /** Null without a live fix. */
  readonly fix: { readonly lon: number; readonly lat: number; readonly accuracy: number | null } | null;
  /** The same object until a new fix is taken. */
  readonly fixKey: object | null;
  readonly motion: {
    readonly speedMps: number | null;
    readonly headingDeg: number | null;
    readonly anchored: boolean;
    readonly underway: boolean;
  };
  readonly boat: {
    readonly draft: number;
    readonly alarmUkc: number;
    readonly groundAlarmSec: number;
    readonly tideNowM: number | null;
    readonly tideDatum: string | null;
  };
}

export type SounderGap = "no-depth" | "no-bottom" | "no-speed";

export interface DepthFeedView {
  readonly grounding: DepthEpisodeView;
  readonly sounder: DepthEpisodeView;
  readonly ground: GroundVerdict;
  readonly sounderGap: SounderGap | null;
}

/** By the names of their alarms. */
export const DEPTH_JUDGES = ["grounding", "sounder"] as const;
export type DepthJudge = (typeof DEPTH_JUDGES)[number];

const AT_REST = { speed: 0, heading: null };
/** Slower than this she takes no ground by surprise, metres per second. */
const RESTING_MPS = 0.5;
/** At rest a touch takes so many readings in a row, or as many as come in that time: a fish gives an echo alone. */
const TOUCH_READINGS = 3;
const TOUCH_MS = 2000;
/** Then an alarm on a boat that floats has had time to arm. */
const DIFFER_TOLD_MS = 120_000;
/** A sounder that is heard seldom speaks again within this time. */
const SELDOM_MS = 30_000;
/** A resting boat is judged again once the tide has moved by so many metres, or metres an hour. */
const TIDE_REJUDGE_M = 0.005;

export interface DepthCommand {
  readonly type: "depth.silence";
}

export class DepthFeed {
  readonly grounding = new DepthEpisode();
  readonly sounder = new DepthEpisode();
  params: DepthParams = DEFAULT_DEPTH_PARAMS;
  /** Null until a page has said one. */
  groundAlarmMode: GroundAlarmMode | null = null;
  groundVerdict: GroundVerdict = { groundGap: "depth-loading" };
  sounderGap: SounderGap | null = "no-depth";
  /** Since when the sounder alarm cannot arm while two depth sounders see different bottoms; null otherwise. */
  private differSinceM: number | null = null;
  /** Ashore with no boat known: there is nothing to judge. */
  noBoat = false;
  /** "self", "last-known", "boat-gps:…" or a crew device's id. */
  fixSource = "self";

  private readonly tide: TideAt;
  private readonly hub: DepthFeedHub;
  private hazardNoticesOn: boolean | null = null;
  private insideRing = false;
  private readonly course = new CourseFilter();
  private courseSource: string | null = null;
  private fix: DepthFix | null = null;
  /** The fix's own time on the monotonic clock, kept when it is gone; null until one was taken. */
  private fixAt: number | null = null;
  private fixKey = "";
  /** The last live fix stands for the hazard notices until the boat is lost, or each pause would begin them anew. */
  private hazardFix: DepthFix | null = null;
  private boatLost = false;
  private motionKnown = false;
  /** The watch beat already on a fix whose velocity is still unproven. */
  private beatUnproven = false;
  private sample: DepthSample | null = null;
  private sampleAt = 0;
  /** What the last sample was read from. */
  private sounding: DepthReading | null = null;
  private depthKey = "";
  /** The readings in a row that showed a touch; null after any other. */
  private touches: { readonly sinceM: number; readonly lastM: number; readonly count: number } | null = null;
  private window: DepthWindowFact | null = null;
  /** The tide that the ground was last judged on. */
  private judgedTide: { readonly status: TideStatus; readonly now: number; readonly rate: number } | null = null;

  constructor(tide: TideAt, hub: DepthFeedHub) {
    this.tide = tide;
    this.hub = hub;
  }

  /** Whether a page switched them on. */
  get hazardNotices(): boolean {
    return this.hazardNoticesOn === true;
  }

  get heldDepthWindow(): DepthWindow | null {
    return this.window?.data?.win ?? null;
  }

  /** The boat's velocity over ground in metres per second, and whether a course is shown; null where it is unknown. */
  get collisionMotion(): (Velocity & { readonly shown: boolean }) | null {
    if (!this.liveFix || !this.course.hasVelocity) return null;
    this.course.course();
    return { ...this.course.velocity, shown: this.course.shown };
  }

  /** The boat's place is known, though it may be where she was last. */
  get hasFix(): boolean {
    return this.fix !== null;
  }

  private get liveFix(): DepthFix | null {
    return this.fix && !this.fix.resting ? this.fix : null;
  }

  /** This device's clock went on by so much more than the time that passed: what is held goes on with it. */
  clocksApart(byMs: number): void {
    if (this.fix) this.fix = { ...this.fix, time: this.fix.time + byMs };
    if (this.sample) this.sample = { ...this.sample, time: this.sample.time + byMs };
  }

  /** Whether the boat is inside the anchor's ring: told before everything else of a step. */
  anchorRing(inside: boolean): void {
    this.insideRing = inside;
  }

  private motion(c: StepClock): { readonly speed: number | null; readonly heading: number | null } {
    return courseOf(this.course.motion(this.insideRing, c.m));
  }

  /** The shallower one of two depth sounders keeps the alarm from arming: it may be stuck. */
  soundersDiffer(m: number): boolean {
    return this.differSinceM !== null && m - this.differSinceM >= DIFFER_TOLD_MS;
  }

  // ---- what grows old

  /** Early in every step: drops what grew too old, and judges that. */
  lapse(c: StepClock): void {
    if (this.sample && c.m - this.sampleAt >= FRESHNESS_MS.depth) {
      this.sample = null;
      this.sounderGap = "no-depth";
      if (this.sounder.judge(c, null)) this.hub.changed();
    }
    const fixAge = c.m - (this.fixAt ?? c.m);
    if (this.liveFix && fixAge >= FRESHNESS_MS.position) {
      this.fix = null;
      this.groundVerdict = { groundGap: "course-unknown" };
      this.judgeSounder(c);
      this.hub.changed();
    }
    if (!this.fix && !this.boatLost && fixAge >= GPS_TIMEOUT_MS) {
      this.boatLost = true;
      this.grounding.loseSight();
      this.hub.changed();
    }
    if (this.liveFix && this.motionKnown && this.motion(c).speed === null) {
      this.judgeBoth(c);
      this.hub.changed();
    }
  }

  /**
   * The next monotonic time at which a judgement, an episode or the seconds shown change by themselves, or null. The
   * stall's chimes and the drag line are the hub's.
   */
  due(m: number): number | null {
    const { grounding: groundArmed, sounder: sounderArmed } = this.hub.watch;
    const times: (number | null)[] = [];
    const isLive = this.liveFix !== null && (groundArmed || sounderArmed);
    if (this.fixAt !== null && isLive) times.push(this.fixAt + FRESHNESS_MS.position);
    const isAwaited = (groundArmed || this.hazardNotices) && !this.fix && !this.boatLost;
    if (this.fixAt !== null && isAwaited) times.push(this.fixAt + GPS_TIMEOUT_MS);
    if (isLive && this.motionKnown) times.push(this.course.motionUntil);
    if (sounderArmed && this.sample) times.push(this.sampleAt + FRESHNESS_MS.depth);
    for (const episode of [this.grounding, this.sounder]) {
      const remaining = episode.remaining(m);
      if (remaining >= 0) times.push(m + remaining + 1);
      if (!episode.touch || !episode.sounding()) continue;
      const { sec, bareSec, at } = episode.touch;
      for (const count of [sec, bareSec]) {
        const change = nextCountChangeMs(count, m - at);
        if (change >= 0) times.push(m + change);
      }
    }
    return earliest(...times) ?? null;
  }

  // ---- the step's instruments

  /** The next fix counts as new: the grounding watch was just armed. */
  forgetFixKey(): void {
    this.fixKey = "";
  }

  instruments(c: StepClock, snapshot: InstrumentSnapshot, judged: BoatPosition | null, noBoat: boolean): void {
    if (noBoat !== this.noBoat) {
      this.noBoat = noBoat;
      if (!noBoat) this.hub.boatKnown(c.m);
    }
    const { depth, differ } = leastSounding(snapshot, this.params);
    const awaitsOther = this.awaitsOther(c, depth);
    const isBarred = (differ || awaitsOther) && this.hub.watch.sounder && this.sounder.arm === "pending";
    this.differSinceM = isBarred ? (this.differSinceM ?? c.m) : null;
    if (!awaitsOther) this.takeDepth(c, depth);
    if (judged) this.takePosition(c, judged, snapshot.motion ?? null);
    else if (this.fix) {
      this.fixKey = "";
      this.fix = null;
      this.judgeBoth(c);
    }
  }

  /** Between two words of a sounder that sees a shoal, one that is stuck must not end the alarm, or arm it anew. */
  private awaitsOther({ m }: StepClock, reading: DepthReading | undefined): boolean {
    const isCalm = this.sounder.arm === "armed" && this.touches === null;
    if (!reading || !this.sounding || isCalm || m - this.sampleAt >= SELDOM_MS) return false;
    return seesDeeper(reading, this.sounding, this.params);
  }

  private takeDepth(c: StepClock, reading: DepthReading | undefined): void {
    const key = JSON.stringify(reading ?? null);
    if (key === this.depthKey) return;
    this.depthKey = key;
    if (!reading) {
      this.sample = null;
      this.judgeBoth(c);
      return;
    }
    const sample = nextSample(reading, c.t, this.sample);
    if (!sample) return;
    this.sample = sample;
    this.sounding = reading;
    this.sampleAt = c.m - (c.t - sample.time);
    if (this.hub.watch.sounder) this.hub.sounderBeat(this.sampleAt, sample.time);
    this.judgeSounder(c);
  }

  private takePosition(c: StepClock, position: BoatPosition, motion: MotionReading | null): void {
    const source = fixSourceOf(position);
    const isResting = position.kind === "last-known";
    const boatMotion = isBoatGps(source) ? motion : null;
    const key = fixKey(position, boatMotion);
    const isNew = key !== this.fixKey;
    if (this.hub.watch.grounding && (isNew || source !== "self")) {
      this.hub.groundFix(isResting ? c.m : Math.min(c.m, c.m - (c.t - position.time)));
    }
    if (isNew || !this.fix) {
      if (isNew && isBoatGps(source)) this.hub.boatGpsHeard(c, position.time);
      this.fixKey = key;
      this.takeFix(c, position, boatMotion?.time ?? position.time);
    } else if (isResting) {
      this.judgeResting(c);
    }
  }

  private takeFix(c: StepClock, position: BoatPosition, motionTime: number): void {
    const fix = nextFix(position, c.t, this.fix);
    if (!fix) return;
    this.fixAt = c.m - (c.t - fix.time);
    this.boatLost = false;
    if (this.courseSource !== null && this.courseSource !== fix.source) this.course.sourceChanged();
    this.fix = fix;
    this.hazardFix = fix.resting ? null : fix;
    this.fixSource = fix.source;
    if (!fix.resting) {
      this.courseSource = fix.source;
      const isMoving = observationFresh({ time: motionTime }, c.t, FRESHNESS_MS.motion);
      const speed = isMoving ? finiteOrNull(position.speed) : null;
      const heading = isMoving ? finiteOrNull(position.heading) : null;
      const { lon, lat, accuracy, observedAt = fix.time } = fix;
      this.course.update({ lon, lat, time: observedAt, accuracy, speed, heading }, c.m);
    }
    this.judgeBoth(c);
  }

  /** The same spot again: only the tide can have changed anything, yet the watch is alive. */
  private judgeResting(c: StepClock): void {
    const isMoved = this.tideMoved(c, TIDE_REJUDGE_M);
    this.judgeSounder(c);
    if (isMoved) this.judgeGround(c);
    else this.feedGrounding(c);
  }

  // ---- judging

  private judgeBoth(c: StepClock): void {
    this.judgeGround(c);
    this.judgeSounder(c);
  }

  private judgeGround(c: StepClock): void {
    const tide = this.applyTide(c);
    const { speed, heading } = this.judgedMotion(c);
    if (!this.hub.watch.grounding) return;
    if (tide) {
      const { now, rate } = tideKnown(tide) ?? NO_TIDE;
      this.judgedTide = { status: tideStatusOf(tide), now, rate };
    }
    const fix = this.fix && {
      lat: this.fix.lat,
      lon: this.fix.lon,
      ...(this.fix.accuracy !== null && { acc: this.fix.accuracy }),
      ...(speed !== null && { sog: speed }),
      ...(heading !== null && { cog: heading }),
    };
    this.groundVerdict = groundingVerdict(this.window, fix, this.params, tide && tideStatusOf(tide));
    this.feedGrounding(c);
  }

  private judgedMotion(c: StepClock): { readonly speed: number | null; readonly heading: number | null } {
    const motion = this.fix?.resting ? AT_REST : this.motion(c);
    this.motionKnown = motion.speed !== null;
    // Some receivers never tell a speed. Inside the ring she lies still, or the drag alarm would say so.
    return this.motionKnown || !this.insideRing ? motion : AT_REST;
  }

  private feedGrounding(c: StepClock): void {
    if (!this.hub.watch.grounding) return;
    const { groundGap, groundAfloatNow } = this.groundVerdict;
    const result = groundResult(this.groundVerdict, (this.liveFix && this.fixAt) ?? c.m);
    const isUnproven = groundGap === "course-unknown" && this.course.awaitingChord;
    // Water without depths is judged as far as it can be, and told as such: the watch has not stopped.
    const isUncharted = groundGap === "no-chart" || groundGap === "nodata";
    if (result || isUncharted || (isUnproven && !this.beatUnproven)) this.hub.groundBeat(c.m);
    this.beatUnproven = result === null && (isUnproven || this.beatUnproven);
    if (this.grounding.judge(c, result, groundAfloatNow === true)) this.hub.changed();
  }

  private judgeSounder(c: StepClock): void {
    const { speed } = this.judgedMotion(c);
    if (!this.hub.watch.sounder) return;
    const known = this.fix ? speed : null;
    const { result, afloatNow } = judgeSounderSample(this.sample, known, this.params, this.sampleAt);
    if (!this.sample) this.sounderGap = "no-depth";
    else if (this.sample.noBottom) this.sounderGap = "no-bottom";
    else this.sounderGap = result ? null : "no-speed";
    if (this.sample && this.mayBeFish(result?.touch ?? null, known)) return;
    if (this.sounder.judge(c, result, afloatNow)) this.hub.changed();
  }

  private mayBeFish(touch: DepthTouch | null, speed: number | null): boolean {
    if (touch === null || !Number.isFinite(touch.sec)) {
      this.touches = null;
      return false;
    }
    const { at } = touch;
    const before = this.touches && at - this.touches.lastM < SELDOM_MS ? this.touches : null;
    const { sinceM, lastM, count } = before ?? { sinceM: at, lastM: null, count: 0 };
    const touches = { sinceM, lastM: at, count: at === lastM ? count : count + 1 };
    this.touches = touches;
    const isResting = this.insideRing || (speed !== null && speed < RESTING_MPS);
    const isLasting = touches.count >= TOUCH_READINGS || (touches.count > 1 && at - sinceM >= TOUCH_MS);
    return isResting && !isLasting && !this.sounder.inEpisode();
  }

  // ---- the tide

  private tideAtFix(c: StepClock): TideState | null {
    return this.fix && this.tide.at(this.fix.lon, this.fix.lat, this.fix.resting ? c.t : this.fix.time);
  }

  /** Restates the tide on the datum that the held window was built on, so that depth and level stay the true depth. */
  private applyTide(c: StepClock): TideState | null {
    const tide = this.tideAtFix(c);
    const data = this.window?.data;
    if (!tide || !data) return tide;
    if (tide.state === "none" || tideKnown(tide)) data.win.tide = onDatum(tideLevels(tide), data.win.tide.z0);
    data.tideStatus = tideStatusOf(tide);
    return tide;
  }

  private tideMoved(c: StepClock, byM: number): boolean {
    const tide = this.tideAtFix(c);
    if (!tide) return false;
    const judged = this.judgedTide;
    if (!judged || judged.status !== tideStatusOf(tide)) return true;
    const levels = tideKnown(tide);
    return levels !== null && (Math.abs(levels.now - judged.now) > byM || Math.abs(levels.rate - judged.rate) > byM);
  }

  /** The core's tide may answer otherwise than before. */
  tideResolved(c: StepClock): void {
    if (this.tideMoved(c, 0)) this.judgeGround(c);
  }

  // ---- the depth window

  /** "hold" in a GPS gap: the first fix back is judged at once on the window in hand. */
  depthNeed(c: StepClock): DepthNeed | "hold" | null {
    if (!this.fix) return this.fixAt !== null && !this.boatLost ? "hold" : null;
    const { lon, lat } = this.fix;
    // Only the grounding alarm looks ahead.
    const isAhead = this.hub.watch.grounding && this.liveFix !== null;
    return {
      fix: { lon, lat, ...(isAhead ? this.motion(c) : { speed: 0, heading: null }) },
      tide: this.tideAtFix(c) ?? { state: "unknown", why: "pending" },
      offset: this.params.waterLevel,
      groundAlarmSec: this.params.groundAlarmSec,
    };
  }

  depthWindowRead(c: StepClock, fact: DepthWindowFact | null): void {
    if (fact === this.window) return;
    this.window = fact;
    if (fact) this.judgeGround(c);
  }

  // ---- settings, and what others read

  /** The command "anchor.settings". */
  depthSettings(c: StepClock, command: CoreCommand): void {
    const { hazardNotices, groundAlarmMode } = command;
    if (typeof hazardNotices === "boolean" && hazardNotices !== this.hazardNoticesOn) {
      this.hazardNoticesOn = hazardNotices;
      this.hub.changed();
    }
    if (isGroundAlarmMode(groundAlarmMode) && groundAlarmMode !== this.groundAlarmMode) {
      this.groundAlarmMode = groundAlarmMode;
      this.hub.changed();
    }
    const params = depthParamsFrom(command, this.params);
    if (JSON.stringify(params) === JSON.stringify(this.params)) return;
    this.params = params;
    this.hub.changed();
    this.judgeBoth(c);
  }

  hazardBasis(c: StepClock): HazardBasis {
    const fix = this.boatLost ? null : this.hazardFix;
    const isMotionKnown = this.motion(c).speed !== null;
    const { cog, sog } = isMotionKnown ? this.course.course() : (this.course.way(c.m) ?? { cog: null, sog: null });
    const tide = fix && tideKnown(this.tideAtFix(c));
    const { draft, alarmUkc, groundAlarmSec } = this.params;
    return {
      fix: fix && { lon: fix.lon, lat: fix.lat, accuracy: fix.accuracy },
      fixKey: fix,
      motion: { speedMps: sog, headingDeg: cog, anchored: this.insideRing, underway: cog !== null },
      boat: { draft, alarmUkc, groundAlarmSec, tideNowM: tide?.now ?? null, tideDatum: tide?.datum ?? null },
    };
  }

  view(c: StepClock): DepthFeedView {
    const { grounding, sounder, groundVerdict: ground, sounderGap } = this;
    return { grounding: grounding.view(c.m), sounder: sounder.view(c.m), ground, sounderGap };
  }

  // ---- a restart

  snapshot(): DepthFeedSnapshot {
    return {
      depthGrounding: this.grounding.snapshot(),
      depthSounder: this.sounder.snapshot(),
      depthParams: this.params,
      groundAlarmMode: this.groundAlarmMode,
      hazardNotices: this.hazardNoticesOn,
    };
  }

  /** From the alarms' stored record, unread. `sameRun`: its monotonic times still hold. */
  restore(c: StepClock, stored: JsonRecord, sameRun: boolean): void {
    const { groundAlarmMode, hazardNotices } = stored;
    this.grounding.restore(coerceDepth(stored.depthGrounding), c.m);
    this.sounder.restore(coerceDepth(stored.depthSounder), c.m);
    this.params = depthParamsFrom(stored.depthParams, this.params);
    this.groundAlarmMode = isGroundAlarmMode(groundAlarmMode) ? groundAlarmMode : null;
    this.hazardNoticesOn = typeof hazardNotices === "boolean" ? hazardNotices : null;
    this.sample = null;
    this.fix = null;
    if (sameRun) return;
    this.grounding.rebase(c.m, c.t);
    this.sounder.rebase(c.m, c.t);
  }
}
