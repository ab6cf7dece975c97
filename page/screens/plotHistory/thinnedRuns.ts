// Long series as few points as look the same: a month has forty thousand minutes, and a plot some hundred pixels.
import type { ChartPoint } from "../../../src/track/historyCharts.ts";
import type { TimeRange } from "../../model/tide/timelineData.ts";

export interface Series<Item> {
  /** By time. */
  readonly items: readonly Item[];
  readonly at: (item: Item) => number;
  /** Null: nothing was read then. */
  readonly value: (item: Item) => number | null;
  /** Without a value for longer the line ends. */
  readonly gapMs: number;
}

/** The first item from a time on. */
export function firstFrom<Item>(items: readonly Item[], at: (item: Item) => number, from: number): number {
  let [low, high] = [0, items.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    const item = items[middle];
    if (item !== undefined && at(item) < from) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** Unbroken stretches; of the points that share a column of pixels the first, the lowest, the highest and the last. */
export function thinnedRuns<Item>(
  { items, at, value, gapMs }: Series<Item>,
  { from, to }: TimeRange,
  widthPx: number,
): readonly (readonly ChartPoint[])[] {
  const perPx = (to - from) / Math.max(1, widthPx);
  const runs: ChartPoint[][] = [];
  let run: ChartPoint[] = [];
  let column = Number.NaN;
  let [first, low, high, last]: (ChartPoint | null)[] = [null, null, null, null];
  const endColumn = () => {
    if (!first || !low || !high || !last) return;
    const [earlier, later] = low.t <= high.t ? [low, high] : [high, low];
    for (const point of [first, earlier, later, last]) if (run.at(-1) !== point) run.push(point);
    [first, low, high, last] = [null, null, null, null];
  };
  for (let i = firstFrom(items, at, from); i < items.length; i++) {
    const item = items[i] as Item;
    const t = at(item);
    if (t > to) break;
    const v = value(item);
    if (v === null) continue;
    const own = Math.floor((t - from) / perPx);
    const isBroken = last ? t - last.t > gapMs : false;
    if (own !== column || isBroken) endColumn();
    const before = run.at(-1);
    if (before && first === null && t - before.t > gapMs) {
      runs.push(run);
      run = [];
    }
    column = own;
    const point = { t, v };
    first ??= point;
    if (!low || v < low.v) low = point;
    if (!high || v > high.v) high = point;
    last = point;
  }
  endColumn();
  return run.length > 0 ? [...runs, run] : runs;
}
