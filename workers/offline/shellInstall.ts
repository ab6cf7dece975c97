// Keeps the whole page of this build, and clears away what earlier ones kept.
import { NAMES_FILE, NAMES_INDEX, PAGE_CACHES } from "../../src/data/pageCaches.ts";
import { firstLang } from "../../src/i18n/languages.ts";
import { contract, INTERNAL_KEYS, SHELL_CACHE, SHELL_PREFIX } from "./cacheContract.ts";
import { noteProblem } from "./problems.ts";

const AT_ONCE = 6;
/** The page itself; every page of the application is this one. */
export const ROOT = "./";

const WORDS = /(?:^|\/)assets\/i18n-([a-z]{2})-/;

const FILES_NAMED = /["'](?:\.?\/)?(assets\/[^"'?#]+)["']/g;
const ownFiles = new Set(contract.shellAssets);

/** Whether it is the application's page as this build has it: every file that it names is kept here. */
export function isPageOfBuild(html: string): boolean {
  const named = [...html.matchAll(FILES_NAMED)];
  return named.length > 0 && named.every(([, path = ""]) => ownFiles.has(path));
}

/** All or nothing: the browser tries a failed install again at the next visit. */
export async function installShell(): Promise<void> {
  const cache = await caches.open(SHELL_CACHE);
  const page = await fetch(ROOT, { cache: "reload" });
  if (!page.ok) throw new Error(`shell page ${page.status}`);
  // A newer release may have come since this worker was read, or a harbour's sign-in page answers for all.
  if (!isPageOfBuild(await page.clone().text())) throw new Error("shell page of another build");
  const langs = (await langsRead()).add(firstLang(navigator.languages));
  const assets = contract.shellAssets.filter((path) => {
    const lang = WORDS.exec(path)?.[1];
    return lang === undefined || langs.has(lang);
  });
  const next = assets.values();
  const keep = async () => {
    for (const path of next) {
      const url = new URL(path, location.href).href;
      const response = await fetch(url, { priority: "low" });
      if (!response.ok) throw new Error(`shell asset ${url} ${response.status}`);
      await cache.put(url, response);
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, keep));
  await cache.put(ROOT, page);
}

/** The languages whose words an earlier build kept: the user chose them, whatever the device speaks. */
async function langsRead(): Promise<Set<string>> {
  const langs = new Set<string>();
  for (const name of await caches.keys()) {
    if (!name.startsWith(SHELL_PREFIX)) continue;
    for (const { url } of await (await caches.open(name)).keys()) {
      const [, lang] = WORDS.exec(url) ?? [];
      if (lang !== undefined) langs.add(lang);
    }
  }
  return langs;
}

/**
 * `hasOtherPages`: tabs of the build before may still be open. They keep its files until the next build: one that
 * watches must be able to start its worker anew.
 */
export async function activateShell(hasOtherPages: boolean): Promise<void> {
  const { data, places, photos, trackPages } = PAGE_CACHES;
  const whole = new Set<string>([SHELL_CACHE, data, places, photos]);
  const beginnings = [contract.runtimeBasemap, trackPages];
  const names = await caches.keys();
  const before = names.findLast((name) => name.startsWith(SHELL_PREFIX) && name !== SHELL_CACHE);
  if (before !== undefined) await takeOver(before);
  if (hasOtherPages && before !== undefined) whole.add(before);
  for (const name of names) {
    if (!whole.has(name) && !beginnings.some((beginning) => name.startsWith(beginning))) await caches.delete(name);
  }
  await pruneData().catch((error) => noteProblem("data bucket prune", error));
}

/** This build's files that were fetched before it took over, such as the words of a language that the user chose. */
async function takeOver(before: string): Promise<void> {
  const [from, to] = [await caches.open(before), await caches.open(SHELL_CACHE)];
  try {
    for (const request of await from.keys()) {
      if (!contract.shellAssets.some((path) => request.url.endsWith(`/${path}`)) || (await to.match(request))) continue;
      const response = await from.match(request);
      if (response) await to.put(request, response);
    }
  } catch (error) {
    await noteProblem("shell take-over", error);
  }
}

async function pruneData(): Promise<void> {
  const cache = await caches.open(PAGE_CACHES.data);
  const kept = new Set<string>([INTERNAL_KEYS.problem, INTERNAL_KEYS.namesBuilt]);
  for (const request of await cache.keys()) {
    const { pathname } = new URL(request.url);
    if (kept.has(request.url) || NAMES_INDEX.test(pathname) || NAMES_FILE.test(pathname)) continue;
    await cache.delete(request, { ignoreVary: true });
  }
}
