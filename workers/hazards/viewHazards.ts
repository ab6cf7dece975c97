// The charted hazards about the chart's view, read again until nothing is missing.
import { backoffMs } from "../../src/backoff.ts";
import type { ComputeWorkerAnswer } from "../../src/compute/computeMessages.ts";
import { isLasting } from "../../src/data/blocks/fetchFailed.ts";
import { reasonsOf } from "../../src/data/failureWords.ts";
import { type Bbox, bboxCovers, padBbox } from "../../src/geo.ts";
import type { ChartedHazards, ReadHazards } from "./chartHazards.ts";

/**
 * Read beyond the view on each side, so that small pans stay covered and need no new read.
 */
const PAD_M = 3000;
const RETRY_MS = 10_000;
const RETRY_CAP_MS = 5 * 60_000;

interface Kept extends ChartedHazards {
  readonly bbox: Bbox;
  /**
   * When the read ended, by performance.now(); the wait for the next try counts from here.
   */
  readonly at: number;
}

export interface HeldHazards
  extends Pick<ChartedHazards, "hazards" | "noAnchor" | "structures" | "complete" | "failures"> {
  /** Nothing is missing, and it is this view's. */
  readonly ready: boolean;
  /** The view's are being read. */
  readonly pending: boolean;
  /** Another try may bring what is missing. Hazards that nobody published it does not. */
  readonly mayCome: boolean;
}

/**
 * An incomplete read that names no reason may still come, and so may one with a single passing
 * reason among lasting ones. Only lasting reasons make it hopeless.
 */
const mayComeOf = ({ complete, failureReasons }: ChartedHazards): boolean => {
  const reasons = reasonsOf(failureReasons);
  return !complete && (reasons.length === 0 || reasons.some((reason) => !isLasting(reason)));
};

export interface ViewHazardsOptions {
  readonly read: ReadHazards;
  readonly tell: (message: ComputeWorkerAnswer) => void;
}

/**
 * Keeps the hazards of one read at a time: the next one taken replaces them whole, with no merging
 * as for boats. Both the asking view and the retry timer start reads, and a new read calls off the
 * one before.
 */
export class ViewHazards {
  /** Grows with every read. */
  version = 0;

  private readonly options: ViewHazardsOptions;
  private kept: Kept | null = null;
  private view: Bbox | null = null;
  private reading: { readonly bbox: Bbox; readonly stop: AbortController } | null = null;
  /**
   * Reads in a row that failed or fell short. It sets the wait before the next try, and a complete
   * read puts it back to 0.
   */
  private incomplete = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private owed = false;

  constructor(options: ViewHazardsOptions) {
    this.options = options;
  }

  /**
   * Answers at once from what is kept, and may start a read whose result comes later through
   * `tell`.
   */
  viewHazardsFor(box: Bbox): HeldHazards {
    this.view = box;
    const { kept } = this;
    const isCovered = kept !== null && bboxCovers(kept.bbox, box);
    const isDue = kept !== null && !kept.complete && performance.now() >= kept.at + this.retryMs();
    // Compared with the padded box, so a pan within it does not call off the read under way.
    const isBeingRead = this.reading !== null && bboxCovers(this.reading.bbox, box);
    if (!isBeingRead && (!isCovered || isDue)) void this.read(box);
    const { hazards = [], noAnchor = [], structures = [] } = kept ?? {};
    const lists = { hazards, noAnchor, structures };
    // Hazards of another view are still handed out, but marked as not ready.
    if (!isCovered) return { ...lists, complete: false, failures: [], ready: false, pending: true, mayCome: true };
    const { complete, failures } = kept;
    // A retry may be running even so: `pending` is for a view that has nothing of its own yet.
    return { ...lists, complete, failures, ready: complete, pending: false, mayCome: mayComeOf(kept) };
  }

  /** Whether the view's heat map waits for hazards. */
  setOwed(owed: boolean): void {
    if (owed === this.owed) return;
    this.owed = owed;
    this.options.tell({ type: "view-hazards", owed });
  }

  /** Another release is followed: its hazards may be others. */
  released(): void {
    if (this.kept && this.view) void this.read(this.view);
  }

  private retryMs(): number {
    return backoffMs(this.incomplete, RETRY_MS, RETRY_CAP_MS);
  }

  private async read(view: Bbox): Promise<void> {
    this.reading?.stop.abort();
    const reading = { bbox: padBbox(view, PAD_M), stop: new AbortController() };
    this.reading = reading;
    try {
      const read = await this.options.read(reading.bbox, { signal: reading.stop.signal, cls: "own" });
      // A read that was replaced may answer all the same; its result must not overwrite the newer
      // one's.
      if (this.reading === reading) this.take({ ...read, bbox: reading.bbox, at: performance.now() });
    } catch (error) {
      // The read that took its place sees to the retries, so this one neither counts as a failure
      // nor sets a timer.
      if (reading.stop.signal.aborted) return;
      console.warn("charted hazards not read", error);
      this.incomplete += 1;
      this.retryLater();
    } finally {
      // By now a newer read may stand here, and it must not be wiped.
      if (this.reading === reading) this.reading = null;
    }
  }

  private take(kept: Kept): void {
    this.kept = kept;
    // Must come before retryLater, which works out its wait from this count.
    this.incomplete = kept.complete ? 0 : this.incomplete + 1;
    // The view may have moved since the read began, so the box is held against the present one.
    // The debt is also settled when what is missing will not come.
    const isPaid = this.view !== null && bboxCovers(kept.bbox, this.view) && !mayComeOf(kept);
    this.setOwed(this.owed && !isPaid);
    this.version += 1;
    const { hazards, complete } = kept;
    this.options.tell({ type: "hazards-updated", count: hazards.length, complete, hazards });
    if (complete) clearTimeout(this.retry);
    else this.retryLater();
  }

  private retryLater(): void {
    clearTimeout(this.retry);
    this.retry = setTimeout(() => {
      // With a read under way the timer does nothing, as the end of that read sets the next one if
      // need be.
      if (this.reading === null && this.view && !this.isComplete(this.view)) void this.read(this.view);
    }, this.retryMs());
  }

  private isComplete(view: Bbox): boolean {
    return this.kept?.complete === true && bboxCovers(this.kept.bbox, view);
  }
}
