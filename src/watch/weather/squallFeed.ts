// Hands the instruments' new readings of wind and pressure to the squall judge.
import {
  type InstrumentReading,
  type InstrumentSnapshot,
  LOCAL_INSTRUMENTS,
  type WindAngleReading,
  type WindDirectionReading,
} from "../../nmea/reading.ts";
import { finiteOrNull } from "../../numbers.ts";
import { observedMs } from "../../time/freshness.ts";
import type { StepClock } from "../context.ts";
import { type SquallEvent, SquallHit, type WindSource } from "./squallHit.ts";

/** The wind readings, the best first. */
const WINDS = [
  ["trueWindDirection", "MWD"],
  ["trueWindAngle", "MWV_TRUE"],
  ["apparentWind", "MWV_APPARENT"],
] as const;

interface NewWind {
  readonly reading: WindDirectionReading | WindAngleReading;
  readonly source: WindSource;
}

/** A wind that was judged just now. */
export interface JudgedWind {
  /** Of the reading, wall ms. */
  readonly atMs: number;
  readonly windKt: number | null;
  readonly event: SquallEvent | null;
}

/** Who gives a reading, as the alarm's sources name it. */
export const inputOf = ({ deviceId }: InstrumentReading): string =>
  deviceId === undefined || deviceId === LOCAL_INSTRUMENTS ? "instruments" : `device:${deviceId}`;

/** The monotonic time of a reading. */
const monotonicOf = ({ t, m }: StepClock, { time }: InstrumentReading): number => m - Math.max(0, t - time);

export class SquallFeed {
  /** Who gave the last readings used; null before the first. */
  windInput: string | null = null;
  pressureInput: string | null = null;
  private squall = new SquallHit();
  /** Whether the judge was wanted when it was last fed. */
  wasOn = false;
  /** The stamp of the reading last taken of each kind. */
  private readonly taken = new Map<string, number>();

  /** Takes what is new. While off, no wind is judged; when that changes, the judge begins anew. */
  take(c: StepClock, instruments: InstrumentSnapshot, isOn: boolean, anchored: boolean): JudgedWind | null {
    const wind = this.newWind(instruments);
    const judged = wind && this.judge(c, wind, isOn, anchored);
    const { pressure } = instruments;
    if (pressure && this.isNew("pressure", pressure)) {
      this.pressureInput = inputOf(pressure);
      this.squall.onPressure(monotonicOf(c, pressure), pressure.hpa);
    }
    return judged;
  }

  private newWind(instruments: InstrumentSnapshot): NewWind | null {
    let best: NewWind | null = null;
    for (const [key, source] of WINDS) {
      const reading = instruments[key];
      if (reading && this.isNew(key, reading)) best ??= { reading, source };
    }
    return best;
  }

  private isNew(key: string, reading: InstrumentReading): boolean {
    const stamp = observedMs(reading);
    const isNew = this.taken.get(key) !== stamp;
    this.taken.set(key, stamp);
    return isNew;
  }

  private judge(c: StepClock, { reading, source }: NewWind, isOn: boolean, anchored: boolean): JudgedWind | null {
    this.windInput = inputOf(reading);
    if (isOn !== this.wasOn) this.squall = new SquallHit();
    this.wasOn = isOn;
    if (!isOn) return null;
    const fromDeg = "directionTrueDeg" in reading ? finiteOrNull(reading.directionTrueDeg) : null;
    const event = this.squall.onWind(monotonicOf(c, reading), source, reading.speedKt, fromDeg, anchored);
    return { atMs: reading.time, windKt: this.squall.windKt, event };
  }
}
