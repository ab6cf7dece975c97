// Tells when the computer's networks change. No desktop system tells it by itself, so this looks again and again.
import { createHash } from "node:crypto";
import { type LanLink, lanLinks, networkKey } from "../../node/lanLinks.ts";
import { scanLabel } from "../../src/streams/subnet.ts";
import type { InstrumentEvent } from "./serviceRouter.ts";

const PERIOD_MS = 3000;

export interface NetworkWatchOptions {
  readonly links?: () => readonly LanLink[];
  readonly emit: (event: InstrumentEvent) => void;
  /** Not for the first look. */
  readonly changed: () => void;
}

/**
 * Compares a key of all links at each look with the key of the look before, and emits an event
 * only when they differ.
 */
export class NetworkWatch {
  private readonly options: NetworkWatchOptions;
  private timer: NodeJS.Timeout | undefined;
  /**
   * Undefined only before the first look; a computer without links has a key too.
   */
  private key: string | undefined;
  private event: InstrumentEvent | undefined;

  constructor(options: NetworkWatchOptions) {
    this.options = options;
  }

  /** The last event, or nothing before the first look. */
  get last(): InstrumentEvent | undefined {
    return this.event;
  }

  start(periodMs = PERIOD_MS): void {
    if (this.timer !== undefined) return;
    // The first look is made at once, so the last event is there when start returns.
    this.check();
    this.timer = setInterval(() => this.check(), periodMs).unref();
  }

  stop(): void {
    // The key is kept, so a later start on the same network emits nothing.
    clearInterval(this.timer);
    this.timer = undefined;
  }

  private check(): void {
    const { links = lanLinks, emit, changed } = this.options;
    const found = links();
    const key = networkKey(found);
    if (key === this.key) return;
    const isFirst = this.key === undefined;
    this.key = key;
    // Stored before it is emitted, so a listener that asks for the last event gets this one.
    this.event = { name: "network", data: { time: Date.now(), ...networkFacts(found[0], key) } };
    emit(this.event);
    if (!isFirst) changed();
  }
}

function networkFacts(first: LanLink | undefined, key: string): object {
  if (first === undefined) return {};
  const network = createHash("sha1").update(key).digest("hex").slice(0, 12);
  return { subnet: scanLabel(first.ip, first.prefix), network };
}
