// The main process's log: a file, one older generation of it, and the standard output.
import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";

export interface MainLog {
  /** Never fails. */
  readonly writeLog: (line: string) => void;
  /** A line of the main process itself. */
  readonly log: (message: string) => void;
}

const MAX_BYTES = 1_000_000;

export function openMainLog(dir: string): MainLog {
  const writeLog = (line: string) => {
    append(dir, `${new Date().toISOString()} ${line}\n`);
    process.stdout.write(`${line}\n`);
  };
  return { writeLog, log: (message) => writeLog(`[quillomarn] ${message}`) };
}

/** A full disk costs the line, not the watch. */
function append(dir: string, line: string): void {
  const file = join(dir, "desktop.log");
  try {
    mkdirSync(dir, { recursive: true });
    const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    if (size > MAX_BYTES) renameSync(file, `${file}.old`);
  } catch {}
  try {
    appendFileSync(file, line);
  } catch {}
}
