// Runs the watch core inside the background service: its store, its requests, and who hears of its outputs.
import { randomBytes } from "node:crypto";
import { mkdirSync } from "node:fs";
import { uptime } from "node:os";
import { CrewLineOfCore, type MakeCrewLan } from "../../node/crewLineOfCore.ts";
import { openSlotFiles, type SlotFiles } from "../../node/fdFile.ts";
import { NodeTimers } from "../../node/nodeTimers.ts";
import { nodeHttpClient, pacedSocketOpener } from "../../node/nodeWebClients.ts";
import { webMono } from "../../node/webMono.ts";
import type {
  CoreToPage,
  GuardFrame,
  LeftWatch,
  PageToCore,
  TimedSound,
  WatchStatus,
} from "../../src/coreHost/hostMessages.ts";
import { openHostStore } from "../../src/coreHost/hostStore.ts";
import { Legacy } from "../../src/coreHost/legacy.ts";
import { LongSleep } from "../../src/coreHost/longSleep.ts";
import { isArmed } from "../../src/coreHost/lostWatch.ts";
import { OrderedAsyncKv } from "../../src/coreHost/orderedAsyncKv.ts";
import { keepSnapshot, SNAPSHOT_KEY, SnapshotKeeper, snapshotFrom } from "../../src/coreHost/snapshotKeeper.ts";
import { type NoteMessage, noteOf, noticeOf, type SpokenNotice } from "../../src/coreHost/userRequests.ts";
import { WatchCoreHost } from "../../src/coreHost/watchCoreHost.ts";
import { WebRequestPerformer } from "../../src/coreHost/webRequestPerformer.ts";
import { parseJson } from "../../src/json.ts";
import type { DragEventRow } from "../../src/watch/anchor/dragEvents.ts";
import { create } from "../../src/watch/coreEntry.ts";
import { WatchPageOutput } from "../../src/watch/host/pageOutput.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreLogRow, CoreRequest } from "../../src/watch/request.ts";
import type { CoreOutput, CoreSnapshot, WatchCore } from "../../src/watch/watchState.ts";
import { mergeWatchState } from "../../src/watch/watchStateChanges.ts";
import { dropOlderSnapshot, olderSnapshot } from "./olderSnapshot.ts";

export interface CoreServiceOptions {
  readonly dir: string;
  readonly toPage: (message: CoreToPage) => void;
  readonly guard: (frame: GuardFrame) => void;
  readonly status: (status: WatchStatus) => void;
  /** Nothing at the application's own start. */
  readonly left?: LeftWatch;
  /** Told what this service would leave to the next one. */
  readonly leaves: (left: LeftWatch) => void;
  /** The computer slept while it should have watched: what this core knows of the time is void. */
  readonly slept: () => void;
  /** Told before the service first listens on the network, and why. */
  readonly beforeListen: (why: string) => void;
  readonly notify: (note: NoteMessage) => void;
  readonly notice: (notice: SpokenNotice) => void;
  readonly crewLan: MakeCrewLan;
  /** Whether this computer has a network link. */
  readonly isOnline: () => boolean;
  readonly nextTurn?: (run: () => void) => void;
  readonly openFiles?: (directory: string) => SlotFiles;
}

const BEHIND_FROM = 32;
const OWN_PREFIX = "service.";
/** As many as the core keeps. */
const UNSEEN_MAX = 8;
/** Rows of the log, for some nights without a page. */
const UNREAD_MAX = 2000;

export class CoreService {
  private readonly options: CoreServiceOptions;
  private readonly timers = new NodeTimers();
  private readonly pageOutput: WatchPageOutput;
  private core: WatchCore | undefined;
  private host: WatchCoreHost | undefined;
  private files: SlotFiles | undefined;
  private kv: OrderedAsyncKv | undefined;
  private snapshots: SnapshotKeeper | undefined;
  private readonly crewLine: CrewLineOfCore;
  private page = false;
  /** The page keeps the log. One that only looks whether a watch is set does not. */
  private isLogRead = false;
  /** The newest rows of the log that no page has taken, with their times, and how many older ones had no room. */
  private unread: readonly CoreLogRow[] = [];
  private leftOut = 0;
  /** With the full state. */
  private lastOut: CoreOutput | undefined;
  /** The newest events of the anchor watch that no page has taken: each stands in one output alone. */
  private unseen: readonly DragEventRow[] = [];
  private statusKey = "";
  private readonly sleep = new LongSleep({ now: Date.now, mono: webMono, uptimeMs: () => uptime() * 1000 });
  private readonly legacy: Legacy;

  constructor(options: CoreServiceOptions) {
    this.options = options;
    this.legacy = new Legacy(options.leaves, options.left);
    this.crewLine = new CrewLineOfCore({
      make: options.crewLan,
      beforeListen: options.beforeListen,
      input: (input) => this.input(input),
    });
    this.pageOutput = new WatchPageOutput({
      timers: this.timers,
      now: webMono,
      send: (out) => this.tellPage(out),
    });
  }

  /** A watch is set, or was lost and nobody has answered. */
  get isWatching(): boolean {
    return this.host?.watches.watching ?? false;
  }

  /** So much waits for the core that reading from the boat's network should wait too. */
  get isBehind(): boolean {
    return (this.host?.depth ?? 0) > BEHIND_FROM;
  }

  /** Throws when the store cannot be opened or read. */
  start(): void {
    const { dir, openFiles = openSlotFiles, left, nextTurn } = this.options;
    mkdirSync(dir, { recursive: true, mode: 0o700 });
    this.files = openFiles(dir);
    const { store, damage } = openHostStore(this.files.files, SNAPSHOT_KEY);
    const kv = new OrderedAsyncKv(store);
    this.kv = kv;
    this.snapshots = new SnapshotKeeper({
      store,
      now: webMono,
      soon: queueMicrotask,
      input: (input) => this.input(input),
      complain: (text) => console.error(text),
      unkept: this.legacy.keeps,
      ...(left?.snapshot && { left: left.snapshot }),
    });
    const kept = left?.snapshot ?? snapshotFrom(store);
    const older = kept === undefined ? olderSnapshot(dir) : undefined;
    const core = create({}, kept ?? older, {
      random: (count) => randomBytes(count),
      kvGet: (key) => kv.get(key),
      kvPut: (key, value) => kv.put(key, value ?? null),
    });
    this.core = core;
    const isMoved = older !== undefined && keepSnapshot(store, core.snapshot()) === undefined;
    if (kept !== undefined || isMoved) dropOlderSnapshot(dir);

    const { timers } = this;
    const performer = new WebRequestPerformer({
      http: nodeHttpClient,
      openSocket: pacedSocketOpener(() => this.isBehind),
      crewLine: this.crewLine,
      timers,
      warn: (text) => console.warn(text),
    });
    this.host = new WatchCoreHost({
      core,
      clock: { now: Date.now, mono: webMono },
      timers,
      soon: queueMicrotask,
      ...(nextTurn && { nextTurn }),
      damage,
      ...(left && { left }),
      durable: () => kv.barrier(),
      perform: (requests, feed) =>
        this.host === undefined ? [] : performer.perform(requests, (answer) => this.host && feed(answer)),
      emit: (output, snapshot) => this.host && this.emit(output, snapshot),
      complain: (text) => console.error(text),
    });
    this.host.start();
    if (left === undefined) this.input({ kind: "watch", op: "started" });
    this.input({ kind: "watch", op: "info", fullTracking: true });
    this.networkChanged();
  }

  /** Closes, and answers what another service goes on from. */
  leave(): LeftWatch {
    const { core, host } = this;
    const watches = host?.watches ?? { watching: false, anchor: false };
    this.close();
    return { ...watches, ...(core && { snapshot: core.snapshot() }) };
  }

  /** Nothing that was not yet written is waited for. */
  close(): void {
    this.host = undefined;
    this.timers.close();
    this.pageOutput.close();
    this.crewLine.close();
    this.files?.close();
    this.files = undefined;
  }

  /** A page came, or was loaded anew. `isLogRead`: it keeps the log from now on, with all that no page has taken. */
  attach(isLogRead = false): void {
    this.page = true;
    this.isLogRead = isLogRead;
    // What sounds comes with it, for a page that must sound it.
    this.pageOutput.anew();
    const { lastOut } = this;
    if (lastOut === undefined) return;
    const { drag } = lastOut.state;
    const state = {
      ...lastOut.state,
      ...(drag && this.unseen.length > 0 && { drag: { ...drag, events: this.unseen } }),
    };
    const out = { ...lastOut, state, requests: [], log: this.takeUnread(), sound: null, persist: false } as const;
    this.options.toPage({ type: "out", out });
  }

  private tellPage(out: CoreOutput): void {
    if (!this.isLogRead) this.keepUnread(out.log);
    if (this.page) this.options.toPage({ type: "out", out: this.isLogRead ? out : { ...out, log: [] } });
  }

  private keepUnread(rows: readonly CoreLogRow[]): void {
    if (rows.length === 0) return;
    const t = Date.now();
    const all = [...this.unread, ...rows.map((row) => ({ t, ...row }))];
    this.unread = all.slice(-UNREAD_MAX);
    this.leftOut += all.length - this.unread.length;
  }

  private takeUnread(): readonly CoreLogRow[] {
    if (!this.isLogRead) return [];
    const { unread, leftOut } = this;
    this.unread = [];
    this.leftOut = 0;
    return leftOut > 0 ? [{ kind: "log-rows-left-out", t: unread[0]?.t, rows: leftOut }, ...unread] : unread;
  }

  detach(): void {
    this.page = false;
    this.isLogRead = false;
  }

  /** What the page sends. */
  handle(message: PageToCore): void {
    const { host } = this;
    if (host === undefined) return;
    switch (message.type) {
      case "input":
        this.input(message.input);
        break;
      case "ping":
        host.flush();
        this.pageOutput.flush();
        this.options.toPage({ type: "pong", id: message.id });
        break;
      case "init":
        this.attach(true);
    }
  }

  /** The window that holds the page is there, or gone. */
  ui(isAttached: boolean): void {
    this.input({ kind: "ui", state: isAttached ? "attached" : "gone" });
  }

  /** Silence without any window. */
  silence(): void {
    this.input({ kind: "command", cmd: { type: "anchor.silence", weather: [] } });
  }

  input(input: CoreInput): void {
    if (input.cmd?.type === "anchor.events-seen") this.unseen = [];
    this.host?.input(input);
  }

  /** A record of the service's own, which it keeps beside the core's. */
  kept(name: string): unknown {
    return parseJson(this.kv?.get(OWN_PREFIX + name));
  }

  keep(name: string, record: object): void {
    this.kv?.put(OWN_PREFIX + name, JSON.stringify(record));
  }

  networkChanged(): void {
    this.crewLine.networkChanged();
    this.input({ kind: "net", online: this.options.isOnline() });
  }

  private emit(output: CoreOutput, snapshot: CoreSnapshot | undefined): void {
    // Before anything is kept, else the gap would seem to begin only now.
    if (this.sleep.isOver() && this.isWatching) {
      this.options.slept();
      return;
    }
    // The store has just worked: values that it refused before need not wait for the next write of the core.
    if (this.snapshots?.keep(snapshot)) this.retryValues();
    if (this.host) this.legacy.watches(this.host.watches);
    for (const request of output.requests) this.passOn(request);
    const state = mergeWatchState(this.lastOut?.state, output.state);
    this.unseen = [...this.unseen, ...(output.state.drag?.events ?? [])].slice(-UNSEEN_MAX);
    const { deadman, alarm, sound, watchLine } = output;
    const out = { ...output, state };
    this.lastOut = out;
    this.options.guard({ ...(deadman !== undefined && { deadman }), alarm, sound, watchLine });
    this.tellStatus(out);
    if (this.page) this.pageOutput.push(out);
    else this.keepUnread(out.log);
  }

  private retryValues(): void {
    this.kv?.retry()?.then(
      () => queueMicrotask(() => this.input({ kind: "host", event: "storage-kept", store: "kv" })),
      () => {},
    );
  }

  /** Some requests concern the main process too. They stay in the output. */
  private passOn(request: CoreRequest): void {
    const note = noteOf(request);
    if (note !== undefined) this.options.notify(note);
    const notice = noticeOf(request, webMono());
    if (notice !== undefined) this.options.notice(notice);
  }

  private tellStatus({ state, alarm, sound }: CoreOutput): void {
    const timed: TimedSound | null = sound && { ...sound, outM: state.lastMonotonicMs };
    const status: WatchStatus = { armed: isArmed(state), alarm, sound: timed };
    const key = JSON.stringify(status);
    if (key === this.statusKey) return;
    this.statusKey = key;
    this.options.status(status);
  }
}
