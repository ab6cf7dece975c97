// What every built script is told of its build.
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));

const SOURCES = ["src", "storage", "workers", "page"] as const;

/** The short hash of the sources that browsers and hosts are given: ten hexadecimal digits. */
export function sourcesHash(): string {
  const names = SOURCES.flatMap((folder) =>
    readdirSync(`${root}${folder}`, { recursive: true, encoding: "utf8" })
      .filter((name) => /\.(ts|css|html|svg)$/.test(name) && !/\.(test|bench)\.ts$/.test(name))
      .map((name) => `${folder}/${name.replaceAll("\\", "/")}`),
  ).sort();
  const hash = createHash("sha256");
  for (const name of [...names, "package-lock.json"]) hash.update(`${name}\0`).update(readFileSync(`${root}${name}`));
  return hash.digest("hex").slice(0, 10);
}

/** It grows from build to build: the number of commits, unless the builder says otherwise. */
function buildNumber(): string {
  const given = process.env.QM_BUILD_NUMBER;
  if (given !== undefined && /^\d+$/.test(given)) return given;
  try {
    return execFileSync("git", ["rev-list", "--count", "HEAD"], { cwd: root, encoding: "utf8", stdio: "pipe" }).trim();
  } catch {
    return "0";
  }
}

/** The constants that the bundler puts in place of their names. Addresses come from the environment where they differ. */
export function buildConstants(): Record<string, string> {
  const version = sourcesHash();
  const constants: Record<string, string | undefined> = {
    __QM_VERSION__: version,
    __QM_BUILD_ID__: `${buildNumber()}-${version}`,
    __QM_RELAY_URL__: process.env.QM_RELAY_URL,
    __QM_BACKEND_DOMAIN__: process.env.QM_BACKEND_DOMAIN,
    __QM_FUNCTIONS_DOMAIN__: process.env.QM_FUNCTIONS_DOMAIN,
    __QM_DATA_ROOT__: process.env.QM_DATA_ROOT,
    __QM_BATHY_ROOT__: process.env.QM_BATHY_ROOT,
    __QM_WEATHER__: process.env.QM_WEATHER,
    __QM_RELIEF_ROOT__: process.env.QM_RELIEF_ROOT,
    __QM_IMAGERY_ROOT__: process.env.QM_IMAGERY_ROOT,
    __QM_BACKEND_URL__: process.env.QM_BACKEND_URL,
    __QM_BACKEND_KEY__: process.env.QM_BACKEND_KEY,
    __QM_PUSH_KEY__: process.env.QM_PUSH_KEY,
    __QM_SERVICES_ROOT__: process.env.QM_SERVICES_ROOT,
    __QM_SITE_ROOT__: process.env.QM_SITE_ROOT,
    __QM_ASSISTANT_URL__: process.env.QM_ASSISTANT_URL,
    __QM_FEATURES_OFF__: process.env.QM_FEATURES_OFF,
    __QM_SAMPLE_BOAT__: process.env.QM_SAMPLE_BOAT,
    __QM_FIRST_VIEW__: process.env.QM_FIRST_VIEW,
  };
  const given = Object.entries(constants).filter(([, value]) => value !== undefined);
  const replaced = Object.fromEntries(given.map(([name, value]) => [name, JSON.stringify(value)]));
  const cores = Number(process.env.QM_CORES);
  if (cores > 0) replaced["navigator.hardwareConcurrency"] = `${cores}`;
  if (process.env.QM_REHEARSES === "no") replaced.__QM_REHEARSES__ = "false";
  return replaced;
}
