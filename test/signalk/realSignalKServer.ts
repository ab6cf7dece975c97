// A real Signal K server with its sample data, in a process of its own that only this computer can reach.
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";

const HOME = fileURLToPath(new URL("server/", import.meta.url));
const PACKAGES = join(HOME, "node_modules");
const SCRATCH = fileURLToPath(new URL("../../.data/", import.meta.url));
const INSTALL_MAX_MS = 240_000;

/** Everything off but the stream: the server otherwise looks for updates, plugins and neighbours. */
const OFF = ["appstore", "applicationData", "logfiles", "mfd_webapp", "nmea-tcp", "playground", "plugins", "providers"];
const SETTINGS = {
  mdns: false,
  interfaces: Object.fromEntries(
    [...OFF, "rest", "tcp", "unitpreferences-api", "wasm", "webapps"].map((name) => [name, false]),
  ),
};

const isInstalled = () => {
  const installed = join(PACKAGES, ".package-lock.json");
  return existsSync(installed) && statSync(installed).mtimeMs >= statSync(join(HOME, "package-lock.json")).mtimeMs;
};

/**
 * Installs the server's packages when they are missing or outdated. They stay beside it. They come there whole, for
 * another test file may install them at the same time.
 */
export async function installServer(): Promise<void> {
  if (isInstalled()) return;
  rmSync(PACKAGES, { recursive: true, force: true });
  mkdirSync(SCRATCH, { recursive: true });
  const folder = mkdtempSync(join(SCRATCH, "signalk-"));
  try {
    for (const file of ["package.json", "package-lock.json"]) copyFileSync(join(HOME, file), join(folder, file));
    const quietly = ["--omit=optional", "--ignore-scripts", "--no-audit", "--no-fund", "--loglevel=error"];
    await promisify(execFile)("npm", ["ci", ...quietly], { cwd: folder, timeout: INSTALL_MAX_MS });
    if (!isInstalled()) renameSync(join(folder, "node_modules"), PACKAGES);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

export interface ServerOptions {
  /** What its clock is ahead of this computer's. */
  readonly clockAheadMs?: number;
  /** It hears NMEA 0183 sentences there, in place of its sample data. */
  readonly udpPort?: number;
}

/** The setting of a connection that hears sentences over UDP. */
const udpProvider = (port: number) => ({
  id: "boat",
  enabled: true,
  pipeElements: [
    {
      type: "providers/simple",
      options: { type: "NMEA0183", subOptions: { type: "udp", port: `${port}`, validateChecksum: true } },
    },
  ],
});

export class RealSignalKServer {
  readonly #settings = mkdtempSync(join(tmpdir(), "quillomarn-signalk-"));
  readonly #process: ChildProcess;
  readonly #ended: Promise<unknown>;

  constructor(port: number, { clockAheadMs = 0, udpPort }: ServerOptions = {}) {
    const pipedProviders = udpPort === undefined ? [] : [udpProvider(udpPort)];
    writeFileSync(join(this.#settings, "settings.json"), JSON.stringify({ ...SETTINGS, pipedProviders }));
    this.#process = spawn(
      process.execPath,
      [
        "--require",
        "./loopback.cjs",
        "--require",
        "./clockAhead.cjs",
        "node_modules/signalk-server/bin/signalk-server",
        "-c",
        this.#settings,
        ...(udpPort === undefined ? ["--sample-n2k-data"] : []),
      ],
      {
        cwd: HOME,
        env: {
          ...process.env,
          CLOCK_AHEAD_MS: `${clockAheadMs}`,
          PORT: `${port}`,
          SIGNALK_DISABLE_SERVER_UPDATES: "1",
          SKIP_ADMINUI_VERSION_CHECK: "1",
        },
        stdio: "ignore",
      },
    );
    this.#ended = once(this.#process, "exit");
  }

  async kill(): Promise<void> {
    this.#process.kill("SIGKILL");
    await this.#ended;
    rmSync(this.#settings, { recursive: true, force: true });
  }
}
