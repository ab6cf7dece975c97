// How the edge of a chart is divided: into fine steps of latitude or longitude, and figures at some of them.
import { fixed } from "../../../src/i18n/index.ts";

export interface GradedEdge {
  /** In minutes of arc, from where the edge begins to where it ends: one below the other where they fall along it. */
  readonly fromMin: number;
  readonly toMin: number;
  readonly lengthPx: number;
  readonly placeOf: (minutes: number) => number;
}

export interface Graduation {
  /** Every second step, which is filled with ink: from pixel to pixel. */
  readonly bars: readonly (readonly [from: number, to: number])[];
  readonly figures: readonly { readonly at: number; readonly text: string; readonly isDegree: boolean }[];
}

/** In minutes: each divides half the world. */
const STEPS_MIN = [0.01, 0.02, 0.05, 0.1, 0.2, 0.5, 1, 2, 5, 10, 30, 60, 120, 300, 600, 1800] as const;
const LEAST_PX = { bar: 12, figure: 130 } as const;
const HALF_WORLD_MIN = 180 * 60;

export function graduate({ fromMin, toMin, lengthPx, placeOf }: GradedEdge): Graduation {
  const [low, high] = [Math.min(fromMin, toMin), Math.max(fromMin, toMin)];
  const perMinute = lengthPx / (high - low);
  const step = STEPS_MIN.find((minutes) => minutes * perMinute >= LEAST_PX.bar);
  const figured = STEPS_MIN.find(
    (minutes) => step && minutes * perMinute >= LEAST_PX.figure && isMultiple(minutes, step),
  );
  if (step === undefined) return { bars: [], figures: [] };
  const bars: [number, number][] = [];
  for (let i = 2 * Math.floor(low / step / 2); i * step <= high; i += 2) {
    const ends = [placeOf(i * step), placeOf((i + 1) * step)].map((px) => Math.min(lengthPx, Math.max(0, px)));
    bars.push([Math.min(...ends), Math.max(...ends)]);
  }
  const figures = [];
  if (figured !== undefined) {
    for (let i = Math.ceil(low / figured); i * figured <= high; i += 1) {
      const { text, isDegree } = figureOf(i * figured, figured);
      figures.push({ at: placeOf(i * figured), text, isDegree });
    }
  }
  return { bars, figures };
}

const isMultiple = (minutes: number, step: number): boolean =>
  Math.abs(minutes / step - Math.round(minutes / step)) < 1e-6;

/** "46° 50′", and "47°" at a whole degree. */
function figureOf(minutes: number, step: number): { text: string; isDegree: boolean } {
  const inWorld = Math.abs(minutes) > HALF_WORLD_MIN ? 2 * HALF_WORLD_MIN - Math.abs(minutes) : Math.abs(minutes);
  const decimals = step < 0.1 ? 2 : step < 1 ? 1 : 0;
  const rounded = Number(inWorld.toFixed(decimals));
  const degrees = Math.floor(rounded / 60);
  const rest = rounded - 60 * degrees;
  if (rest < 0.005) return { text: `${degrees}°`, isDegree: true };
  return {
    text: `${degrees}° ${fixed(rest, decimals).padStart(decimals > 0 ? 3 + decimals : 2, "0")}′`,
    isDegree: false,
  };
}
