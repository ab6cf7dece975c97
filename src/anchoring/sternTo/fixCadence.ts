// How often a source gives positions, and from when on its silence means that it has stopped.
import { median } from "../../numbers.ts";

const KEPT = 8;
const LEAST_INTERVALS = 3;
const INTERVALS_HELD = 3;

export class FixCadence {
  private lastFix: number | null = null;
  private intervals: number[] = [];
  private delays: number[] = [];

  /** Both wall ms. */
  see(fixTime: number, received: number): void {
    const { lastFix } = this;
    if (lastFix !== null && fixTime <= lastFix) return;
    if (lastFix !== null) this.intervals = [...this.intervals, fixTime - lastFix].slice(-KEPT);
    this.delays = [...this.delays, received - fixTime].slice(-KEPT);
    this.lastFix = fixTime;
  }

  /** A position older than this is the last one for now. */
  get heldAfterMs(): number {
    const { intervals, delays } = this;
    if (intervals.length < LEAST_INTERVALS) return Number.POSITIVE_INFINITY;
    return Math.max(0, median(delays)) + INTERVALS_HELD * median(intervals);
  }

  reset(): void {
    this.lastFix = null;
    this.intervals = [];
    this.delays = [];
  }
}
