// Where this computer has a Chromium.
import { join } from "node:path";
import { isProgram, programPath } from "../system/programs.ts";

/** Names a browser to use in place of the ones looked for. */
export const BROWSER_SETTING = "QUILLOMARN_BROWSER";

/** Real programs come before the starter scripts of the path, which add switches and hide the process. */
function usualPlaces(env: NodeJS.ProcessEnv): string[] {
  switch (process.platform) {
    case "win32": {
      const roots = [env.ProgramFiles, env["ProgramFiles(x86)"], env.LocalAppData];
      const programs = ["Chromium/Application/chrome.exe", "Google/Chrome/Application/chrome.exe"];
      programs.push("Microsoft/Edge/Application/msedge.exe");
      return programs.flatMap((program) => roots.flatMap((root) => (root === undefined ? [] : [join(root, program)])));
    }
    case "darwin":
      return ["Chromium", "Google Chrome", "Microsoft Edge"].map(
        (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
      );
    default: {
      const names = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "microsoft-edge"];
      return [
        "/usr/lib/chromium/chromium",
        "/usr/lib64/chromium-browser/chromium-browser",
        "/opt/google/chrome/chrome",
        ...names.flatMap((name) => programPath(name, env.PATH) ?? []),
      ];
    }
  }
}

export function findBrowser(env: NodeJS.ProcessEnv = process.env): string | undefined {
  const set = env[BROWSER_SETTING];
  return (set ? [set] : usualPlaces(env)).find(isProgram);
}
