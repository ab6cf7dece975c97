// Builds the scripts of desktops and phones, as for a release. One build serves every program of a test run.
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { RELAY_URL } from "../src/watch/host/net.ts";

const root = fileURLToPath(new URL("..", import.meta.url));
const FILES = {
  main: "main.js",
  service: "service.js",
  bridge: "pageBridge.js",
  core: "watchCore.js",
  internet: "internet.js",
  loss: "loss.js",
  log: "log.js",
} as const;

export type ScriptName = keyof typeof FILES;

/** Builds them all, for programs that find them in QM_BUILT_SCRIPTS. */
export async function buildScriptsForAll(folder: string): Promise<void> {
  for (const name of Object.keys(FILES) as ScriptName[]) await buildScript(name, folder);
}

/** Answers where it is. */
export async function buildScript(name: ScriptName, outDir: string): Promise<string> {
  const [file, text] = [join(outDir, FILES[name]), await scriptText(name)];
  mkdirSync(outDir, { recursive: true });
  writeFileSync(file, text);
  return file;
}

/** Of what a build may be told, one that serves many learns of the relay in QM_RELAY_URL alone. */
export async function scriptText(name: ScriptName): Promise<string> {
  const built = process.env.QM_BUILT_SCRIPTS;
  if (built) {
    const text = readFileSync(join(built, FILES[name]), "utf8");
    return text.replaceAll(RELAY_URL, () => process.env.QM_RELAY_URL ?? RELAY_URL);
  }
  const { build } = await import("vite");
  const { default: configOf } = await import("../vite.scripts.config.ts");
  const config = configOf({ mode: name, command: "build" });
  const result = await build({
    ...{ ...config, root, mode: name, configFile: false, logLevel: "error" },
    build: { ...config.build, write: false, sourcemap: false },
  });
  const files = [result].flat().flatMap((each) => ("output" in each ? each.output : []));
  const script = files.find((file) => file.type === "chunk");
  if (!script) throw new Error(`The script "${name}" was not built`);
  return script.code;
}
