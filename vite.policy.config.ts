// Builds one policy of a phone's host as a classic script beside the watch core: `--mode lan` gives dist/core/lan.js.
import { defineConfig } from "vite";
import { buildConstants } from "./scripts/buildFacts.ts";

export default defineConfig(({ mode }) => ({
  define: buildConstants(),
  publicDir: false,
  build: {
    outDir: "dist/core",
    emptyOutDir: false,
    target: "es2022",
    sourcemap: true,
    lib: {
      entry: `src/watch/host/${mode}Entry.ts`,
      name: "QuillomarnWatchCore",
      formats: ["iife"],
      fileName: () => `${mode}.js`,
    },
  },
}));
