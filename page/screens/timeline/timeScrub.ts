// Choosing a time on a card's curve: by a finger that is drawn along it, or by keys.
import { clamp } from "../../../src/numbers.ts";
import type { TimeRange } from "../../model/tide/timelineData.ts";

const STEP_MS = 600_000;
const KEY_STEP_MS = 3_600_000;
const PAGE_STEPS = 24;
/** What is so close to now is now. */
const NEAR_NOW_MS = 300_000;

/** Null: now. */
export function pickedTime(at: number, range: TimeRange | null, now: number): number | null {
  if (!range) return null;
  const first = Math.ceil(range.from / STEP_MS) * STEP_MS;
  const last = Math.floor(range.to / STEP_MS) * STEP_MS;
  const picked = clamp(Math.round(at / STEP_MS) * STEP_MS, first, last);
  return Math.abs(picked - now) < NEAR_NOW_MS ? null : picked;
}

/** Where a key leads from a time; null: back to now. Undefined: it means nothing here. */
export function keyedTime(
  { key, shiftKey }: Pick<KeyboardEvent, "key" | "shiftKey">,
  from: number,
  range: TimeRange,
): number | null | undefined {
  const step = shiftKey ? STEP_MS : KEY_STEP_MS;
  const leads: Readonly<Record<string, number | null>> = {
    ArrowRight: from + step,
    ArrowUp: from + step,
    ArrowLeft: from - step,
    ArrowDown: from - step,
    PageUp: from + PAGE_STEPS * KEY_STEP_MS,
    PageDown: from - PAGE_STEPS * KEY_STEP_MS,
    Home: null,
    End: range.to,
  };
  return leads[key];
}

export interface TimeScrubParts {
  /** Null where there is no time to choose from. */
  readonly range: () => TimeRange | null;
  /** The time that is chosen; null: now. */
  readonly chosen: () => number | null;
  readonly now: () => number;
  readonly onActivity: () => void;
  readonly onPick: (at: number | null) => void;
  /** A finger begins or ends to draw along the curve. */
  readonly onScrub: (on: boolean) => void;
}

/** What an element listens with: its width stands for the range of times. */
export class TimeScrub {
  private readonly parts: TimeScrubParts;
  private pointer: number | null = null;

  constructor(parts: TimeScrubParts) {
    this.parts = parts;
  }

  pick(at: number | null): void {
    const { now, onActivity, onPick, range } = this.parts;
    onActivity();
    onPick(at === null ? null : pickedTime(at, range(), now()));
  }

  readonly press = (event: PointerEvent): void => {
    if (!this.parts.range() || this.pointer !== null || event.button !== 0) return;
    const { currentTarget, pointerId } = event;
    if (currentTarget instanceof Element) currentTarget.setPointerCapture(pointerId);
    this.pointer = pointerId;
    this.parts.onScrub(true);
    this.pickUnder(event);
  };

  readonly move = (event: PointerEvent): void => {
    if (event.pointerId === this.pointer) this.pickUnder(event);
  };

  readonly end = ({ pointerId }: PointerEvent): void => {
    if (pointerId !== this.pointer) return;
    this.pointer = null;
    this.parts.onScrub(false);
  };

  readonly key = (event: KeyboardEvent): void => {
    const { chosen, now, range: rangeNow } = this.parts;
    const range = rangeNow();
    const at = range ? keyedTime(event, chosen() ?? now(), range) : undefined;
    if (at === undefined) return;
    event.preventDefault();
    this.pick(at);
  };

  private pickUnder({ currentTarget, clientX }: PointerEvent): void {
    const range = this.parts.range();
    if (!range || !(currentTarget instanceof Element)) return;
    const { left, width } = currentTarget.getBoundingClientRect();
    const part = clamp((clientX - left) / Math.max(1, width), 0, 1);
    this.pick(range.from + part * (range.to - range.from));
  }
}
