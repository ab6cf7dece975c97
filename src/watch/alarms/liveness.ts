// Notices watches that stopped judging, and remote sources that fell silent. Times are monotonic where nothing else is said.
import { isRecord, listOf } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import { SOURCE_QUIET_MS, SOURCE_SILENT_WARN_MS } from "../anchor/anchorSource.ts";
import { STALL_MS, STALL_REMINDER_MS } from "../host/guardTimings.ts";

const STALL_KINDS = ["NONE", "GPS_OFF", "NO_GPS", "APP_NOT_CHECKING"] as const;

/**
 * None: the watch judges. GPS off: this device's location is switched off. No GPS: no fix comes. App not checking: fixes
 * come, and nothing judges them.
 */
export type StallKind = (typeof STALL_KINDS)[number];

/** Which watches a stop is about; both where one cause stops them. */
export type StoppedWatch = "anchor" | "grounding" | "both";

/** Which watch has stopped, and why. */
export interface LivenessVerdict {
  readonly stall: StallKind;
  readonly watch: StoppedWatch | null;
  readonly statusLine: string | null;
  /** Its chime is the alarm presented now. */
  readonly chimed: boolean;
  /** The GPS that the watch's line speaks of. */
  readonly gps: { readonly ageMs: number; readonly off: boolean; readonly lastFixM: number } | null;
}

export interface LivenessSnapshot {
  readonly fix: number;
  readonly beat: number;
  readonly interval: number;
  readonly gpsOff: boolean;
  readonly owed: number;
  readonly remote: boolean;
}

/** When a watch last had a fix, and when it was last judged. */
export class WatchLiveness {
  private lastFixAt = 0;
  private lastBeatAt = 0;
  private lastBeatIntervalMs = 0;
  private gpsOffNow = false;
  /** Since when an input that the judge needs has been missing; -1 when none is. */
  private owedSince = -1;
  /** The fixes are a remote source's, not this device's. */
  private remote = false;

  /** A watch was set, or set again. */
  arm(m: number): void {
    this.startAt(m);
    this.owedSince = -1;
  }

  private startAt(m: number): void {
    this.lastFixAt = m;
    this.lastBeatAt = m;
    this.lastBeatIntervalMs = 0;
    this.gpsOffNow = false;
  }

  /** The judge lost an input that it must read again; the first loss counts. */
  owe(m: number): void {
    if (this.owedSince < 0) this.owedSince = m;
  }

  onFix(m: number): void {
    // The silence of a GPS that is heard again was not the core's.
    const toldAfterMs = this.remote ? SOURCE_QUIET_MS : STALL_MS;
    if (m - this.lastFixAt >= toldAfterMs) this.lastBeatAt = Math.max(this.lastBeatAt, m);
    this.lastFixAt = m;
    this.gpsOffNow = false;
  }

  /** Where the fixes come from changed. */
  remoteSource(remote: boolean, m: number): void {
    this.remote = remote;
    this.startAt(m);
  }

  /** The watch judged. */
  onBeat(m: number): void {
    this.lastBeatIntervalMs = Math.max(0, m - this.lastBeatAt);
    this.lastBeatAt = m;
    this.owedSince = -1;
  }

  onGpsDisabled(): void {
    this.gpsOffNow = true;
  }

  /** It needs a moment for its first position. */
  onGpsEnabled(m: number): void {
    if (this.gpsOffNow) this.startAt(m);
  }

  gpsOff(): boolean {
    return this.gpsOffNow;
  }

  get lastFixM(): number {
    return this.lastFixAt;
  }

  evaluate(m: number): StallKind {
    const isJudging = this.beatAgeMs(m) <= STALL_MS;
    // A silent remote source is told by its own line and warning.
    if (this.remote) return isJudging || m - this.lastFixAt >= SOURCE_QUIET_MS ? "NONE" : "APP_NOT_CHECKING";
    if (this.gpsOffNow) return "GPS_OFF";
    if (isJudging) return "NONE";
    return this.fixAgeMs(m) > STALL_MS ? "NO_GPS" : "APP_NOT_CHECKING";
  }

  fixAgeMs(m: number): number {
    return Math.max(0, m - this.lastFixAt);
  }

  /** For how long the watch has gone unjudged. */
  beatAgeMs(m: number): number {
    return Math.max(0, m - this.lastBeatAt, this.owedSince < 0 ? 0 : m - this.owedSince);
  }

  /** For the log. */
  detail(m: number): string {
    const owed = this.owedSince < 0 ? "" : ` owedMs=${m - this.owedSince}`;
    const { lastBeatIntervalMs } = this;
    return `beatAgeMs=${this.beatAgeMs(m)}${owed} fixAgeMs=${this.fixAgeMs(m)} lastBeatIntervalMs=${lastBeatIntervalMs}`;
  }

  snapshot(): LivenessSnapshot {
    return {
      fix: this.lastFixAt,
      beat: this.lastBeatAt,
      interval: this.lastBeatIntervalMs,
      gpsOff: this.gpsOffNow,
      owed: this.owedSince,
      remote: this.remote,
    };
  }

  restore(stored: unknown, m: number): void {
    if (!isRecord(stored)) return;
    const { fix, beat, interval, gpsOff, owed, remote } = stored;
    this.lastFixAt = Math.min(finiteOrNull(fix) ?? m, m);
    this.lastBeatAt = Math.min(finiteOrNull(beat) ?? m, m);
    this.lastBeatIntervalMs = finiteOrNull(interval) ?? 0;
    this.gpsOffNow = gpsOff === true;
    this.owedSince = isFiniteNumber(owed) && owed >= 0 ? Math.min(owed, m) : -1;
    this.remote = remote === true;
  }

  /** The monotonic clock began anew: everything counts from now. */
  rebase(m: number): void {
    this.lastFixAt = m;
    this.lastBeatAt = m;
    this.lastBeatIntervalMs = 0;
    if (this.owedSince >= 0) this.owedSince = m;
  }
}

export interface SilenceSnapshot {
  readonly on: boolean;
  readonly lastAt: number;
  readonly since: number;
  readonly heard: boolean;
  readonly outside?: true;
  readonly again?: true;
}

/** A position that was lost is back once it has been there for so long: till then it is the same loss, which was told. */
const BACK_MS = 180_000;
/** Of what may be another boat's, which comes and goes as she likes. */
const GUESS_BACK_MS = 3_600_000;

/** What was told and comes back is told once more when it lasts: nobody may be watching. */
const isLasting = (m: number, sinceM: number): boolean => m - sinceM >= STALL_REMINDER_MS;

/** After how many words the silence of a source is worth another warning. */
export interface Steadiness {
  readonly steadyMs: number;
  /** Words that follow each other within this are steady. */
  readonly gapMs: number;
  /** No warning goes without them: neither the first, nor one about a silence that lasts. */
  readonly isForEach?: boolean;
}

const POSITIONS: Steadiness = { steadyMs: BACK_MS, gapMs: SOURCE_QUIET_MS };

/** How long a remote source has been silent. */
export class SourceSilence {
  private on = false;
  private readonly steadiness: Steadiness;
  private steadySince = 0;
  /** What spoke last may be another one. */
  isGuess = false;
  /** Its last word, or the start of counting. */
  private lastAt = 0;
  /** The wall time that the quiet line names. */
  private sinceWall = 0;
  /** This silence's warning has sounded, or none is due. */
  private heardNow = false;
  /** The source spoke since, and not for long enough to be back. */
  private spokeAgain = false;
  /** It has sounded since this device stays outside the circle. */
  private outsideHeard = false;

  constructor(steadiness = POSITIONS) {
    this.steadiness = steadiness;
  }

  arm(m: number, sinceWall: number): void {
    this.on = true;
    this.lastAt = m;
    this.sinceWall = sinceWall;
    this.steadySince = m;
    this.heardNow = this.steadiness.isForEach === true;
    this.spokeAgain = this.outsideHeard = false;
  }

  off(): void {
    this.on = false;
    this.heardNow = false;
  }

  /** The source spoke, and observed that at a wall time. */
  onFix(m: number, sinceWall: number): void {
    if (!this.on) return;
    if (m - this.lastAt > this.steadiness.gapMs) this.steadySince = m;
    this.lastAt = m;
    this.spokeAgain = this.steadiness.isForEach !== true;
    this.sinceWall = sinceWall;
    const backMs = this.isGuess ? GUESS_BACK_MS : this.steadiness.steadyMs;
    if (m - this.steadySince >= backMs) this.heardNow = this.outsideHeard = false;
  }

  /** The last silence was told, and the source is not back yet. */
  get isTold(): boolean {
    return this.on && this.heardNow;
  }

  /** The source itself spoke last, and steadily. */
  get isBack(): boolean {
    return !this.isGuess && this.lastAt - this.steadySince >= this.steadiness.steadyMs;
  }

  /** Whether what spoke in this step may be another one. */
  guess(m: number, isGuess: boolean): void {
    if (this.lastAt !== m || isGuess === this.isGuess) return;
    this.isGuess = isGuess;
    this.steadySince = m;
  }

  /** The wall time since when the source is quiet, or -1 while no line is due. */
  lineSince(m: number): number {
    return this.on && m - this.lastAt >= SOURCE_QUIET_MS ? this.sinceWall : -1;
  }

  /** A silence is told once, and once more when this device turns out to be outside the circle. */
  warnDue(m: number, isOutside = false): boolean {
    if (!this.on) return false;
    const isTold = this.heardNow && (this.outsideHeard || !isOutside);
    return isTold ? this.spokeAgain && isLasting(m, this.lastAt) : m - this.lastAt >= SOURCE_SILENT_WARN_MS;
  }

  heard(isOutside = false): void {
    this.heardNow = true;
    this.spokeAgain = false;
    this.outsideHeard ||= isOutside;
  }

  /** A silence that was told counts anew, and its line goes on naming when it began. */
  tellAgain(m: number): void {
    if (!this.heardNow) return;
    this.lastAt = m;
    this.heardNow = this.outsideHeard = false;
  }

  snapshot(): SilenceSnapshot {
    const { on, lastAt, sinceWall: since, heardNow: heard, outsideHeard, spokeAgain } = this;
    return {
      ...{ on, lastAt, since, heard },
      ...(outsideHeard && { outside: true }),
      ...(heard && spokeAgain && { again: true }),
    };
  }

  /** The time between the save and the restart is no silence: nobody listened. */
  restore(stored: unknown, m: number, savedM: unknown): void {
    if (!isRecord(stored)) return;
    const { on, lastAt, since, heard, outside, again } = stored;
    this.on = on === true;
    this.lastAt = isFiniteNumber(savedM) ? m - Math.max(0, savedM - (finiteOrNull(lastAt) ?? savedM)) : m;
    this.sinceWall = finiteOrNull(since) ?? 0;
    this.steadySince = m;
    this.heardNow = heard === true;
    this.outsideHeard = outside === true;
    this.spokeAgain = again === true;
  }
}

export interface StallSnapshot {
  readonly kind: StallKind;
  readonly since: number;
  readonly first: boolean;
  readonly reminder: boolean;
  readonly beaten: boolean;
  readonly told: readonly StallKind[];
  readonly active: boolean;
  readonly anchorActive: boolean;
  readonly anchor: boolean;
  readonly anchorLeads: boolean;
}

/** A watch counts as judging for two minutes after its last judgement. */
const JUDGES_AGAIN_MS = STALL_MS + BACK_MS;

/** A stop of the watches, with a chime at once, and a reminder each time that it lasts. */
export class StallEpisode {
  /** "NONE": no episode. */
  private kind: StallKind = "NONE";
  /** Or when it last came back. */
  private since = 0;
  private firstHeard = false;
  /** Also when it was given up. */
  private reminderHeard = false;
  /** A watch was judged again since the episode began. */
  private beaten = false;
  /** The reasons heard since the watches last went on for minutes. A GPS that is switched off again is told again. */
  private told: readonly StallKind[] = [];
  /** When a watch was last seen stopped, and when the anchor watch was. */
  private stoppedM = 0;
  private anchorStoppedM = 0;
  /** The last stall observed was one. */
  private active = false;
  /** And one of the anchor watch. */
  private anchorActive = false;
  /** The anchor watch is among those that the episode is about. */
  private anchor = false;
  /** The anchor watch stopped while the grounding watch had already: the chime is about the anchor watch. */
  anchorLeads = false;

  /**
   * Whether a chime is due. `anchorStopped`: the anchor watch is stopped, alone or with the grounding watch. One that
   * stops in an episode about the grounding watch alone begins another, or the chimes already heard would leave it silent.
   * A watch that judges for a moment, as a GPS below deck lets it, has not gone on. A GPS that is switched on ends the
   * episode, judged or not: whoever did that relies on the watch now.
   */
  observe(m: number, stall: StallKind, anchorStopped: boolean): boolean {
    if (this.kind === "GPS_OFF" && stall !== "GPS_OFF" && !anchorStopped) this.reset();
    if (stall === "NONE") {
      if (this.beaten && m - this.stoppedM >= JUDGES_AGAIN_MS) this.reset();
      this.active = this.anchorActive = false;
      return false;
    }
    if (!this.active || (anchorStopped && !this.anchorActive)) this.countAnew(m);
    this.active = true;
    this.anchorActive = anchorStopped;
    this.stoppedM = m;
    if (anchorStopped) this.anchorStoppedM = m;
    if (this.beaten && m - this.anchorStoppedM >= JUDGES_AGAIN_MS) this.anchor = false;
    const joins = anchorStopped && !this.anchor && this.kind !== "NONE";
    if (stall !== this.kind || joins) {
      this.kind = stall;
      this.firstHeard = !joins && this.told.includes(stall);
      if (!this.firstHeard) this.countAnew(m);
      this.beaten = false;
      this.anchor ||= anchorStopped;
      this.anchorLeads = joins;
    }
    return !this.firstHeard || (!this.reminderHeard && isLasting(m, this.since));
  }

  private countAnew(m: number): void {
    this.since = m;
    this.reminderHeard = false;
  }

  heard(m: number): void {
    if (this.kind === "NONE") return;
    this.firstHeard = true;
    if (isLasting(m, this.since)) this.reminderHeard = true;
    if (this.kind !== "GPS_OFF" && !this.told.includes(this.kind)) this.told = [...this.told, this.kind];
  }

  /** A watch judged. */
  beat(): void {
    if (this.kind !== "NONE") this.beaten = true;
  }

  /**
   * Silence answered its warning: what was heard has no reminder, and what a louder alarm masked stays owed. A Raise gives
   * minus infinity, and so also ends a reminder that is due.
   */
  silence(m: number): void {
    if (this.kind === "NONE" || !this.firstHeard) return;
    if (!this.reminderHeard && isLasting(m, this.since)) return;
    this.reminderHeard = true;
  }

  startedAt(): number | null {
    return this.kind === "NONE" ? null : this.since;
  }

  /** What is armed changed, or the episode is over. */
  reset(): void {
    this.kind = "NONE";
    this.since = 0;
    this.firstHeard = false;
    this.reminderHeard = false;
    this.beaten = false;
    this.told = [];
    this.active = this.anchorActive = false;
    this.anchor = false;
    this.anchorLeads = false;
  }

  /** Milliseconds until the next chime is owed, or -1. */
  remaining(m: number): number {
    if (this.kind === "NONE" || !this.active || this.reminderHeard) return -1;
    return this.firstHeard ? Math.max(0, this.since + STALL_REMINDER_MS - m) : 0;
  }

  snapshot(): StallSnapshot {
    const { kind, since, firstHeard: first, reminderHeard: reminder, beaten, told } = this;
    const { active, anchorActive, anchor, anchorLeads } = this;
    return { kind, since, first, reminder, beaten, told, active, anchorActive, anchor, anchorLeads };
  }

  restore(stored: unknown, m: number): void {
    if (!isRecord(stored)) return;
    this.kind = STALL_KINDS.find((kind) => kind === stored.kind) ?? "NONE";
    this.since = Math.min(finiteOrNull(stored.since) ?? m, m);
    this.firstHeard = stored.first === true;
    this.reminderHeard = stored.reminder === true;
    this.beaten = stored.beaten === true;
    this.told = STALL_KINDS.filter((kind) => listOf(stored.told).includes(kind));
    this.stoppedM = this.anchorStoppedM = m;
    this.active = stored.active === true;
    this.anchorActive = stored.anchorActive === true;
    this.anchor = stored.anchor === true;
    this.anchorLeads = stored.anchorLeads === true;
  }
}
