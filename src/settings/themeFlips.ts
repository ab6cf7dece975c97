// When the automatic theme will change next: changes are waited for, not looked for.
import { resolveTheme, type ThemeRecord } from "./themeRecord.ts";

const DAY_MS = 86_400_000;
const STEP_MS = 300_000;
const EXACT_MS = 1000;

interface ThemeFlips {
  /** Whether it is night at the start. */
  readonly night: boolean;
  /** In their order, each at most a second late. */
  readonly flips: readonly number[];
}

export function themeFlips(
  { mode, at }: ThemeRecord,
  fromMs: number,
  days = 30,
  localHour: (timeMs: number) => number = (timeMs) => new Date(timeMs).getHours(),
): ThemeFlips {
  const isNight = (timeMs: number) => resolveTheme(mode, timeMs, at, localHour(timeMs)) === "night";
  const night = isNight(fromMs);
  const flips: number[] = [];
  if (mode !== "auto") return { night, flips };
  let before = night;
  for (let timeMs = fromMs + STEP_MS; timeMs <= fromMs + days * DAY_MS; timeMs += STEP_MS) {
    if (isNight(timeMs) === before) continue;
    let [low, high] = [timeMs - STEP_MS, timeMs];
    while (high - low > EXACT_MS) {
      const middle = Math.floor((low + high) / 2);
      if (isNight(middle) === before) low = middle;
      else high = middle;
    }
    flips.push(high);
    before = !before;
  }
  return { night, flips };
}
