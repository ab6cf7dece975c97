// Answers the readers of data blocks, and tells them what the device holds.

import { backoffMs } from "../../src/backoff.ts";
import type {
  BlockFailReason,
  BlockFailure,
  ClientMessage,
  HostMessage,
  ReadClass,
} from "../../src/data/blocks/blockChannel.ts";
import type { BlockEntry } from "../../src/data/blocks/indexFile.ts";
import type { BlockManifest } from "../../src/data/blocks/releaseManifest.ts";
import type { Bbox } from "../../src/geo.ts";
import type { HeldRelease } from "../../storage/blocks/heldRelease.ts";
import { type BlockDownload, BlockFetcher } from "./blockFetcher.ts";
import { type BlockStore, isBbox, isIndexBlock } from "./blockStore.ts";
import { ReadAhead } from "./readAhead.ts";
import { downloadOf, ReleaseKeeping } from "./releaseKeeping.ts";
import { SavedAreaPins } from "./savedAreaPins.ts";

/**
 * Passed to `backoffMs` with the number of failures in a row: 10 seconds as the first wait and 300
 * seconds as the cap.
 */
const READ_AGAIN_MS = { first: 10_000, cap: 300_000 };

export interface BlockHostOptions {
  readonly store: BlockStore;
  readonly fetchManifest: () => Promise<BlockManifest>;
  /**
   * The host names a channel only while it greets, where `hello` passes on its `reply`. Everything
   * else goes out without one.
   */
  readonly say: (message: HostMessage, channel?: string) => void;
  /** Which blocks this device may fetch for saved areas. */
  readonly readable?: (entry: BlockEntry) => boolean;
  /** Nothing is read ahead, for example to spare a metered connection. */
  readonly sparing?: () => boolean;
}

/**
 * A want waits for `begun`, is looked up in the releases and goes to the fetcher. The clients
 * learn the outcome from `storeChanged` or from a `failed` message. Saved areas and reading ahead
 * use the same fetcher, under the classes `save` and `ahead`.
 */
export class BlockHost {
  private readonly store: BlockStore;
  private readonly say: BlockHostOptions["say"];
  private readonly readable: (entry: BlockEntry) => boolean;
  private readonly sparing: () => boolean;
  private readonly fetcher: BlockFetcher;
  private readonly releases: ReleaseKeeping;
  private readonly areas: SavedAreaPins;
  private readonly ahead = new ReadAhead();
  /** One read of a block for each client that wants it. */
  private readonly wants = new Map<string, AbortController>();
  /** What saved areas fetch now. */
  private readonly saving = new Map<string, AbortController>();
  /**
   * Shared by all who call `read` while a read is under way, and cleared when it ends so that the
   * next call starts afresh.
   */
  private reading: Promise<void> | undefined;
  /** Resolves once a release is in hand, or cannot be had. Clients resend their wants to a host that just began. */
  private readonly begun: Promise<void>;
  /**
   * The promise in the constructor runs its executor at once, so this placeholder is replaced
   * before the constructor ends. Calling it again after the first time changes nothing.
   */
  private begin: () => void = () => undefined;
  private readFailures = 0;
  private readAgain: ReturnType<typeof setTimeout> | undefined;
  /**
   * Why the last read failed. Later greetings and wants for unknown blocks are answered with it
   * until a read succeeds or a release is adopted.
   */
  private noManifest: BlockFailure | undefined;
  private update: string | null = null;
  private isReadingAhead = false;
  /** Not tried again until something changed. */
  private readonly aheadFailed = new Set<string>();
  private stopped = false;

  constructor({ store, fetchManifest, say, readable = () => true, sparing = () => false }: BlockHostOptions) {
    this.store = store;
    // Another host may be at work by then: the clients would take this one's failures for its own.
    this.say = (...words) => {
      if (!this.stopped) say(...words);
    };
    this.readable = readable;
    this.sparing = sparing;
    this.begun = new Promise((resolve) => {
      this.begin = resolve;
    });
    // The fetcher and the release keeping need each other. The arrow functions look up
    // `this.releases` and `this.fetcher` when they are called, so the fetcher can be made while
    // `this.releases` is still undefined.
    this.fetcher = new BlockFetcher({
      store,
      fetched: ({ id }, bytes) => this.releases.learn(id, bytes),
      linkUp: (ids) => this.linkUp(ids),
      idle: () => this.readAhead(),
    });
    this.releases = new ReleaseKeeping({
      store,
      fetchManifest,
      fetcher: () => this.fetcher,
      adopted: (release, kept) => this.adopted(release, kept),
      updateAsked: (message) => this.sayUpdate(message),
      view: () => this.ahead.view,
    });
    this.areas = new SavedAreaPins({
      store,
      readable,
      // `read` does not reject when the manifest can't be had but leaves the reason in
      // `noManifest`. So the release is looked for again afterwards, and the stored reason is
      // thrown for the area.
      release: async () => {
        if (!this.releases.current) await this.read();
        if (this.releases.current) return this.releases.current;
        throw new HostFailure(this.noManifest ?? { reason: "network", message: "no release in hand" });
      },
      readIndex: (release, bbox) => this.readIndex(release, bbox),
      // Also false while no release is in hand.
      listed: (id) => this.releases.current?.index.fetchable(id) !== undefined,
      progress: (id, progress) => this.say({ t: "area", id, progress }),
      pinsChanged: () => {
        this.say({ t: "pins", pins: store.pins });
        this.carryOn();
      },
      failure: failureOf,
    });
  }

  get stats(): object {
    const { current, older } = this.releases;
    const versions = [current, ...older].map((release) => release?.manifest.version);
    return { versions, wants: this.wants.size, ...this.store.stats, ...this.fetcher.stats };
  }

  /** Blocks that eviction passes over. */
  isInUse(id: string): boolean {
    return this.ahead.isBoats(id);
  }

  /**
   * The flag goes first, so that work still under way can say nothing more. A manifest read that
   * fails after this sees the flag and sets no new timer.
   */
  stop(): void {
    this.stopped = true;
    clearTimeout(this.readAgain);
    this.fetcher.stop();
  }

  // Greeting and releases

  hello(have: readonly string[] = [], reply?: string): void {
    // Versions the client already has are left out of `prev` only: with older releases v1 and v2
    // and `have` of v1, it gets v2. The current manifest is sent whatever it knows.
    const known = new Set(have);
    const host: HostMessage = {
      t: "host",
      disk: this.store.kind,
      manifest: this.releases.current?.manifest ?? null,
      prev: this.releases.older.map(({ manifest }) => manifest).filter(({ version }) => !known.has(version)),
      held: this.store.ids,
      pins: this.store.pins,
      update: this.update,
    };
    this.say(host, reply);
    for (const [id, progress] of this.areas.progress) this.say({ t: "area", id, progress }, reply);
    if (this.noManifest) this.say({ t: "no-manifest", ...this.noManifest }, reply);
  }

  /** Reads the manifest, once at a time. While no release is in hand it goes on trying. */
  read(): Promise<void> {
    this.reading ??= this.readOnce().finally(() => {
      this.reading = undefined;
    });
    return this.reading;
  }

  private async readOnce(): Promise<void> {
    // A read may start before the timer fires, for example from `online`. The waiting one is then
    // dropped, or the manifest would be read once more for nothing.
    clearTimeout(this.readAgain);
    try {
      const outcome = await this.releases.readManifest();
      this.readFailures = 0;
      this.noManifest = undefined;
      if (outcome === "same") this.areas.planUnplanned();
      this.carryOn();
    } catch (error) {
      this.noManifest = failureOf(error);
      // Opened on failure too: wants that wait for `begun` must go on to be answered, if only with
      // the reason for the failure.
      this.begin();
      this.say({ t: "no-manifest", ...this.noManifest });
      this.readFailures += 1;
      // `stop` has already cleared the timer by then, and nobody would clear one set now.
      if (this.stopped) return;
      const wait = backoffMs(this.readFailures, READ_AGAIN_MS.first, READ_AGAIN_MS.cap);
      this.readAgain = setTimeout(() => void this.read(), wait);
    }
  }

  private adopted({ manifest }: HeldRelease, kept: readonly string[]): void {
    this.noManifest = undefined;
    this.begin();
    // A new release counts as a change, so blocks that failed to be read ahead get another chance.
    this.aheadFailed.clear();
    this.say({ t: "manifest", manifest, kept });
    this.areas.planAll();
  }

  private sayUpdate(message: string | null): void {
    // The same text is said once. It is kept for `hello`, so that clients who come later get it
    // too, and null takes it back.
    if (message === this.update) return;
    this.update = message;
    this.say({ t: "update", message });
  }

  /** The index files of a box, and those that they name. */
  private async readIndex(release: HeldRelease, bbox: Bbox): Promise<void> {
    // Each round may bring files that name further ones, so the box is asked about again until
    // nothing is left to read. A file that fails rejects the whole and ends the loop.
    for (;;) {
      const files = release.index.filesUnder(bbox);
      if (files.length === 0) return;
      await Promise.all(files.map((file) => this.releases.readIndexFile(release, file, "save")));
    }
  }

  // What clients say

  hear(message: ClientMessage): void {
    switch (message.t) {
      case "hello":
        this.hello(message.have, message.reply);
        break;
      case "want":
        void this.want(message);
        break;
      case "unwant":
        // The key joins client and block, so one client giving up leaves another's want for the
        // same block alone.
        this.unwant(`${message.client}:${message.id}`);
        break;
      case "turn": {
        const { client, id, cls } = message;
        void this.fetcher.turn(cls).then(() => this.say({ t: "turn", client, id }));
        break;
      }
      case "corrupt":
        // The store reports the block as gone, and `storeChanged` then has it fetched again if a
        // saved area pins it.
        void this.store.drop([message.id]);
        break;
      case "used":
        this.store.use(message.ids);
        this.ahead.used(message.ids);
        this.readAhead();
        break;
      case "boat":
        this.ahead.setBoat(message.who, message.ids);
        this.readAhead();
        break;
      case "focus":
        // Focus, zooms and view are only noted. The next `readAhead` takes them into account, for
        // example after `drawn` or when the fetcher is idle.
        this.ahead.setFocus(message.who, message);
        break;
      case "drawn":
        this.ahead.setDrawn(message);
        // A view that needed no block says nothing else.
        this.readAhead();
        break;
      case "canvasZoom":
        this.ahead.setZooms(message.z, message.mapZoom);
        break;
      case "view":
        this.ahead.setView(message.bbox);
        break;
      case "pin-area":
        // Anything but four finite numbers is passed over without an answer.
        if (isBbox(message.bbox)) void this.areas.pin(message.id, message.bbox);
        break;
      case "unpin":
        this.unpin(message.id);
        break;
      case "forget":
        // Without its index files and documents no saved area could be read.
        void this.store.drop(this.store.ids.filter((id) => !this.store.isPinned(id) && !isIndexBlock(id)));
        break;
      case "room":
        void this.store.makeRoom(message.bytes);
        break;
      case "online":
        this.online();
        break;
    }
  }

  online(): void {
    this.fetcher.online();
    // No need to sit out the wait after a failure: `readOnce` clears the timer, and calls
    // `carryOn` itself when it succeeds.
    if (!this.releases.current) void this.read();
    this.carryOn();
  }

  /**
   * The abort ends a download under way. The deletion stops a `want` that has not got that far,
   * since its `isWanted` turns false.
   */
  private unwant(pair: string): void {
    this.wants.get(pair)?.abort();
    this.wants.delete(pair);
  }

  private async want({ client, id, cls }: { client: string; id: string; cls: ReadClass }): Promise<void> {
    const pair = `${client}:${id}`;
    // Wanted once more, its download goes on: one begun anew would write the file while others read it.
    const handle = this.wants.get(pair) ?? new AbortController();
    this.wants.set(pair, handle);
    // Compares the handle and not just the key. After want, unwant and want again the pair is
    // there once more but with a new handle, so the first call gives up and the second goes on.
    const isWanted = () => this.wants.get(pair) === handle;
    await this.begun;
    if (!isWanted()) return;
    let file = this.releases.find(id);
    if (!file && !this.store.has(id)) {
      // An index file on the device may list it that nobody has read yet.
      await this.releases.readHeld();
      if (!isWanted()) return;
      file = this.releases.find(id);
    }
    // Looked at again because the block may have arrived during the waits above. A held block is
    // answered even if no release lists it.
    if (this.store.has(id)) {
      this.say({ t: "held", ids: [id], gone: [] });
    } else if (file) {
      // Once it is held, the store's change tells everyone.
      await this.fetch(file, cls, handle.signal);
    } else {
      const unknown = { reason: "http", message: `block ${id} is in no release this device reads` } as const;
      // Without a manifest the block is unknown for that reason, so the manifest's failure goes
      // before the general message.
      this.say({ t: "failed", id, ...(this.noManifest ?? unknown) });
    }
    // A newer want of the same pair has its own handle here, which must stay.
    if (isWanted()) this.wants.delete(pair);
  }

  /**
   * Reports failures itself instead of rejecting, so callers need not catch. A fetch that was
   * aborted, or that ends after `stop`, is no failure and is not reported.
   */
  private async fetch(file: BlockDownload, cls: ReadClass, signal: AbortSignal): Promise<void> {
    try {
      await this.fetcher.fetch(file, cls, signal);
    } catch (error) {
      if (signal.aborted || this.stopped) return;
      const failure = failureOf(error, file.id);
      console.warn(`block ${file.id} failed: ${failure.message}`);
      this.say({ t: "failed", id: file.id, ...failure });
      this.areas.failedBlock(file.id, failure);
    }
  }

  // The store

  storeChanged(gained: readonly string[], gone: readonly string[]): void {
    this.say({ t: "held", ids: gained, gone });
    this.areas.changed(gained, gone);
    // Pinned blocks that went missing are fetched anew. The store reports them gone before it
    // deletes the file, but it queues file work by id, so deletion and rewrite don't overlap.
    if (gone.some((id) => this.store.isPinned(id))) this.carryOn();
  }

  // Saved areas

  private unpin(id: string): void {
    // All saving fetches are aborted, whichever area they serve, and `carryOn` starts again those
    // that the remaining pins still name. The map is cleared first, or `carryOn` would take the
    // aborted ones for running.
    if (!this.areas.unpin(id)) return;
    for (const handle of this.saving.values()) handle.abort();
    this.saving.clear();
    this.carryOn();
  }

  /** Fetches what saved areas still miss. */
  private carryOn(): void {
    const { current } = this.releases;
    if (!current || this.stopped) return;
    // The set makes a block pinned by two areas count once. One that failed is in neither the
    // store nor `saving`, so the next call tries it again.
    for (const id of new Set(this.store.pins.flatMap(({ blocks }) => blocks))) {
      if (this.store.has(id) || this.saving.has(id)) continue;
      const entry = current.index.fetchable(id);
      // Only entries with a `band` are put to `readable`; the others are fetched regardless.
      if (!entry || ("band" in entry && !this.readable(entry))) continue;
      const handle = new AbortController();
      this.saving.set(id, handle);
      void this.fetch(downloadOf(current.manifest, entry), "save", handle.signal).finally(() => {
        // An aborted fetch may end after `carryOn` has begun a new one for the same id, whose
        // handle must not be removed.
        if (this.saving.get(id) === handle) this.saving.delete(id);
      });
    }
  }

  private linkUp(ids: readonly string[]): void {
    if (ids.length > 0) this.say({ t: "linkup", ids });
    this.aheadFailed.clear();
    this.areas.planUnplanned();
    this.carryOn();
  }

  // Reading ahead

  private readAhead(): void {
    const { current } = this.releases;
    if (!current || this.isReadingAhead || this.stopped || this.sparing()) return;
    const isAtHand = (id: string) => this.store.has(id) || this.saving.has(id) || this.aheadFailed.has(id);
    const entry = this.ahead.next(current, isAtHand);
    if (!entry) return;
    this.isReadingAhead = true;
    // One block at a time, and each success asks for the next until `next` has none. It calls the
    // fetcher directly, because `this.fetch` would tell the clients of a failure.
    this.fetcher.fetch(downloadOf(current.manifest, entry), "ahead").then(
      () => {
        // Cleared before the call, which would otherwise return at once.
        this.isReadingAhead = false;
        this.readAhead();
      },
      () => {
        // Whoever needs the block will be told why it fails.
        this.aheadFailed.add(entry.id);
        this.isReadingAhead = false;
      },
    );
  }
}

/**
 * Carries the reason on the error, where `failureOf` finds it again.
 */
class HostFailure extends Error {
  readonly reason: BlockFailReason;

  constructor({ reason, message }: BlockFailure) {
    super(message);
    this.reason = reason;
  }
}

/**
 * Must list each `BlockFailReason`: the compiler does not notice one left out, and `failureOf`
 * would then report it as `corrupt`.
 */
const REASONS: ReadonlySet<unknown> = new Set<BlockFailReason>([
  "full",
  "http",
  "network",
  "corrupt",
  "invalid",
  "update",
  "timeout",
  "missing",
  "truncated",
]);
const isReason = (value: unknown): value is BlockFailReason => REASONS.has(value);

/**
 * Keeps a known `reason` found on the error, as `NoRoom` has with `full`. Everything else becomes
 * `corrupt`: a TypeError "bad" for block a gives "block a: TypeError: bad". A thrown value that is
 * no Error is turned into text first.
 */
function failureOf(error: unknown, id = ""): BlockFailure {
  const { name, message } = error instanceof Error ? error : new Error(String(error));
  const reason: unknown = error instanceof Error ? Reflect.get(error, "reason") : undefined;
  return isReason(reason) ? { reason, message } : { reason: "corrupt", message: `block ${id}: ${name}: ${message}` };
}
