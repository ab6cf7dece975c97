// The user's look on disk, for the window's first colour.
import { readFileSync, writeFileSync } from "node:fs";
import { parseJson } from "../src/json.ts";
import { parseThemeRecord, resolveTheme, THEME_BG, type ThemeRecord } from "../src/ui/themeRecord.ts";

export function windowBackground(file: string, now = new Date()): string {
  const { mode, at } = parseThemeRecord(readKept(file));
  return THEME_BG.standard[resolveTheme(mode, now.getTime(), at, now.getHours())];
}

export function keepTheme(file: string, theme: ThemeRecord): void {
  try {
    writeFileSync(file, JSON.stringify(theme));
  } catch {
    // The next window opens in the earlier colour.
  }
}

function readKept(file: string): unknown {
  try {
    return parseJson(readFileSync(file, "utf8"));
  } catch {
    return undefined;
  }
}
