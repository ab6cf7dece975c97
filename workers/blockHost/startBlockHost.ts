// The life of a block host: of all workers of a profile one runs it, and another takes over when that one is gone.

import {
  BLOCK_CHANNEL,
  blocksName,
  type ClientMessage,
  type HostMessage,
  isOfHost,
  keepsBlocks,
} from "../../src/data/blocks/blockChannel.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { type BlockManifest, parseBlockManifest } from "../../src/data/blocks/releaseManifest.ts";
import { CORE_MANIFEST_URL } from "../../src/watch/coreBlocks/releaseRead.ts";
import { BLOCKS_DISK } from "../../storage/blocks/blockClient.ts";
import { type BlockDisk, idbDisk, memoryDisk, openOpfsDisk } from "../../storage/blocks/blockDisks.ts";
import { fetchWithDeadlines } from "../../storage/blocks/fetchWithDeadlines.ts";
import { parseJsonBytes } from "../../storage/blocks/heldRelease.ts";
import { openKvStore } from "../../storage/database.ts";
import { onNetworkChange } from "../run/networkChange.ts";
import { BlockHost } from "./blockHost.ts";
import { type BlockStore, openBlockStore } from "./blockStore.ts";

const MANIFEST_MS = 300_000;
const RESTART_MS = 10_000;
const WATCH_MS = 5000;
/** A watch this late means that this worker slept, not the host. */
const SLEPT_MS = 10_000;
/** After so long without a word from the host a waiting worker greets it; after twice that it takes its place. */
const SILENCE_MS = 60_000;
const MANIFEST_DEADLINES = { firstByteMs: 15_000, idleMs: 15_000, totalMs: 60_000 };

export interface BlockHostSettings {
  readonly workerName?: string;
  readonly manifestUrl?: string;
}

interface Running {
  readonly host: BlockHost;
  readonly store: BlockStore;
  readonly rereads: ReturnType<typeof setInterval>;
}

export function startBlockHost(settings: BlockHostSettings = {}): BlockHostLife {
  return new BlockHostLife(settings);
}

class BlockHostLife {
  private readonly diskName: string;
  private readonly keeps: boolean;
  private readonly manifestUrl: string;
  private readonly channel: BroadcastChannel;
  /** The host's answers to this worker's own greetings. */
  private readonly replies: BroadcastChannel;
  private running: Running | undefined;
  /** Ends the wait for the lock, or gives it back. */
  private turn = new AbortController();
  private stopped = false;
  private heardMs = performance.now();
  private watchedMs = this.heardMs;
  private readonly watching: ReturnType<typeof setInterval>;

  constructor({ workerName = "", manifestUrl = CORE_MANIFEST_URL }: BlockHostSettings) {
    this.diskName = blocksName(BLOCKS_DISK, workerName);
    this.keeps = keepsBlocks(workerName);
    this.manifestUrl = manifestUrl;
    this.channel = new BroadcastChannel(blocksName(BLOCK_CHANNEL, workerName));
    this.replies = new BroadcastChannel(`${this.channel.name}-${crypto.getRandomValues(new Uint32Array(2)).join("-")}`);
    this.channel.onmessage = ({ data }: MessageEvent<ClientMessage | HostMessage>) => this.hear(data);
    this.replies.onmessage = () => this.heard();
    this.watching = setInterval(() => this.watch(), WATCH_MS);
    void this.take(false);
  }

  get stats(): object {
    return this.running?.host.stats ?? {};
  }

  async reread(): Promise<void> {
    await this.running?.host.read();
  }

  async stop(): Promise<void> {
    this.stopped = true;
    clearInterval(this.watching);
    this.endNetwork();
    await this.retire();
    this.turn.abort();
    this.channel.close();
    this.replies.close();
  }

  private readonly endNetwork = onNetworkChange((isOnline) => {
    if (!isOnline) return;
    this.running?.host.online();
    // A newer release may have come out meanwhile.
    void this.running?.host.read();
  });

  private hear(message: ClientMessage | HostMessage): void {
    if (isOfHost(message)) this.heard();
    else this.running?.host.hear(message);
  }

  private heard(): void {
    this.heardMs = performance.now();
  }

  // The one host of a profile

  /** Runs the host while this worker has the lock. Where there are no locks, it just runs. */
  private async take(steal: boolean): Promise<void> {
    if (!navigator.locks) {
      await this.open(this.turn.signal);
      return;
    }
    this.turn.abort();
    const turn = new AbortController();
    this.turn = turn;
    const run = async () => {
      if (turn.signal.aborted) return;
      const ended = new Promise((resolve) => turn.signal.addEventListener("abort", resolve));
      await this.open(turn.signal);
      await ended;
    };
    try {
      // A stealing request cannot be given up, and need not be: it never waits.
      await navigator.locks.request(this.diskName, steal ? { steal } : { signal: turn.signal }, run);
    } catch (error) {
      if (turn.signal.aborted) return;
      const isReplaced = error instanceof Error && error.name === "AbortError";
      console.warn(isReplaced ? "block host: another worker took over" : "block host could not start", error);
      turn.abort();
      await this.retire();
      if (!isReplaced) await new Promise((resolve) => setTimeout(resolve, RESTART_MS));
      if (!this.stopped) await this.take(false);
    }
  }

  /** Only a waiting worker watches. It hears nothing from a host that has nothing to say, so it asks first. */
  private watch(): void {
    const now = performance.now();
    const isLate = now - this.watchedMs > WATCH_MS + SLEPT_MS;
    this.watchedMs = now;
    if (isLate || this.running) this.heardMs = now;
    const silentMs = now - this.heardMs;
    if (silentMs > 2 * SILENCE_MS) {
      this.heardMs = now;
      void this.take(true);
    } else if (silentMs > SILENCE_MS) {
      this.channel.postMessage({ t: "hello", have: [], reply: this.replies.name } satisfies ClientMessage);
    }
  }

  private async open(turn: AbortSignal): Promise<void> {
    const { diskName, manifestUrl } = this;
    const disk = this.keeps ? await openDisk(diskName) : memoryDisk(diskName);
    const store = await openBlockStore({
      disk,
      // The quota says nothing of the memory.
      ...(disk.kind !== "memory" && {
        meta: openKvStore(`${diskName}-meta`, indexedDB, "relaxed"),
        quota: await quotaNow(),
      }),
      changed: (gained, gone) => host.storeChanged(gained, gone),
      inUse: (id) => host.isInUse(id),
    });
    const host: BlockHost = new BlockHost({
      store,
      sparing: isMetered,
      say: (message, reply) => this.say(message, reply),
      fetchManifest: () => fetchManifest(manifestUrl),
    });
    // Another worker may have taken its place while the disk was slow.
    if (this.stopped || turn.aborted) return;
    this.running = { host, store, rereads: setInterval(() => void host.read(), MANIFEST_MS) };
    host.hello();
    void host.read();
  }

  private async retire(): Promise<void> {
    const { running } = this;
    if (!running) return;
    this.running = undefined;
    clearInterval(running.rereads);
    running.host.stop();
    await running.store.retire();
  }

  private say(message: HostMessage, reply?: string): void {
    if (this.stopped) return;
    if (reply === undefined) {
      this.channel.postMessage(message);
      return;
    }
    const one = new BroadcastChannel(reply);
    one.postMessage(message);
    one.close();
  }
}

async function fetchManifest(url: string): Promise<BlockManifest> {
  const { status, ok, bytes } = await fetchWithDeadlines(url, undefined, MANIFEST_DEADLINES, { cache: "no-cache" });
  if (!ok || !bytes) throw new FetchFailed("http", `${url}: HTTP ${status}`);
  return parseBlockManifest(parseJsonBytes(bytes, "block manifest"), url);
}

async function openDisk(name: string): Promise<BlockDisk> {
  const disks = [
    () => openOpfsDisk(name),
    async () => {
      const disk = idbDisk(name);
      await disk.list();
      return disk;
    },
  ];
  for (const open of disks) {
    try {
      return await open();
    } catch (error) {
      // Some private windows have neither.
      console.warn("block host: a disk could not be opened", error);
    }
  }
  return memoryDisk(name);
}

async function quotaNow(): Promise<number | undefined> {
  const estimate = await navigator.storage?.estimate().catch(() => undefined);
  return estimate?.quota;
}

/** The user asked the browser to save data. */
function isMetered(): boolean {
  const connection: unknown = Reflect.get(navigator, "connection");
  return typeof connection === "object" && connection !== null && Reflect.get(connection, "saveData") === true;
}
