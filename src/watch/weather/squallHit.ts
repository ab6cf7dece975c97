// Whether a squall has struck, judged by the boat's own wind. It never sounds.
import { circularMeanDeg } from "../../geo.ts";
import { isFiniteNumber, median } from "../../numbers.ts";
import { WATCH_WEATHER_THRESHOLDS as LIMITS } from "./thresholds.ts";

/** The best first. */
const WIND_SOURCES = ["MWD", "MWV_TRUE", "MWV_APPARENT"] as const;
export type WindSource = (typeof WIND_SOURCES)[number];

export interface SquallEvent {
  readonly kind: "HIT" | "STRONGER" | "END";
  readonly windKt: number;
  /** True; null when no direction is known. */
  readonly fromDeg: number | null;
  readonly peakKt: number;
  /** Above the lowest pressure lately; null without a barometer. */
  readonly pressureRiseHpa: number | null;
}

interface Timed {
  /** Monotonic ms. */
  readonly t: number;
}

interface Squall {
  peakKt: number;
  /** The wind last told of. */
  loggedKt: number;
}

/**
 * Needs the list in order of time, as it stops at the first entry that is new enough.
 */
function dropBefore(list: Timed[], t: number): void {
  while (list[0] && list[0].t < t) list.shift();
}

/** Every time is monotonic. */
export class SquallHit {
  /** The last judged wind; null before the first. */
  windKt: number | null = null;
  private fromDeg: number | null = null;
  private readonly lastAt = new Map<WindSource, number>();
  private samples: (Timed & { readonly kt: number; readonly fromDeg: number | null })[] = [];
  private readonly judged: (Timed & { readonly kt: number })[] = [];
  private readonly pressure: (Timed & { readonly hpa: number })[] = [];
  private squall: Squall | null = null;
  private calmSince: number | null = null;

  onWind(t: number, source: WindSource, kt: number, fromDeg: number | null, anchored: boolean): SquallEvent | null {
    if (!isFiniteNumber(kt) || kt < 0) return null;
    // Noted before the checks below, so a source counts as heard even when its reading is not
    // judged. An invalid reading never gets here and shuts out no other source.
    this.lastAt.set(source, t);
    if ((source === "MWV_APPARENT" && !anchored) || this.hearsBetter(t, source)) return null;
    this.samples.push({ t, kt, fromDeg });
    // Fewer than three readings in the last five seconds give no judgement, and the median keeps
    // one odd reading from counting as a squall.
    this.samples = this.samples.filter((sample) => sample.t > t - LIMITS.squallMedianMs);
    if (this.samples.length < LIMITS.squallMedianMinSamples) return null;

    const windKt = median(this.samples.map((sample) => sample.kt));
    this.windKt = windKt;
    // Readings without a direction become empty arrays, which `flatMap` drops.
    this.fromDeg = circularMeanDeg(this.samples.flatMap((sample) => sample.fromDeg ?? [])) ?? null;
    // Must run before the branch below, during a squall too: it also keeps the history of winds
    // and forgets the calm after a gap.
    const riseKt = this.riseOf(t, windKt);
    if (this.squall !== null) return this.during(this.squall, t, windKt);
    // A rise from 16 to 26 knots counts, from 14 to 24 does not, as it ends below 25. From 30
    // knots on, no rise is needed.
    const hasRisen = windKt >= LIMITS.squallRiseToKt && riseKt >= LIMITS.squallRiseKt;
    if (!hasRisen && windKt < LIMITS.squallGustKt) return null;
    this.squall = { peakKt: windKt, loggedKt: windKt };
    this.calmSince = null;
    return this.event("HIT", windKt, this.squall);
  }

  onPressure(t: number, hpa: number): void {
    if (!isFiniteNumber(hpa)) return;
    this.pressure.push({ t, hpa });
    dropBefore(this.pressure, t - LIMITS.squallPressureWindowMs);
  }

  private hearsBetter(t: number, source: WindSource): boolean {
    // For the best source the slice is empty, so nothing shuts it out.
    return WIND_SOURCES.slice(0, WIND_SOURCES.indexOf(source)).some((better) => {
      const at = this.lastAt.get(better);
      return at !== undefined && t - at <= LIMITS.squallTrueFreshMs;
    });
  }

  /** Notes the judged wind. Answers how far it is above its lowest value lately. */
  private riseOf(t: number, windKt: number): number {
    const last = this.judged.at(-1);
    // Nobody knows how it blew in a gap.
    if (last && t - last.t > LIMITS.squallRiseWindowMs) this.calmSince = null;
    this.judged.push({ t, kt: windKt });
    dropBefore(this.judged, t - LIMITS.squallRiseWindowMs);
    // The new wind is in the list itself, so the rise is never negative, and it is 0 for the first
    // wind judged.
    return windKt - this.judged.reduce((low, { kt }) => Math.min(low, kt), windKt);
  }

  private during(squall: Squall, t: number, windKt: number): SquallEvent | null {
    squall.peakKt = Math.max(squall.peakKt, windKt);
    // Keeps the first moment of the calm. A single judged wind of 18 knots or more starts the
    // fifteen minutes over.
    this.calmSince = windKt < LIMITS.squallCalmKt ? (this.calmSince ?? t) : null;
    if (this.calmSince !== null && t - this.calmSince >= LIMITS.squallCalmMs) {
      // Cleared so that the next strong wind is a new HIT; the parameter still holds the peak for
      // the answer.
      this.squall = null;
      return this.event("END", windKt, squall);
    }
    // Compared with the wind last told of and not with the last one judged, so a slow increase is
    // told of too, once it adds up to 5 knots.
    if (windKt < squall.loggedKt + LIMITS.squallNewsKt) return null;
    squall.loggedKt = windKt;
    return this.event("STRONGER", windKt, squall);
  }

  private event(kind: SquallEvent["kind"], windKt: number, { peakKt }: Squall): SquallEvent {
    const newest = this.pressure.at(-1);
    // Pressures of 1003, 1001.5 and 1002.5 give a rise of 1; while the pressure only falls, it is
    // 0.
    const pressureRiseHpa = newest
      ? newest.hpa - this.pressure.reduce((low, { hpa }) => Math.min(low, hpa), newest.hpa)
      : null;
    return { kind, windKt, fromDeg: this.fromDeg, peakKt, pressureRiseHpa };
  }
}
