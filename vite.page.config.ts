// Builds the page for browsers, with its workers: dist/page, or the folder in QM_PAGE_FOLDER.
import { readdirSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { build, defineConfig, type Plugin } from "vite";
import { buildConstants } from "./scripts/buildFacts.ts";

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/** A table of words of one language. */
const WORDS = /\/src\/i18n\/(?!en)(\w\w)\/(\w+)\.ts$/;
/** The tables that the sign-in and a start that fails are worded from: over a slow network one waits for them. */
const FIRST_WORDS = new Set(["account", "chrome", "ops"]);
/** Those that the pages of the product's links need besides. */
const LINK_WORDS = new Set(["format", "map", "sharing", "web"]);

/** The application itself, and the pages that the product's links open. */
const entries = readdirSync(at("page")).flatMap((name) => (name.endsWith(".html") ? [at(`page/${name}`)] : []));

/** Three files for each language: forty small ones take longer. The offline worker picks the device's by their names. */
function wordsFile(module: string): string | null {
  const [, lang, namespace = ""] = WORDS.exec(module) ?? [];
  if (lang === undefined) return null;
  return `i18n-${lang}-${FIRST_WORDS.has(namespace) ? "first" : LINK_WORDS.has(namespace) ? "link" : "page"}`;
}

/** Puts the first script into the page itself: a file of its own would come after the first paint. */
function firstPaint(): Plugin {
  const place = /<!-- first paint:.*?-->/;
  return {
    name: "first-paint",
    async transformIndexHtml(html, { bundle = {}, path }) {
      if (!place.test(html)) return html;
      const words: Record<string, string[]> = {};
      for (const file of Object.values(bundle)) {
        const [, lang, group] = /i18n-(\w\w)-(first|link)-.*\.js$/.exec(file.fileName) ?? [];
        if (lang === undefined || file.type !== "chunk" || (group === "link" && path === "/index.html")) continue;
        // A browser fetches what a file imports only once it has read it.
        const files = [file.fileName, ...file.imports].map((name) => `./${name}`);
        words[lang] = [...new Set([...(words[lang] ?? []), ...files])];
      }
      const built = await build({
        configFile: false,
        logLevel: "warn",
        publicDir: false,
        define: { FIRST_WORDS: JSON.stringify(words) },
        build: {
          write: false,
          target: "es2022",
          lib: { entry: at("page/start/firstPaint.ts"), name: "first", formats: ["iife"] },
        },
      });
      const output = [built].flat().flatMap((result) => ("output" in result ? result.output : []));
      const [script] = output.flatMap((file) => (file.type === "chunk" ? [file.code] : []));
      if (script === undefined) throw new Error("the first script was not built");
      return html.replace(place, () => `<script>${script.trim().replaceAll("</", "<\\/")}</script>`);
    },
  };
}

/**
 * One letter beyond Western Europe's makes the browser keep a whole script at two bytes for each of its letters, and read it
 * slower. The build escapes them by itself but in templates, whose own text could be asked for: here nobody does.
 */
function escapeTemplates(): Plugin {
  const escaped = (letter: string) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`;
  return {
    name: "escape-templates",
    transform: {
      filter: { id: /\/page\/.*\.ts$/ },
      handler: (code) => ({ code: code.replace(/[\u0100-\uffff]/g, escaped), map: null }),
    },
  };
}
/** For the page and its workers. */
const output = { charset: "ascii" } as const;

export default defineConfig({
  root: at("page"),
  // The same files are served from a site's root, below a path, and by the desktop's private origin.
  base: "./",
  publicDir: false,
  define: buildConstants(),
  plugins: [firstPaint(), escapeTemplates()],
  worker: { format: "es", rolldownOptions: { output } },
  build: {
    outDir: process.env.QM_PAGE_FOLDER ?? at("dist/page"),
    emptyOutDir: true,
    target: "es2022",
    sourcemap: true,
    rolldownOptions: { input: entries, output: { ...output, codeSplitting: { groups: [{ name: wordsFile }] } } },
  },
});
