// Live facts that a core restarted in a new script engine is told again, because nobody would repeat them to it.
import { nextWaitMs, type RetryPace } from "../../../backoff.ts";
import { parseJson } from "../../../json.ts";
import type { CoreInput } from "../../input.ts";
import { isHostInput } from "./inputClass.ts";
import type { HostQueueEntry } from "./inputQueue.ts";

const REPLAYED = ["net"] as const;
/** How long a replay that killed an engine is put off. */
const DEATH_PACE: RetryPace = { firstMs: 5_000, capMs: 300_000 };

interface Deferral {
  /** On the monotonic clock. */
  readonly until: number;
  readonly wait: number;
}

export interface CarriedReplays {
  /** By input kind, the JSON text of the last such input stepped. */
  readonly saved: Readonly<Record<string, string>>;
  readonly deferred: Readonly<Record<string, Deferral>>;
}

export class LiveReplay {
  private readonly saved = new Map<string, string>();
  private readonly deferred = new Map<string, Deferral>();
  /** Kinds that a restarted core has not been told yet. */
  private readonly owed = new Set<string>();

  /** The input that the core must be told before the queue's head, with the head's receipt times. */
  before(head: HostQueueEntry, m: number): { kind: string; input: CoreInput } | undefined {
    for (const kind of REPLAYED) {
      const saved = this.saved.get(kind);
      if (saved === undefined || !this.owed.has(kind)) continue;
      if (head.kind === kind) {
        this.owed.delete(kind);
        continue;
      }
      if (m < (this.deferred.get(kind)?.until ?? Number.NEGATIVE_INFINITY)) continue;
      const input = parseJson(saved);
      if (!isHostInput(input)) {
        this.saved.delete(kind);
        continue;
      }
      const { host: _host, ...rest } = input;
      return { kind, input: { ...rest, t: head.receiptWallMs, m: head.receiptMonotonicMs } };
    }
    return undefined;
  }

  /** A queued input is about to be stepped: it is what a next engine must be told. */
  stepping(kind: string, input: CoreInput): void {
    if (!REPLAYED.some((replayed) => replayed === kind)) return;
    this.told(kind);
    this.saved.set(kind, JSON.stringify(input));
  }

  told(kind: string): void {
    this.owed.delete(kind);
    this.deferred.delete(kind);
  }

  /** The replay ended an engine. Answers how long it is put off. */
  killedEngine(kind: string, m: number): number {
    const wait = nextWaitMs(this.deferred.get(kind)?.wait, DEATH_PACE);
    this.deferred.set(kind, { until: m + wait, wait });
    return wait;
  }

  carry(): CarriedReplays {
    return { saved: Object.fromEntries(this.saved), deferred: Object.fromEntries(this.deferred) };
  }

  restore({ saved, deferred }: CarriedReplays): void {
    for (const [kind, text] of Object.entries(saved)) {
      this.saved.set(kind, text);
      this.owed.add(kind);
    }
    for (const [kind, deferral] of Object.entries(deferred)) this.deferred.set(kind, deferral);
  }
}
