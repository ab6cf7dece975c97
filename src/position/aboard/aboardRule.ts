// Decides whether this device is aboard the boat or ashore, and why.
import { distanceM } from "../../geo.ts";
import { isRecord } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import { FRESHNESS_MS, observationFresh } from "../../time/freshness.ts";
import type { Persist } from "../../watch/request.ts";
import { MOVING_MPS } from "../quietFix.ts";
import {
  type AboardStep,
  atBoatSpot,
  clearlyAwayFromBoat,
  groundUnder,
  type OwnPlace,
  SELF,
  SLOP_M,
} from "./aboardStep.ts";
import { BoatSpot, COAST_ERROR_M, type Spot } from "./boatSpot.ts";
import {
  type AboardView,
  type AboardWhy,
  type CrewAboard,
  parseSteppedSpot,
  type SteppedSpot,
  WHYS,
} from "./crewAboard.ts";
import type { Ground } from "./groundAround.ts";
import { Trail } from "./trail.ts";

export interface AboardSnapshot {
  readonly ashore: boolean;
  readonly why: AboardWhy | null;
  readonly tap: "aboard" | "ashore" | null;
  /** When the user said that this device is ashore, wall ms; only while that counts. */
  readonly tappedAt?: number;
  readonly tappedSpot: Spot | null;
  readonly spot: Spot | null;
  readonly rest: Spot | null;
  readonly stepped: SteppedSpot | null;
  readonly left: boolean;
  readonly linkGone: number | null;
}

const ACCURACY_TRUST_M = 25;
const LAND_MS = 180_000;
const AWAY_MS = 180_000;
const CREW_AWAY_MS = 30_000;
const WATER_MOVING_MS = 120_000;
/** With no boat known there is nothing to mix this device up with. */
const ONLY_BOAT_MOVING_MS = 30_000;
/** Whoever says "I'm ashore" may take a dinghy or a ferry: so long being under way tells nothing. */
const TAP_ASHORE_MS = 1_800_000;
const LINK_GONE_MS = 180_000;
/** A spot that moved less than this is not worth a write. */
const SPOT_MOVE_M = 10;

/** Evidence that must last: each names the condition that has held since a time. */
type Stretch = "land" | "water" | "departure" | "circle" | "crew" | "away";
const LEAVING: readonly Stretch[] = ["departure", "crew", "circle", "away"];

export class AboardRule {
  private ashore = false;
  private why: AboardWhy | null = null;
  /** What the user last said; null once evidence changed the verdict. */
  private tap: "aboard" | "ashore" | null = null;
  /** When the user said that it is ashore. */
  private tappedAt: number | null = null;
  /** Where this device was first trusted to be after the user said that it is aboard. */
  private tappedSpot: Spot | null = null;
  private boat = new BoatSpot();
  /** The boat's place when this device went ashore, for the crew. */
  private stepped: SteppedSpot | null = null;
  /** Ashore, it has been clearly away from the boat, so that being at her again means coming back. */
  private left = false;
  /** Since when the instrument link has been silent. */
  private linkGone: number | null = null;

  private readonly since = new Map<Stretch, number>();
  private readonly ownTrail = new Trail();
  /** The ground under this device was land when it was last known. */
  private walked = false;
  private dirty: Persist = false;
  private kept: Spot | null = null;

  /** For the latest own fix: whether this device may have been the boat, and the ground under it. */
  fix: { readonly took: boolean; readonly ground: Ground | null } | null = null;

  constructor(saved?: unknown) {
    if (!isRecord(saved)) return;
    this.ashore = saved.ashore === true;
    this.why = WHYS.find((why) => why === saved.why) ?? null;
    this.tap = saved.tap === "aboard" || saved.tap === "ashore" ? saved.tap : null;
    this.tappedAt = finiteOrNull(saved.tappedAt);
    this.boat = new BoatSpot(parseSpot(saved.spot), parseSpot(saved.rest));
    this.kept = this.boat.spot;
    // An older record has no place for the tap: the boat's spot stood for it.
    if ("tappedSpot" in saved) this.tappedSpot = parseSpot(saved.tappedSpot);
    else if (this.tap === "aboard") this.tappedSpot = this.boat.spot;
    this.stepped = parseSteppedSpot(saved.stepped);
    this.left = saved.left === true;
    this.linkGone = isFiniteNumber(saved.linkGone) ? saved.linkGone : null;
  }

  snapshot(): AboardSnapshot {
    const { ashore, why, tap, tappedAt, tappedSpot, stepped, left, linkGone } = this;
    const { spot, rest } = this.boat;
    return {
      ashore,
      why,
      tap,
      ...(tappedAt !== null && { tappedAt }),
      tappedSpot,
      spot,
      rest,
      stepped,
      left,
      linkGone,
    };
  }

  /** Another crew or another vessel: nothing known of the boat holds any more. */
  reset(): void {
    this.ashore = false;
    this.why = null;
    this.tap = null;
    this.tappedAt = null;
    this.tappedSpot = null;
    this.boat = new BoatSpot();
    this.stepped = null;
    this.left = false;
    this.linkGone = null;
    this.since.clear();
    this.ownTrail.clear();
    this.walked = false;
    this.fix = null;
    this.dirty = "durable";
  }

  /** The user says where this device is. `own`: its fresh fix. */
  tapped(t: number, aboard: boolean, own: OwnPlace | null): void {
    if (aboard) {
      this.goAboard("tap");
      return;
    }
    if (own) {
      this.boat.restAt({ lat: own.lat, lon: own.lon, at: t, acc: own.acc, stopped: true, from: "tap" });
    }
    this.goAshore("tap", t);
    this.tappedAt = t;
  }

  step(step: AboardStep): void {
    const { t, own, loa } = step;
    const trusted = own && own.acc <= ACCURACY_TRUST_M && observationFresh(own, t, FRESHNESS_MS.position) ? own : null;
    const lastOwnAt = this.ownTrail.lastAt;
    // Evidence counts only while it is seen without a break, and on one clock.
    if (!trusted || lastOwnAt === null || Math.abs(trusted.time - lastOwnAt) >= FRESHNESS_MS.position) {
      this.since.clear();
    }
    if (own) this.ownTrail.add(own, own.time);
    const { speedMps } = this.ownTrail;
    const moving = speedMps !== null && speedMps >= MOVING_MPS;

    const shore = trusted && groundUnder(step, trusted, COAST_ERROR_M);
    const now = trusted?.time ?? t;
    if (shore !== null) {
      const walksAshore = shore === "land" && trusted !== null && !this.isWhereTapped(step, trusted);
      this.stretch("land", walksAshore && isLand(step, trusted), now);
    }

    const ground = this.groundBelow(step, trusted);
    this.takeSpot(step, trusted, ground, moving);
    if (own) this.fix = { took: this.boat.eligible.includes(SELF), ground };

    const { spot } = this.boat;
    const away = trusted !== null && spot !== null && clearlyAwayFromBoat(trusted, spot, loa);
    if (this.tap === "ashore") this.followAshoreTap(t, away && speedMps !== null && !moving);
    this.stretch("water", this.tap !== "ashore" && moving && shore === "water", now);
    this.stretch("departure", away, now);
    const linkBack = this.followLink(step);

    if (this.ashore) this.judgeAshore(step, trusted, linkBack);
    else this.judgeAboard(step, trusted, away, now);
  }

  /** Remembers land where the ground becomes unknown: a device that walks off the chart is still on foot. */
  private groundBelow(step: AboardStep, trusted: OwnPlace | null): Ground | null {
    if (!trusted) return null;
    const ground = groundUnder(step, trusted, SLOP_M);
    if (ground !== null) this.walked = ground === "land";
    return ground ?? (this.walked ? "land" : null);
  }

  private takeSpot(step: AboardStep, trusted: OwnPlace | null, ground: Ground | null, moving: boolean): void {
    const tapAboard = this.tap === "aboard";
    if (trusted && tapAboard && !this.tappedSpot) {
      const { lat, lon, acc, time } = trusted;
      this.tappedSpot = { lat, lon, at: time, acc, stopped: true, from: "tap" };
      this.mark();
    }
    this.boat.take(step, {
      fix: trusted,
      mayBeBoat: !this.ashore && (!this.since.has("land") || step.instruments || this.isWhereTapped(step, trusted)),
      evidence: step.instruments || tapAboard,
      overWater: ground === null ? null : ground === "water",
      moving,
    });
    if (spotMoved(this.kept, this.boat.spot)) this.mark();
  }

  /** It ends by itself: who sails on this device's own GPS would be warned of nothing, for good. */
  private followAshoreTap(t: number, restsElsewhere: boolean): void {
    // Never later than now, or a clock that is set back would hold it.
    this.tappedAt = Math.min(this.tappedAt ?? 0, t);
    if (!(this.left && restsElsewhere) && t - this.tappedAt < TAP_ASHORE_MS) return;
    this.tap = null;
    this.tappedAt = null;
    this.mark();
  }

  /** The user said "I'm aboard" here: at a berth that is charted as land the boat lies on it too. */
  private isWhereTapped({ loa }: AboardStep, trusted: OwnPlace | null): boolean {
    const spot = this.tap === "aboard" ? this.tappedSpot : null;
    return trusted !== null && spot !== null && atBoatSpot(trusted, spot, loa);
  }

  /** Whether the instrument link is heard again after a long silence. */
  private followLink({ t, instruments }: AboardStep): boolean {
    const back = instruments && this.linkGone !== null && t - this.linkGone >= LINK_GONE_MS;
    // Never later than now, or a clock that is set back would put off the return.
    const gone = instruments ? null : Math.min(this.linkGone ?? t, t);
    if (gone !== this.linkGone && this.ashore) this.mark();
    this.linkGone = gone;
    return back;
  }

  private judgeAboard(step: AboardStep, trusted: OwnPlace | null, away: boolean, now: number): void {
    const { t, instruments: heard } = step;
    if (this.why === null) {
      this.why = heard ? "instruments" : this.lasted("water", WATER_MOVING_MS, trusted) ? "water" : null;
      if (this.why !== null) this.mark();
    }
    // Whoever hears the boat's instruments is aboard, wherever the positions lie.
    if (heard) this.since.delete("land");
    const { spot, live, pickFrom } = this.boat;
    this.stretch("circle", !heard && trusted !== null && outsideCircle(step, trusted), now);
    this.stretch("crew", !heard && away && live && pickFrom !== SELF, now);
    this.stretch("away", !heard && away && !live && spot?.stopped === true && spot.from !== SELF, now);

    const saidAboard = this.tap === "aboard";
    if (this.lasted("land", LAND_MS, trusted)) {
      if (spot?.from === SELF && !saidAboard && onFineLand(step, spot)) this.boat.forget();
      this.goAshore("land", t);
    } else if (this.lasted("crew", CREW_AWAY_MS, trusted)) this.goAshore("crew", t);
    else if (saidAboard) return;
    else if (this.lasted("circle", AWAY_MS, trusted)) this.goAshore("circle", t);
    else if (this.lasted("away", AWAY_MS, trusted)) this.goAshore("away", t);
  }

  private judgeAshore(step: AboardStep, trusted: OwnPlace | null, linkBack: boolean): void {
    if (!this.left && this.lasted("departure", CREW_AWAY_MS, trusted)) {
      this.left = true;
      this.mark();
    }
    const { spot } = this.boat;
    if (this.left && trusted && spot && atBoatSpot(trusted, spot, step.loa)) this.goAboard("boat");
    else if (linkBack) this.goAboard("instruments");
    else if (this.lasted("water", spot ? WATER_MOVING_MS : ONLY_BOAT_MOVING_MS, trusted)) this.goAboard("water");
  }

  private stretch(name: Stretch, holds: boolean, now: number): void {
    if (!holds) this.since.delete(name);
    else if (!this.since.has(name)) this.since.set(name, now);
  }

  private lasted(name: Stretch, ms: number, trusted: OwnPlace | null): boolean {
    const since = this.since.get(name);
    return trusted !== null && since !== undefined && trusted.time - since >= ms;
  }

  private goAshore(why: AboardWhy, t: number): void {
    // The silence that counts is the one that begins ashore.
    if (this.linkGone !== null) this.linkGone = t;
    const { spot } = this.boat;
    if (spot && [SELF, "anchor", "tap"].includes(spot.from)) this.boat.live = false;
    this.stepped = spot && { lat: spot.lat, lon: spot.lon, at: spot.at, stopped: spot.stopped };
    const gone = (name: Stretch) => t - (this.since.get(name) ?? Number.POSITIVE_INFINITY) >= CREW_AWAY_MS;
    const left = why !== "tap" && LEAVING.some(gone);
    this.decide(true, why);
    this.left = left;
  }

  private goAboard(why: AboardWhy): void {
    this.walked = false;
    this.decide(false, why);
    this.left = false;
  }

  private decide(ashore: boolean, why: AboardWhy): void {
    this.ashore = ashore;
    this.why = why;
    this.tap = why === "tap" ? (ashore ? "ashore" : "aboard") : null;
    this.tappedAt = null;
    this.tappedSpot = null;
    this.since.clear();
    this.dirty = "durable";
  }

  private mark(): void {
    this.dirty ||= "lazy";
  }

  takeDirty(): Persist {
    const { dirty } = this;
    this.dirty = false;
    if (dirty) this.kept = this.boat.spot;
    return dirty;
  }

  /** In a dinghy, perhaps: it hears no instruments, and the watched source has the boat in the circle that it has left. */
  get mayHaveLeft(): boolean {
    return this.since.has("circle");
  }

  /** What the crew is told; nothing before the first evidence. */
  get crewCell(): CrewAboard | null {
    return this.why === null ? null : { ashore: this.ashore, spot: this.ashore ? this.stepped : null };
  }

  /** The source of the boat's position in this step: the boat's GPS, this device or a crew device. */
  get boatFrom(): string | null {
    return this.boat.live ? this.boat.pickFrom : null;
  }

  get view(): AboardView {
    const { spot, live, eligible, grounds } = this.boat;
    const boat = spot && { lat: spot.lat, lon: spot.lon, at: spot.at, acc: spot.acc, stopped: spot.stopped, live };
    return { ashore: this.ashore, why: this.why, eligible, grounds, boat };
  }
}

function parseSpot(value: unknown): Spot | null {
  const spot = parseSteppedSpot(value);
  if (!spot || !isRecord(value)) return null;
  const { acc, from } = value;
  return { ...spot, acc: isFiniteNumber(acc) ? acc : 10, from: typeof from === "string" ? from : SELF };
}

function spotMoved(kept: Spot | null, spot: Spot | null): boolean {
  if (kept === spot) return false;
  if (!kept || !spot) return true;
  return kept.stopped !== spot.stopped || kept.from !== spot.from || distanceM(kept, spot) > SPOT_MOVE_M;
}

/** A coarse outline of land may lie over water: there, only another source that lies well apart shows a walk ashore. */
function isLand(step: AboardStep, own: OwnPlace): boolean {
  if (!step.coarse(own.lat, own.lon, own.acc + COAST_ERROR_M)) return true;
  return step.others.some(
    (other) => clearlyAwayFromBoat(own, other, step.loa) && groundUnder(step, other, COAST_ERROR_M) !== "land",
  );
}

function onFineLand(step: AboardStep, spot: Spot): boolean {
  return (
    groundUnder(step, spot, COAST_ERROR_M) === "land" && !step.coarse(spot.lat, spot.lon, spot.acc + COAST_ERROR_M)
  );
}

/** The boat lies in her circle by the source that is watched, and this device is outside it. */
function outsideCircle({ anchor, others }: AboardStep, own: OwnPlace): boolean {
  if (!anchor) return false;
  const judged = others.find((other) => other.id === anchor.judges);
  if (!judged || distanceM(judged, anchor) > anchor.radiusM) return false;
  return distanceM(own, anchor) > anchor.radiusM + 2 * own.acc + SLOP_M;
}
