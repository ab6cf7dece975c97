// The file in which older versions kept the core's restart record.
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { parseJson } from "../../src/json.ts";

const OLDER_FILE = "watch-core-snapshot.json";

/** Nothing where there is no such file, or none that can be read. */
export function olderSnapshot(directory: string): unknown {
  try {
    return parseJson(readFileSync(join(directory, OLDER_FILE), "utf8"));
  } catch {
    return undefined;
  }
}

export function dropOlderSnapshot(directory: string): void {
  try {
    rmSync(join(directory, OLDER_FILE), { force: true });
  } catch {
    // The store's own snapshot goes first at the next start, and the file is dropped then.
  }
}
