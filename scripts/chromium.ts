// The Chromium that the tests of pages and windows run in.
import { spawnSync } from "node:child_process";
import { findBrowser } from "../desktop/shell/browser/findBrowser.ts";

const MISSING = "There is no Chromium. Install one, or name one in QUILLOMARN_BROWSER.";

/** Its program. */
export function chromium(): string {
  const program = findBrowser();
  if (program === undefined) throw new Error(MISSING);
  return program;
}

/** Installs what is missing where the system's packages can be had. Answers whether everything is there. */
export function installChromium(): boolean {
  const packages = [...(findBrowser() ? [] : ["chromium"]), ...(needsDisplay() ? ["xvfb"] : [])];
  if (packages.length === 0) return true;
  console.log(`Installing ${packages.join(" and ")} for the tests …`);
  const asRoot = process.getuid?.() === 0 ? [] : ["sudo", "-n"];
  const apt = (...words: string[]) => {
    const [program = "", ...args] = [...asRoot, "env", "DEBIAN_FRONTEND=noninteractive", "apt-get", "-qq", ...words];
    return spawnSync(program, args, { stdio: ["ignore", "ignore", "inherit"] }).status === 0;
  };
  if (apt("update") && apt("install", "-y", "--no-install-recommends", ...packages)) return true;
  console.error(findBrowser() ? "There is no Xvfb, which the tests of the desktop's window need." : MISSING);
  return false;
}

/** Windows open on a made-up display, so that a test needs no screen and disturbs nobody's. */
function needsDisplay(): boolean {
  return process.platform === "linux" && spawnSync("Xvfb", ["-help"], { stdio: "ignore" }).error !== undefined;
}
