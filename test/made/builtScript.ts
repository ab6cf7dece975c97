// The desktop's scripts, built as for a release.
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { madeFolder } from "./madeFolder.ts";

const root = fileURLToPath(new URL("../..", import.meta.url));
const FILES = { main: "main.js", service: "service.js", bridge: "pageBridge.js" } as const;

/** Answers where it is. */
export async function builtScript(name: keyof typeof FILES, outDir = madeFolder()): Promise<string> {
  await build({
    root,
    mode: name,
    configFile: join(root, "vite.scripts.config.ts"),
    logLevel: "warn",
    build: { outDir },
  });
  return join(outDir, FILES[name]);
}
