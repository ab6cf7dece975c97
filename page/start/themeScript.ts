// Runs inside the page's head, before anything is painted: a page opened at night never flashes white.
import { readChartLook, readThemeRecord, showTheme, themeNow } from "../platform/themeStorage.ts";

showTheme(themeNow(readThemeRecord()), readChartLook());
