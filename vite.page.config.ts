// Builds the page for browsers, with its workers: dist/page, or the folder in QM_PAGE_FOLDER.
import { readdirSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { build, defineConfig, type Plugin } from "vite";
import { buildConstants } from "./scripts/buildFacts.ts";

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/** A table of words of one language. */
const WORDS = /\/src\/i18n\/(\w\w)\/(\w+)\.ts$/;

/** The application itself, and the pages that the product's links open. */
const entries = readdirSync(at("page")).flatMap((name) => (name.endsWith(".html") ? [at(`page/${name}`)] : []));

/** The offline worker picks the device's language by this name. */
function chunkName({ facadeModuleId }: { readonly facadeModuleId?: string | null }): string {
  const [, lang, namespace] = WORDS.exec(facadeModuleId ?? "") ?? [];
  return lang === undefined ? "assets/[name]-[hash].js" : `assets/i18n-${lang}-${namespace}-[hash].js`;
}

/** Puts the theme's script into the page itself: a file of its own would come after the first paint. */
function firstPaint(): Plugin {
  const place = /<!-- first paint:.*?-->/;
  return {
    name: "first-paint",
    async transformIndexHtml(html) {
      if (!place.test(html)) return html;
      const built = await build({
        configFile: false,
        logLevel: "warn",
        publicDir: false,
        build: {
          write: false,
          target: "es2022",
          lib: { entry: at("page/start/themeScript.ts"), name: "theme", formats: ["iife"] },
        },
      });
      const output = [built].flat().flatMap((result) => ("output" in result ? result.output : []));
      const [script] = output.flatMap((file) => (file.type === "chunk" ? [file.code] : []));
      if (script === undefined) throw new Error("the theme's script was not built");
      return html.replace(place, () => `<script>${script.trim().replaceAll("</", "<\\/")}</script>`);
    },
  };
}

export default defineConfig({
  root: at("page"),
  // The same files are served from a site's root, below a path, and by the desktop's private origin.
  base: "./",
  publicDir: false,
  define: buildConstants(),
  plugins: [firstPaint()],
  worker: { format: "es", rolldownOptions: { output: { chunkFileNames: chunkName } } },
  build: {
    outDir: process.env.QM_PAGE_FOLDER ?? at("dist/page"),
    emptyOutDir: true,
    target: "es2022",
    sourcemap: true,
    rolldownOptions: { input: entries, output: { chunkFileNames: chunkName } },
  },
});
