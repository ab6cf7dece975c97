// A device's store: what is written reaches the disk late, may be refused, and is lost with the process until then.
import type { MadeClock } from "../made/madeClock.ts";
import type { SeededRandom } from "../made/seededRandom.ts";

export class SimulatedStore {
  /** It takes nothing. */
  refusing = false;
  /** It answers nothing that a core asks. */
  mute = false;
  /** It takes records, but none reaches the disk. */
  stuck = false;
  private readonly disk = new Map<string, string>();
  private memory = new Map<string, string>();
  private waiting: { readonly key: string; readonly value: string | null }[] = [];
  private toTell: ((kept: boolean) => void)[] = [];
  private timer: number | undefined;
  private hasNews = false;
  private readonly clock: MadeClock;
  private readonly random: SeededRandom;

  constructor(clock: MadeClock, random: SeededRandom) {
    this.clock = clock;
    this.random = random;
  }

  get(key: string): string | null {
    return this.memory.get(key) ?? null;
  }

  /** As a core asks, to which a store that does not answer throws. */
  ask(key: string): string | null {
    if (this.mute) throw new Error("the store does not answer");
    return this.get(key);
  }

  /** Answers whether the record was taken. */
  put(key: string, value?: string | null): boolean {
    if (this.refusing) return false;
    if (value === undefined || value === null) this.memory.delete(key);
    else this.memory.set(key, value);
    this.waiting.push({ key, value: value ?? null });
    this.hasNews = true;
    return true;
  }

  /** Whether anything was written since the last call. */
  takeNews(): boolean {
    const { hasNews } = this;
    this.hasNews = false;
    return hasNews;
  }

  /** Calls back when everything written until now is on the disk, or could not be brought there. At once if it is. */
  whenDurable(told: (kept: boolean) => void): void {
    if (this.waiting.length === 0 && this.toTell.length === 0) {
      told(true);
      return;
    }
    this.toTell.push(told);
    this.timer ??= this.clock.set(() => this.write(), this.random.whole(0, 400));
  }

  /** The process is gone, and with it what had not reached the disk. */
  lose(): void {
    if (this.timer !== undefined) this.clock.clear(this.timer);
    this.timer = undefined;
    this.waiting = [];
    this.toTell = [];
    this.memory = new Map(this.disk);
  }

  /** How much the disk holds, in characters. */
  get size(): number {
    let size = 0;
    for (const [key, value] of this.disk) size += key.length + value.length;
    return size;
  }

  private write(): void {
    this.timer = undefined;
    const kept = !this.stuck;
    if (kept) {
      for (const { key, value } of this.waiting.splice(0)) {
        if (value === null) this.disk.delete(key);
        else this.disk.set(key, value);
      }
    }
    for (const told of this.toTell.splice(0)) told(kept);
  }
}
