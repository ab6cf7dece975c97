// Runs inside the page's head, before anything is painted: a page opened at night never flashes white, and the words of
// another language come beside the page's script, not after it.
import { pageLang } from "../platform/pageLang.ts";
import { readChartLook, readThemeRecord, showTheme, themeNow } from "../platform/themeStorage.ts";

/** The build's files that the first words of each language need; English is part of the page. */
declare const FIRST_WORDS: Readonly<Record<string, readonly string[]>>;

showTheme(themeNow(readThemeRecord()), readChartLook());

const lang = pageLang();
document.documentElement.lang = lang;
for (const href of FIRST_WORDS[lang] ?? []) {
  const link = document.createElement("link");
  Object.assign(link, { rel: "modulepreload", crossOrigin: "", href });
  document.head.append(link);
}
