// This device's estimate of GPS time: anchored by fixes, carried on by the monotonic clock, with an honest error bound.
import type { ClockReading } from "../nmea/reading.ts";
import { isFiniteNumber } from "../numbers.ts";
import { APART_MS, ClocksApart } from "./clocksApart.ts";
import { FixTimes, type StampedFix } from "./fixTimes.ts";
import { DEVICE_CLOCK_MS, observationAge, type Stamp } from "./freshness.ts";
import { hoursAhead, ReceiverUtc } from "./receiverUtc.ts";
import { SentenceTiming } from "./sentenceTiming.ts";

/** How fast a monotonic clock may go wrong: 180 ms an hour. */
const DRIFT = 50 / 1_000_000;
const FIX_UNCERTAINTY_MS = 1000;
/** A receiver's own UTC says when it measured, to the millisecond. */
const LABEL_UNCERTAINTY_MS = 1;

interface Anchor extends ClockReading {
  readonly m: number;
}

/** Both clocks of this device, read at one moment. */
export interface DeviceClocks {
  readonly wall: number;
  readonly m: number;
}

export class ObservationClock {
  /** The timing of the sentences that are stamped on this clock. */
  readonly sentences = new SentenceTiming();
  readonly receivers = new ReceiverUtc();
  /**
   * How far the wall clock ran ahead of the monotonic one since the step before; 0 unless the device slept or its clock
   * was set. Whoever keeps times of either clock asks this in each step.
   */
  apartMs = 0;
  private readonly apart = new ClocksApart();
  private readonly fixes = new FixTimes();
  private anchor: Anchor | undefined;
  /** What the wall clock read when it last went ahead, as the device slept or it was set. */
  private leftAt = Number.NEGATIVE_INFINITY;
  private isSetAnew = false;
  private readClocks: (() => DeviceClocks) | undefined;

  /**
   * First in each step. A monotonic clock may stand still while the device sleeps, and then GPS time runs behind by as
   * much: it is forgotten, and the next fix or crew member tells it again.
   */
  step(c: { readonly t: number; readonly m: number }): void {
    this.apartMs = this.apart.since(c);
    if (this.apartMs !== 0) {
      this.anchor = undefined;
      this.leftAt = this.apartMs > 0 ? c.t - this.apartMs : Number.NEGATIVE_INFINITY;
      this.sentences.clocksApart();
      this.receivers.clocksApart(this.apartMs);
    }
    this.receivers.step(c.m);
  }

  /** GPS time at a monotonic time from the last anchor on: the only reading that is this device's clock to others. */
  now(m: number): ClockReading | undefined {
    return this.anchor && m >= this.anchor.m ? this.at(m) : undefined;
  }

  /** GPS time on either side of the anchor, for a receipt that waited behind a later fix. */
  at(m: number): ClockReading | undefined {
    const anchor = this.anchor;
    if (!anchor) return undefined;
    const sinceMs = m - anchor.m;
    return { gpsTime: anchor.gpsTime + sinceMs, uncertaintyMs: anchor.uncertaintyMs + Math.abs(sinceMs) * DRIFT };
  }

  /** Offers a new anchor. It is taken unless the clock is more certain by itself. */
  discipline(gpsTime: number, m: number, uncertaintyMs: number): void {
    if (!isFiniteNumber(gpsTime) || !isFiniteNumber(m) || !isFiniteNumber(uncertaintyMs) || uncertaintyMs < 0) return;
    if (this.anchor && m < this.anchor.m) return;
    const now = this.now(m);
    if (now && now.uncertaintyMs < uncertaintyMs) return;
    if (now && Math.abs(now.gpsTime - gpsTime) > APART_MS) this.isSetAnew = true;
    this.anchor = { gpsTime, m, uncertaintyMs };
  }

  /**
   * Whether GPS time turned out to be wrong since this was last asked, as where a computer's own clock stood in for it.
   * What was stamped by it is then as wrong: a reading of a minute ago may look new.
   */
  wasSetAnew(): boolean {
    const { isSetAnew } = this;
    this.isSetAnew = false;
    return isSetAnew;
  }

  /**
   * Offers a GPS fix, carried on from its time to its receipt, if it tells the time. Of one from before
   * the device's clock was set nobody knows how old it is.
   */
  disciplineFix(fix: StampedFix & { readonly m: number; readonly uncertaintyMs?: number }): void {
    if (fix.fixTime <= this.leftAt) return;
    const gpsTime = this.fixes.atReceipt(fix, this.now(fix.m)?.gpsTime);
    if (gpsTime !== undefined) this.discipline(gpsTime, fix.m, fix.uncertaintyMs ?? FIX_UNCERTAINTY_MS);
  }

  /** The stamp of a reading received at `time` and seen at `wall`, with its own GPS time where it has one. */
  stamp(receipt: {
    readonly time: number;
    readonly wall: number;
    readonly m: number;
    readonly observedAt?: number;
  }): Stamp {
    const { time, observedAt } = receipt;
    if (observedAt !== undefined) return { time, observedAt, uncertaintyMs: LABEL_UNCERTAINTY_MS };
    const now = this.now(receipt.m);
    if (!now) return { time };
    return { time, observedAt: now.gpsTime - (receipt.wall - time), uncertaintyMs: now.uncertaintyMs };
  }

  age(reading: Partial<Stamp>, m: number): number | undefined {
    const now = this.now(m);
    return now && observationAge(reading, now);
  }

  /** GPS time, or the device's own clock with the error that it may have. */
  nowOrDevice(wall: number, m: number): ClockReading {
    return this.now(m) ?? { gpsTime: wall, uncertaintyMs: DEVICE_CLOCK_MS };
  }

  /** The reading with its `time` moved back by its age, or nothing when it can be given none. */
  project<R extends Stamp>(reading: R, wall: number, m: number): R | undefined {
    const age = observationAge(reading, this.nowOrDevice(wall, m));
    return age === undefined ? undefined : { ...reading, time: wall - age };
  }

  /** How far UTC is ahead of this device's clock, as far as that changes the tide. */
  utcAheadMs({ t, m }: { readonly t: number; readonly m: number }): number {
    return this.receivers.aheadMs ?? hoursAhead((this.now(m)?.gpsTime ?? t) - t);
  }

  /** The monotonic time of a wall time; without a reader the two count as one. */
  monotonicAt(wall: number): number {
    const clocks = this.readClocks?.();
    return clocks ? clocks.m - (clocks.wall - wall) : wall;
  }

  /** Gives the clock a reader of this device's clocks, for callers that know only a wall time. */
  setMonotonic(read: () => DeviceClocks): void {
    this.readClocks = read;
  }
}

/** For callers that have no clock of their own: one for each page, worker or process. */
export const pageObservationClock = new ObservationClock();
