// Paints chart frames in several workers at once, yet leaves the machine to others: on average it takes about one core.
import { letBuffersGo, usedInt32 } from "../../src/chart/depth/spareArrays.ts";
import { subFrame } from "../../src/chart/field/cameraGeometry.ts";
import type { ChartFrame } from "../../src/chart/field/chartFrame.ts";
import { cropMosaicRows } from "../../src/chart/field/cropMosaics.ts";
import type { Mosaic } from "../../src/chart/frame/plannedFrame.ts";
import type { BandPainter } from "../../src/chart/paint/bandPainter.ts";
import { viewBox } from "../../src/chart/paint/paintStrip.ts";
import { slowed } from "../run/slowed.ts";
import { assembleBands, type Band, type BandRequest, bandRows, type PaintedBand, squarePieces } from "./frameBands.ts";
import { cores, type PoolJob, type PoolWorker, workerPool } from "./workerPool.ts";

/** Frames whose cost tells how much may be painted at once after a rest. */
const REMEMBERED = 4;

interface BandJob extends PoolJob<PaintedBand> {
  readonly paced: boolean;
  wanted(): boolean;
  /** It was not painted, for nobody wants it any more. */
  drop(): void;
}

interface RenderPoolOptions {
  readonly start: () => PoolWorker;
  readonly size?: number;
  /** Told when the first paced band begins and when the last has ended. */
  readonly pace?: (busy: boolean) => void;
  readonly now?: () => number;
}

/**
 * Two processors are left out of the count, and one worker is the least: 4 processors give 2
 * workers, 2 give 1, and 16 give 8 because of the cap.
 */
export const renderPoolSize = (most = 8): number => Math.max(1, Math.min(most, cores() - 2));

/** Milliseconds of work that paced bands may take. They grow with time, up to twice what a frame costs. */
class PaceBudget {
  private readonly now: () => number;
  /**
   * Endless until a first paced frame has told its cost. Spending leaves it endless, and the first
   * look after that brings it down to the cap.
   */
  private left = Number.POSITIVE_INFINITY;
  private cap = Number.POSITIVE_INFINITY;
  private lookedAt: number;
  private readonly costs: number[] = [];

  constructor(now: () => number) {
    this.now = now;
    this.lookedAt = now();
  }

  /** How long to wait for the next band; 0: not at all. */
  look(): number {
    const now = this.now();
    // A millisecond of time pays for one of work, whichever worker did it. With 30 ms owed and 10
    // passed since the last look, 20 are still owed and the wait is 20. With exactly nothing left
    // the wait is 1.
    this.left = Math.min(this.cap, this.left + now - this.lookedAt);
    this.lookedAt = now;
    return this.left > 0 ? 0 : Math.max(1, Math.ceil(-this.left));
  }

  /**
   * May take the budget below zero, as a band's cost is known only once it is painted. That debt
   * is what look() waits for.
   */
  spend(ms: number): void {
    this.left -= ms;
  }

  frame(cpuMs: number): void {
    this.costs.push(cpuMs);
    if (this.costs.length > REMEMBERED) this.costs.shift();
    // The dearest of the remembered frames counts: 40, 60 and 50 ms give a cap of 120. It is never
    // below 2, for with a cap of 0 no paced band could start again.
    this.cap = 2 * Math.max(1, ...this.costs);
  }
}

function bandRequest(frame: ChartFrame, texels: readonly Mosaic[], band: Band, withField: boolean): BandRequest {
  const { x0, x1, y0, y1 } = band;
  // One 32-bit number per pixel, so a band of 200 × 100 asks for 20 000. The buffer moves to the
  // worker, which adds it to its own spare arrays before painting.
  const room = usedInt32(((x1 ?? frame.geo.width) - (x0 ?? 0)) * (y1 - y0)).buffer;
  if (x0 === undefined || x1 === undefined) {
    return { ...cropMosaicRows(frame, texels, y0, y1), y0, y1, withField, room };
  }
  const view = viewBox(frame.geo);
  // A piece with its own columns becomes a small frame that starts at 0, 0, so the view box is
  // shifted by the same x0 and y0.
  return {
    ...cropMosaicRows(subFrame(frame, x0, x1, y0, y1).frame, texels, 0, y1 - y0),
    y0: 0,
    y1: y1 - y0,
    view: { x0: view.x0 - x0, x1: view.x1 - x0, y0: view.y0 - y0, y1: view.y1 - y0 },
    withField,
    room,
  };
}

export function renderPool({
  start,
  size = renderPoolSize(),
  pace = () => undefined,
  now = () => performance.now(),
}: RenderPoolOptions): BandPainter {
  const queue: BandJob[] = [];
  const budget = new PaceBudget(now);
  let isWaiting = false;
  let running = 0;

  // Paced jobs stay queued while the budget is in debt, and unpaced ones behind them go ahead.
  // After a splice the index stays, since the following job has moved into that place.
  const next = (): BandJob | undefined => {
    const waitMs = budget.look();
    for (let i = 0; i < queue.length; ) {
      const job = queue[i] as BandJob;
      if (!job.wanted()) {
        queue.splice(i, 1);
        job.drop();
      } else if (job.paced && waitMs > 0) {
        if (!isWaiting) setTimeout(goOn, waitMs);
        isWaiting = true;
        i += 1;
      } else {
        queue.splice(i, 1);
        return job;
      }
    }
    return undefined;
  };
  const pump = workerPool({ start, most: size, next, label: "chart band" });
  const goOn = () => {
    // Cleared before pumping, because next() may have to set another timer at once.
    isWaiting = false;
    pump();
  };

  return async (frame, mosaics, withField, wanted, paced = true) => {
    const bands: Band[] = (withField ? undefined : squarePieces(frame.geo, size)) ?? bandRows(frame.geo.height, size);
    let begun = false;
    let hasFailed = false;
    const paint = (band: Band) =>
      new Promise<PaintedBand | null>((resolve, reject) => {
        let isRunning = false;
        queue.push({
          paced,
          // After one band has failed, the frame is lost, so its other queued bands are dropped
          // instead of painted.
          wanted: () => !hasFailed && wanted(begun),
          drop: () => resolve(null),
          ask: () => {
            // Made before anything is counted: if this throws, isRunning is still false and
            // ended() leaves the count alone.
            const message = bandRequest(frame, mosaics, band, withField);
            begun = true;
            isRunning = true;
            if (paced && running++ === 0) pace(true);
            return { message, transfer: [message.room, ...message.mosaics.map(({ buffer }) => buffer)] };
          },
          answer: (painted) => {
            // The pool asks for its next job right after this, so the cost must be booked by then.
            if (paced) budget.spend(painted.ms);
            letBuffersGo(painted.spent ?? []);
            resolve(painted);
          },
          fail: (error) => {
            hasFailed = true;
            reject(error);
          },
          ended: () => {
            // The pool calls this after it has handed out the next job, so the count does not
            // touch zero between two bands that follow each other.
            if (paced && isRunning && --running === 0) pace(false);
          },
        });
      });
    const painting = Promise.all(bands.map(paint));
    pump();
    const painted = (await painting).filter((band) => band !== null);
    // A dropped band resolves to null, and a frame with a gap is not assembled.
    if (painted.length < bands.length) return null;
    const whole = slowed(() => assembleBands(frame, bands, painted));
    if (paced) budget.frame(whole.cpuMs);
    return whole;
  };
}
