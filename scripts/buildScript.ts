// Builds one of the desktop's scripts, as for a release.
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";

const root = fileURLToPath(new URL("..", import.meta.url));
const FILES = { main: "main.js", service: "service.js", bridge: "pageBridge.js" } as const;

export type ScriptName = keyof typeof FILES;

/** Answers where it is. */
export async function buildScript(name: ScriptName, outDir: string): Promise<string> {
  await build({
    root,
    mode: name,
    configFile: join(root, "vite.scripts.config.ts"),
    logLevel: "warn",
    build: { outDir },
  });
  return join(outDir, FILES[name]);
}
