// Builds the worker that opens the page without a network, once the page is built: dist/page/serviceWorker.js.
import { readdirSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { defineConfig } from "vite";
import { buildConstants, sourcesHash } from "./scripts/buildFacts.ts";
import type { CacheContract } from "./workers/offline/cacheContract.ts";

/** The folder of the built page. Tests build into one of their own. */
const page = process.env.QM_PAGE_FOLDER ?? fileURLToPath(new URL("dist/page", import.meta.url));

const FIRST_BYTE_MS = 15_000;

const contract: CacheContract = {
  build: sourcesHash(),
  release: process.env.QM_RELEASE ?? "",
  passParam: "qmp",
  firstByteMs: FIRST_BYTE_MS,
  idleMs: 15_000,
  totalMs: 60_000,
  // The page's scripts over a poor mobile connection.
  shellTotalMs: 180_000,
  cacheAfterMs: FIRST_BYTE_MS / 2,
  writeQuietMs: 1000,
  writeHoldMs: 15_000,
  writeMaxBytes: 4 * 1024 * 1024,
  runtimeBasemap: "quillomarn-basemap-",
  generations: 4,
  runtimeBasemapBytes: 256 * 1024 * 1024,
  shellAssets: readdirSync(`${page}/assets`, { recursive: true, encoding: "utf8" })
    .filter((name) => /\.\w+$/.test(name) && !name.endsWith(".map"))
    .map((name) => `assets/${name.replaceAll("\\", "/")}`)
    .sort(),
};

export default defineConfig({
  define: { ...buildConstants(), __QM_CACHE__: JSON.stringify(contract) },
  publicDir: false,
  build: {
    outDir: page,
    emptyOutDir: false,
    target: "es2022",
    lib: {
      entry: fileURLToPath(new URL("workers/offline/serviceWorker.ts", import.meta.url)),
      name: "QuillomarnOffline",
      formats: ["iife"],
      fileName: () => "serviceWorker.js",
    },
  },
});
