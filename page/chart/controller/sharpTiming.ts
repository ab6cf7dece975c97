// Times how long the chart is not sharp after its zoom has changed, and what the time went into.
import type { DataAnswer, ImageAnswer } from "../../../src/chart/chartMessages.ts";
import type { ZoomSharpRow } from "./chartLogs.ts";

/** A smaller change of zoom is not timed. */
const LEAST_ZOOM = 0.25;

interface ZoomChange {
  readonly startedAt: number;
  readonly from: number;
  readonly to: number;
  steps: number;
}

export class SharpTiming {
  private settledZoom: number;
  private change: ZoomChange | null = null;
  private view: { readonly at: number; readonly answer: ImageAnswer | DataAnswer } | null = null;

  constructor(zoom: number) {
    this.settledZoom = zoom;
  }

  mapRests(zoom: number): void {
    if (Math.abs(zoom - this.settledZoom) >= LEAST_ZOOM) {
      this.change = { startedAt: performance.now(), from: this.settledZoom, to: zoom, steps: 0 };
    }
    this.settledZoom = zoom;
  }

  viewAnswered(answer: ImageAnswer | DataAnswer): void {
    this.view = { at: performance.now(), answer };
  }

  /** A new picture is on the map, and took so long to draw. The row comes with the first one that is sharp. */
  shown(isSharp: boolean, drawMs: number): Omit<ZoomSharpRow, "at"> | null {
    const { change, view } = this;
    if (!change) return null;
    change.steps += 1;
    if (!isSharp) return null;
    this.change = null;
    const ms = Math.round(performance.now() - change.startedAt);
    const answer = view && view.at >= change.startedAt ? view.answer : null;
    const { readMs = 0, drawMs: computeMs = 0, behindMs = 0, coldReads = 0, tiles = 0, rivals = 0 } = answer ?? {};
    const paintMs = Math.round(drawMs);
    return {
      fromZoom: Math.round(change.from * 100) / 100,
      toZoom: Math.round(change.to * 100) / 100,
      msToSharp: ms,
      readMs,
      computeMs,
      tilesRead: tiles,
      fromCache: coldReads === 0,
      behindMs,
      drawMs: paintMs,
      otherMs: Math.max(0, ms - readMs - computeMs - behindMs - paintMs),
      rivals,
      steps: change.steps - 1,
    };
  }
}
