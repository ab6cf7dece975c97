// The watch core's part that judges the AIS vessels while the page shows them: it joins what was heard, paces the judge,
// and tells of the vessel that comes too close.

import { mergeAisSnapshots } from "../../data/ais/aisMerge.ts";
import type { AisSnapshot, AisTarget } from "../../data/ais/aisTarget.ts";
import { type LatLon, offsetMetres, wrapLon } from "../../geo.ts";
import { hullBeamM } from "../../hullBeam.ts";
import { isRecord } from "../../json.ts";
import type { ClockReading } from "../../nmea/reading.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import { positionSigmaM } from "../../position/boatGpsFix.ts";
import type { BoatPosition } from "../../position/boatPosition.ts";
import type { Velocity } from "../../position/velocityFilter.ts";
import { GPS_TIMEOUT_MS } from "../../time/freshness.ts";
import { crewAisSnapshots } from "../ais/crewAisSnapshots.ts";
import type { StepClock } from "../context.ts";
import type { MemberAisView } from "../crew/crewView.ts";
import type { CoreCommand } from "../input.ts";
import { noticeRequest } from "../present/alarmSound.ts";
import type { CoreLogRow, CoreRequest, Persist } from "../request.ts";
import { CollisionWatch, type JudgedVessel } from "./collisionWatch.ts";
import { parseInternetPicture } from "./internetPicture.ts";
import type { CollisionAssessment, OwnState } from "./judge/collisionAssessment.ts";
import { OwnVelocitySpread } from "./judge/ownVelocitySpread.ts";

/** How often vessels are judged by themselves, and at most after new reports. */
const JUDGE_MS = 1000;
const REPORT_MS = 250;
/** A fix dated so much before the last one: the clock was set back. */
const FIX_BACK_MS = 10_000;
/** A slower boat lies still, whatever course a receiver tells. */
const AT_REST_MPS = 0.25;

export interface CollisionFacts {
  readonly clock: ClockReading;
  readonly fix: BoatPosition | null;
  /** Null without a live fix. `shown`: she is on a course. */
  readonly motion: (Velocity & { readonly shown: boolean }) | null;
  /** She lies inside the anchor's ring. */
  readonly anchored: boolean;
  readonly loaM: number;
  /** What the boat's own receiver hears. */
  readonly local: AisSnapshot | null;
  readonly crew: readonly MemberAisView[];
  /** This input brought AIS. */
  readonly fresh: boolean;
}

type Finite<A extends { readonly cpaM: number }> = Omit<A, "cpaM"> & { readonly cpaM: number | null };

export interface CollisionCommand {
  readonly type: "ais.picture";
  /** Vessels are shown: only then are they judged. */
  readonly on: boolean;
  /** The vessel whose card is open. */
  readonly focus?: number | null;
  /** What the internet says of vessels. */
  readonly internet?: AisSnapshot | null;
}

export interface CollisionCard {
  readonly mmsi: number;
  /** Null for a vessel that could not be judged. */
  readonly cpaM: number | null;
  readonly tcpaS: number;
  readonly why: string;
  readonly red: boolean;
}

export interface CollisionView {
  readonly on: boolean;
  /** `top`: drawn above the others. */
  readonly reds: readonly { readonly mmsi: number; readonly top: boolean }[];
  readonly judging: readonly number[];
  /** The vessel that the collision line names. */
  readonly named: { readonly target: AisTarget; readonly a: Finite<CollisionAssessment> } | null;
  /** Of the red vessels, and of the one whose card is open. */
  readonly cards: readonly CollisionCard[];
  /** What the passes are drawn against. */
  readonly own: (LatLon & Velocity) | null;
  /** What is missing of the own boat, so that no vessel can be judged. */
  readonly missing?: OwnGap;
}

export type OwnGap = "position" | "speed";

/** The own boat as the last fix told her. */
interface HeardOwn {
  readonly state: OwnState;
  readonly fixTime: number;
  /** When the fix came, monotonic. */
  readonly m: number;
}

export class CoreCollision {
  /** The restart record changed; the core clears it. */
  private dirty = false;
  private readonly watch = new CollisionWatch();
  private readonly spread = new OwnVelocitySpread();
  private on: boolean;
  private internet: AisSnapshot | null = null;
  /** The last fix whose velocity the spread has. */
  private fixAt = 0;
  private judgedAt = Number.NEGATIVE_INFINITY;
  /** The view must be sent in the next step. */
  private stale = true;
  /** New reports came too soon after a judgement. */
  private owed = false;
  private own: OwnState | null = null;
  private heard: HeardOwn | null = null;
  private missing: OwnGap | null = null;
  /** Since when a place of her is known, monotonic. */
  private placedM: number | null = null;
  /** The vessel whose card is open. */
  private focus: number | null = null;

  constructor(saved?: unknown) {
    this.on = isRecord(saved) && saved.on === true;
  }

  takePersist(): Persist {
    const { dirty } = this;
    this.dirty = false;
    return dirty && "durable";
  }

  snapshot(): { readonly on: boolean } {
    return { on: this.on };
  }

  get armed(): boolean {
    return this.on;
  }

  command(cmd: CoreCommand): void {
    if (cmd.type !== "ais.picture") return;
    if ("focus" in cmd) {
      const focus = finiteOrNull(cmd.focus);
      if (focus !== this.focus) this.stale = true;
      this.focus = focus;
    }
    const on = cmd.on === true;
    if (on !== this.on) {
      this.on = on;
      this.dirty = true;
      this.stale = true;
      if (!on) this.watch.clear();
    }
    if (cmd.internet !== undefined) this.internet = parseInternetPicture(cmd.internet);
  }

  step(
    c: StepClock,
    facts: CollisionFacts,
  ): { readonly requests: CoreRequest[]; readonly logs: CoreLogRow[]; readonly view: CollisionView | null } {
    const isDue = c.m - this.judgedAt >= (facts.fresh || this.owed ? REPORT_MS : JUDGE_MS);
    const alerts = this.on && isDue ? this.judge(c, facts) : [];
    if (this.on && !isDue && facts.fresh) this.owed = true;
    const view = this.stale ? this.view() : null;
    this.stale = false;
    return { requests: alerts.map(() => noticeRequest("vessel", c.m)), logs: alerts.map(logRow), view };
  }

  private judge(c: StepClock, facts: CollisionFacts): JudgedVessel[] {
    this.judgedAt = c.m;
    this.owed = false;
    this.stale = true;
    this.own = this.ownNow(c, facts);
    this.placedM = facts.fix && (this.placedM ?? c.m);
    this.missing = this.own ? null : this.gap(c);
    const { gpsTime, uncertaintyMs } = facts.clock;
    const heard = [facts.local, ...crewAisSnapshots(facts.crew, c.t)];
    const picture = mergeAisSnapshots(this.internet, heard, c.m, { gpsTime, uncertaintyMs, at: c.m });
    return this.watch.update(picture, this.own, c.m);
  }

  /** A GPS that was just switched on tells her speed some seconds after her place. */
  private gap({ m }: StepClock): OwnGap | null {
    if (this.placedM === null) return "position";
    return m - this.placedM < GPS_TIMEOUT_MS ? null : "speed";
  }

  /** As the last fix told. While none comes she goes on from there. */
  private ownNow({ m }: StepClock, facts: CollisionFacts): OwnState | null {
    const state = this.ownState(facts);
    const { heard } = this;
    if (!state) {
      const passedMs = heard ? m - heard.m : -1;
      return heard && passedMs >= 0 && passedMs < GPS_TIMEOUT_MS ? goneOn(heard.state, passedMs / 1000) : null;
    }
    const fixTime = facts.fix?.time ?? 0;
    const isSame = heard?.fixTime === fixTime && state.underWay;
    this.heard = { state, fixTime, m: isSame ? heard.m : m };
    return state;
  }

  private ownState({ fix, motion: live, anchored, loaM }: CollisionFacts): OwnState | null {
    if (!fix) return null;
    const motion = fix.kind === "last-known" ? null : live;
    const isAtRest = anchored || (isFiniteNumber(fix.speed) && fix.speed < AT_REST_MPS);
    if (!isAtRest && (!motion || !isFiniteNumber(fix.speed))) return null;
    const { ve, vn } = motion ?? { ve: 0, vn: 0 };
    if (fix.time > this.fixAt || fix.time < this.fixAt - FIX_BACK_MS) {
      this.fixAt = fix.time;
      this.spread.push(fix.time, ve, vn);
    }
    const moves = motion?.shown === true && !anchored;
    return {
      lon: fix.lon,
      lat: fix.lat,
      posSigmaM: positionSigmaM(fix),
      ve: moves ? ve : 0,
      vn: moves ? vn : 0,
      velSigmaMps: moves ? this.spread.sigma() : 0,
      loaM,
      beamM: hullBeamM(loaM),
      underWay: moves,
    };
  }

  /** The next monotonic time at which vessels must be judged; null when there is none to judge. */
  due({ m }: StepClock): number | null {
    if (!this.on || (!this.owed && this.watch.judging().length === 0)) return null;
    return Math.max(m, this.judgedAt + (this.owed ? REPORT_MS : JUDGE_MS));
  }

  view(): CollisionView {
    const { on, watch, focus, own } = this;
    const reds = on ? [...watch.reds()].map(([mmsi, { top }]) => ({ mmsi, top })) : [];
    const wanted = new Set(reds.map(({ mmsi }) => mmsi));
    if (on && focus !== null) wanted.add(focus);
    const cards = [...wanted].flatMap((mmsi) => this.card(mmsi) ?? []);
    const named = on ? watch.named() : null;
    return {
      on,
      reds,
      judging: on ? watch.judging() : [],
      named: named && { target: named.target, a: { ...named.a, cpaM: finiteOrNull(named.a.cpaM) } },
      cards,
      own: cards.length > 0 && own ? { lon: own.lon, lat: own.lat, ve: own.ve, vn: own.vn } : null,
      ...(on && this.missing && { missing: this.missing }),
    };
  }

  private card(mmsi: number): CollisionCard | null {
    const judged = this.watch.assessment(mmsi);
    if (!judged) return null;
    const { cpaM, tcpaS, why, red } = judged;
    return { mmsi, cpaM: finiteOrNull(cpaM), tcpaS, why, red };
  }
}

function goneOn(own: OwnState, seconds: number): OwnState {
  const { ve, vn, posSigmaM, velSigmaMps } = own;
  const { lat, lon } = offsetMetres(own, ve * seconds, vn * seconds);
  return { ...own, lat, lon: wrapLon(lon), posSigmaM: Math.hypot(posSigmaM, velSigmaMps * seconds) };
}

function logRow({ target, a }: JudgedVessel): CoreLogRow {
  const { mmsi, name, type, cls } = target;
  const { kind: akind, p, cpaM, tcpaS, horizonS } = a;
  return { kind: "ais-collision", mmsi, name, type, cls, akind, p, cpaM, tcpaS, horizonS };
}
