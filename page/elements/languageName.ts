// What a language is called, with a capital as in a list.
import type { Lang } from "../../src/i18n/languages.ts";

/** In its own language, as whoever reads only that one finds it, unless `shown` is another. */
export function languageName(of: Lang, shown: Lang = of): string {
  const name = new Intl.DisplayNames([shown], { type: "language" }).of(of) ?? of;
  return name.charAt(0).toLocaleUpperCase(shown) + name.slice(1);
}
