// The theme as the device keeps it between visits, and its way onto the page. The first-paint script uses it too.
import { isRecord, parseJson } from "../../src/json.ts";
import {
  type ChartLookName,
  parseThemeRecord,
  resolveTheme,
  THEME_BG,
  type Theme,
  type ThemeRecord,
} from "../../src/settings/themeRecord.ts";
import { deviceTexts } from "./deviceTexts.ts";

const MODE_KEY = "quillomarn:theme";
const AT_KEY = "quillomarn:theme-at";
/** Where the page's preferences stand; here only the chart's look is read. */
const PREFS_KEY = "quillomarn:v1";

export function readThemeRecord(): ThemeRecord {
  return parseThemeRecord({ mode: deviceTexts.getItem(MODE_KEY), at: parseJson(deviceTexts.getItem(AT_KEY)) });
}

export function keepThemeRecord({ mode, at }: ThemeRecord): void {
  deviceTexts.setItem(MODE_KEY, mode);
  if (at) deviceTexts.setItem(AT_KEY, JSON.stringify(at));
  else deviceTexts.removeItem(AT_KEY);
}

export function readChartLook(): ChartLookName {
  const prefs = parseJson(deviceTexts.getItem(PREFS_KEY));
  return isRecord(prefs) && prefs.chartLook === "standard" ? "standard" : "traditional";
}

export function themeNow({ mode, at }: ThemeRecord): Theme {
  return resolveTheme(mode, Date.now(), at, new Date().getHours());
}

export function showTheme(theme: Theme, look: ChartLookName): void {
  const root = document.documentElement;
  const ground = THEME_BG[look][theme];
  root.dataset.theme = theme;
  root.classList.toggle("qm-traditional", look === "traditional");
  root.style.setProperty("--qm-ground", ground);
  document.querySelector("meta[name=theme-color]")?.setAttribute("content", ground);
}
