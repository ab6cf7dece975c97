// Keeps every shown vessel under judgement: her track, whether she is red, and the encounter that the crew is told of once.
import { aisShown, type ShownAisTarget } from "../../data/ais/aisShown.ts";
import type { AisSnapshot, AisTarget } from "../../data/ais/aisTarget.ts";
import { HAZARD_NOTICE_COOLDOWN_MS } from "../hazardNotice/hazardNoticeController.ts";
import {
  assess,
  type CollisionAssessment,
  emptyAssessment,
  isRed,
  type OwnState,
} from "./judge/collisionAssessment.ts";
import { kindOf } from "./judge/vesselKind.ts";
import {
  copyTrack,
  foldReport,
  type Innovation,
  innovation,
  predict,
  startTrack,
  type TargetTrack,
} from "./judge/vesselTrack.ts";

/** One fresh report may err: an encounter is told after two that count, and ends after two that do not. */
const HITS = 2;
const QUIET = 2;

export interface JudgedVessel {
  readonly target: AisTarget;
  readonly a: CollisionAssessment;
}

interface Judgement {
  readonly track: TargetTrack;
  target: AisTarget;
  a: CollisionAssessment;
  red: boolean;
  /** On a collision course. */
  course: boolean;
  /** Fresh reports in a row that counted. */
  hits: number;
  /** `quiet`: fresh reports in a row that did not count. */
  encounter: { alerted: boolean; quiet: number } | null;
}

const isMarked = ({ red, course }: Judgement) => red || course;

export class CollisionWatch {
  /** For calibrating: hears how far each new report lay from where the vessel was expected. */
  onReport: ((target: AisTarget, off: Innovation) => void) | null = null;
  /** By MMSI, in the order in which the vessels were first judged. */
  private readonly judged = new Map<number, Judgement>();
  private lastChimeMs = Number.NEGATIVE_INFINITY;

  /** Judges the picture at a monotonic time. Answers the vessel to alert now, if there is one. */
  update(picture: AisSnapshot | null, own: OwnState | null, nowMs: number): JudgedVessel[] {
    const shown = picture ? aisShown(picture, nowMs) : [];
    const seen = new Set<number>();
    for (const vessel of shown) {
      seen.add(vessel.target.mmsi);
      this.judge(vessel, own, nowMs);
    }
    for (const mmsi of this.judged.keys()) if (!seen.has(mmsi)) this.judged.delete(mmsi);
    return own?.underWay ? this.alert(nowMs) : [];
  }

  private judge({ target, ageS }: ShownAisTarget, own: OwnState | null, nowMs: number): void {
    const { source, t, lat, lon, mmsi } = target;
    const tMs = nowMs - ageS * 1000;
    const key = `${source}:${t}:${lat}:${lon}`;
    let judgement = this.judged.get(mmsi);
    let isFresh = false;
    if (!judgement) {
      const track = startTrack(target, tMs, key);
      const a = emptyAssessment(target);
      judgement = { track, target, a, red: false, course: false, hits: 0, encounter: null };
      this.judged.set(mmsi, judgement);
      isFresh = true;
    } else if (key !== judgement.track.key && tMs > judgement.track.tMs) {
      this.onReport?.(target, innovation(judgement.track, target, tMs));
      foldReport(judgement.track, target, tMs, key);
      isFresh = true;
    }
    judgement.target = target;
    judgement.a = own ? assessNow(judgement.track, target, own, nowMs) : emptyAssessment(target);
    judgement.red = isRed(judgement.a, judgement.red);
    judgement.course = judgement.course ? judgement.a.courseHeld : judgement.a.course;
    if (isFresh) followEncounter(judgement);
  }

  private alert(nowMs: number): JudgedVessel[] {
    if (nowMs - this.lastChimeMs < HAZARD_NOTICE_COOLDOWN_MS) return [];
    const due = [...this.judged.values()].filter(
      ({ hits, encounter }) => hits >= HITS && encounter !== null && !encounter.alerted,
    );
    const worst = highestScore(due);
    if (!worst?.encounter) return [];
    worst.encounter.alerted = true;
    this.lastChimeMs = nowMs;
    return [{ target: worst.target, a: worst.a }];
  }

  judging(): number[] {
    return [...this.judged.keys()];
  }

  /** The red vessels and those on a collision course; `top`: drawn above the others. */
  reds(): Map<number, { readonly top: boolean }> {
    const reds = new Map<number, { readonly top: boolean }>();
    for (const [mmsi, judgement] of this.judged) {
      if (isMarked(judgement)) reds.set(mmsi, { top: judgement.a.kind !== "small" });
    }
    return reds;
  }

  /** The worst vessel of those that the crew was told of. */
  named(): JudgedVessel | null {
    const worst = highestScore([...this.judged.values()].filter(({ encounter }) => encounter?.alerted));
    return worst ? { target: worst.target, a: worst.a } : null;
  }

  assessment(mmsi: number): (CollisionAssessment & { readonly red: boolean; readonly alerted: boolean }) | null {
    const judgement = this.judged.get(mmsi);
    if (!judgement) return null;
    return { red: isMarked(judgement), alerted: judgement.encounter?.alerted === true, ...judgement.a };
  }

  tracks(): TargetTrack[] {
    return [...this.judged.values()].map(({ track }) => track);
  }

  clear(): void {
    this.judged.clear();
  }
}

function assessNow(track: TargetTrack, target: AisTarget, own: OwnState, nowMs: number): CollisionAssessment {
  const ageS = (nowMs - track.tMs) / 1000;
  const now = copyTrack(track);
  predict(now, ageS, kindOf(target));
  return assess(now, target, own, ageS);
}

/** Takes a fresh report into the encounter. */
function followEncounter(judgement: Judgement): void {
  const { counts } = judgement.a;
  judgement.hits = counts ? judgement.hits + 1 : 0;
  if (judgement.encounter) {
    judgement.encounter.quiet = counts ? 0 : judgement.encounter.quiet + 1;
    if (judgement.encounter.quiet >= QUIET) judgement.encounter = null;
  } else if (counts) {
    judgement.encounter = { alerted: false, quiet: 0 };
  }
}

/** Of equal ones the first. */
function highestScore(judgements: readonly Judgement[]): Judgement | undefined {
  return judgements.reduce<Judgement | undefined>(
    (worst, one) => (worst && worst.a.score >= one.a.score ? worst : one),
    undefined,
  );
}
