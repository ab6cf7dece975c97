// Keeps every shown vessel under judgement: her track, whether she is red, and the encounter that the crew is told of once.
import { aisOwnMmsis, aisShown, type ShownAisTarget } from "../../data/ais/aisShown.ts";
import { AIS_GONE_S, AIS_MAX_TARGETS, type AisSnapshot, type AisTarget } from "../../data/ais/aisTarget.ts";
import { HAZARD_NOTICE_COOLDOWN_MS } from "../hazardNotice/hazardNoticeController.ts";
import {
  assess,
  type CollisionAssessment,
  emptyAssessment,
  isRed,
  type OwnState,
} from "./judge/collisionAssessment.ts";
import { echoReports, isOwnEcho } from "./judge/ownEcho.ts";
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
/** The most vessels judged, with those that a full picture leaves out. */
const JUDGED_MAX = 4 * AIS_MAX_TARGETS;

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
  /** Reports in a row that the own boat could have sent. */
  echoes: number;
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
      this.report(vessel, own, nowMs);
    }
    // A full picture leaves out vessels that are there. The own boat may have had a place in it.
    const isFull = picture !== null && picture.targets.length + picture.own.length >= AIS_MAX_TARGETS;
    const left = isFull ? aisOwnMmsis(picture, nowMs) : null;
    for (const [mmsi, judgement] of this.judged) {
      if (seen.has(mmsi)) continue;
      const isThere = left !== null && !left.has(mmsi) && nowMs - judgement.track.tMs < AIS_GONE_S * 1000;
      if (isThere) assessNow(judgement, own, nowMs);
      else this.judged.delete(mmsi);
    }
    this.dropSurplus(seen);
    return own?.underWay ? this.alert(nowMs) : [];
  }

  /** Those that come close stay longest, then those heard last. */
  private dropSurplus(shown: ReadonlySet<number>): void {
    const surplus = this.judged.size - JUDGED_MAX;
    if (surplus <= 0) return;
    const others = [...this.judged].filter(([mmsi]) => !shown.has(mmsi));
    others.sort(([, a], [, b]) => a.hits - b.hits || a.track.tMs - b.track.tMs);
    for (const [mmsi] of others.slice(0, surplus)) this.judged.delete(mmsi);
  }

  private report({ target, ageS }: ShownAisTarget, own: OwnState | null, nowMs: number): void {
    const { source, t, lat, lon, mmsi } = target;
    const tMs = nowMs - ageS * 1000;
    const key = `${source}:${t}:${lat}:${lon}`;
    let judgement = this.judged.get(mmsi);
    let isFresh = false;
    if (!judgement) {
      const track = startTrack(target, tMs, key);
      const a = emptyAssessment(target);
      judgement = { track, target, a, red: false, course: false, hits: 0, echoes: 0, encounter: null };
      this.judged.set(mmsi, judgement);
      isFresh = true;
    } else if (key !== judgement.track.key && tMs > judgement.track.tMs) {
      this.onReport?.(target, innovation(judgement.track, target, tMs));
      foldReport(judgement.track, target, tMs, key);
      isFresh = true;
    }
    judgement.target = target;
    if (isFresh && own) judgement.echoes = echoReports(judgement.echoes, trackNow(judgement, nowMs), target, own);
    assessNow(judgement, own, nowMs);
    // A report that could not be judged says nothing of the encounter.
    if (isFresh && own) followEncounter(judgement);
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

function assessNow(judgement: Judgement, own: OwnState | null, nowMs: number): void {
  const { track, target, echoes } = judgement;
  const isJudged = own !== null && !isOwnEcho(echoes);
  judgement.a = isJudged
    ? assess(trackNow(judgement, nowMs), target, own, (nowMs - track.tMs) / 1000)
    : emptyAssessment(target);
  judgement.red = isRed(judgement.a, judgement.red);
  judgement.course = judgement.course ? judgement.a.courseHeld : judgement.a.course;
}

function trackNow({ track, target }: Judgement, nowMs: number): TargetTrack {
  const now = copyTrack(track);
  predict(now, (nowMs - track.tMs) / 1000, kindOf(target));
  return now;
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
