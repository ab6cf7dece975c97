// Runs inside the page's head, before anything is painted: a page opened at night never flashes white, and the words of
// another language come beside the page's script, not after it.
import { pageLang } from "../platform/pageLang.ts";
import { readChartLook, readThemeRecord, showTheme, themeNow } from "../platform/themeStorage.ts";

/** The build's files with the first words of each language; English is part of the page. */
declare const FIRST_WORDS: Readonly<Record<string, string>>;

showTheme(themeNow(readThemeRecord()), readChartLook());

const lang = pageLang();
const words = FIRST_WORDS[lang];
document.documentElement.lang = lang;
if (words !== undefined) {
  const link = document.createElement("link");
  Object.assign(link, { rel: "modulepreload", crossOrigin: "", href: words });
  document.head.append(link);
}
