// Chart tiles that come when a test says so.
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import type { ChartDataClient, StandIn, TileAsk, TileReads } from "../../workers/chartData/chartDataClient.ts";
import type { Absent, StandInCandidate, TilePixels } from "../../workers/chartData/portMessages.ts";

/**
 * The two ends of one read's promise, kept outside it so that give or fail can settle the read
 * long after tileBytes has returned.
 */
interface Waiting {
  readonly resolve: (tile: TilePixels | null) => void;
  readonly reject: (error: Error) => void;
}

export class MadeChartClient implements ChartDataClient {
  readonly registry: BathyRegistry;
  /** There at once. */
  readonly ready = new Map<string, TilePixels | Absent>();
  /** On the device, for whoever looks for something else than what is missing. */
  readonly device = new Map<string, TilePixels | Absent>();
  /**
   * Read only by olderRead; a url in here changes nothing about how its tile is held or read.
   */
  readonly older = new Set<string>();
  /**
   * Grows with each tileBytes call, repeats included, and is not emptied here. A tile that readAll
   * finds in `ready` leaves no entry.
   */
  readonly asked: string[] = [];
  private readonly waiting = new Map<string, Waiting>();
  private readonly landedWatchers = new Set<(url: string) => void>();
  private readonly replacedWatchers = new Set<(url: string) => void>();

  constructor(registry: BathyRegistry) {
    this.registry = registry;
  }

  /** The tiles that are being read. */
  get open(): string[] {
    return [...this.waiting.keys()];
  }

  give(url: string, tile: TilePixels | null): void {
    this.take(url).resolve(tile);
  }

  fail(url: string, error: Error): void {
    this.take(url).reject(error);
  }

  replace(url: string): void {
    for (const watcher of this.replacedWatchers) watcher(url);
  }

  land(url: string): void {
    for (const watcher of this.landedWatchers) watcher(url);
  }

  /**
   * Takes the entry out before it is settled, so one read can be answered once: a second give or
   * fail for the same url throws until tileBytes is called for it again.
   */
  private take(url: string): Waiting {
    const waiting = this.waiting.get(url);
    if (!waiting) throw new Error(`nobody reads ${url}`);
    this.waiting.delete(url);
    return waiting;
  }

  manifest = async (): Promise<BathyRegistry> => this.registry;

  /**
   * What is in `ready` goes to `held` at once, even for an item whose `read` is false. Otherwise
   * only items with `read` start a read, so a url that is neither ready nor to be read is in
   * neither map.
   */
  async readAll(items: readonly TileAsk[], signal?: AbortSignal): Promise<TileReads> {
    const held = new Map<string, TilePixels | Absent>();
    const reads = new Map<string, Promise<TilePixels | null>>();
    for (const { url, read } of items) {
      const tile = this.ready.get(url);
      if (tile !== undefined) held.set(url, tile);
      else if (read) reads.set(url, this.tileBytes(url, signal));
    }
    return { held, reads };
  }

  tileBytes(url: string, signal?: AbortSignal): Promise<TilePixels | null> {
    this.asked.push(url);
    const read = new Promise<TilePixels | null>((resolve, reject) => {
      this.waiting.set(url, { resolve, reject });
      // An abort rejects the promise but leaves the entry in `waiting`: the url still counts as
      // open, and a later give finds it without changing the settled promise.
      signal?.addEventListener("abort", () => reject(signal.reason), { once: true });
    });
    // Marks the rejection as handled, so that a fail or abort before the reader listens is not
    // reported as unhandled. The promise that is returned still rejects for its reader.
    read.catch(() => undefined);
    return read;
  }

  waits = async (urls: readonly string[]): Promise<readonly boolean[]> => urls.map(() => true);

  async held(urls: readonly string[]): Promise<ReadonlyMap<string, TilePixels | Absent>> {
    return new Map(
      urls.flatMap((url) => {
        // Looks in `device` and not in `ready`. A url that is not there gets no entry in the map,
        // rather than an undefined one.
        const tile = this.device.get(url);
        return tile === undefined ? [] : [[url, tile] as const];
      }),
    );
  }

  async standIns(chains: readonly (readonly StandInCandidate[])[]): Promise<readonly (StandIn | null)[]> {
    return chains.map((chain) => {
      for (const [url] of chain) {
        const bytes = this.device.get(url);
        // The order of a chain is its preference: the first candidate whose entry is an object
        // wins, and one without an entry is passed over. A chain with no such candidate gives null
        // at its own place, so answers line up with chains.
        if (typeof bytes === "object") return { url, absent: null, bytes };
      }
      return null;
    });
  }

  onLanded(watcher: (url: string) => void): () => void {
    this.landedWatchers.add(watcher);
    return () => this.landedWatchers.delete(watcher);
  }

  onBlocksLanded = (): (() => void) => () => undefined;

  onReplaced(watcher: (url: string) => void): () => void {
    this.replacedWatchers.add(watcher);
    return () => this.replacedWatchers.delete(watcher);
  }

  olderRead = (url: string): boolean => this.older.has(url);

  stats = (): Readonly<Record<string, number>> => ({ tiles: this.ready.size });
}
