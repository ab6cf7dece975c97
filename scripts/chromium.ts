// The Chromium that the tests of pages and windows run in.
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { BROWSER_SETTING, findBrowser } from "../desktop/shell/browser/findBrowser.ts";
import { hasProgram, isProgram } from "../desktop/shell/system/programs.ts";

const MISSING = "There is no Chromium. Install one, or name one in QUILLOMARN_BROWSER.";

/** Its program. */
export function chromium(): string {
  const program = findBrowser();
  if (program === undefined) throw new Error(MISSING);
  return program;
}

/** The same Chromium without all that belongs to windows, out of the same packages. */
const FOLDER = "/usr/lib/chromium";
const WINDOWLESS = "chromium-headless-shell";

/** For pages that nobody sees: to open one takes it half the processor time. */
export function windowlessChromium(): string {
  const program = join(FOLDER, WINDOWLESS);
  return !process.env[BROWSER_SETTING] && isProgram(program) ? program : chromium();
}

/** What the tests of the desktop's window need on Linux: a display that nobody sees, and a session's messages. */
const PACKAGES = { Xvfb: "xvfb", "dbus-daemon": "dbus" };

function install(packages: readonly string[]): boolean {
  console.log(`Installing ${packages.join(", ")} for the tests …`);
  const asRoot = process.getuid?.() === 0 ? [] : ["sudo", "-n"];
  const apt = (...words: string[]) => {
    const [program = "", ...args] = [...asRoot, "env", "DEBIAN_FRONTEND=noninteractive", "apt-get", "-qq", ...words];
    return spawnSync(program, args, { stdio: ["ignore", "ignore", "inherit"] }).status === 0;
  };
  return apt("update") && apt("install", "-y", "--no-install-recommends", ...packages);
}

/** Installs what is missing where the system's packages can be had. Answers whether everything is there. */
export function installChromium(): boolean {
  const missing =
    process.platform === "linux" ? Object.entries(PACKAGES).filter(([program]) => !hasProgram(program)) : [];
  const packages = [...(findBrowser() ? [] : ["chromium"]), ...missing.map(([, name]) => name)];
  if (packages.length > 0 && !install(packages)) {
    console.error(findBrowser() ? `The tests need these packages: ${packages.join(", ")}` : MISSING);
    return false;
  }
  // The tests run without it too, only longer.
  if (findBrowser() === join(FOLDER, "chromium") && !isProgram(join(FOLDER, WINDOWLESS))) install([WINDOWLESS]);
  return true;
}
