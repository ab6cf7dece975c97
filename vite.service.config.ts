// Builds the desktop's background service for Node: dist/desktop/service.js.
import { defineConfig } from "vite";
import { buildConstants } from "./scripts/buildFacts.ts";

export default defineConfig({
  define: buildConstants(),
  publicDir: false,
  // Packages go into the script too, so that the application needs none beside it.
  ssr: { noExternal: true },
  build: {
    outDir: "dist/desktop",
    target: "node20",
    ssr: "desktop/service/serviceEntry.ts",
    sourcemap: true,
    emptyOutDir: false,
    rolldownOptions: { output: { entryFileNames: "service.js", codeSplitting: false } },
  },
});
