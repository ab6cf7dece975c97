// What followed a warning: the highest wind aboard, and whether a squall struck.
import { WATCH_WEATHER_THRESHOLDS as LIMITS } from "./thresholds.ts";

/** Times are wall ms. */
export interface OutcomeRecord {
  readonly atMs: number;
  readonly text: string;
  /** Null until the wind was measured. */
  readonly maxWind: { readonly kt: number; readonly atMs: number } | null;
  readonly squallAtMs: number | null;
}

export class WarningOutcome {
  private open: readonly OutcomeRecord[] = [];

  warned(t: number, text: string): void {
    this.open = [...this.open, { atMs: t, text, maxWind: null, squallAtMs: null }];
  }

  wind(t: number, kt: number): void {
    this.open = this.open.map((record) =>
      record.maxWind === null || kt > record.maxWind.kt ? { ...record, maxWind: { kt, atMs: t } } : record,
    );
  }

  squall(t: number): void {
    this.open = this.open.map((record) => ({ ...record, squallAtMs: record.squallAtMs ?? t }));
  }

  /** Removes and answers those whose time has run. */
  due(t: number): readonly OutcomeRecord[] {
    const isDue = ({ atMs }: OutcomeRecord) => t - atMs >= LIMITS.warningOutcomeMs;
    if (!this.open.some(isDue)) return [];
    const due = this.open.filter(isDue);
    this.open = this.open.filter((record) => !isDue(record));
    return due;
  }

  /** Removes and answers all. */
  drain(): readonly OutcomeRecord[] {
    const { open } = this;
    this.open = [];
    return open;
  }
}
