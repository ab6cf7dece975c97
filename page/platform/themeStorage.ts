// The theme as the device keeps it between visits, and its way onto the page. The first-paint script uses it too.
import { isRecord, parseJson } from "../../src/json.ts";
import { parseThemeRecord, resolveTheme, THEME_BG, type Theme, type ThemeRecord } from "../../src/ui/themeRecord.ts";

const MODE_KEY = "quillomarn:theme";
const AT_KEY = "quillomarn:theme-at";
/** Where the page's preferences stand; here only the chart's look is read. */
const PREFS_KEY = "quillomarn:v1";

export type ChartLook = keyof typeof THEME_BG;

/** A browser that keeps nothing for this page reads as an empty one. */
function kept(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function readThemeRecord(): ThemeRecord {
  return parseThemeRecord({ mode: kept(MODE_KEY), at: parseJson(kept(AT_KEY)) });
}

export function keepThemeRecord({ mode, at }: ThemeRecord): void {
  try {
    localStorage.setItem(MODE_KEY, mode);
    if (at) localStorage.setItem(AT_KEY, JSON.stringify(at));
    else localStorage.removeItem(AT_KEY);
  } catch {
    // It holds until the page closes.
  }
}

export function readChartLook(): ChartLook {
  const prefs = parseJson(kept(PREFS_KEY));
  return isRecord(prefs) && prefs.chartLook === "standard" ? "standard" : "traditional";
}

export function themeNow({ mode, at }: ThemeRecord): Theme {
  return resolveTheme(mode, Date.now(), at, new Date().getHours());
}

export function showTheme(theme: Theme, look: ChartLook): void {
  const root = document.documentElement;
  const ground = THEME_BG[look][theme];
  root.dataset.theme = theme;
  root.classList.toggle("qm-traditional", look === "traditional");
  root.style.setProperty("--qm-ground", ground);
  document.querySelector("meta[name=theme-color]")?.setAttribute("content", ground);
}
