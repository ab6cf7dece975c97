// What hour it is by the boat's receivers, for what changes with the hours: the tide. A computer whose clock is some hours
// wrong would find water over a ledge that is dry.
import { quantile } from "../numbers.ts";

const DAY_MS = 86_400_000;
/** An old GPS counts its weeks up to here, and then dates everything from the first one on. */
export const WEEKS_COUNTED_MS = 1024 * 7 * DAY_MS;
/** Clocks closer than this tell the same tide. */
const SAME_HOUR_MS = 900_000;
const KEPT = 9;
/** So many must agree before the computer's clock is found wrong. */
const ENOUGH = 3;
/** Who told the hour tells it again within this time. */
const AWAITED_MS = 10_000;

export interface ToldUtc {
  readonly ms: number;
  /** The receiver also told the day. */
  readonly dated: boolean;
}

export class ReceiverUtc {
  /** How far UTC is ahead of this device's clock; null while no receiver has told it. */
  aheadMs: number | null = null;
  /** The hour is in doubt, and about to be told again. */
  isAwaited = false;
  private awaitedSinceM: number | null = null;
  private told: number[] = [];
  private isDated = false;

  /** `wallMs`: the receipt on this device's clock. */
  hear({ ms, dated }: ToldUtc, wallMs: number): void {
    if (dated && !this.isDated) this.told = [];
    if (!dated && this.isDated) return;
    this.isDated = dated;
    this.told.push(aheadOf(ms, wallMs));
    if (this.told.length > KEPT) this.told.shift();
    // Two receivers may disagree: whichever was followed first is followed on.
    const { aheadMs } = this;
    const stands = aheadMs !== null && this.told.some((ahead) => hoursAhead(ahead - aheadMs) === 0);
    if (!stands && this.told.length >= ENOUGH) this.aheadMs = quantile(this.told, 0.5);
  }

  /** First in each step: what is told in the middle of one is not yet known to all of it. */
  step(m: number): void {
    if (!this.isAwaited) return;
    this.awaitedSinceM ??= m;
    this.isAwaited = this.aheadMs === null && m - this.awaitedSinceM < AWAITED_MS;
  }

  /** This device's clock may be hours off, and the receivers will soon say. */
  expect(): void {
    this.isAwaited = true;
    this.awaitedSinceM = null;
  }

  /** This device slept or its clock was set, and went on by so much more than the time that passed. */
  clocksApart(byMs: number): void {
    if (this.aheadMs !== null && (this.aheadMs !== 0 || hoursAhead(byMs) !== 0)) this.expect();
    this.aheadMs = null;
    this.told = [];
    this.isDated = false;
  }
}

/** 0 where both tell the same hour, whatever the dates: then the receiver's is wrong. */
function aheadOf(utcMs: number, wallMs: number): number {
  const aheadMs = nearest(utcMs - wallMs, WEEKS_COUNTED_MS);
  return hoursAhead(nearest(aheadMs, DAY_MS)) === 0 ? 0 : aheadMs;
}

/** 0 for a difference that does not change the tide. */
export const hoursAhead = (ms: number): number => (Math.abs(ms) <= SAME_HOUR_MS ? 0 : ms);

const nearest = (ms: number, periodMs: number): number => ms - Math.round(ms / periodMs) * periodMs;
