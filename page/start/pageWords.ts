// The page's texts: English is part of each script, the user's language is fetched table by table.
import type { LanguageMessage } from "../../src/compute/computeMessages.ts";
import type { Table } from "../../src/i18n/catalogue.ts";
import { setLang } from "../../src/i18n/index.ts";
import { firstLang, type Lang } from "../../src/i18n/languages.ts";

const TABLES = import.meta.glob<Readonly<Record<string, Table>>>(["../../src/i18n/*/*.ts", "!../../src/i18n/en/*"]);

/** "…/i18n/es/crew.ts" */
const PLACE = /\/(\w+)\/(\w+)\.ts$/;

export const pageLang = (): Lang => firstLang(navigator.languages);

let held: Table = {};

/**
 * Fetches the tables of these namespaces, or of all, and words the page with them; a table once fetched is not fetched
 * again. Where one is missing or does not load, its texts stay English.
 */
export async function loadPageWords(namespaces?: readonly string[]): Promise<void> {
  const lang = pageLang();
  document.documentElement.lang = lang;
  const wanted = Object.entries(TABLES).filter(([path]) => {
    const [, tableLang, namespace = ""] = PLACE.exec(path) ?? [];
    return tableLang === lang && (namespaces?.includes(namespace) ?? true);
  });
  const loaded = await Promise.allSettled(wanted.map(([, load]) => load()));
  for (const result of loaded) {
    if (result.status === "fulfilled") held = Object.assign({}, held, ...Object.values(result.value));
  }
  setLang(lang, held);
  const failed = loaded.find((result) => result.status === "rejected");
  if (failed) throw failed.reason;
}

/** The page's language and words, as its workers take them. */
export const wordsForWorkers = (): LanguageMessage => ({ type: "i18n", lang: pageLang(), table: held });
