// Both sample releases and the files beside them, built once and kept in the output folder for whoever needs them next.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { basename, join, sep } from "node:path";
import { fileURLToPath } from "node:url";
import { OBJECTS, RESURVEYED } from "./area.ts";
import type { ReleaseFacts, ReleaseFiles } from "./release.ts";

/** The second follows the first; its survey found Middle Ground shoaler by a metre. */
export const RELEASES = {
  first: { manifest: "manifest.json", version: "sample-1", built: "2026-01-10T00:00:00Z", objects: OBJECTS },
  resurveyed: {
    manifest: "manifest-resurveyed.json",
    version: "sample-2",
    built: "2026-02-10T00:00:00Z",
    objects: RESURVEYED,
  },
} as const satisfies Record<string, ReleaseFacts>;
export type ReleaseName = keyof typeof RELEASES;

const root = fileURLToPath(new URL("../..", import.meta.url));
const OUTPUT = join(root, "dist", "data");
const HOUR_MS = 3_600_000;
const WAIT_MS = 100;
const WAITS_MAX = 1800;
/** What the files are made from. */
const MADE_FROM = ["standin/data", "src/data", "src/chart/hachure", "src/tide", "src/watch/weather"];

function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .sort();
}

/** Changes with whatever the data is made from. */
function stamp(): string {
  const hash = createHash("sha256");
  const sources = MADE_FROM.flatMap((folder) => filesIn(join(root, folder))).filter(
    (path) => !path.endsWith(".test.ts"),
  );
  for (const path of [...sources, join(root, "package-lock.json")]) hash.update(readFileSync(path));
  return hash.digest("hex").slice(0, 12);
}

/** Whether a living process builds them. What one that was killed left behind is nothing to wait for. */
function isBeingBuilt(folder: string): boolean {
  const name = `${basename(folder)}.`;
  const builders = existsSync(OUTPUT) ? readdirSync(OUTPUT).filter((other) => other.startsWith(name)) : [];
  return builders.some((builder) => {
    try {
      return process.kill(Number(builder.slice(name.length)), 0);
    } catch {
      return false;
    }
  });
}

/** The folder with the data, built if it is missing or outdated. */
export function sampleDataFolder(): string {
  const folder = join(OUTPUT, stamp());
  // It takes one core half a minute. A number may be another process's by now: nobody waits for ever.
  for (let i = 0; i < WAITS_MAX && !existsSync(folder) && isBeingBuilt(folder); i += 1) {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, WAIT_MS);
  }
  if (existsSync(folder)) return folder;
  // Two may still begin at once. Each writes a folder of its own, and the first to be done gives it its name.
  const making = `${folder}.${process.pid}`;
  mkdirSync(making, { recursive: true });
  // A program of its own: what it is made with takes longer to load than the data takes to read.
  const { status } = spawnSync(process.execPath, ["--import", "tsx", "standin/data/buildSampleData.ts", making], {
    cwd: root,
    stdio: ["ignore", "ignore", "inherit"],
  });
  if (status !== 0) {
    rmSync(making, { recursive: true, force: true });
    throw new Error("The sample data could not be built: see above");
  }
  try {
    renameSync(making, folder);
  } catch (error) {
    rmSync(making, { recursive: true });
    if (!existsSync(folder)) throw error;
  }
  sweepOutput(folder);
  return folder;
}

/** What earlier sources gave, and builds that were broken off. A young folder may still be in somebody's hands. */
function sweepOutput(current: string): void {
  for (const name of readdirSync(OUTPUT)) {
    const folder = join(OUTPUT, name);
    if (folder !== current && statSync(folder).mtimeMs < Date.now() - HOUR_MS)
      rmSync(folder, { recursive: true, force: true });
  }
}

/** By path under the data root. */
export function sampleData(): ReleaseFiles {
  const folder = sampleDataFolder();
  const paths = filesIn(folder).map((path) => path.slice(folder.length + 1));
  return new Map(paths.map((path) => [path.replaceAll(sep, "/"), new Uint8Array(readFileSync(join(folder, path)))]));
}
