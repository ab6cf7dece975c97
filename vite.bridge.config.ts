// Builds what the desktop's shell runs in its page, as one classic script: dist/desktop/pageBridge.js.
import { defineConfig } from "vite";

export default defineConfig({
  publicDir: false,
  build: {
    outDir: "dist/desktop",
    target: "es2022",
    emptyOutDir: false,
    lib: {
      entry: "desktop/shell/inPage/pageBridge.ts",
      name: "quillomarnBridge",
      formats: ["iife"],
      fileName: () => "pageBridge.js",
    },
  },
});
