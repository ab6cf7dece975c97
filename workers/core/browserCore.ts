// Runs the watch core in a worker of the page: its store, its requests, and what the page hears of its outputs.
import type { CoreToPage, LeftWatch, PageToCore } from "../../src/coreHost/hostMessages.ts";
import { openHostStore } from "../../src/coreHost/hostStore.ts";
import { Legacy } from "../../src/coreHost/legacy.ts";
import { LongSleep } from "../../src/coreHost/longSleep.ts";
import type { StoreFiles } from "../../src/coreHost/slotFileKv.ts";
import { SNAPSHOT_KEY, SnapshotKeeper, snapshotFrom } from "../../src/coreHost/snapshotKeeper.ts";
import { WatchCoreHost } from "../../src/coreHost/watchCoreHost.ts";
import { WebRequestPerformer } from "../../src/coreHost/webRequestPerformer.ts";
import { create } from "../../src/watch/coreEntry.ts";
import { WatchPageOutput } from "../../src/watch/host/pageOutput.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreOutput, CoreSnapshot } from "../../src/watch/watchState.ts";
import { browserSocketOpener } from "./browserSocket.ts";
import { fetchHttpClient, workerTimers } from "./fetchClients.ts";
import { RetryingKv } from "./retryingKv.ts";

/** The page's guard hears at least this often that the core steps, also when it has nothing to tell. */
const GUARD_MS = 2000;

/** It looks like a wall time, but never jumps when the clock is set. */
const mono = () => performance.timeOrigin + performance.now();

export class BrowserCore {
  private readonly post: (message: CoreToPage) => void;
  private readonly host: WatchCoreHost;
  private readonly kv: RetryingKv;
  private readonly snapshots: SnapshotKeeper;
  private readonly pageOutput: WatchPageOutput;
  private readonly sleep = new LongSleep({ now: Date.now, mono });
  private readonly legacy: Legacy;
  /** What this core knows of the time is void: it neither keeps nor tells anything more. */
  private hasSlept = false;
  private toldM = Number.NEGATIVE_INFINITY;

  /** Throws when the store cannot be read. `left`: nothing where no watch is known to have been set. */
  constructor(files: StoreFiles, post: (message: CoreToPage) => void, left?: LeftWatch) {
    this.post = post;
    this.legacy = new Legacy((next) => post({ type: "left", left: next }), left);
    const { store, damage } = openHostStore(files, SNAPSHOT_KEY);
    this.kv = new RetryingKv(store);
    const { kv } = this;
    const complain = (text: string) => console.error(text);
    this.snapshots = new SnapshotKeeper({
      store,
      now: mono,
      soon: (run) => queueMicrotask(run),
      input: (input) => this.input(input),
      complain,
      unkept: this.legacy.keeps,
      ...(left?.snapshot && { left: left.snapshot }),
    });
    this.pageOutput = new WatchPageOutput({
      timers: workerTimers,
      now: mono,
      send: (out) => this.tell({ type: "out", out }),
    });
    const performer = new WebRequestPerformer({
      http: fetchHttpClient,
      openSocket: browserSocketOpener,
      timers: workerTimers,
      warn: (text) => console.warn(text),
    });
    this.host = new WatchCoreHost({
      // The page refreshes the account's session.
      core: create({ sessionRefresh: false }, left?.snapshot ?? snapshotFrom(store), {
        random: (count) => crypto.getRandomValues(new Uint8Array(count)),
        kvGet: (key) => kv.get(key),
        kvPut: (key, value) => kv.put(key, value ?? null),
      }),
      clock: { now: Date.now, mono },
      timers: workerTimers,
      soon: (run) => queueMicrotask(run),
      durable: () => kv.outcome(),
      perform: (requests, feed) => performer.perform(requests, feed),
      emit: (output, snapshot) => this.emit(output, snapshot),
      damage,
      ...(left && { left }),
      complain,
    });
  }

  start(): void {
    this.host.start();
    this.input({ kind: "watch", op: "info", body: "Anchor watch on", fullTracking: true });
    this.input({ kind: "ui", state: "attached" });
    this.networkChanged();
  }

  networkChanged(): void {
    this.input({ kind: "net", online: navigator.onLine });
  }

  /** What the page sends. */
  handle(message: PageToCore): void {
    if (message.type === "input") this.input(message.input);
    if (message.type !== "ping") return;
    this.host.flush();
    this.pageOutput.flush();
    this.post({ type: "pong", id: message.id });
  }

  private input(input: CoreInput): void {
    this.host.input(input);
  }

  private emit(output: CoreOutput, snapshot: CoreSnapshot | undefined): void {
    // Before anything is kept, else the gap would seem to begin only now.
    if (this.sleep.isOver() && this.host.watches.watching) {
      this.hasSlept = true;
      this.post({ type: "slept" });
    }
    if (this.hasSlept) return;
    if (this.snapshots.keep(snapshot)) this.kv.worked();
    // Before the output: whoever sees the watch set knows what a reload would cost.
    this.legacy.watches(this.host.watches);
    this.pageOutput.push(output);
    const { deadman, alarm, sound, watchLine } = output;
    // An output that is no news to the page never reaches it.
    if (deadman === undefined && mono() - this.toldM < GUARD_MS) return;
    this.tell({ type: "guard", frame: { ...(deadman !== undefined && { deadman }), alarm, sound, watchLine } });
  }

  private tell(message: CoreToPage): void {
    this.toldM = mono();
    this.post(message);
  }
}
