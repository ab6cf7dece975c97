// Reads the page's chart data through a port of the worker that holds it.
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import type { ChartDataClient, StandIn, TileAsk, TileReads } from "./chartDataClient.ts";
import { ClientPixels } from "./clientPixels.ts";
import {
  ABSENT,
  type Absent,
  type ChartDataAnswer,
  type ChartDataNotice,
  type ChartDataReply,
  type ChartDataRequest,
  errorFromWire,
  type ReadPurpose,
  type StandInCandidate,
  type StandInHit,
  type TilePixels,
} from "./portMessages.ts";
import { BodyDecoder, type TileDecoder } from "./tileBodies.ts";

export type { ChartDataClient } from "./chartDataClient.ts";

/**
 * 48 MiB hold 192 tiles of 262144 bytes, besides those that are pinned.
 */
const CACHE_BYTES = 48 * 2 ** 20;

interface Pending {
  resolve(answer: ChartDataAnswer): void;
  reject(error: unknown): void;
  /** Nobody waits for it any more. */
  leave(): void;
}

/** The one before, in the same worker, no longer answers when memory runs short. */
let last: PortClient | undefined;

/** `decode`: a worker with a pool decodes there. */
export function chartDataPortClient(
  port: MessagePort,
  cacheBytes = CACHE_BYTES,
  decode?: TileDecoder,
): ChartDataClient {
  last?.close();
  last = new PortClient(port, cacheBytes, decode);
  return last;
}

/**
 * The condition is there to spread over a union: each kind of request loses the field by itself
 * and keeps its own others. A plain `Omit` on the union would leave only the fields that all kinds
 * share.
 */
type Without<Request, Field extends string> = Request extends unknown ? Omit<Request, Field> : never;

class PortClient implements ChartDataClient {
  private readonly port: MessagePort;
  private readonly pixels: ClientPixels;
  private known: BathyRegistry | null = null;
  /**
   * Requests and the single reads within a "reads" request draw from this one counter, so an
   * answer or a cancel needs no more than the number. The first is 1, and 0 names nothing.
   */
  private lastId = 0;
  private readonly pending = new Map<number, Pending>();
  /** Tiles whose last answer came from an older release. */
  private readonly older = new Set<string>();
  private readonly landed = new Set<(url: string) => void>();
  private readonly replaced = new Set<(url: string) => void>();
  private readonly blocks = new Set<() => void>();

  constructor(port: MessagePort, cacheBytes: number, decode?: TileDecoder) {
    this.port = port;
    this.pixels = new ClientPixels(cacheBytes, new BodyDecoder(decode), (url) => this.post({ t: "corrupt", url }));
    // Only notices bear a `t`; answers and failures are told by their `id`.
    port.onmessage = ({ data }: MessageEvent<ChartDataReply>) => {
      if ("t" in data) this.hearNotice(data);
      else this.hearAnswer(data);
    };
  }

  close(): void {
    this.pixels.close();
  }

  // Reads

  async manifest(signal?: AbortSignal): Promise<BathyRegistry> {
    if (this.known) return this.known;
    const { manifest } = await this.ask({ t: "manifest" }, signal);
    if (!manifest) throw new Error("chart data: an answer without its manifest");
    this.known = manifest;
    return manifest;
  }

  /**
   * Sorts the tiles into those known by the time it returns (`held`) and those whose answer is
   * still to come (`reads`). A tile with `read` false that neither side holds is in neither map.
   */
  async readAll(
    items: readonly TileAsk[],
    signal?: AbortSignal,
    purpose?: ReadPurpose,
    cls?: ReadClass,
  ): Promise<TileReads> {
    if (purpose === "view") this.pixels.pin(items.map(({ url }) => url));
    const held = new Map<string, TilePixels | Absent>();
    const reads = new Map<string, Promise<TilePixels | null>>();
    const asked = new Map<string, number>();
    const list = items.flatMap(({ url, absentOk, read }) => {
      const value = this.pixels.get(url);
      // A known absence serves only those who accept one; for the others the tile goes to the
      // server like one that is not held.
      if (value !== undefined && (value !== ABSENT || absentOk)) {
        held.set(url, value);
        return [];
      }
      const rid = this.nextId();
      asked.set(url, rid);
      // Filed before it is asked for: its answer may overtake the one that lists what is held.
      if (read) reads.set(url, quiet(this.tileOf(url, this.wait(rid, signal))));
      return [[rid, url, absentOk, read] as const];
    });
    if (list.length === 0) return { held, reads };

    const answer = await this.ask({ t: "reads", list, ...(purpose && { fp: purpose }), ...(cls && { cls }) }, signal);
    await Promise.all(
      (answer.held ?? []).map(async ([url, body]) => {
        // The server holds it and does not answer its read.
        this.settle(asked.get(url) ?? 0);
        reads.delete(url);
        this.noteRelease(url, answer);
        if (body === ABSENT) {
          this.pixels.setAbsent(url);
          held.set(url, ABSENT);
          return;
        }
        try {
          held.set(url, await this.pixels.of(url, body));
        } catch (error) {
          // A body that does not decode fails for its own tile alone; thrown from here, it would
          // reject the whole call and lose the other tiles.
          reads.set(url, quiet(Promise.reject(error)));
        }
      }),
    );
    return { held, reads };
  }

  /**
   * Asks the server even for pixels that are kept here; `of` then returns the kept ones without a
   * second decode.
   */
  async tileBytes(
    url: string,
    signal?: AbortSignal,
    absentOk = false,
    _purpose?: ReadPurpose,
    cls?: ReadClass,
  ): Promise<TilePixels | null> {
    return this.tileOf(url, this.ask({ t: "tile", url, absentOk, ...(cls && { cls }) }, signal));
  }

  async waits(urls: readonly string[], signal?: AbortSignal): Promise<readonly boolean[]> {
    if (urls.length === 0) return [];
    const { waits } = await this.ask({ t: "waits", urls }, signal);
    // An answer without the list counts every tile as one that waits.
    return waits ?? urls.map(() => true);
  }

  /**
   * Starts no read: what neither this worker nor the server holds is left out of the map. Tiles
   * that the server marks as older are left out too, unless `older` is set.
   */
  async held(
    urls: readonly string[],
    signal?: AbortSignal,
    older = false,
  ): Promise<ReadonlyMap<string, TilePixels | Absent>> {
    const found = new Map<string, TilePixels | Absent>();
    const rest: string[] = [];
    for (const url of urls) {
      const value = this.pixels.get(url);
      if (value === undefined) rest.push(url);
      else found.set(url, value);
    }
    if (rest.length === 0) return found;
    const answer = await this.ask({ t: "held", urls: rest }, signal);
    const old = new Set(answer.older);
    await Promise.all(
      (answer.held ?? []).map(async ([url, body]) => {
        if (body === ABSENT) {
          this.pixels.setAbsent(url);
          found.set(url, ABSENT);
        } else if (older || !old.has(url)) {
          this.noteRelease(url, answer);
          // Pixels of an older release are handed out without entering the cache here. A body that
          // does not decode is left out, as if it were not held.
          const pixels = await (old.has(url) ? this.pixels.decode(url, body) : this.pixels.of(url, body)).catch(
            () => null,
          );
          if (pixels) found.set(url, pixels);
        }
      }),
    );
    return found;
  }

  async standIns(
    chains: readonly (readonly StandInCandidate[])[],
    _purpose?: ReadPurpose,
    signal?: AbortSignal,
  ): Promise<readonly (StandIn | null)[]> {
    const found = chains.map((chain) => this.ownStandIn(chain));
    const open = found.flatMap((standIn, i) => (standIn ? [] : [i]));
    if (open.length === 0) return found;
    const { hits } = await this.ask({ t: "stand-in", chains: open.map((i) => chains[i] ?? []) }, signal);
    await Promise.all(
      open.map(async (i, at) => {
        const hit = hits?.[at];
        if (hit) found[i] = await this.standInOf(hit);
      }),
    );
    return found;
  }

  /** As far as this worker can tell by itself. */
  private ownStandIn(chain: readonly StandInCandidate[]): StandIn | null {
    for (const [url, fallback] of chain) {
      const value = this.pixels.get(url);
      // The search ends at the first tile unknown here, for the server may hold it and it comes
      // before the rest of the chain. Only a known absence allows a step to the fallback or to the
      // next candidate.
      if (value === undefined) return null;
      if (value !== ABSENT) return { url, absent: null, bytes: value };
      if (fallback === null) continue;
      const instead = this.pixels.get(fallback);
      if (instead === undefined) return null;
      if (instead !== ABSENT) return { url: fallback, absent: url, bytes: instead };
    }
    return null;
  }

  private async standInOf({ url, absent, body, older }: StandInHit): Promise<StandIn | null> {
    // Remembered so that `ownStandIn` can step past this candidate by itself the next time.
    if (absent !== null) this.pixels.setAbsent(absent);
    const bytes = await (older ? this.pixels.decode(url, body) : this.pixels.of(url, body)).catch(() => null);
    return bytes && { url, absent, bytes };
  }

  private async tileOf(url: string, answered: Promise<ChartDataAnswer>): Promise<TilePixels | null> {
    const answer = await answered;
    const { body } = answer;
    // Noted before the decode, so `olderRead` already speaks of this answer when the pixels are
    // handed over.
    this.noteRelease(url, answer);
    if (body) return this.pixels.of(url, body);
    // An answer without a body means that the release has no such tile, and is kept as ABSENT.
    this.pixels.setAbsent(url);
    return null;
  }

  // News

  onLanded(watcher: (url: string) => void): () => void {
    return this.watch("landed", this.landed, watcher);
  }

  onBlocksLanded(watcher: () => void): () => void {
    return this.watch("blocks", this.blocks, watcher);
  }

  /**
   * Needs no message to the server, which sends "replaced" to each client unasked.
   */
  onReplaced(watcher: (url: string) => void): () => void {
    this.replaced.add(watcher);
    return () => this.replaced.delete(watcher);
  }

  olderRead(url: string): boolean {
    return this.older.has(url);
  }

  stats(): Readonly<Record<string, number>> {
    return this.pixels.stats();
  }

  /** The server tells only those who listen. */
  private watch<Watcher>(t: "landed" | "blocks", watchers: Set<Watcher>, watcher: Watcher): () => void {
    // Only the first watcher turns the notices on, and only the last to leave turns them off.
    if (watchers.size === 0) this.post({ t, on: true });
    watchers.add(watcher);
    return () => {
      // `delete` is false on a second call of the same function, so leaving twice does not send
      // "off" twice.
      if (watchers.delete(watcher) && watchers.size === 0) this.post({ t, on: false });
    };
  }

  private hearNotice(notice: ChartDataNotice): void {
    switch (notice.t) {
      case "release":
        // With a null manifest the next call of `manifest` asks the server again. Everything kept
        // goes with the old release, and decodes that still run are no longer kept when they end.
        this.known = notice.manifest;
        this.pixels.clear();
        this.older.clear();
        break;
      case "replaced":
        this.pixels.drop(notice.url);
        this.older.delete(notice.url);
        // The old pixels are dropped first, so a watcher that reads the tile at once does not get
        // them back. Those who watch for landed tiles hear of it as well. The loop runs over a
        // copy, so a watcher added during it is not called for this notice.
        for (const watcher of [...this.replaced, ...this.landed]) watcher(notice.url);
        break;
      case "landed":
        for (const watcher of [...this.landed]) watcher(notice.url);
        break;
      case "blocks":
        for (const watcher of [...this.blocks]) watcher();
        break;
    }
  }

  /**
   * The latest answer decides: one that does not list the tile as older takes the mark away.
   */
  private noteRelease(url: string, { older }: ChartDataAnswer): void {
    if (older?.includes(url)) this.older.add(url);
    else this.older.delete(url);
  }

  // Requests

  private hearAnswer(answer: Exclude<ChartDataReply, ChartDataNotice>): void {
    // An answer may come for a request that was cancelled meanwhile; no entry is found then, and
    // it is ignored.
    const pending = this.settle(answer.id);
    if (answer.ok) pending?.resolve(answer);
    else pending?.reject(errorFromWire(answer.error));
  }

  /**
   * The one way out of `pending`, for answers, cancels and tiles that came with the list. The
   * entry is removed first, so a request is settled once at most, and its abort listener does not
   * outlive it.
   */
  private settle(id: number): Pending | undefined {
    const pending = this.pending.get(id);
    this.pending.delete(id);
    pending?.leave();
    return pending;
  }

  private ask(request: Without<Extract<ChartDataRequest, { id: number }>, "id">, signal?: AbortSignal) {
    // A signal that is aborted already costs neither a number nor a message.
    if (signal?.aborted) return Promise.reject(signal.reason);
    const id = this.nextId();
    const answered = this.wait(id, signal);
    this.post({ ...request, id } as ChartDataRequest);
    return answered;
  }

  private wait(id: number, signal?: AbortSignal): Promise<ChartDataAnswer> {
    // `readAll` comes here without passing `ask`. An aborted signal does not fire its event again,
    // so without this check the promise would wait for an answer regardless.
    if (signal?.aborted) return Promise.reject(signal.reason);
    return new Promise((resolve, reject) => {
      // The caller is rejected at once, without waiting for the server; the message lets the
      // server stop the read.
      const cancel = () => {
        this.settle(id);
        this.post({ t: "cancel", id });
        reject(signal?.reason);
      };
      signal?.addEventListener("abort", cancel, { once: true });
      this.pending.set(id, { resolve, reject, leave: () => signal?.removeEventListener("abort", cancel) });
    });
  }

  private nextId(): number {
    this.lastId += 1;
    return this.lastId;
  }

  private post(request: ChartDataRequest): void {
    this.port.postMessage(request);
  }
}

/** Nobody has to wait for it: a failure that nobody hears of is none. */
function quiet<Value>(promise: Promise<Value>): Promise<Value> {
  // Marks a rejection as handled, so it is not reported when nobody awaits the read. The same
  // promise is returned, and whoever does await it still gets the error.
  promise.catch(() => undefined);
  return promise;
}
