// Builds the watch core as one classic script for a bare script engine: dist/core/watchCore.js.
import { defineConfig } from "vite";
import { buildConstants } from "./scripts/buildFacts.ts";

export default defineConfig({
  define: buildConstants(),
  publicDir: false,
  build: {
    outDir: "dist/core",
    target: "es2022",
    sourcemap: true,
    lib: {
      entry: "src/watch/coreEntry.ts",
      name: "QuillomarnWatchCore",
      formats: ["iife"],
      fileName: () => "watchCore.js",
    },
  },
});
