// The system's own programs: which there are, and how they are started.
import { type ChildProcess, spawn } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

/** A program's name and its arguments. */
export type ProgramCommand = readonly [program: string, ...args: string[]];

/** Looks without starting anything: some ask for it many times a second. */
export function programPath(name: string, searched = process.env.PATH): string | undefined {
  const folders = (searched ?? "").split(delimiter).filter((folder) => folder !== "");
  return folders.map((folder) => join(folder, name)).find(isProgram);
}

export const hasProgram = (name: string): boolean => programPath(name) !== undefined;

export function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Runs one whose end nobody waits for. */
export function launch([program, ...args]: ProgramCommand): ChildProcess {
  // What cannot be started is as if it had not been asked for.
  return spawn(program, args, { stdio: "ignore" }).on("error", () => {});
}

/** Opens a web page in the user's browser; no other address. */
export function openExternal(url: string): void {
  if (!/^https?:/i.test(url)) return;
  if (process.platform === "win32") launch(["rundll32", "url.dll,FileProtocolHandler", url]);
  else launch([process.platform === "darwin" ? "open" : "xdg-open", url]);
}

/** A PowerShell literal: text between single quotes, of which the shell knows five. */
export const powershellText = (text: string): string => `'${text.replace(/['\u2018-\u201b]/g, "$&$&")}'`;

export const powershell = (script: string): ProgramCommand => [
  "powershell.exe",
  "-NoProfile",
  "-NonInteractive",
  "-Command",
  script,
];
