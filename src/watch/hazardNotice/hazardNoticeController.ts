// Which hazards are told to the crew, and when: each once when it comes into the way, one at a time.
import type { ChartedHazard } from "../../data/features/chartedHazards.ts";
import { courseOf } from "../../hazards/courseBand.ts";
import {
  evaluateHazardNotice,
  type HazardMode,
  type HazardMotion,
  type HazardNotice,
  type HazardNoticeBasics,
  inWay,
  noticeFor,
} from "../../hazards/hazardJudgement.ts";
import { hazardNoticeId, hazardNoticeParts } from "../../hazards/hazardParts.ts";
import { type HazardBoat, hazardMattersForBoat } from "../../hazards/hazardRelevance.ts";
import { fromFix, type HazardFix } from "../../hazards/hazardShape.ts";
import { BoatWay } from "./boatWay.ts";

/** The least time between two notices; the collision watch keeps the same. */
export const HAZARD_NOTICE_COOLDOWN_MS = 4_000;
/** So long out of the way without a break, a hazard is let go. */
const HAZARD_NOTICE_CLEAR_MS = 10_000;

export type HazardNoticeEvent =
  /** Came into the way. "anchored" and "still" are latched without being told. */
  | { readonly type: "latch"; readonly reason: HazardMode | "anchored" | "still"; readonly notice: HazardNotice }
  /** Out of the way for long enough. */
  | { readonly type: "unlatch"; readonly reason: "left"; readonly notice: HazardNoticeBasics }
  /** Told now. */
  | { readonly type: "notice"; readonly reason: HazardMode; readonly notice: HazardNotice };

interface HazardLatch {
  /** The newest record of that identity. */
  hazard: ChartedHazard;
  readonly radiusM: number;
  readonly mode: HazardMode | "anchored";
  /** When it came into the way. */
  readonly since: number;
  /** Told, or latched without telling; false while its notice waits. */
  notified: boolean;
  /** Since when it has been out of the way without a break. */
  clearSinceMs: number | null;
  /** It came into the way outright: a line or an area seen only beside the course is told again when the course crosses it. */
  crossing: boolean;
}

/** One fix as the steps of an update see it. */
interface Update {
  readonly parts: ReadonlyMap<string, ChartedHazard>;
  readonly fix: HazardFix;
  readonly boat: HazardBoat;
  readonly motion: HazardMotion;
  readonly isUnderway: boolean;
  readonly lyingStill: boolean;
  readonly now: number;
  readonly events: HazardNoticeEvent[];
}

/** Times are monotonic ms. */
export class HazardNoticeController {
  /** What the last fix was judged on. */
  lastMotion: HazardMotion = { speedMps: null, headingDeg: null, anchored: false };
  /** By the part's identity, in the order in which they were made. */
  private readonly latches = new Map<string, HazardLatch>();
  /** Waiting to be told, the oldest first. */
  private readonly pending = new Map<string, HazardNotice>();
  private nextNoticeAtMs = 0;
  private way = new BoatWay();
  private anchored = false;
  /** From the end of the anchor watch until the boat makes way or lies still. */
  private leaving = false;
  private split: { readonly hazards: readonly ChartedHazard[]; readonly parts: ReadonlyMap<string, ChartedHazard> } = {
    hazards: [],
    parts: new Map(),
  };

  /** Takes a new fix. */
  update(
    hazards: readonly ChartedHazard[],
    fix: HazardFix,
    boat: HazardBoat,
    motion: HazardMotion,
    now: number,
  ): HazardNoticeEvent[] {
    if (this.anchored && !motion.anchored) {
      this.latches.clear();
      this.pending.clear();
      this.leaving = true;
    }
    this.anchored = motion.anchored;
    const isUnderway = motion.underway ?? courseOf(motion) !== null;
    const { makingWay, lyingStill, leftAt } = this.way.judge(isUnderway, fix, now);
    if (leftAt !== null) this.forgetBefore(leftAt);
    if (makingWay || lyingStill) this.leaving = false;
    this.lastMotion = this.judgedMotion(motion, isUnderway, makingWay, now);

    const events: HazardNoticeEvent[] = [];
    const parts = this.partsOf(hazards);
    const update = { parts, fix, boat, motion: this.lastMotion, isUnderway, lyingStill, now, events };
    for (const [id, latch] of this.latches) if (latch.notified) this.followLatch(id, latch, update);
    for (const [id, hazard] of parts) if (!this.latches.has(id)) this.meet(id, hazard, update);
    this.dropPassed(update);
    this.emitDue(now, events);
    return events;
  }

  /** Without a new fix: tells the oldest notice when it is due. */
  flush(now: number): HazardNoticeEvent[] {
    const events: HazardNoticeEvent[] = [];
    this.emitDue(now, events);
    return events;
  }

  /** How long until the next waiting notice may be told; null when none waits. */
  dueIn(now: number): number | null {
    return this.pending.size === 0 ? null : Math.max(0, this.nextAt(now) - now);
  }

  nextAt(now: number): number {
    // Further ahead than one cool-down, the clock went back.
    if (this.nextNoticeAtMs > now + HAZARD_NOTICE_COOLDOWN_MS) this.nextNoticeAtMs = now;
    return this.nextNoticeAtMs;
  }

  clear(): void {
    this.latches.clear();
    this.pending.clear();
    this.nextNoticeAtMs = 0;
    this.way = new BoatWay();
    this.leaving = false;
  }

  /** What was told when she came is told again when she leaves after a night. */
  private forgetBefore(ms: number): void {
    for (const [id, { notified, since }] of this.latches) if (notified && since < ms) this.latches.delete(id);
  }

  private judgedMotion(motion: HazardMotion, isUnderway: boolean, makingWay: boolean, now: number): HazardMotion {
    if (makingWay) return { ...motion, makingWay, ...this.way.follow(motion.headingDeg, now) };
    this.way.forgetCourses();
    return { ...motion, makingWay, headingDeg: isUnderway ? motion.headingDeg : null };
  }

  /** The same map while the list is the same. */
  private partsOf(hazards: readonly ChartedHazard[]): ReadonlyMap<string, ChartedHazard> {
    if (hazards !== this.split.hazards) {
      const parts = new Map(hazards.flatMap(hazardNoticeParts).map((part) => [hazardNoticeId(part), part]));
      this.split = { hazards, parts };
    }
    return this.split.parts;
  }

  /** Lets go of what was told and left behind, and tells again what the course now crosses. */
  private followLatch(id: string, latch: HazardLatch, { parts, fix, boat, motion, now, events }: Update): void {
    if (motion.anchored || !motion.makingWay) {
      latch.clearSinceMs = null;
      return;
    }
    latch.hazard = parts.get(id) ?? latch.hazard;
    const { hazard, radiusM } = latch;
    if (!latch.crossing) {
      const notice = evaluateHazardNotice(hazard, fix, boat, motion);
      if (notice?.crossing && !notice.inArea) {
        latch.notified = false;
        latch.clearSinceMs = null;
        latch.crossing = true;
        this.pending.set(id, notice);
        events.push({ type: "latch", reason: "projected", notice });
        return;
      }
    }
    if (inWay(hazard, radiusM, fix, motion)) {
      latch.clearSinceMs = null;
      return;
    }
    if (latch.clearSinceMs === null || latch.clearSinceMs > now) latch.clearSinceMs = now;
    if (now - latch.clearSinceMs < HAZARD_NOTICE_CLEAR_MS) return;
    this.latches.delete(id);
    const { distanceM, bearingDeg } = fromFix(fix, hazard);
    const notice = noticeFor(hazard, latch, distanceM, bearingDeg, motion.headingDeg);
    events.push({ type: "unlatch", reason: "left", notice });
  }

  /** Latches a hazard that came into the way, and queues its notice unless it is to stay untold. */
  private meet(id: string, hazard: ChartedHazard, update: Update): void {
    const { fix, boat, motion, events } = update;
    if (!hazardMattersForBoat(hazard, boat)) return;
    const notice = evaluateHazardNotice(hazard, fix, boat, motion);
    if (!notice) return;
    const reason = this.reasonFor(notice, update);
    if (reason === null) return;
    const isTold = reason === notice.mode;
    this.latches.set(id, {
      hazard,
      radiusM: notice.radiusM,
      mode: reason === "anchored" ? reason : notice.mode,
      since: update.now,
      notified: !isTold,
      clearSinceMs: null,
      crossing: !hazard.geometry || notice.inside || notice.headsInto,
    });
    if (isTold) this.pending.set(id, notice);
    events.push({ type: "latch", reason, notice });
  }

  /** Null: not to be latched yet. */
  private reasonFor(
    notice: HazardNotice,
    { motion, isUnderway, lyingStill }: Update,
  ): HazardMode | "anchored" | "still" | null {
    if (motion.anchored) return "anchored";
    const isLeavingBy = isUnderway && this.leaving && !notice.inArea;
    if (notice.hazard.geometry && notice.inside && !motion.makingWay && !isLeavingBy)
      return lyingStill ? "still" : null;
    return notice.mode;
  }

  /** Waiting notices of hazards that the boat has left behind are never told. */
  private dropPassed({ fix, motion }: Update): void {
    for (const id of [...this.pending.keys()].reverse()) {
      const latch = this.latches.get(id);
      if (latch && inWay(latch.hazard, latch.radiusM, fix, motion)) continue;
      this.pending.delete(id);
      if (!latch) continue;
      if (courseOf(motion)) latch.notified = true;
      else this.latches.delete(id);
    }
  }

  private emitDue(now: number, events: HazardNoticeEvent[]): void {
    const [oldest] = this.pending;
    if (!oldest || now < this.nextAt(now)) return;
    const [id, notice] = oldest;
    this.pending.delete(id);
    const latch = this.latches.get(id);
    if (latch) latch.notified = true;
    this.nextNoticeAtMs = now + HAZARD_NOTICE_COOLDOWN_MS;
    events.push({ type: "notice", reason: notice.mode, notice });
  }
}
