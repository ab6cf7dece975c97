// Builds the desktop's scripts, as for a release. One build serves every program of a test run.
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { RELAY_URL } from "../src/watch/host/net.ts";

const root = fileURLToPath(new URL("..", import.meta.url));
const FILES = { main: "main.js", service: "service.js", bridge: "pageBridge.js" } as const;

export type ScriptName = keyof typeof FILES;

/** Builds them all, for programs that find them in QM_BUILT_SCRIPTS. */
export async function buildScriptsForAll(folder: string): Promise<void> {
  for (const name of Object.keys(FILES) as ScriptName[]) await build(name, folder);
}

/** Answers where it is. The relay in QM_RELAY_URL is part of it. */
export async function buildScript(name: ScriptName, outDir: string): Promise<string> {
  const [file, built] = [join(outDir, FILES[name]), process.env.QM_BUILT_SCRIPTS];
  if (built) {
    const text = readFileSync(join(built, FILES[name]), "utf8");
    mkdirSync(outDir, { recursive: true });
    writeFileSync(
      file,
      text.replaceAll(RELAY_URL, () => process.env.QM_RELAY_URL ?? RELAY_URL),
    );
  } else await build(name, outDir);
  return file;
}

async function build(name: ScriptName, outDir: string): Promise<void> {
  const vite = await import("vite");
  const configFile = join(root, "vite.scripts.config.ts");
  await vite.build({ root, mode: name, configFile, logLevel: "warn", build: { outDir } });
}
