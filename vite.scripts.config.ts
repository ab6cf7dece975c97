// Builds one script of those that run outside the page: `--mode` names its row.
import { defineConfig, type UserConfig } from "vite";
import application from "./package.json" with { type: "json" };
import { buildConstants } from "./scripts/buildFacts.ts";
import { LOG_LIMITS } from "./src/watch/host/log/logLimits.ts";

interface Script {
  readonly entry: string;
  readonly file: string;
  /** Of a classic script for a bare engine, the one global that it leaves. Others are modules for Node, with their packages inside. */
  readonly global?: string;
  /** Its first line. */
  readonly head?: string;
}

const SCRIPTS: Readonly<Record<string, Script>> = {
  core: { entry: "src/watch/coreEntry.ts", file: "core/watchCore.js", global: "QuillomarnWatchCore" },
  internet: {
    entry: "src/watch/host/internetScript.ts",
    file: "core/internet.js",
    global: "QuillomarnWatchCore",
  },
  loss: { entry: "src/watch/host/lossScript.ts", file: "core/loss.js", global: "QuillomarnWatchCore" },
  lan: { entry: "src/watch/host/lanScript.ts", file: "core/lan.js", global: "QuillomarnWatchCore" },
  log: {
    entry: "src/watch/host/logScript.ts",
    file: "core/log.js",
    global: "QuillomarnWatchCore",
    head: `//${JSON.stringify(LOG_LIMITS)}`,
  },
  bridge: { entry: "desktop/shell/inPage/pageBridge.ts", file: "desktop/pageBridge.js", global: "quillomarnBridge" },
  service: { entry: "desktop/service/serviceEntry.ts", file: "desktop/service.js" },
  main: { entry: "desktop/mainEntry.ts", file: "desktop/main.js" },
};

/** What the desktop's main process is told of its own release. */
const desktopFacts = {
  version: application.version,
  packaged: process.env.QM_PACKAGED === "1",
  updateFeed: process.env.QM_UPDATE_FEED ?? "",
  updateKey: process.env.QM_UPDATE_KEY ?? "",
};

export default defineConfig(({ mode }): UserConfig => {
  const script = Object.hasOwn(SCRIPTS, mode) ? SCRIPTS[mode] : undefined;
  if (!script) throw new Error(`No script "${mode}". There are: ${Object.keys(SCRIPTS).join(", ")}`);
  const [folder = "", file = ""] = script.file.split("/");
  const shared = { outDir: `dist/${folder}`, emptyOutDir: false } as const;
  if (script.global !== undefined) {
    return {
      define: buildConstants(),
      publicDir: false,
      build: {
        ...shared,
        target: "es2022",
        // The bridge is handed to the browser as a text: there is no file beside it.
        sourcemap: mode !== "bridge",
        lib: { entry: script.entry, name: script.global, formats: ["iife"], fileName: () => file },
        ...(script.head !== undefined && { rolldownOptions: { output: { postBanner: script.head } } }),
      },
    };
  }
  return {
    define: { ...buildConstants(), __QM_DESKTOP__: JSON.stringify(desktopFacts) },
    publicDir: false,
    ssr: { noExternal: true },
    build: {
      ...shared,
      target: "node20",
      ssr: script.entry,
      sourcemap: true,
      rolldownOptions: { output: { entryFileNames: file, codeSplitting: false } },
    },
  };
});
