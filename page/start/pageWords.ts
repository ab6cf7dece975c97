// The page's texts: English is part of each script, the user's language is fetched table by table.
import type { LanguageMessage } from "../../src/compute/computeMessages.ts";
import type { Table } from "../../src/i18n/catalogue.ts";
import { setLang } from "../../src/i18n/index.ts";
import type { Lang } from "../../src/i18n/languages.ts";
import { redrawAll } from "../elements/view.ts";
import { chosenLang, keepLang, pageLang } from "../platform/pageLang.ts";

const TABLES = import.meta.glob<Readonly<Record<string, Table>>>(["../../src/i18n/*/*.ts", "!../../src/i18n/en/*"]);

/** "…/i18n/es/crew.ts" */
const PLACE = /\/(\w+)\/(\w+)\.ts$/;

let held: Table = {};
let heldLang: Lang | null = null;

/**
 * Fetches the tables of these namespaces, or of all, and words the page with them; a table once fetched is not fetched
 * again. Where one is missing or does not load, its texts stay English.
 */
export async function loadPageWords(namespaces?: readonly string[]): Promise<void> {
  const lang = pageLang();
  document.documentElement.lang = lang;
  if (lang !== heldLang) held = {};
  heldLang = lang;
  const wanted = Object.entries(TABLES).filter(([path]) => {
    const [, tableLang, namespace = ""] = PLACE.exec(path) ?? [];
    return tableLang === lang && (namespaces?.includes(namespace) ?? true);
  });
  const loaded = await Promise.allSettled(wanted.map(([, load]) => load()));
  // Another one was chosen meanwhile.
  if (lang !== heldLang) return;
  for (const result of loaded) {
    if (result.status === "fulfilled") held = Object.assign({}, held, ...Object.values(result.value));
  }
  setLang(lang, held);
  const failed = loaded.find((result) => result.status === "rejected");
  if (failed) throw failed.reason;
}

/**
 * Words everything on the page anew; null follows the device. Answers false where the language's words did not load,
 * such as without internet or after a newer build took their place on the server: the page keeps its language then.
 */
export async function choosePageLang(lang: Lang | null): Promise<boolean> {
  const before = chosenLang();
  keepLang(lang);
  const isLoaded = await loadPageWords().then(
    () => true,
    (error) => {
      console.warn("language words did not load:", error);
      return false;
    },
  );
  if (!isLoaded && chosenLang() === lang) {
    keepLang(before);
    await loadPageWords().catch(() => {});
  }
  redrawAll();
  return isLoaded;
}

/** The page's language and words, as its workers take them. */
export const wordsForWorkers = (): LanguageMessage => ({ type: "i18n", lang: pageLang(), table: held });
