// The user's look on disk, for the window's first colour.
import { parseThemeRecord, resolveTheme, THEME_BG, type ThemeRecord } from "../src/settings/themeRecord.ts";
import { keep, readKept } from "./keptJson.ts";

export function windowBackground(file: string, now = new Date()): string {
  const { mode, at } = parseThemeRecord(readKept(file));
  return THEME_BG.standard[resolveTheme(mode, now.getTime(), at, now.getHours())];
}

export const keepTheme = (file: string, theme: ThemeRecord): void => keep(file, theme);
