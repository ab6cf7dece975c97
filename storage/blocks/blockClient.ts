// Every context's access to the shared blocks: it asks the one host for what is missing and reads what is held.
import {
  type AreaProgress,
  BLOCK_CHANNEL,
  type BlockFailure,
  blocksName,
  type ClientMessage,
  classRank,
  type HostMessage,
  isOfHost,
  type Pin,
  type ReadClass,
} from "../../src/data/blocks/blockChannel.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import type { BlockManifest } from "../../src/data/blocks/releaseManifest.ts";
import { Listeners } from "../listeners.ts";
import { type BlockReader, openBlockReader } from "./blockDisks.ts";
import { type HeldRelease, heldRelease, isSameManifest } from "./heldRelease.ts";

export const BLOCKS_DISK = "quillomarn-blocks";

const CHECK_MS = 5000;
/** After so long without a word the host is greeted again; after twice that it counts as gone. */
const SILENCE_MS = 20_000;
/** A check this much late means that this context slept, not the host. */
const SLEPT_MS = 10_000;
const TURN_MS = 30_000;
/** Uses are told together. */
const USED_MS = 1000;
const NOT_ANSWERING: BlockFailure = {
  reason: "network",
  message: "network error (the device's block reader is not answering)",
};

/** The store has no room. Named like the browser's own error: screens tell both by one name. */
export class OutOfStorage extends Error {
  override readonly name = "QuotaExceededError";
  readonly reason = "full";
}

function failureOf({ reason, message }: BlockFailure): Error {
  return reason === "full" ? new OutOfStorage(message) : new FetchFailed(reason, message);
}

/** Those who wait for one thing. Each may give up alone. */
class Waiters<Value> {
  private readonly waiting = new Set<{ resolve(value: Value): void; reject(error: unknown): void }>();

  get size(): number {
    return this.waiting.size;
  }

  wait(signal: AbortSignal | undefined, left: () => void): Promise<Value> {
    return new Promise((resolve, reject) => {
      const cancel = () => {
        this.waiting.delete(waiter);
        reject(signal?.reason);
        left();
      };
      const settled = () => signal?.removeEventListener("abort", cancel);
      const waiter = {
        resolve: (value: Value) => {
          settled();
          resolve(value);
        },
        reject: (error: unknown) => {
          settled();
          reject(error);
        },
      };
      this.waiting.add(waiter);
      signal?.addEventListener("abort", cancel, { once: true });
    });
  }

  resolve(value: Value): void {
    const all = [...this.waiting];
    this.waiting.clear();
    for (const { resolve } of all) resolve(value);
  }

  reject(error: unknown): void {
    const all = [...this.waiting];
    this.waiting.clear();
    for (const { reject } of all) reject(error);
  }
}

interface Want {
  cls: ReadClass;
  readonly waiters: Waiters<void>;
}

export interface BlockClientOptions {
  /** Names its stores and channels; the context's own name unless given. */
  readonly workerName?: string;
  readonly openReader?: typeof openBlockReader;
}

type ChartNote = Extract<ClientMessage, { t: "view" | "drawn" | "canvasZoom" }>;

export class BlockClient {
  /** News of blocks that are held now. */
  readonly gained = new Listeners<readonly string[]>();
  /** A release was taken up. */
  readonly adopted = new Listeners<HeldRelease>();
  /** The network is there again for blocks that failed. */
  readonly reachable = new Listeners<readonly string[]>();
  readonly areas = new Listeners<{ readonly id: string; readonly progress: AreaProgress }>();
  readonly pinsChanged = new Listeners<readonly Pin[]>();
  /** The data needs a newer app: the words for it, or null when that is over. */
  readonly updateAsked = new Listeners<string | null>();

  pins: readonly Pin[] = [];
  /** How far each saved area is, also for whoever asks later than it was told. */
  readonly areaProgress = new Map<string, AreaProgress>();
  update: string | null = null;
  private readonly id = Math.random().toString(36).slice(2);
  private readonly channelName: string;
  private readonly diskName: string;
  private readonly openReader: typeof openBlockReader;
  private readonly channel: BroadcastChannel;
  private readonly replies: BroadcastChannel;
  private disk: Promise<BlockReader> | undefined;
  private readonly held = new Set<string>();
  /** The followed one first, then older ones that held blocks still belong to. */
  private releases: readonly HeldRelease[] = [];
  private readonly wants = new Map<string, Want>();
  private readonly releaseWaiters = new Waiters<HeldRelease>();
  private readonly turns = new Map<number, () => void>();
  private lastTurn = 0;
  /** The host found no release, and said so last. */
  private noRelease = false;
  private heardMs = performance.now();
  private checkedMs = 0;
  private checks: ReturnType<typeof setInterval> | undefined;
  /** What watchers need. A host that starts anew is told again. */
  private readonly boats = new Map<string, readonly string[]>();
  private readonly focuses = new Map<string, Extract<ClientMessage, { t: "focus" }>>();
  private readonly chartNotes = new Map<string, ChartNote>();
  private readonly usedIds = new Set<string>();
  private usedTimer: ReturnType<typeof setTimeout> | undefined;

  constructor({ workerName = contextName(), openReader = openBlockReader }: BlockClientOptions = {}) {
    this.channelName = blocksName(BLOCK_CHANNEL, workerName);
    this.diskName = blocksName(BLOCKS_DISK, workerName);
    this.openReader = openReader;
    this.channel = new BroadcastChannel(this.channelName);
    this.replies = new BroadcastChannel(`${this.channelName}-${this.id}`);
    const hear = ({ data }: MessageEvent<HostMessage | ClientMessage>) => {
      if (isOfHost(data)) this.hear(data);
    };
    this.channel.onmessage = hear;
    this.replies.onmessage = hear;
    this.hello();
  }

  close(): void {
    clearInterval(this.checks);
    clearTimeout(this.usedTimer);
    this.channel.close();
    this.replies.close();
  }

  // What is known

  /** The followed release, and older ones in hand. */
  get known(): readonly HeldRelease[] {
    return this.releases;
  }

  has(id: string): boolean {
    return this.held.has(id);
  }

  hasOrWants(id: string): boolean {
    return this.held.has(id) || this.wants.has(id);
  }

  /** Waits until a release is in hand. */
  async release(signal?: AbortSignal): Promise<HeldRelease> {
    signal?.throwIfAborted();
    const [current] = this.releases;
    if (current) return current;
    const waiting = this.releaseWaiters.wait(signal, () => this.watch());
    if (this.noRelease) this.hello();
    this.watch();
    return waiting;
  }

  // Blocks

  /** Resolves when the block is held. Throws a `FetchFailed`, `OutOfStorage`, or the signal's reason. */
  async want(id: string, cls: ReadClass, signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    if (this.held.has(id)) return undefined;
    let want = this.wants.get(id);
    if (!want) {
      want = { cls, waiters: new Waiters() };
      this.wants.set(id, want);
      this.send({ t: "want", client: this.id, id, cls });
    } else if (classRank(cls) < classRank(want.cls)) {
      want.cls = cls;
      this.send({ t: "want", client: this.id, id, cls });
    }
    const { waiters } = want;
    const waiting = waiters.wait(signal, () => {
      if (waiters.size > 0 || !this.wants.delete(id)) return;
      this.send({ t: "unwant", client: this.id, id });
      this.watch();
    });
    this.watch();
    return waiting;
  }

  /** The bytes of a held block; nothing when they are gone, which the host is told. */
  async read(id: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
    if (!this.held.has(id) || !this.disk) return undefined;
    const bytes = await (await this.disk).read(id);
    if (bytes) this.used(id);
    else this.corrupt(id);
    return bytes;
  }

  /** A held block turned out to be damaged. */
  corrupt(id: string): void {
    this.held.delete(id);
    this.send({ t: "corrupt", id });
  }

  private used(id: string): void {
    this.usedIds.add(id);
    this.usedTimer ??= setTimeout(() => {
      this.usedTimer = undefined;
      const ids = [...this.usedIds];
      this.usedIds.clear();
      this.send({ t: "used", ids });
    }, USED_MS);
  }

  /** Resolves when no more urgent download is busy, at the latest after half a minute. */
  async turn(cls: ReadClass, signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    const id = ++this.lastTurn;
    const given = new Waiters<void>();
    const waiting = given.wait(signal, () => undefined);
    const go = () => given.resolve();
    const timer = setTimeout(go, TURN_MS);
    this.turns.set(id, go);
    this.send({ t: "turn", client: this.id, id, cls });
    try {
      await waiting;
    } finally {
      clearTimeout(timer);
      this.turns.delete(id);
    }
  }

  /** The blocks that a watcher's boat needs are kept; null lets them go, and the watcher's focus with them. */
  boat(who: string, ids: readonly string[] | null): void {
    if (ids) this.boats.set(who, ids);
    else this.boats.delete(who);
    if (!ids) this.focuses.delete(who);
    this.send({ t: "boat", who, ids });
  }

  focus(who: string, lon: number, lat: number): void {
    const message = { t: "focus", who, lon, lat } as const;
    this.focuses.set(who, message);
    this.send(message);
  }

  /** Where the chart looks: blocks are read ahead about it. */
  noteChart(note: ChartNote): void {
    this.chartNotes.set(note.t, note);
    this.send(note);
  }

  send(message: ClientMessage): void {
    this.channel.postMessage(message);
  }

  // The host's words

  private hello(): void {
    const have = this.releases.map(({ manifest }) => manifest.version);
    this.send({ t: "hello", have, reply: this.replies.name });
  }

  private hear(message: HostMessage): void {
    this.heardMs = performance.now();
    switch (message.t) {
      case "host": {
        this.disk ??= this.openReader(message.disk, this.diskName);
        this.setHeld(message.held);
        this.setPins(message.pins);
        this.setUpdate(message.update);
        for (const manifest of message.prev) this.keepOlder(manifest);
        if (message.manifest) this.adopt(message.manifest);
        for (const [id, { cls }] of this.wants) this.send({ t: "want", client: this.id, id, cls });
        for (const [who, ids] of this.boats) this.send({ t: "boat", who, ids });
        for (const note of [...this.focuses.values(), ...this.chartNotes.values()]) this.send(note);
        break;
      }
      case "no-manifest":
        this.noRelease = this.releases.length === 0;
        if (this.noRelease) this.releaseWaiters.reject(failureOf(message));
        break;
      case "manifest":
        this.adopt(message.manifest, message.kept);
        break;
      case "update":
        this.setUpdate(message.message);
        break;
      case "held":
        for (const id of message.gone) this.held.delete(id);
        for (const id of message.ids) this.held.add(id);
        this.arrived(message.ids);
        break;
      case "failed":
        this.wants.get(message.id)?.waiters.reject(failureOf(message));
        this.wants.delete(message.id);
        break;
      case "linkup":
        this.reachable.tell(message.ids);
        break;
      case "pins":
        this.setPins(message.pins);
        break;
      case "area":
        this.areaProgress.set(message.id, message.progress);
        this.areas.tell(message);
        break;
      case "turn":
        if (message.client === this.id) this.turns.get(message.id)?.();
        break;
    }
    this.watch();
  }

  private setHeld(ids: readonly string[]): void {
    const fresh = ids.filter((id) => !this.held.has(id));
    this.held.clear();
    for (const id of ids) this.held.add(id);
    this.arrived(fresh);
  }

  private arrived(ids: readonly string[]): void {
    for (const id of ids) {
      this.wants.get(id)?.waiters.resolve();
      this.wants.delete(id);
    }
    if (ids.length > 0) this.gained.tell(ids);
  }

  private setPins(pins: readonly Pin[]): void {
    this.pins = pins;
    const ids = new Set(pins.map(({ id }) => id));
    for (const id of this.areaProgress.keys()) if (!ids.has(id)) this.areaProgress.delete(id);
    this.pinsChanged.tell(pins);
  }

  private setUpdate(message: string | null): void {
    if (message === this.update) return;
    this.update = message;
    this.updateAsked.tell(message);
  }

  private keepOlder(manifest: BlockManifest): void {
    if (this.releases.some((known) => known.manifest.version === manifest.version)) return;
    this.releases = [...this.releases, heldRelease(manifest)];
  }

  /** `kept`: versions that stay beside it; all where none are told. It may be an older one that takes a newer one's place. */
  private adopt(manifest: BlockManifest, kept?: readonly string[]): void {
    this.noRelease = false;
    const [current] = this.releases;
    const release = this.releases.find((known) => isSameManifest(known.manifest, manifest)) ?? heldRelease(manifest);
    const isBeside = ({ version }: BlockManifest) => version !== manifest.version && (kept?.includes(version) ?? true);
    this.releases = [release, ...this.releases.filter((other) => isBeside(other.manifest))];
    if (release === current) return;
    this.releaseWaiters.resolve(release);
    this.adopted.tell(release);
  }

  // A host that says nothing

  /** Checks run only while somebody waits. */
  private watch(): void {
    const isWaiting = this.wants.size > 0 || this.releaseWaiters.size > 0;
    if (isWaiting === (this.checks !== undefined)) return;
    if (!isWaiting) {
      clearInterval(this.checks);
      this.checks = undefined;
      return;
    }
    this.checkedMs = performance.now();
    this.heardMs = this.checkedMs;
    this.checks = setInterval(() => this.check(), CHECK_MS);
  }

  private check(): void {
    const now = performance.now();
    if (now - this.checkedMs > CHECK_MS + SLEPT_MS) this.heardMs = now;
    this.checkedMs = now;
    const silentMs = now - this.heardMs;
    if (silentMs > 2 * SILENCE_MS) {
      const wants = [...this.wants.values()];
      this.wants.clear();
      for (const { waiters } of wants) waiters.reject(failureOf(NOT_ANSWERING));
      this.releaseWaiters.reject(failureOf(NOT_ANSWERING));
      this.watch();
    } else if (silentMs > SILENCE_MS) {
      this.hello();
    }
  }
}

function contextName(): string {
  const name: unknown = Reflect.get(globalThis, "name");
  return typeof name === "string" ? name : "";
}

// The context's own client

let joined: BlockClient | undefined;

/** Joined at the first use. */
export function blockClient(): BlockClient {
  joined ??= new BlockClient();
  return joined;
}
