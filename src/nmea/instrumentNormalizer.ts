// The last stage of instrument selection: judges the speed log, computes true wind and smooths the wind shown.

import { compassDeg } from "../geo.ts";
import { boatGpsFix } from "../position/boatGpsFix.ts";
import type { OwnFix } from "../position/boatPosition.ts";
import { fixVelocity } from "../position/velocityFilter.ts";
import type { TrueWindFrom } from "../settings/boatParams.ts";
import { clockSetBack } from "../time/clockSetBack.ts";
import {
  APPARENT_WIND_TAU_MS,
  FRESHNESS_MS,
  OBSERVATION_PAIR_MS,
  observationFresh,
  observationSeparation,
  observedMs,
  type Stamp,
  stampOf,
  WIND_TAU_MS,
} from "../time/freshness.ts";
import type { ObservationClock } from "../time/observationClock.ts";
import { KNOT_MPS } from "../units.ts";
import { trueHeading } from "./heading.ts";
import type { InstrumentSnapshot, WindAngleReading, WindDirectionReading } from "./reading.ts";
import { VelocityPairing } from "./velocityPairing.ts";
import { applyComputedWind, type SmoothedWind, smoothWind, type WindReason } from "./windSmoothing.ts";

/** How long log and GPS must disagree, or agree again, before the verdict changes. */
const SETTLE_MS = 30_000;
/** A pause this long between two calls ends what was being timed: the core slept. */
const PAUSE_MS = 5000;
/**
 * Disagreeing takes a log at or below this and at least LOG_UNDER_WAY_KT over ground, so the two
 * speeds are then 1.8 kt or more apart and cannot agree within LOG_AGREES_KT at the same time.
 */
const LOG_NOTHING_KT = 0.2;
const LOG_UNDER_WAY_KT = 2;
const LOG_AGREES_KT = 1;
const VELOCITY_PAIR_ERROR_MPS = 0.5 * KNOT_MPS;

interface Gps {
  readonly from: "boat" | "device";
  readonly lat: number;
  readonly lon: number;
  readonly time: number;
  readonly speed: number | null;
  readonly heading: number | null;
  /** When and by what its speed and course were observed. */
  readonly motion: Stamp;
}

interface ComputedWind {
  readonly reading: WindDirectionReading;
  readonly mean: SmoothedWind;
  readonly motionDevice: string | undefined;
}

/** The boat's GPS when it tells her motion, else this device's own. */
function gpsOf(snapshot: InstrumentSnapshot, own: OwnFix | null, nowMs: number): Gps | null {
  const boat = boatGpsFix(snapshot, nowMs, FRESHNESS_MS.position);
  // A boat fix without speed is passed over, however good its position. The device's own fix may
  // still have a null speed, which later steps check for.
  if (boat && boat.speed !== null && snapshot.motion) {
    const { lat, lon, time, speed, heading } = boat;
    return { from: "boat", lat, lon, time, speed, heading, motion: snapshot.motion };
  }
  if (own === null || !observationFresh(own, nowMs, FRESHNESS_MS.position)) return null;
  const { lat, lon, time, speed, heading } = own;
  return { from: "device", lat, lon, time, speed, heading, motion: own };
}

/** Tells a speed log that stands still, or fouled, from a boat that does. */
class SpeedLogJudge {
  /**
   * Latched: it changes only after SETTLE_MS of steady evidence the other way, and stays as it is
   * while there are no readings to compare.
   */
  notReading = false;
  private disagreeSince: number | null = null;
  private agreeSince: number | null = null;
  private lastM: number | null = null;
  /** Monotonic: from here on the readings last compared are stale. */
  private evidenceUntil = Number.NEGATIVE_INFINITY;

  step(snapshot: InstrumentSnapshot, gps: Gps | null, nowMs: number, m: number): void {
    if (this.lastM !== null && Math.abs(m - this.lastM) >= PAUSE_MS) this.forget();
    else m = Math.max(m, this.lastM ?? m);
    this.lastM = m;
    // Must come before the early return below: once the readings last compared have gone stale, a
    // gap breaks the run, while a shorter gap leaves the timers going.
    if (m >= this.evidenceUntil) this.forget();

    const log = snapshot.stw;
    if (!log || !observationFresh(log, nowMs, FRESHNESS_MS.stw) || gps === null || gps.speed === null) return;
    // Turns the wall-clock expiry of whichever reading ages first into monotonic time. With 2000
    // ms left for the log and 4000 ms for the fix, a call at m = 10 000 sets 12 000.
    this.evidenceUntil = m + Math.min(log.time + FRESHNESS_MS.stw, gps.time + FRESHNESS_MS.position) - nowMs;
    const sogKt = gps.speed / KNOT_MPS;
    // Log 0.1 kt against 5 kt over ground disagrees; 4.5 against 5 agrees; 3 against 5 does
    // neither, which stops both timers and leaves the verdict standing.
    const disagree = log.speedKt <= LOG_NOTHING_KT && sogKt >= LOG_UNDER_WAY_KT;
    const agree = Math.abs(log.speedKt - sogKt) <= LOG_AGREES_KT;
    this.disagreeSince = disagree ? (this.disagreeSince ?? m) : null;
    this.agreeSince = agree ? (this.agreeSince ?? m) : null;
    if (this.disagreeSince !== null && m - this.disagreeSince >= SETTLE_MS) this.notReading = true;
    if (this.agreeSince !== null && m - this.agreeSince >= SETTLE_MS) this.notReading = false;
  }

  private forget(): void {
    this.disagreeSince = null;
    this.agreeSince = null;
  }
}

export class InstrumentNormalizer {
  private readonly clock: ObservationClock | null;
  private readonly velocities = new VelocityPairing();
  private readonly speedLog = new SpeedLogJudge();
  private computed: ComputedWind | null = null;
  private apparent: { readonly key: string; readonly mean: SmoothedWind } | null = null;

  constructor(clock: ObservationClock | null = null) {
    this.clock = clock;
  }

  /** The selected readings as every consumer reads them. `m` is monotonic. */
  normalize(
    snapshot: InstrumentSnapshot,
    nowMs: number,
    m: number,
    own: OwnFix | null,
    windFrom: TrueWindFrom = "instruments",
  ): InstrumentSnapshot {
    // Ageing comes first, so that the held wind is up to date when computeWind compares with it or
    // leaves it standing.
    this.ageComputed(nowMs, m);
    const gps = gpsOf(snapshot, own, nowMs);
    this.speedLog.step(snapshot, gps, nowMs, m);
    let result: InstrumentSnapshot = this.speedLog.notReading ? { ...snapshot, speedLogNotReading: true } : snapshot;
    if (windFrom === "gps") {
      // Computes from the snapshot as it came, since smoothApparent runs last; a smoothed wind
      // would be averaged twice. When a reason comes back, the last computed reading is still
      // handed on beside it.
      const trueWindWhy = this.computeWind(snapshot, gps, nowMs);
      result = applyComputedWind(result, { trueWindDirection: this.computed?.reading ?? null, trueWindWhy }, nowMs);
    } else {
      // Forgotten, so that a later return to "gps" starts a new average.
      this.computed = null;
    }
    return this.smoothApparent(result);
  }

  private ageComputed(nowMs: number, m: number): void {
    if (this.computed === null || this.computed.reading.observedAt === undefined || this.clock === null) return;
    const reading = this.clock.project(this.computed.reading, nowMs, m);
    this.computed = reading ? { ...this.computed, reading } : null;
  }

  /** Computes the true wind of a new apparent wind; answers why when there is none. */
  private computeWind(snapshot: InstrumentSnapshot, gps: Gps | null, nowMs: number): WindReason | null {
    const velocity = gps && fixVelocity(gps.speed, gps.heading);
    // Added before any check of the wind can return, so that the pairing also has velocities from
    // calls that give no wind.
    if (gps && velocity) {
      this.velocities.add({ ...velocity, ...stampOf(gps.motion) }, `${gps.from} ${gps.motion.deviceId ?? ""}`);
    }

    const wind = snapshot.apparentWind;
    if (!wind || !observationFresh(wind, nowMs, FRESHNESS_MS.apparentWind)) return "instruments.windNeedsApparent";
    if (wind.angleDeg === undefined) return "instruments.windNeedsApparentAngle";
    if (gps === null) return "instruments.windNeedsGpsMotion";

    const paired = velocity && this.velocities.at(wind);
    if (paired && paired.errorMps > VELOCITY_PAIR_ERROR_MPS) return "instruments.windGpsTimesDiffer";

    // A stale heading counts as none, and the GPS course stands in for the bow; a fresh one
    // observed too far from the wind ends the computation instead.
    const compass = observationFresh(snapshot.heading, nowMs, FRESHNESS_MS.heading) ? snapshot.heading : undefined;
    if (compass && observationSeparation(compass, wind) > OBSERVATION_PAIR_MS) {
      return "instruments.windHeadingTimesDiffer";
    }
    const compassDegTrue = compass ? trueHeading(compass, gps, new Date(observedMs(wind))) : null;
    const bowDeg = compassDegTrue ?? gps.heading;
    if (bowDeg === null) return "instruments.windNeedsHeading";

    // The air's velocity relative to the boat; with the boat's own added, over ground.
    const air = fixVelocity(wind.speedMps, bowDeg + wind.angleDeg + 180);
    if (!paired || !air) return "instruments.windNeedsGpsCourse";
    // Bow north, 8 m/s from dead ahead: the air moves at vn = -8. A boat making 3 m/s north adds
    // 3, leaving -5, a true wind of 5 m/s from the north. The direction below negates the vector
    // because wind is named for where it comes from.
    const raw = { ve: air.ve + paired.velocity.ve, vn: air.vn + paired.velocity.vn };

    const held = this.computed;
    const motionDevice = gps.motion.deviceId;
    const same = held !== null && held.reading.deviceId === wind.deviceId && held.motionDevice === motionDevice;
    const at = observedMs(wind);
    // An observation no newer than the average has already been counted and must not weigh twice.
    // After the clock was set back an earlier time is accepted, or the wind would stand still
    // until the clock caught up.
    if (same && at <= held.mean.at && !clockSetBack(held.mean.at, at)) return "instruments.windWaitingNew";
    const mean = smoothWind(same ? held.mean : null, raw, at, WIND_TAU_MS);
    const reading: WindDirectionReading = {
      ...stampOf(wind),
      source: "GPS",
      talker: wind.talker,
      directionTrueDeg: compassDeg(-mean.ve, -mean.vn),
      speedMps: mean.speed,
      speedKt: mean.speed / KNOT_MPS,
      headingReference: compassDegTrue === null ? "cog" : "compass",
      gpsReference: gps.from,
    };
    this.computed = { reading, mean, motionDevice };
    return null;
  }

  /** One observation enters once, however often the snapshot is asked for. */
  private smoothApparent(snapshot: InstrumentSnapshot): InstrumentSnapshot {
    const wind = snapshot.apparentWind;
    // Averaged as a vector, so 350° and 10° at equal speed meet at 0° rather than 180°. The angle
    // stays relative to the bow.
    const raw = wind?.angleDeg === undefined ? null : fixVelocity(wind.speedMps, wind.angleDeg);
    if (!wind || !raw) return snapshot;
    const key = `${wind.deviceId ?? ""} ${wind.talker} ${wind.source}`;
    const at = observedMs(wind);
    // Another device, talker or source starts a new average.
    const held = this.apparent?.key === key ? this.apparent.mean : null;
    const entered = held !== null && at <= held.at && !clockSetBack(held.at, at);
    const mean = entered ? held : smoothWind(held, raw, at, APPARENT_WIND_TAU_MS);
    this.apparent = { key, mean };
    const shown: WindAngleReading = {
      ...wind,
      angleDeg: compassDeg(mean.ve, mean.vn),
      speedMps: mean.speed,
      speedKt: mean.speed / KNOT_MPS,
    };
    return { ...snapshot, apparentWind: shown };
  }
}
