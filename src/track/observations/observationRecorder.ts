// Thins what the instruments say into what is worth keeping along the track.
import { isFiniteNumber } from "../../numbers.ts";
import {
  type DepthObservation,
  emptyObservations,
  type ObservationEvent,
  type ObservationSeries,
} from "../observationSeries.ts";
import type { InstrumentSample } from "./instrumentSamples.ts";
import {
  addSample,
  closeWindow,
  type FrameWindow,
  type LastWritten,
  OBS_THRESHOLDS,
  openWindow,
} from "./observationFrame.ts";

const { depthSampleMs, depthDeadbandM, frameMs } = OBS_THRESHOLDS;
/** Differences smaller than this are the arithmetic's. */
const SAME_M = 1e-9;

export class TrackObservationRecorder {
  /**
   * The last depth that was kept, not the last one heard, so small changes add up until they
   * count.
   */
  private lastDepth: DepthObservation | undefined;
  /**
   * Undefined until the first usable depth, which therefore gives no event even if it has no
   * bottom.
   */
  private isBottomLost: boolean | undefined;
  private window: FrameWindow | undefined;
  private last: LastWritten = {};

  /** Begins afresh. An open window is dropped unwritten. */
  reset(): void {
    this.lastDepth = undefined;
    this.isBottomLost = undefined;
    this.window = undefined;
    this.last = {};
  }

  /**
   * The frames returned are of the window before this sample. The sample's own values come out
   * when a later one falls in another window, or with `flush`.
   */
  ingest(sample: InstrumentSample): ObservationSeries {
    const depth = sample.depth ? this.recordDepth(sample.depth) : emptyObservations();
    return { ...depth, frames: this.recordFrame(sample) };
  }

  /** Closes the open window. */
  flush(): ObservationSeries {
    // `last` stays as it is, so the next window is still compared with what was written before.
    const frame = this.window && closeWindow(this.window, this.last);
    this.window = undefined;
    return { ...emptyObservations(), frames: frame ? [frame] : [] };
  }

  event(event: ObservationEvent): ObservationSeries {
    return { ...emptyObservations(), events: [event] };
  }

  private recordDepth(depth: DepthObservation): ObservationSeries {
    const { t, depthM } = depth;
    const isLost = depth.noBottom === true;
    // An unusable depth is dropped before any state changes, so it cannot end a lost bottom.
    if (!Number.isFinite(t) || (!isLost && !isFiniteNumber(depthM))) return emptyObservations();
    const isTurn = this.isBottomLost !== undefined && this.isBottomLost !== isLost;
    this.isBottomLost = isLost;
    // The turn is reported even when the depth itself is not kept.
    const events: ObservationEvent[] = isTurn ? [{ t, kind: isLost ? "no-bottom-start" : "no-bottom-end" }] : [];
    if (!this.depthIsDue(depth)) return { frames: [], depths: [], events };
    this.lastDepth = depth;
    return { frames: [], depths: [depth], events };
  }

  private depthIsDue({ t, depthM, noBottom }: DepthObservation): boolean {
    const last = this.lastDepth;
    // Losing or finding the bottom is kept at once, otherwise a depth is due after five seconds,
    // in either direction of the clock.
    if (!last || last.noBottom !== noBottom || Math.abs(t - last.t) >= depthSampleMs) return true;
    if (noBottom || depthM === undefined) return false;
    // From 5.1 to 5.2 the subtraction gives slightly more than 0.1. The margin keeps that from
    // counting as more than the deadband.
    return last.depthM === undefined || Math.abs(depthM - last.depthM) > depthDeadbandM + SAME_M;
  }

  private recordFrame(sample: InstrumentSample): ObservationSeries["frames"] {
    const { t, depth: _, ...values } = sample;
    if (!Number.isFinite(t) || Object.keys(values).length === 0) return [];
    // A time of 12,345 belongs to the window that starts at 10,000.
    const start = Math.floor(t / frameMs) * frameMs;
    // Any other start closes the window, an earlier one too. This must come before the next line,
    // which opens a window just where `flush` has left none.
    const closed = this.window && this.window.start !== start ? this.flush().frames : [];
    this.window ??= openWindow(start);
    addSample(this.window, sample);
    return closed;
  }
}

/** Series that follow one another, as one. */
export function joinSeries(series: readonly ObservationSeries[]): ObservationSeries {
  return {
    frames: series.flatMap(({ frames }) => frames),
    depths: series.flatMap(({ depths }) => depths),
    events: series.flatMap(({ events }) => events),
  };
}
