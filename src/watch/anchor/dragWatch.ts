// Judges position by position whether an anchored boat has left her circle, and runs the drag alarm's whole life.
import { distanceM, type LatLon, parsePlace, validLatLon } from "../../geo.ts";
import { isRecord, type JsonRecord } from "../../json.ts";
import { earliest, finiteOrNull, isFiniteNumber, isPositiveNumber } from "../../numbers.ts";
import { type BothClocks, sinceMs } from "../../time/sinceMs.ts";
import type { StepClock } from "../context.ts";
import { SLEPT_MS, STALL_MS } from "../host/guardTimings.ts";
import {
  dragHoldMargin,
  type JudgedPoint,
  judgedDistanceM,
  MAX_ANCHOR_RADIUS_M,
  radiusMeters,
  wellInsideM,
} from "./anchorCircle.ts";
import { type AnchorSource, SELF_SOURCE, sameSource } from "./anchorSource.ts";
import {
  type AlarmEvent,
  type AnchorEvent,
  type CircleSnapshot,
  type DragAnchor,
  type DragEvent,
  type DragEventRow,
  DragEvents,
  type RaiseReason,
} from "./dragEvents.ts";
import {
  type AlarmStart,
  type DragSnapshot,
  type DragState,
  type EndedSiren,
  type RestoredDrag,
  readDragSnapshot,
  TRACK_MAX,
  UNWATCHED,
} from "./dragSnapshot.ts";
import { NearerSpan } from "./nearerSpan.ts";

/** How long the boat must be judged outside before the siren sounds: no single jump of the GPS wakes anyone. */
const DRAG_CONFIRM_MS = 2500;
/** How long the siren sounds before it stands down. */
const DRAG_SOUND_MS = 120_000;
export const MAX_FIX_AGE_MS = 15_000;
/** Positions that may be off by more than the circle, and by more than this, hardly show a drag. */
const COARSE_M = 50;
/** A GPS below deck is as coarse for a moment. */
const COARSE_MS = 60_000;
const MAX_FIX_FUTURE_MS = 30_000;
/** A Silence pressed on a crew device earlier than this after the boat went outside was meant for an earlier alarm. */
const SILENCE_EPISODE_MARGIN_MS = 1000;
/** A boat this many times the hold's margin nearer than where her drag is held has left that place. */
const HOLD_LEFT_MARGINS = 4;
/** One that is nearer by the hold's margin alone must have rested there: she may swing. */
const HOLD_RESTED_MS = 300_000;
/** At the circle's edge she is inside and outside by turns: a hold ends once she has been well inside for so long. */
const HOLD_INSIDE_MS = 60_000;
/** A boat at rest adds nothing to her track. */
const TRACK_STEP_M = 1.5;
/** Positions alone have the judge kept at most this often. */
const SAVE_EVERY_MS = 5000;

export interface DragFix extends JudgedPoint {
  /** When it was observed, wall ms; otherwise it counts as observed when it came. */
  readonly fixTime?: number;
  /** Metres; logged, and never part of the judgement. */
  readonly accuracy?: number | null;
  /** For the log: "own-gps", "boat-gps", or "crew-" and a device's id. */
  readonly source?: string;
}

/** A Silence that was pressed on a crew device. */
export interface HeardSilence {
  /** The distance at which the drag is held there, metres. */
  readonly distance: unknown;
  /** This boat's length, metres: the devices aboard may lie that far apart. */
  readonly hull: number;
  /** When it was pressed, wall ms. */
  readonly at?: number;
  /** It was heard long after it was pressed. */
  readonly late?: boolean;
}

/**
 * Every operation is given the step's clocks and first runs the deadlines that fell due, so a late wake loses nothing.
 * Operations that can be refused answer whether they were accepted.
 */
export class DragWatch {
  /** Points added to the track, positions judged, and when the last of them was observed, in this run of the core. */
  trackPushes = 0;
  judged = 0;
  judgedFixAt = 0;
  /** Since when the siren counts as sounding, monotonic. */
  soundingSinceM = 0;

  private now: DragState = UNWATCHED;
  private readonly events = new DragEvents();

  /** When she went outside. Null unless she is, and her alarm neither held nor already confirmed by an earlier run. */
  private run: BothClocks | null = null;
  /** The two deadlines, monotonic. */
  private confirmAtM: number | null = null;
  private standDownAtM: number | null = null;
  /** The host told nothing else. */
  private isAudible = true;
  /** As the alarm judges it: also while it is held or switched off. Only a position inside ends it. */
  private leftRing = false;
  private alarmStart: AlarmStart | null = null;
  /** The last that a position inside ended. */
  private ended: EndedSiren | null = null;

  /** Null until a side was logged. */
  private side: "inside" | "outside" | null = null;
  /** The distances of the last moments: a hold is measured from the least of them. Empty until a position was judged. */
  private recent: readonly { readonly m: number; readonly distance: number }[] = [];
  private accuracy: number | null = null;
  /** Since when every position was coarser than the circle, monotonic. */
  private coarseSinceM: number | null = null;
  /** How far off the positions may be, while that has been more than the circle for a minute. */
  coarseM: number | null = null;
  /** The parts of the hold's distance, this device's and the crew's, and when the hold began. */
  private hold = { own: 0, crew: 0, atM: 0 };
  private nearer = nearerSpans();

  /** Wall times: since when the host has not observed the boat, and since when no position has been observed. */
  private pausedAt: number | null = null;
  private gapSince: number | null = null;
  /** When the watched GPS was last heard, or a watch on it began, monotonic. */
  private heardM = 0;

  private savedM = Number.NEGATIVE_INFINITY;
  private seenAt = 0;
  private dirty = false;
  /** When the judge last ran, by both clocks; after a restart still by the clock of the run before. */
  private wall = 0;
  private lastM: number | null = null;
  private bootM: number | null = null;
  /** A record was loaded, and its times are not yet on this run's clocks. */
  private loaded = false;

  constructor(saved?: unknown) {
    if (isRecord(saved)) this.load(readDragSnapshot(saved, this.now));
  }

  get state(): DragState {
    return this.now;
  }

  get armed(): boolean {
    return this.now.anchor !== null;
  }

  /** Whether the depth alarms may count on the boat lying in her circle. */
  get insideRing(): boolean {
    return this.armed && !this.leftRing;
  }

  get gapOpen(): boolean {
    return this.gapSince !== null;
  }

  /** The first monotonic time seen; 0 before the first call. */
  get boot(): number {
    return this.bootM ?? 0;
  }

  get recentEvents(): readonly DragEventRow[] {
    return this.events.rows;
  }

  /** The monotonic time at which the next deadline is due. */
  due(): number | null {
    return earliest(this.confirmAtM, this.standDownAtM) ?? null;
  }

  wake(c: StepClock): void {
    this.settle(c);
  }

  // ---- the anchor

  /** A radius that no circle may have leaves the last one. */
  drop(
    c: StepClock,
    { lat, lon }: LatLon,
    radius: unknown,
    source: AnchorSource = SELF_SOURCE,
    alarmOn = true,
  ): boolean {
    this.settle(c);
    if (!validLatLon(lat, lon)) return false;
    this.arm(c, { lat, lon, time: c.t }, radiusMeters(radius) ?? this.now.radius, source, alarmOn);
    this.keep(c);
    this.tellAnchor("drop", "new-anchor");
    return true;
  }

  /** Watches a circle again that was armed earlier. */
  restore(c: StepClock, anchor: DragAnchor, radius: unknown, source: AnchorSource, alarmOn: boolean): boolean {
    this.settle(c);
    const { lat, lon, time } = anchor;
    const radiusM = radiusMeters(radius);
    if (!validLatLon(lat, lon) || radiusM === undefined) return false;
    this.arm(c, { lat, lon, time: isFiniteNumber(time) ? time : c.t }, radiusM, source, alarmOn);
    this.pausedAt = null;
    this.keep(c);
    this.tellAnchor("restore", "previous-anchor");
    return true;
  }

  /** Takes over, once, a watch that the page judged before there was a core. Only an unarmed judge does. */
  adopt(c: StepClock, watch: unknown): boolean {
    this.settle(c);
    if (this.armed || !isRecord(watch) || !parsePlace(watch.anchor)) return false;
    const { anchor, radius, source, track, distance, maxDistance, dragging, leftRing, pausedAt, silenced } = watch;
    const monotonic = (wall: unknown) => (isFiniteNumber(wall) ? c.m - Math.max(0, c.t - wall) : null);
    const record: JsonRecord = {
      ...{ anchor, radius, source, track, distance, maxDistance, dragging, leftRing, pausedAt, silenced },
      soundingSinceM: monotonic(watch.soundingSince),
      seenAt: finiteOrNull(watch.seenAt) ?? c.t,
      holdAtM: isRecord(silenced) ? monotonic(silenced.at) : null,
    };
    const { lastSeq, rows } = this.events;
    this.load({ ...readDragSnapshot(record, this.now), eventSeq: lastSeq, events: rows });
    this.settle(c);
    this.keep(c);
    this.tellAnchor("restore", "adopted");
    return true;
  }

  /**
   * `byCrew`: a drag that sounds or was silenced here goes on while she lies outside. Whoever pressed Silence may have seen
   * that move before, though it comes later here.
   */
  moveTo(c: StepClock, { lat, lon }: LatLon, byCrew = false): boolean {
    this.settle(c);
    const { anchor, judgedFix, radius, dragging, silenced } = this.now;
    if (anchor === null || !validLatLon(lat, lon)) return false;
    const moved = { lat, lon, time: anchor.time };
    // The distance shown, and judged by a new radius, is never one from the old centre.
    const distance = judgedFix ? judgedDistanceM(moved, judgedFix) : 0;
    const isAnswered = silenced !== null && !silenced.stoodDown;
    if (byCrew && distance > radius && (dragging || isAnswered)) this.measureAnew(distance);
    else this.startAfresh();
    this.set({ anchor: moved, distance, maxDistance: 0 });
    this.keep(c);
    this.tellAnchor("move", "anchor-rebased");
    return true;
  }

  raise(c: StepClock, reason: RaiseReason = "watch-stopped", by?: string | null): void {
    this.settle(c);
    const snapshot = this.circle();
    this.startAfresh();
    this.pausedAt = null;
    this.set({ anchor: null, alarmOn: false, track: [], distance: 0, maxDistance: 0, judgedFix: null });
    this.keep(c);
    this.tell({ type: "anchor", action: "raise", reason, ...snapshot, ...(by && { by }) });
  }

  setRadius(c: StepClock, radius: unknown): boolean {
    this.settle(c);
    const radiusM = radiusMeters(radius);
    if (radiusM === undefined) {
      this.tell({ type: "radius-rejected", reason: "invalid", radius, maxRadius: MAX_ANCHOR_RADIUS_M });
      return false;
    }
    this.set({ radius: radiusM });
    this.keep(c);
    this.tellAnchor("radius", "radius-set", { radius: radiusM });
    // A circle that was drawn around her: she need not come back into it.
    if (this.now.distance <= radiusM) this.set({ silenced: null });
    // A position from before the circle moved, or before a restart, may end an alarm but never begin one.
    const { judgedFix, distance } = this.now;
    if (judgedFix && (this.recent.length > 0 || distance <= radiusM)) this.evaluate(c);
    return true;
  }

  setSource(c: StepClock, source: AnchorSource): boolean {
    this.settle(c);
    if (sameSource(source, this.now.source)) return false;
    const wasDragging = this.now.dragging;
    this.startAfresh();
    this.set({ source, judgedFix: null });
    if (wasDragging) this.tellAlarm("stop", "source-changed");
    this.keep(c);
    this.tellAnchor("source", "source-set", { source });
    return true;
  }

  setAlarm(c: StepClock, on: boolean): boolean {
    this.settle(c);
    if (!this.armed || on === this.now.alarmOn) return false;
    const wasDragging = this.now.dragging;
    this.endEpisode();
    // Until now nothing was watched here that could have had a gap.
    if (on) this.heardM = c.m;
    this.set({ alarmOn: on });
    if (wasDragging) this.tellAlarm("stop", "alarm-off");
    this.keep(c);
    this.tellAnchor("alarm", on ? "alarm-on" : "alarm-off");
    return true;
  }

  private arm(c: StepClock, anchor: DragAnchor, radius: number, source: AnchorSource, alarmOn: boolean): void {
    this.startAfresh();
    this.heardM = c.m;
    const track = [[anchor.lon, anchor.lat]] as const;
    this.set({ anchor, radius, source, alarmOn, track, distance: 0, maxDistance: 0, judgedFix: null });
  }

  /** Whatever was judged against another circle, or of another source, says nothing any more. */
  private startAfresh(): void {
    this.endEpisode();
    this.leftRing = false;
    this.gapSince = null;
    this.coarseSinceM = null;
    this.coarseM = null;
  }

  /** The same drag, from another centre. */
  private measureAnew(distance: number): void {
    const { silenced } = this.now;
    this.recent = [];
    this.nearer = nearerSpans();
    this.hold = { ...this.hold, own: distance, crew: 0 };
    if (silenced) this.set({ silenced: { ...silenced, distance } });
  }

  private endEpisode(): void {
    this.stopSiren();
    this.set({ silenced: null });
    this.alarmStart = null;
    this.ended = null;
    this.endRun();
    this.side = null;
    this.recent = [];
  }

  // ---- positions

  /** Answers whether the position was judged. */
  update(c: StepClock, fix: DragFix): boolean {
    this.settle(c);
    const { anchor, maxDistance } = this.now;
    if (anchor === null) return false;
    const time = isFiniteNumber(fix.fixTime) ? fix.fixTime : c.t;
    if (this.rejects(c, fix, time)) return false;
    this.endSilence(c);

    const { lat, lon, withinM } = fix;
    const point: JudgedPoint = isPositiveNumber(withinM) ? { lat, lon, withinM } : { lat, lon };
    const distance = judgedDistanceM(anchor, point);
    this.set({ distance, judgedFix: { ...point, time }, maxDistance: Math.max(maxDistance, distance) });
    this.noteDistance(c, distance);
    this.accuracy = isPositiveNumber(fix.accuracy) ? fix.accuracy : null;
    this.noteCoarse(c);
    this.extendTrack(point);
    this.evaluate(c);
    if (this.gapSince !== null && time >= this.gapSince) {
      this.tell({ type: "gap", action: "close", from: this.gapSince, fixTime: time });
      this.gapSince = null;
    }
    this.judged += 1;
    this.judgedFixAt = time;
    this.keepNow(c);
    return true;
  }

  private noteCoarse({ m }: StepClock): void {
    const { accuracy } = this;
    const isCoarse = accuracy !== null && accuracy > Math.max(COARSE_M, this.now.radius);
    this.coarseSinceM = isCoarse ? (this.coarseSinceM ?? m) : null;
    this.coarseM = this.coarseSinceM !== null && m - this.coarseSinceM >= COARSE_MS ? accuracy : null;
  }

  /** The watched GPS is heard but holds its position: nothing to judge, and no gap for a restart to tell of. */
  heard(c: StepClock): void {
    this.settle(c);
    if (!this.armed) return;
    this.endSilence(c);
    this.keepNow(c);
  }

  /** Tells of a time in which nothing could be judged. A pause of the host is told when that ends. */
  private endSilence(c: StepClock): void {
    const silentMs = c.m - this.heardM;
    this.heardM = c.m;
    if (silentMs > STALL_MS && this.pausedAt === null && this.now.alarmOn) {
      this.tell({ type: "gap", action: "resume", from: c.t - silentMs, to: c.t });
    }
  }

  private rejects(c: StepClock, { lat, lon, source, accuracy }: DragFix, fixTime: number): boolean {
    const ageMs = c.t - fixTime;
    const isStale = ageMs > MAX_FIX_AGE_MS;
    if (validLatLon(lat, lon) && !isStale && ageMs >= -MAX_FIX_FUTURE_MS) return false;
    this.tell({
      type: "fix-rejected",
      reason: validLatLon(lat, lon) ? (isStale ? "stale" : "future") : "invalid",
      ...(source !== undefined && { source }),
      ...{ fixTime, receiveTime: c.t, ageMs, accuracy: accuracy ?? null },
    });
    return true;
  }

  private extendTrack(point: LatLon): void {
    const last = this.now.track.at(-1);
    if (last && distanceM({ lon: last[0], lat: last[1] }, point) <= TRACK_STEP_M) return;
    this.set({ track: [...this.now.track, [point.lon, point.lat] as const].slice(-TRACK_MAX) });
    this.trackPushes += 1;
  }

  /** It was given for another boat's place. */
  forgetSilence(): void {
    this.set({ silenced: null });
  }

  // ---- the judgement

  private evaluate(c: StepClock): void {
    if (!this.armed) return;
    const { distance, radius, alarmOn } = this.now;
    const isOutside = distance > radius;
    if (!alarmOn) {
      this.gateRing(c, isOutside);
      return;
    }
    if (this.alarmStart && c.m - this.alarmStart.alarmAtM > DRAG_CONFIRM_MS) this.alarmStart = null;
    this.followHold(c);
    if (isOutside) this.judgeOutside(c);
    else this.judgeInside(c);
  }

  private judgeOutside(c: StepClock): void {
    const { distance, radius, dragging, silenced } = this.now;
    if (silenced && distance <= silenced.distance + dragHoldMargin(radius, this.accuracy)) {
      this.endRun();
      this.leftRing = true;
      this.side = "outside";
      return;
    }
    if (this.run === null) {
      this.side = "outside";
      this.tellSide("outside", DRAG_CONFIRM_MS);
    }
    this.run ??= { m: c.m, t: c.t };
    if (dragging) {
      this.standDown(c);
      return;
    }
    const leftMs = this.run.m + DRAG_CONFIRM_MS - c.m;
    if (leftMs < 0) this.startAlarm(c);
    else if (this.confirmAtM === null) {
      this.tellSide("outside", leftMs);
      this.confirmAtM = c.m + leftMs + 1;
    }
  }

  private judgeInside(c: StepClock): void {
    this.endAlarmStart(c);
    if (this.now.dragging && this.run) this.ended = { from: this.run, to: { t: c.t, m: c.m } };
    this.endRun();
    this.leftRing = false;
    if (this.now.dragging) {
      this.stopSiren();
      this.tellAlarm("stop", "back-inside");
    }
    if (this.side !== "inside") {
      this.side = "inside";
      this.tellSide("inside");
    }
  }

  /** With the alarm off nothing sounds, but the depth alarms still ask whether the boat lies in her circle. */
  private gateRing(c: StepClock, isOutside: boolean): void {
    if (!isOutside) {
      this.endRun();
      this.leftRing = false;
      return;
    }
    if (this.leftRing) return;
    this.run ??= { m: c.m, t: c.t };
    const confirmedM = this.run.m + DRAG_CONFIRM_MS;
    if (c.m > confirmedM) {
      this.confirmAtM = null;
      this.leftRing = true;
      this.keep(c);
    } else this.confirmAtM ??= confirmedM + 1;
  }

  private endRun(): void {
    this.run = null;
    this.confirmAtM = null;
  }

  // ---- the siren

  private startAlarm(c: StepClock): void {
    const { distance, radius, silenced } = this.now;
    this.confirmAtM = null;
    this.set({ dragging: true, silenced: null });
    this.leftRing = true;
    this.soundingSinceM = c.m;
    this.alarmStart = { alarmAtM: c.m, alarmAt: c.t, distance, radius, accuracy: this.accuracy };
    this.armStandDown(c);
    this.tellAlarm("start", silenced ? "drifted-further" : "outside-confirmed");
    this.keep(c);
  }

  private stopSiren(): void {
    this.set({ dragging: false });
    this.standDownAtM = null;
  }

  private armStandDown({ m }: StepClock): void {
    this.standDownAtM = Math.max(m, this.soundingSinceM + DRAG_SOUND_MS) + 1;
  }

  /** Time in which nobody could hear the siren is no sounding. */
  setAudible(c: StepClock, on: boolean): void {
    this.settle(c);
    if (on === this.isAudible) return;
    this.isAudible = on;
    if (this.now.dragging) this.soundAnew(c);
  }

  private soundAnew(c: StepClock): void {
    this.soundingSinceM = c.m;
    this.armStandDown(c);
    this.keep(c);
  }

  private standDown(c: StepClock): void {
    if (!this.isAudible) {
      this.soundAnew(c);
      return;
    }
    if (c.m - this.soundingSinceM < DRAG_SOUND_MS) return;
    const holdDistance = this.holdEpisode(c, 0, true);
    this.tellAlarm("stand-down", "sounded-2-min", { holdDistance });
  }

  /** Says that an alarm was over almost as soon as it began. */
  private endAlarmStart(c: StepClock): void {
    const start = this.alarmStart;
    this.alarmStart = null;
    const backInsideMs = start ? c.m - start.alarmAtM : -1;
    if (start === null || backInsideMs < 0 || backInsideMs > DRAG_CONFIRM_MS) return;
    const { distance, radius, accuracy, alarmAt } = start;
    const inside = { insideDistance: this.now.distance, insideAccuracy: this.accuracy };
    this.tell({
      type: "brief-excursion",
      ...{ distance, radius, accuracy, alarmAt, backInsideAt: c.t, backInsideMs, ...inside },
    });
  }

  // ---- Silence

  /**
   * A Silence pressed here, or on a crew device. Answers the hold that stands then, for the crew to take over.
   * `pressedM`: a core that runs behind hears of it later.
   */
  acknowledge(c: StepClock, crew?: HeardSilence, pressedM = c.m): { readonly distance: number } | null {
    this.settle(c);
    if (crew && this.isForAnotherEpisode(c, crew)) return null;
    const { silenced, dragging, alarmOn, distance } = this.now;
    if (silenced && !silenced.stoodDown) return null;
    const crewDistance = isDistance(crew?.distance) ? crew.distance : null;
    const isCrew = crewDistance !== null;
    const isMeant = dragging || this.endedWithin(pressedM, isCrew ? HOLD_INSIDE_MS : DRAG_CONFIRM_MS) !== null;
    const isOutsideHere = this.leftRing || this.run !== null;
    if (this.armed && alarmOn && !silenced && (isMeant || (isCrew && isOutsideHere))) {
      const hullM = isDistance(crew?.hull) ? crew.hull : 0;
      this.holdEpisode(c, crewDistance === null ? 0 : Math.min(crewDistance, distance + hullM), false);
    }
    const held = this.now.silenced;
    this.tellAlarm("stop", "silenced", {
      ...(held && { holdDistance: held.distance }),
      ...(crewDistance !== null && { crewDistance }),
    });
    return held && { distance: held.distance };
  }

  private isForAnotherEpisode(c: StepClock, { at, late }: HeardSilence): boolean {
    const isTimed = isFiniteNumber(at);
    const { dragging } = this.now;
    const run = (dragging ? null : this.endedWithin(c.m, HOLD_INSIDE_MS)) ?? this.run;
    if (isTimed && run && c.t - at > sinceMs(run, c) - SILENCE_EPISODE_MARGIN_MS) return true;
    return late === true && !(dragging && this.run && isTimed);
  }

  /** At the circle's edge a siren ends and begins by turns: a Silence that comes a little later is meant for it. */
  private endedWithin(m: number, ms: number): BothClocks | null {
    return this.ended && m - this.ended.to.m < ms ? this.ended.from : null;
  }

  /** Answers the distance at which the drag is held. */
  private holdEpisode(c: StepClock, crew: number, stoodDown: boolean): number {
    this.stopSiren();
    this.leftRing = this.now.distance > this.now.radius;
    this.endRun();
    const recent = this.recent.filter(({ m }) => Math.abs(c.m - m) <= DRAG_CONFIRM_MS);
    const own = Math.min(this.now.distance, ...recent.map((judged) => judged.distance));
    this.hold = { own, crew, atM: c.m };
    this.nearer = nearerSpans();
    const distance = Math.max(own, crew);
    this.set({ silenced: { distance, at: c.t, ...(stoodDown && { stoodDown }) } });
    this.keep(c);
    return distance;
  }

  /** For a moment after the press a hold still comes down to the least distance judged. */
  private noteDistance({ m }: StepClock, distance: number): void {
    this.recent = [...this.recent.filter((judged) => Math.abs(m - judged.m) <= DRAG_CONFIRM_MS), { m, distance }];
    const { silenced } = this.now;
    const { own, crew, atM } = this.hold;
    const isSettling = m >= atM && m - atM < DRAG_CONFIRM_MS;
    if (!silenced || !isSettling || distance >= own) return;
    this.hold = { own: distance, crew, atM };
    this.set({ silenced: { ...silenced, distance: Math.max(distance, crew) } });
  }

  /**
   * Ends the hold of a boat that is back, and brings that of one that has come much nearer to where she lies now: a drag
   * from there is a new one.
   */
  private followHold(c: StepClock): void {
    const { silenced, radius, distance } = this.now;
    if (!silenced) return;
    const { left, rested, inside } = this.nearer;
    const isWellInside = inside.take(c.m, distance, wellInsideM(radius, this.accuracy)) !== null;
    const nearer =
      left.take(c.m, distance, silenced.distance - HOLD_LEFT_MARGINS * dragHoldMargin(radius, this.accuracy)) ??
      rested.take(c.m, distance, Math.max(silenced.distance, radius) - dragHoldMargin(radius));
    // From where she rests now it would hold nothing.
    const isBack = isWellInside || (nearer !== null && nearer + dragHoldMargin(radius) <= radius);
    if (!isBack && nearer === null) return;
    if (nearer !== null) {
      this.hold = { ...this.hold, own: nearer, crew: 0 };
      this.nearer = { ...nearerSpans(), inside };
    }
    this.set({ silenced: isBack || nearer === null ? null : { ...silenced, distance: nearer } });
    this.keep(c);
  }

  // ---- gaps

  /** The host stops observing the boat. */
  pause(c: StepClock): void {
    this.settle(c);
    if (!this.armed || this.pausedAt !== null) return;
    this.pausedAt = c.t;
    this.keep(c);
    this.tell({ type: "gap", action: "pause", from: c.t });
  }

  /** The host observes her again. Nothing in the gap counts as time outside the circle. */
  resume(c: StepClock): { readonly from: number; readonly to: number } | null {
    this.settle(c);
    return this.endPause(c);
  }

  private endPause(c: StepClock): { readonly from: number; readonly to: number } | null {
    if (this.pausedAt === null) return null;
    const from = Math.min(this.pausedAt, c.t);
    this.pausedAt = null;
    this.heardM = c.m;
    this.keep(c);
    if (!this.armed) return null;
    this.gapSince = Math.min(from, this.gapSince ?? from);
    if (!this.now.dragging) this.endRun();
    if (this.now.alarmOn) this.tell({ type: "gap", action: "resume", from, to: c.t });
    return { from, to: c.t };
  }

  // ---- time

  private settle(c: StepClock): void {
    const ranAt = this.wall;
    this.wall = c.t;
    this.bootM ??= Math.floor(c.m);
    // After the wall clock was set back a gap would stay open until the clock had passed its start again.
    if (this.gapSince !== null) this.gapSince = Math.min(this.gapSince, c.t);
    if (this.loaded) {
      this.loaded = false;
      this.bringToClock(c, ranAt);
    }
    // Nobody heard a device that slept, or no core ran, by whichever clock.
    const missedMs = this.lastM === null ? 0 : c.m - this.lastM;
    if (this.now.dragging && (missedMs < 0 || missedMs > SLEPT_MS)) this.soundAnew(c);
    this.lastM = c.m;
    this.runDue(c);
  }

  /** Puts the times of a loaded record on this run's clocks. */
  private bringToClock(c: StepClock, ranAt: number): void {
    this.heardM = c.m;
    const { anchor, silenced, dragging } = this.now;
    if (anchor && !isFiniteNumber(anchor.time)) this.set({ anchor: { ...anchor, time: c.t } });
    this.soundingSinceM = Math.min(this.soundingSinceM, c.m);
    this.hold.atM = Math.min(this.hold.atM, c.m);
    if (this.alarmStart) {
      const { alarmAt } = this.alarmStart;
      const alarmAtM = c.m - Math.max(0, c.t - alarmAt);
      this.alarmStart = { ...this.alarmStart, alarmAtM, alarmAt: Math.min(alarmAt, c.t) };
    }
    if (silenced) this.set({ silenced: { ...silenced, at: Math.min(silenced.at, c.t) } });
    if (this.ended) this.ended = { from: onClock(c, this.ended.from), to: onClock(c, this.ended.to) };
    if (dragging) {
      this.armStandDown(c);
      // Confirmed before, however long the siren now sounds anew: a Silence pressed meanwhile is meant for it.
      const agoMs = c.m - this.soundingSinceM + DRAG_CONFIRM_MS;
      this.run = { m: c.m - agoMs, t: c.t - agoMs };
      // The monotonic clock of a device that was started anew may stand where it stood.
      if (c.t - ranAt > SLEPT_MS) this.soundAnew(c);
    }
    this.endPause(c);
  }

  private runDue(c: StepClock): void {
    for (let due = this.due(); due !== null && due <= c.m; due = this.due()) {
      const { confirmAtM, standDownAtM } = this;
      if (confirmAtM !== null && (standDownAtM === null || confirmAtM <= standDownAtM)) {
        this.confirmAtM = null;
        this.evaluate(c);
      } else {
        this.standDownAtM = null;
        if (this.now.dragging) this.standDown(c);
      }
    }
  }

  // ---- what is told and kept

  private set(changes: Partial<DragState>): void {
    this.now = { ...this.now, ...changes };
  }

  private tell(event: DragEvent): void {
    this.events.tell(event, this.boot, this.wall);
  }

  private tellAnchor(
    action: AnchorEvent["action"],
    reason: AnchorEvent["reason"],
    fields?: { readonly radius: number } | { readonly source: AnchorSource },
  ): void {
    this.tell({ type: "anchor", action, reason, ...fields, ...this.circle() });
  }

  private tellAlarm(
    action: AlarmEvent["action"],
    reason: AlarmEvent["reason"],
    fields?: { readonly holdDistance?: number; readonly crewDistance?: number },
  ): void {
    const { distance, radius } = this.now;
    this.tell({ type: "alarm", action, reason, distance, radius, ...fields });
  }

  private tellSide(action: "inside" | "outside", confirmMs?: number): void {
    const { distance, radius } = this.now;
    const confirm = confirmMs === undefined ? null : { confirmMs };
    this.tell({ type: "judge", action, distance, radius, accuracy: this.accuracy, ...confirm });
  }

  private circle(): { readonly snapshot: CircleSnapshot } | null {
    const { anchor, radius, source, alarmOn } = this.now;
    if (anchor === null) return null;
    return { snapshot: { anchor, radius, source, ...(!alarmOn && { alarmOff: true }), savedAt: this.wall } };
  }

  takeEvents(): readonly DragEvent[] {
    return this.events.take();
  }

  /** Drops the event rows that the page has seen. */
  ackEvents(seen: unknown): boolean {
    const dropped = this.events.acknowledge(seen);
    if (dropped) this.dirty = true;
    return dropped;
  }

  private keepNow(c: StepClock): void {
    if (c.m - this.savedM >= SAVE_EVERY_MS) this.keep(c);
  }

  private keep(c: StepClock): void {
    this.savedM = c.m;
    this.seenAt = c.t;
    this.dirty = true;
  }

  /** Whether something changed since the last call that a restart must know. */
  takeDirty(): boolean {
    const { dirty } = this;
    this.dirty = false;
    return dirty;
  }

  private load(record: RestoredDrag): void {
    this.now = record.state;
    this.leftRing = record.leftRing;
    this.soundingSinceM = record.soundingSinceM;
    this.lastM = record.savedM;
    this.wall = record.savedAt ?? this.wall;
    this.hold = { own: record.state.silenced?.distance ?? 0, crew: 0, atM: record.holdAtM };
    this.alarmStart = record.alarmStart;
    this.ended = record.ended;
    this.pausedAt = record.gapFrom;
    this.seenAt = record.seenAt;
    this.events.lastSeq = record.eventSeq;
    this.events.rows = record.events;
    this.loaded = true;
  }

  snapshot(): DragSnapshot {
    const { anchor, radius, source, alarmOn, track, distance, judgedFix, maxDistance, dragging, silenced } = this.now;
    const { events } = this;
    return {
      ...{ anchor, radius, source },
      ...(!alarmOn && { alarmOff: true }),
      ...{ track, distance },
      ...(anchor && judgedFix && { judgedFix }),
      maxDistance,
      ...(dragging && { dragging, soundingSinceM: this.soundingSinceM }),
      ...(dragging && this.lastM !== null && { savedM: this.lastM, savedAt: this.wall }),
      ...(this.leftRing && { leftRing: true }),
      ...(this.pausedAt !== null && { pausedAt: this.pausedAt }),
      seenAt: this.seenAt,
      ...(silenced && { silenced, holdAtM: this.hold.atM }),
      ...(this.alarmStart && { briefExcursion: this.alarmStart }),
      ...(this.ended && { ended: this.ended }),
      eventSeq: events.lastSeq,
      ...(events.rows.length > 0 && { events: events.rows }),
    };
  }
}

const nearerSpans = () => ({
  left: new NearerSpan(DRAG_CONFIRM_MS),
  rested: new NearerSpan(HOLD_RESTED_MS),
  inside: new NearerSpan(HOLD_INSIDE_MS),
});

/** By how long ago it was: the monotonic clock may be another. */
function onClock({ t, m }: StepClock, then: BothClocks): BothClocks {
  const agoMs = Math.max(0, t - then.t);
  return { t: t - agoMs, m: m - agoMs };
}

const isDistance = (value: unknown): value is number => isFiniteNumber(value) && value >= 0;
