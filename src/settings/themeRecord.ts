// The user's day or night look, as page, service and desktop window share it.
import { recordOf } from "../json.ts";
import { isDaylight } from "../time/daylight.ts";

export type ThemeChoice = "auto" | "day" | "night";
export type Theme = "day" | "night";

export interface ThemeRecord {
  readonly mode: ThemeChoice;
  /** Whose daylight decides an "auto" mode. */
  readonly at: { readonly lat: number; readonly lon: number } | null;
}

/** The background by chart look, before anything else is painted. */
export const THEME_BG = {
  standard: { day: "#e7ebe9", night: "#081019" },
  traditional: { day: "#e6dbbd", night: "#080d14" },
} as const;

/** The engraved paper chart, or the plain one of colours. */
export type ChartLookName = keyof typeof THEME_BG;

export function parseThemeRecord(value: unknown): ThemeRecord {
  const record = recordOf(value);
  const mode = record.mode === "day" || record.mode === "night" ? record.mode : "auto";
  const at = recordOf(record.at);
  const { lat, lon } = at;
  const valid = typeof lat === "number" && typeof lon === "number" && Math.abs(lat) <= 90 && Math.abs(lon) <= 180;
  return { mode, at: valid ? { lat, lon } : null };
}

export function resolveTheme(mode: ThemeChoice, nowMs: number, at: ThemeRecord["at"], localHour: number): Theme {
  if (mode !== "auto") return mode;
  const light = at ? isDaylight(nowMs, at.lat, at.lon) : localHour >= 7 && localHour < 19;
  return light ? "day" : "night";
}
