// Which positions tell GPS time: devices also give an old one as new, or repeat the last.
import { APART_MS } from "./clocksApart.ts";
import { WEEKS_COUNTED_MS } from "./receiverUtc.ts";

/** Stamps that went on by so much, just as this device's clock did, come of a clock that runs. */
const RUNS_MS = 5000;

export interface StampedFix {
  /** The position's own stamp. */
  readonly gpsTime: number;
  /** When it was taken and when it came, both on the wall clock. */
  readonly fixTime: number;
  readonly wall: number;
}

export class FixTimes {
  /** The first of the last positions whose stamps are equally far ahead of the wall clock. It outlasts a sleep. */
  private first: { readonly stamp: number; readonly aheadMs: number } | null = null;

  /**
   * GPS time at the receipt of a position. Nothing while neither the wall clock nor what GPS time is by now (`known`) nor
   * the positions before it agree.
   */
  atReceipt({ gpsTime, fixTime, wall }: StampedFix, known: number | undefined): number | undefined {
    const stamp = gpsTime + lostWeeksMs(gpsTime, wall);
    const told = stamp + Math.max(0, wall - fixTime);
    const aheadMs = told - wall;
    if (this.first === null || !agree(aheadMs, this.first.aheadMs)) this.first = { stamp, aheadMs };
    const runs = stamp - this.first.stamp >= RUNS_MS;
    return runs || agree(told, wall) || (known !== undefined && agree(told, known)) ? told : undefined;
  }
}

const agree = (a: number, b: number): boolean => Math.abs(a - b) <= APART_MS;

/** A receiver whose count of weeks began anew dates everything too early, never too late. */
const lostWeeksMs = (gpsTime: number, wall: number): number =>
  Math.max(0, Math.round((wall - gpsTime) / WEEKS_COUNTED_MS)) * WEEKS_COUNTED_MS;
