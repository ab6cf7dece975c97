// Builds the desktop's main process for Node: dist/desktop/main.js.
import { defineConfig } from "vite";
import desktop from "./package.json" with { type: "json" };
import { buildConstants } from "./scripts/buildFacts.ts";

export default defineConfig({
  define: {
    ...buildConstants(),
    __QM_DESKTOP__: JSON.stringify({
      version: desktop.version,
      packaged: process.env.QM_PACKAGED === "1",
      updateFeed: process.env.QM_UPDATE_FEED ?? "",
      updateKey: process.env.QM_UPDATE_KEY ?? "",
    }),
  },
  publicDir: false,
  // Packages go into the script too, so that the application needs none beside it.
  ssr: { noExternal: true },
  build: {
    outDir: "dist/desktop",
    target: "node20",
    ssr: "desktop/mainEntry.ts",
    sourcemap: true,
    emptyOutDir: false,
    rolldownOptions: { output: { entryFileNames: "main.js", codeSplitting: false } },
  },
});
