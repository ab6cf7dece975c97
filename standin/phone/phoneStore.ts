// The phone's key-value store, which can be made to refuse as a full phone does.
import type { SlotFiles } from "../../node/fdFile.ts";
import { type HostStore, openHostStore, type StoreDamage } from "../../src/coreHost/hostStore.ts";
import type { StoreFiles } from "../../src/coreHost/slotFileKv.ts";
import type { SlotFile } from "../../src/coreHost/slotRecord.ts";
import { SNAPSHOT_KV } from "../../src/phone/nativeLoopIo.ts";
import { RUNNING_KEY } from "../../src/watch/host/log/runningRecord.ts";
import type { HostTimers } from "../../src/watch/host/shell/hostClock.ts";

/** What may wait is written this often: a flash memory wears out, and each write keeps the phone awake. */
const LATER_MS = 10_000;

export class PhoneStore {
  isFull = false;
  private readonly slots: SlotFiles;
  private readonly files: StoreFiles;
  private opened: HostStore;
  private readonly timers: HostTimers;
  /** What is not written yet. */
  private readonly later = new Map<string, string | null>();
  /** What it refused, and has not taken since: on a full phone smaller values still find room. */
  private readonly refused = new Set<string>();
  private timer: number | undefined;
  private written: "1" | "not written" | null = null;

  constructor(slots: SlotFiles, timers: HostTimers) {
    this.slots = slots;
    this.files = this.slots.files.map((file) => file && this.fillable(file)) as unknown as StoreFiles;
    this.opened = this.open();
    this.timers = timers;
  }

  /** As the phone's last start found it. */
  get damage(): StoreDamage | null {
    return this.opened.damage;
  }

  get(key: string): string | null {
    const waiting = this.later.get(key);
    return waiting === undefined ? (this.opened.store.get(key) ?? null) : waiting;
  }

  /** `mayWait`: only the newest value counts, and it need not be safe yet. Answers whether the value was taken. */
  put(key: string, value: string | null, mayWait = false): boolean {
    if (mayWait && !this.isFull) {
      this.holdBack(key, value);
      return true;
    }
    const isKept = this.opened.store.put(key, value);
    // The next engine goes on from it all the same, as long as the phone runs.
    if (isKept) {
      this.later.delete(key);
      this.refused.delete(key);
      if (this.refused.size === 0) this.written ??= "1";
    } else {
      this.holdBack(key, value);
      this.refused.add(key);
      this.written = "not written";
    }
    return isKept;
  }

  /** What came of the writes since the last call, as `NativeLoopIo` has it. */
  takeNews(): string | null {
    const { written } = this;
    this.written = null;
    return written;
  }

  /** The phone restarts at once: what is not written yet is lost. */
  restart(): void {
    this.later.clear();
    this.refused.clear();
    this.written = null;
    this.opened = this.open();
  }

  close(): void {
    this.writeLater();
    if (this.timer !== undefined) this.timers.clear(this.timer);
    this.slots.close();
  }

  private open(): HostStore {
    return openHostStore(this.files, SNAPSHOT_KV, RUNNING_KEY);
  }

  /** On a full phone no file grows. */
  private fillable(file: SlotFile): SlotFile {
    const write: SlotFile["write"] = (bytes, at) => {
      if (this.isFull && at + bytes.length > file.getSize()) throw new Error("no space left on the phone");
      return file.write(bytes, at);
    };
    return {
      getSize: () => file.getSize(),
      read: (buffer, at) => file.read(buffer, at),
      write,
      truncate: (length) => file.truncate(length),
      flush: () => file.flush(),
    };
  }

  private holdBack(key: string, value: string | null): void {
    this.later.set(key, value);
    this.timer ??= this.timers.set(() => this.writeLater(), LATER_MS);
  }

  private writeLater(): void {
    if (this.timer !== undefined) this.timers.clear(this.timer);
    this.timer = undefined;
    for (const [key, value] of this.later) this.put(key, value);
  }
}
