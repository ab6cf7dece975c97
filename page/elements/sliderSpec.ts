// How values lie on a slider: in equal steps, or closer together the larger they are.
import { clamp } from "../../src/numbers.ts";

export interface SliderRange {
  readonly min: number;
  readonly max: number;
  readonly step: number;
  readonly scale?: "log";
  /** What a chosen value is brought to; its step unless it is given. */
  readonly snap?: (value: number) => number;
}

/** `min`, `max` and `step` are those of the range input; its positions are values only on a plain slider. */
export interface SliderSpec {
  readonly min: number;
  readonly max: number;
  readonly step: number;
  position(value: number): number;
  value(position: number): number;
}

const LOG_POSITIONS = 1000;

export function sliderSpec({ min, max, step, scale, snap }: SliderRange): SliderSpec {
  // Twelve digits drop what the multiplication adds.
  const toStep = (value: number) => Number((Math.round(value / step) * step).toPrecision(12));
  const chosen = (value: number) => clamp((snap ?? toStep)(value), min, max);
  const within = (value: number) => clamp(value, min, max);
  if (scale !== "log") return { min, max, step, position: within, value: chosen };
  const growth = Math.log(max / min);
  return {
    min: 0,
    max: LOG_POSITIONS,
    step: 1,
    position: (value) => Math.round((Math.log(within(value) / min) / growth) * LOG_POSITIONS),
    value: (position) => chosen(min * Math.exp((growth * position) / LOG_POSITIONS)),
  };
}
