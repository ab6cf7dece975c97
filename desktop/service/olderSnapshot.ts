// The file in which older versions kept the core's restart record.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { readKept } from "../keptJson.ts";

const OLDER_FILE = "watch-core-snapshot.json";

export const olderSnapshot = (directory: string): unknown => readKept(join(directory, OLDER_FILE));

export function dropOlderSnapshot(directory: string): void {
  try {
    rmSync(join(directory, OLDER_FILE), { force: true });
  } catch {
    // The store's own snapshot goes first at the next start, and the file is dropped then.
  }
}
