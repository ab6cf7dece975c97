// The built page of the application on this computer. One build serves every application of a test run.
import { linkSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import { OBJECTS } from "../standin/data/area.ts";

const root = fileURLToPath(new URL("..", import.meta.url));
/** Where the sample boat lies. */
const { westBay } = OBJECTS;

const CONFIGS = ["vite.page.config.ts", "vite.offline.config.ts"] as const;

/** Where a page finds what it asks: hosts with their ports, and the backend's key. */
export interface PageServices {
  readonly backend: string;
  readonly backendKey: string;
  readonly data: string;
  readonly signalK: string;
}

/** Those of a page that is built before they are known. */
const UNKNOWN: PageServices = {
  backend: "backend.unknown.invalid",
  backendKey: "key-unknown-yet",
  data: "data.unknown.invalid",
  signalK: "signalk.unknown.invalid",
};

/**
 * What a build is told, so that it finds everything: the page in a browser and in the desktop's window, and the
 * desktop's background service. Whole addresses, because the desktop's page has an origin of its own.
 */
export const buildSettings = ({
  backend,
  backendKey,
  data,
  signalK,
}: PageServices): Readonly<Record<string, string>> => ({
  QM_BACKEND_URL: `http://${backend}`,
  QM_BACKEND_KEY: backendKey,
  QM_SERVICES_ROOT: `http://${backend}/services`,
  QM_SITE_ROOT: `http://${backend}`,
  QM_RELAY_URL: `ws://${backend}/v1`,
  QM_DATA_ROOT: `http://${data}`,
  QM_WEATHER: "on",
  QM_SAMPLE_BOAT: `ws://${signalK}/signalk/v1/stream`,
  QM_FIRST_VIEW: JSON.stringify({ lon: westBay.lon, lat: westBay.lat, zoom: 14 }),
});

/** A page starts workers for each core that it is told of, and tests open a dozen pages at once, for a minute each. */
const SHORT_LIVED = { QM_CORES: "3", QM_REHEARSES: "no" };

/** Builds one that `placePage` can copy, for programs that find it in QM_BUILT_PAGE. */
export async function buildPageForAll(folder: string): Promise<void> {
  Object.assign(process.env, SHORT_LIVED);
  await placePage(folder, UNKNOWN, false);
}

/** Puts the page that asks these services into the folder. */
export async function placePage(folder: string, services: PageServices, sourcemap = true): Promise<void> {
  Object.assign(process.env, buildSettings(services), { QM_PAGE_FOLDER: folder });
  rmSync(folder, { recursive: true, force: true });
  const built = process.env.QM_BUILT_PAGE;
  if (built) {
    mkdirSync(folder);
    copyFor(services, built, folder);
    return;
  }
  const { build } = await import("vite");
  for (const config of CONFIGS) {
    await build({ configFile: join(root, config), logLevel: "error", build: { sourcemap } });
  }
}

/** Files that are told of no service are the built ones themselves: they take neither time nor space. */
function copyFor(services: PageServices, from: string, to: string): void {
  const names = Object.keys(UNKNOWN) as (keyof PageServices)[];
  for (const entry of readdirSync(from, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const copy = join(to, relative(from, path));
    if (entry.isDirectory()) {
      mkdirSync(copy);
      continue;
    }
    const bytes = readFileSync(path);
    if (names.some((name) => bytes.includes(UNKNOWN[name]))) {
      const text = names.reduce((known, name) => known.replaceAll(UNKNOWN[name], () => services[name]), `${bytes}`);
      writeFileSync(copy, text);
    } else linkSync(path, copy);
  }
}
