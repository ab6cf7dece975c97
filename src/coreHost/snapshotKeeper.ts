// The core's restart record in its host's store.
import { errorMessage } from "../errorMessage.ts";
import { parseJson } from "../json.ts";
import type { CoreInput } from "../watch/input.ts";
import type { CoreSnapshot } from "../watch/watchState.ts";
import type { DurableKv } from "./orderedAsyncKv.ts";

export const SNAPSHOT_KEY = "watch-core.snapshot";

/** How long a snapshot that could not be written waits for another try when no newer one comes. */
const RETRY_MS = 5000;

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

export interface SnapshotKeeperOptions {
  readonly store: Pick<DurableKv, "put">;
  /** Monotonic milliseconds. */
  readonly now: () => number;
  /** The host's `queueMicrotask`. */
  readonly soon: (run: () => void) => void;
  /** Takes word of a failure and of its end to the core. */
  readonly input: (input: CoreInput) => void;
  /** The host's error log. */
  readonly complain: (text: string) => void;
  /** Told each snapshot that the store did not take, and null once it took a newer one. */
  readonly unkept?: (snapshot: CoreSnapshot | null) => void;
  /** What the store did not take from an earlier host. */
  readonly left?: CoreSnapshot;
}

export class SnapshotKeeper {
  private readonly options: SnapshotKeeperOptions;
  private problem: string | undefined;
  private unkept: CoreSnapshot | undefined;
  private triedM = Number.NEGATIVE_INFINITY;

  constructor(options: SnapshotKeeperOptions) {
    this.options = options;
    this.unkept = options.left;
  }

  /** Without a newer snapshot, one that could not be kept is tried again now and then. Answers whether one was kept. */
  keep(newer: CoreSnapshot | undefined): boolean {
    const { store, now, unkept } = this.options;
    const m = now();
    const snapshot = newer ?? (m - this.triedM >= RETRY_MS ? this.unkept : undefined);
    if (snapshot === undefined) return false;
    const problem = keepSnapshot(store, snapshot);
    this.triedM = m;
    if (problem !== undefined || this.unkept !== undefined) unkept?.(problem === undefined ? null : snapshot);
    this.unkept = problem === undefined ? undefined : snapshot;
    this.tell(problem);
    return problem === undefined;
  }

  private tell(problem: string | undefined): void {
    if (problem === this.problem) return;
    this.problem = problem;
    if (problem !== undefined) this.options.complain(`watch core ${problem}`);
    const event = problem === undefined ? { event: "storage-kept" } : { event: "storage-failed", message: problem };
    // Not from inside a step's release.
    this.options.soon(() => this.options.input({ kind: "host", store: "snapshot", ...event }));
  }
}
