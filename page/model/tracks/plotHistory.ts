// The history that plots show: read at once, or a long track day by day from its end, and read again as it goes on.
import {
  bucketGaps,
  type HistoryChart,
  historyCharts,
  type WindBucket,
  windBuckets,
} from "../../../src/track/historyCharts.ts";
import { trackEnd } from "../../../src/track/tripRecord.ts";
import type { WorkRunner } from "../../../src/workRunner.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { TimeRange } from "../tide/timelineData.ts";
import type { HistoryRead, PlotTarget } from "./plotHistoryReads.ts";

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const MINUTE_MS = 60_000;

/** How far back the recent past is looked at. */
export const RECENT_RANGES_H = [1, 6, 24, 168] as const;
export type RecentRangeH = (typeof RECENT_RANGES_H)[number];

/** New readings are drawn no more often. */
const LIVE_MS = 20_000;

/** From the newest to the oldest: each but the newest is a whole day of UTC, the oldest from where the span begins. */
export function dayPieces({ from, to }: TimeRange): readonly TimeRange[] {
  const pieces: TimeRange[] = [];
  for (let end = to; end >= from; ) {
    const start = Math.max(from, Math.floor(end / DAY_MS) * DAY_MS);
    pieces.push({ from: start, to: end });
    end = start - 1;
  }
  return pieces;
}

interface HistoryPart {
  readonly buckets: readonly WindBucket[];
  readonly charts: readonly HistoryChart[];
}

const NOTHING: HistoryPart = { buckets: [], charts: [] };

/** The oldest first. */
function joined(parts: readonly HistoryPart[]): HistoryPart {
  const charts = new Map<string, HistoryChart>();
  for (const chart of parts.flatMap((part) => part.charts)) {
    const before = charts.get(chart.id);
    charts.set(chart.id, before ? joinedChart(before, chart) : chart);
  }
  return { buckets: parts.flatMap(({ buckets }) => buckets), charts: [...charts.values()] };
}

/** A line may begin on a later day than the other one. */
function joinedChart(before: HistoryChart, after: HistoryChart): HistoryChart {
  const labels = [...new Set([...before.lines, ...after.lines].map(({ label }) => label))];
  const pointsOf = ({ lines }: HistoryChart, label: string) => lines.find((line) => line.label === label)?.points ?? [];
  return {
    ...after,
    lines: labels.map((label) => ({ label, points: [...pointsOf(before, label), ...pointsOf(after, label)] })),
  };
}

export interface PlotHistoryParts {
  readonly read: (target: PlotTarget, from: number, to: number, byMinute: boolean) => Promise<HistoryRead>;
  readonly runner: WorkRunner;
  readonly now: () => number;
  readonly isHidden: () => boolean;
  readonly setTimer: (run: () => void, ms: number) => unknown;
}

export type HistoryState =
  | { readonly kind: "reading" | "shown" | "failed" }
  /** How many days there are so far. */
  | { readonly kind: "earlier"; readonly have: number; readonly of: number }
  /** What lies before this time could not be read. */
  | { readonly kind: "cut"; readonly from: number };

export class PlotHistory {
  readonly changed = new Listeners<void>();
  private readonly parts: PlotHistoryParts;
  target: PlotTarget = { kind: "recent" };
  rangeH: RecentRangeH = 6;
  state: HistoryState = { kind: "reading" };
  full: TimeRange = { from: 0, to: MINUTE_MS };
  buckets: readonly WindBucket[] = [];
  charts: readonly HistoryChart[] = [];
  gaps: readonly (readonly [from: number, to: number])[] = [];
  /** By the start of the piece. */
  private readonly days = new Map<number, HistoryPart>();
  private reading = 0;
  private isOpen = false;
  private isReading = false;
  private isReloadDue = false;
  private isReloadSet = false;

  constructor(parts: PlotHistoryParts) {
    this.parts = parts;
  }

  /** Resolves when it is read, or overtaken by another. */
  show(target: PlotTarget): Promise<void> {
    this.target = target;
    this.isOpen = true;
    return this.load(true);
  }

  setRange(hours: RecentRangeH): Promise<void> {
    this.rangeH = hours;
    return this.load(true);
  }

  close(): void {
    this.isOpen = false;
    this.reading += 1;
    this.isReloadDue = false;
    this.days.clear();
    this.apply(NOTHING);
  }

  /** There are new readings. A shared boat's are read once. */
  heard(): void {
    if (!this.isOpen || this.target.kind === "boat") return;
    this.isReloadDue = true;
    this.scheduleReload();
  }

  private scheduleReload(): void {
    if (!this.isReloadDue || this.isReloadSet || this.isReading || this.parts.isHidden()) return;
    this.isReloadSet = true;
    this.parts.setTimer(() => {
      this.isReloadSet = false;
      if (!this.isOpen || !this.isReloadDue) return;
      if (this.isReading || this.parts.isHidden()) this.scheduleReload();
      else void this.load(false);
    }, LIVE_MS);
  }

  private spanNow(): TimeRange {
    const now = this.parts.now();
    const { target } = this;
    if (target.kind === "track") return { from: target.track.start, to: trackEnd(target.track, now) };
    return { from: now - this.rangeH * HOUR_MS, to: now };
  }

  /** `isFresh`: for another target or range. A reload keeps what is shown until it has read. */
  private async load(isFresh: boolean): Promise<void> {
    this.reading += 1;
    const { reading } = this;
    this.isReading = true;
    this.isReloadDue = false;
    if (isFresh) {
      this.days.clear();
      this.apply(NOTHING);
      this.say({ kind: "reading" });
    }
    const span = this.spanNow();
    const isLong = span.to - span.from > DAY_MS;
    const pieces = this.target.kind === "track" && isLong ? dayPieces(span) : [span];
    await this.readPieces(reading, span, pieces, isLong);
    if (reading !== this.reading) return;
    this.isReading = false;
    this.scheduleReload();
  }

  private async readPieces(
    reading: number,
    span: TimeRange,
    pieces: readonly TimeRange[],
    byMinute: boolean,
  ): Promise<void> {
    const held: HistoryPart[] = [];
    for (const [i, piece] of pieces.entries()) {
      const isNewest = i === 0;
      const known = isNewest ? undefined : this.days.get(piece.from);
      const part = known ?? (await this.readPiece(piece, byMinute));
      if (reading !== this.reading) return;
      if (!part) {
        this.say(held.length > 0 ? { kind: "cut", from: piece.to + 1 } : { kind: "failed" });
        return;
      }
      if (!isNewest) this.days.set(piece.from, part);
      held.unshift(part);
      const isLast = held.length === pieces.length;
      // A reload has the days before already: nothing shrinks while they are joined again.
      const next = pieces[i + 1];
      if (next && this.days.has(next.from)) continue;
      this.full = { from: span.from, to: Math.max(span.to, span.from + MINUTE_MS) };
      this.apply(joined(held), piece.from);
      this.say(isLast ? { kind: "shown" } : { kind: "earlier", have: held.length, of: pieces.length });
    }
  }

  /** Null when it could not be read. */
  private async readPiece({ from, to }: TimeRange, byMinute: boolean): Promise<HistoryPart | null> {
    try {
      const { observations, fixes } = await this.parts.read(this.target, from, to, byMinute);
      const size = observations.frames.length + fixes.length;
      return await this.parts.runner.work("plot-history", size, () => ({
        buckets: windBuckets(observations, from, to),
        charts: this.target.kind === "recent" ? [] : historyCharts(observations, fixes),
      }));
    } catch (error) {
      console.warn("wind-history: read failed", error);
      return null;
    }
  }

  /** `from`: what lies before is not read yet, and no gap. */
  private apply({ buckets, charts }: HistoryPart, from = this.full.from): void {
    this.buckets = buckets;
    this.charts = charts;
    this.gaps = bucketGaps(buckets, from, this.full.to);
  }

  private say(state: HistoryState): void {
    this.state = state;
    this.changed.tell();
  }
}
