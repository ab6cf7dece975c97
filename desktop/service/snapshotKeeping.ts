// The core's restart record in the service's store, and the file in which older versions kept it.
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { parseJson } from "../../src/json.ts";
import type { DurableKv } from "../../src/native/web/orderedAsyncKv.ts";
import { errorMessage } from "../../src/watch/core/guarded.ts";

export const SNAPSHOT_KEY = "watch-core.snapshot";
const OLDER_FILE = "watch-core-snapshot.json";

export const snapshotFrom = (store: Pick<DurableKv, "get">): unknown => parseJson(store.get(SNAPSHOT_KEY));

/** Answers what went wrong, or nothing. */
export function keepSnapshot(store: Pick<DurableKv, "put">, snapshot: unknown): string | undefined {
  try {
    const kept = store.put(SNAPSHOT_KEY, JSON.stringify(snapshot));
    return kept ? undefined : "snapshot: private file storage write failed";
  } catch (error) {
    return `snapshot: ${errorMessage(error)}`;
  }
}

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
