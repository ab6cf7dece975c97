// Builds the pages of tests: each folder beside this file with a `main.ts` is one.
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Plugin } from "vite";
import { buildConstants } from "../../scripts/buildFacts.ts";

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/** Those that register the offline worker, which keeps whatever was built with them. */
const KEPT_OFFLINE: readonly string[] = ["corePage", "noticesPage"];

/** Gives each page a file of its own, all of them with the same text but for the page's name. */
function pageFiles(): Plugin {
  const isPage = (id: string) => id.endsWith("Page.html");
  return {
    name: "page-files",
    enforce: "pre",
    resolveId: (id) => (isPage(id) ? id : null),
    load: (id) =>
      isPage(id)
        ? readFileSync(here("index.html"), "utf8").replaceAll("%PAGE%", /(\w+)\.html$/.exec(id)?.[1] ?? "")
        : null,
  };
}

/** They share their scripts and workers. */
async function buildTogether(pages: readonly string[], folder: string): Promise<void> {
  const { build } = await import("vite");
  await build({
    configFile: false,
    logLevel: "error",
    root: here("."),
    base: "./",
    define: buildConstants(),
    plugins: [pageFiles()],
    worker: { format: "es" },
    // As in the product: tests run in an environment of their own, and would get the libraries' slower builds.
    resolve: { conditions: ["module", "browser", "production"] },
    build: {
      outDir: folder,
      emptyOutDir: true,
      target: "es2022",
      minify: false,
      rolldownOptions: { input: pages.map((page) => here(`${page}.html`)) },
    },
  });
}

/** The folder's only page, which it opens with. */
async function buildAlone(page: string, folder: string): Promise<void> {
  await buildTogether([page], folder);
  renameSync(join(folder, `${page}.html`), join(folder, "index.html"));
  if (!KEPT_OFFLINE.includes(page)) return;
  const { build } = await import("vite");
  process.env.QM_PAGE_FOLDER = folder;
  await build({ configFile: here("../../vite.offline.config.ts"), logLevel: "error" });
}

/** They live for a minute, a dozen of them at once. Of four cores their workers still leave several to paint and decode. */
const SHORT_LIVED = { QM_CORES: "4", QM_REHEARSES: "no" };

/** Builds them once, for tests that find them in QM_BUILT_TEST_PAGES. */
export async function buildPagesForAll(folder: string): Promise<void> {
  Object.assign(process.env, SHORT_LIVED);
  const pages = readdirSync(here(".")).filter((name) => existsSync(here(`${name}/main.ts`)));
  await buildTogether(
    pages.filter((page) => !KEPT_OFFLINE.includes(page)),
    join(folder, "together"),
  );
  for (const page of KEPT_OFFLINE) await buildAlone(page, join(folder, page));
}

/** Puts the page into the folder, which is there. */
export async function buildPage(page: string, folder: string): Promise<void> {
  const built = process.env.QM_BUILT_TEST_PAGES;
  if (!built) return buildAlone(page, folder);
  if (existsSync(join(built, page))) return cpSync(join(built, page), folder, { recursive: true });
  const together = join(built, "together");
  cpSync(join(together, `${page}.html`), join(folder, "index.html"));
  symlinkSync(join(together, "assets"), join(folder, "assets"));
}
