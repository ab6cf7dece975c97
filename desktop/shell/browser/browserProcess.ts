// Starts Chromium in application mode.
import { spawn } from "node:child_process";
import { mkdirSync, readlinkSync, rmSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { recordOf } from "../../../src/json.ts";
import { keep, readKept } from "../../keptJson.ts";
import { DevToolsPipe } from "./devToolsPipe.ts";

export interface BrowserOptions {
  readonly program: string;
  /** Each with its value behind "=", if it has one. */
  readonly switches: readonly string[];
  /** What the browser itself keeps. */
  readonly profile: string;
  /** The first page of the window. */
  readonly url: string;
}

export interface RunningBrowser {
  readonly pipe: DevToolsPipe;
  readonly pid: number;
  /** Its process has ended. */
  readonly ended: Promise<void>;
  close(): Promise<void>;
}

const OWN_SWITCHES = [
  "--remote-debugging-pipe",
  // Without its warning bar over the page where a switch weakens the browser.
  "--test-type",
  "--no-first-run",
  "--no-default-browser-check",
  "--hide-crash-restore-bubble",
  "--disable-sync",
  "--disable-background-networking",
  "--disable-component-update",
  // Else it may ask the user for the password of the system's key ring.
  "--password-store=basic",
  // The boat's Signal K server speaks plain HTTP on the local network, and the page's port comes over the loopback.
  "--allow-running-insecure-content",
  "--disable-features=LocalNetworkAccessChecks",
  // With it a page never loads whose service worker was asleep: its early request is not answered by us.
  "--disable-features=ServiceWorkerAutoPreload",
  // The chart needs WebGL on computers without a usable graphics card too.
  "--enable-unsafe-swiftshader",
];
const CLOSE_MS = 3000;
const PREVIOUS_MS = 10_000;

export async function startBrowser({ program, switches, profile, url }: BrowserOptions): Promise<RunningBrowser> {
  await previousEnded(profile);
  keepNoPasswords(profile);
  const args = [...joined([...OWN_SWITCHES, ...switches]), `--user-data-dir=${profile}`, `--app=${url}`];
  // In a group of its own: Ctrl+C in a terminal is for the main process, which asks before it ends the browser.
  const child = spawn(program, args, { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"], detached: true });
  const ended = new Promise<void>((resolve) => {
    child.on("exit", () => resolve());
    child.on("error", () => resolve());
  });
  const [, , , toBrowser, fromBrowser] = child.stdio;
  const pipe = new DevToolsPipe(toBrowser as Writable, fromBrowser as Readable);
  await pipe.browser.send("Browser.getVersion");
  const close = async () => {
    pipe.close();
    const late = setTimeout(() => child.kill("SIGKILL"), CLOSE_MS);
    await ended;
    clearTimeout(late);
  };
  return { pipe, pid: child.pid ?? 0, ended, close };
}

/** Else the browser asks after a sign-in whether it shall, and its question hides the tools and would hide an alarm. */
function keepNoPasswords(profile: string): void {
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  const kept = recordOf(readKept(file));
  if (kept.credentials_enable_service === false) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  keep(file, { ...kept, credentials_enable_service: false });
}

/** The browser heeds only the last switch of a name, so that the lists of features are joined. */
function joined(switches: readonly string[]): string[] {
  const features = "--disable-features=";
  const lists = switches.filter((given) => given.startsWith(features)).map((given) => given.slice(features.length));
  return [...switches.filter((given) => !given.startsWith(features)), features + lists.join(",")];
}

/** A browser that outlived its main process for a moment would take the new window over, out of our reach. */
async function previousEnded(profile: string): Promise<void> {
  const lock = join(profile, "SingletonLock");
  const givenUpAt = Date.now() + PREVIOUS_MS;
  while (Date.now() < givenUpAt) {
    const holder = linkTarget(lock);
    if (holder === undefined) return;
    const dash = holder.lastIndexOf("-");
    // A computer that was renamed since would be taken for another one that holds the profile.
    if (holder.slice(0, dash) !== hostname() || !isRunning(Number(holder.slice(dash + 1)))) return rmSync(lock);
    await sleep(100);
  }
}

function linkTarget(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
