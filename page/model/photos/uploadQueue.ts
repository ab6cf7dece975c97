// What waits on the device until the backend has it: sent in the background, one thing after the other, and again after a
// failure. One tab sends for all.
import { backoffMs } from "../../../src/backoff.ts";
import type { KvStore } from "../../../storage/database.ts";
import type { Alone } from "../../run/oneTab.ts";
import type { AccountStore } from "../account/accountStore.ts";

const RETRY_MS = 5000;
const RETRY_MAX_MS = 600_000;
/** Another tab sends; when nothing was heard of it for so long, it may have been closed. */
const OTHER_TAB_MS = 60_000;
/** Whoever looks at something that has not gone by then reads that it waits. */
const SLOW_MS = 10_000;

export interface QueuedUpload {
  readonly id: string;
  readonly account: string;
  readonly state: "queued" | "failed";
  /** The words of a refusal. */
  readonly message: string;
  /** The last try asked for another one. */
  readonly waiting: boolean;
}

/** "gone": what it belonged to was taken away. "retry": later, with the others behind it. */
export type UploadOutcome =
  { readonly kind: "done" | "gone" | "retry" } | { readonly kind: "refused"; readonly message: string };

/** What all queues of a page have in common. */
export interface UploadQueueHost {
  readonly account: Pick<AccountStore, "snapshot" | "subscribe" | "afterAccountExit">;
  readonly kv: KvStore;
  readonly online: () => boolean;
  /** One tab sends. */
  readonly alone: Alone;
  /** Tells the other tabs. */
  readonly channel: Pick<BroadcastChannel, "postMessage" | "addEventListener"> | null;
}

export interface UploadQueueParts<Item extends QueuedUpload> extends UploadQueueHost {
  /** Its keys begin with this. */
  readonly prefix: string;
  readonly parse: (value: unknown) => Item | null;
  /**
   * Asked once a round: what several wait for may come while the first of them is judged, and those behind it would pass
   * it. Gives each as it goes now; null: it waits for something else.
   */
  readonly readyNow: () => Promise<(item: Item) => Item | null>;
  /** `save` keeps how far it came. */
  readonly send: (item: Item, save: (step: Item) => Promise<boolean>, signal: AbortSignal) => Promise<UploadOutcome>;
  /** The backend has it; it leaves the queue after this. */
  readonly sent?: (item: Item) => Promise<void>;
  /** They left the queue, whatever became of them. */
  readonly dropped?: (ids: readonly string[]) => Promise<unknown>;
  /** Another account, or none. */
  readonly left?: () => void;
  /** Before anything of the account is read. */
  readonly opening?: (account: string) => Promise<void>;
  /** After a sign-out. */
  readonly wiping?: () => Promise<void>;
  readonly changed: () => void;
}

export class UploadQueue<Item extends QueuedUpload> {
  private readonly parts: UploadQueueParts<Item>;
  private queued: ReadonlyMap<string, Item> = new Map();
  /** How often it was written to: what was read before is old. */
  private writes = 0;
  private owner: string | null = null;
  /** Every account is opened and wiped before anything else is done. */
  private switching: Promise<void> = Promise.resolve();
  private leaving = new AbortController();
  private pumping: Promise<void> | null = null;
  private isAnotherDue = false;
  private failures = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** The first in the queue does not get through: those behind it wait too. */
  private isHeldUp = false;

  constructor(parts: UploadQueueParts<Item>) {
    this.parts = parts;
    const { account, channel } = parts;
    const take = () => this.setAccount(account.snapshot.user?.id ?? null);
    account.subscribe(take);
    account.afterAccountExit(() => {
      const left = this.owner;
      this.setAccount(null);
      return this.inTurn(() => this.wipe(left));
    });
    channel?.addEventListener("message", () => {
      void this.inTurn(() => this.read());
      this.sendIn(OTHER_TAB_MS);
    });
    take();
  }

  get items(): ReadonlyMap<string, Item> {
    return this.queued;
  }

  get account(): string | null {
    return this.owner;
  }

  /** The account, once all that it has here can be asked for. */
  async openAccount(): Promise<string | null> {
    await this.switching;
    return this.owner;
  }

  isWaiting({ waiting }: Item): boolean {
    return waiting || this.isHeldUp || !this.parts.online();
  }

  /** All or none. */
  async save(...items: readonly Item[]): Promise<boolean> {
    const isKept = await this.parts.kv.putAll(items.map((item) => [this.parts.prefix + item.id, item]));
    this.writes += 1;
    if (items.some(({ account }) => account !== this.owner)) return isKept;
    if (isKept) this.queued = new Map([...this.queued, ...items.map((item) => [item.id, item] as const)]);
    this.changed();
    return isKept;
  }

  async drop(ids: readonly string[]): Promise<void> {
    await this.parts.kv.delete(...ids.map((id) => this.parts.prefix + id));
    this.writes += 1;
    this.queued = new Map([...this.queued].filter(([id]) => !ids.includes(id)));
    await this.parts.dropped?.(ids);
    this.changed();
  }

  /** There is a connection again. */
  backOnline(): void {
    this.failures = 0;
    this.setHeldUp(false);
    void this.send();
  }

  /** Sends what can go now. Answers when all of it was tried. */
  send(): Promise<void> {
    this.isAnotherDue = this.pumping !== null;
    this.pumping ??= this.pump().finally(() => {
      this.pumping = null;
      // Asked for just as the last round had ended.
      if (this.isAnotherDue) void this.send();
    });
    return this.pumping;
  }

  private async pump(): Promise<void> {
    do {
      this.isAnotherDue = false;
      await this.switching;
      await this.parts.alone(() => this.sendAll()).catch((error) => console.warn("uploads:", error));
    } while (this.isAnotherDue);
  }

  private async sendAll(): Promise<void> {
    const { signal } = this.leaving;
    clearTimeout(this.timer);
    await this.read();
    const queued = [...this.queued.values()].filter(({ state }) => state === "queued");
    const readyNow = await this.parts.readyNow();
    for (const { id } of queued.sort((a, b) => (a.id < b.id ? -1 : 1))) {
      const waiting = this.queued.get(id);
      if (!this.parts.online() || signal.aborted) return;
      const ready = waiting && readyNow(waiting);
      if (!ready) continue;
      const item = { ...ready, waiting: false };
      await this.save(item);
      const slow = setTimeout(() => this.setHeldUp(true), SLOW_MS);
      const save = (step: Item) => (this.queued.has(id) ? this.save(step) : Promise.resolve(false));
      const outcome = await this.parts.send(item, save, signal);
      clearTimeout(slow);
      if (signal.aborted) return;
      this.setHeldUp(outcome.kind === "retry");
      const now = this.queued.get(id);
      if (now && !(await this.settle(now, outcome))) return;
    }
  }

  private setHeldUp(isHeldUp: boolean): void {
    if (isHeldUp === this.isHeldUp) return;
    this.isHeldUp = isHeldUp;
    this.parts.changed();
  }

  /** Answers whether those behind it may go. */
  private async settle(item: Item, outcome: UploadOutcome): Promise<boolean> {
    switch (outcome.kind) {
      case "done":
        this.failures = 0;
        await this.parts.sent?.(item);
        await this.drop([item.id]);
        return true;
      case "gone":
        await this.drop([item.id]);
        return true;
      case "refused":
        await this.save({ ...item, state: "failed", message: outcome.message, waiting: false });
        return true;
      case "retry":
        await this.save({ ...item, waiting: true });
        this.failures += 1;
        this.sendIn(backoffMs(this.failures, RETRY_MS, RETRY_MAX_MS));
        return false;
    }
  }

  private sendIn(ms: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.send(), ms);
  }

  private setAccount(account: string | null): void {
    if (account === this.owner) return;
    this.owner = account;
    this.leaving.abort();
    this.leaving = new AbortController();
    clearTimeout(this.timer);
    this.failures = 0;
    this.isHeldUp = false;
    this.queued = new Map();
    this.parts.left?.();
    this.parts.changed();
    if (account === null) return;
    const open = async () => {
      await this.parts.opening?.(account);
      await this.read();
    };
    void this.inTurn(open).then(() => this.send());
  }

  private inTurn(run: () => Promise<void>): Promise<void> {
    this.switching = this.switching.then(run).catch((error) => console.warn("uploads:", error));
    return this.switching;
  }

  /** What others have not sent yet stays theirs: a sign-in that was lost may come back. */
  private async wipe(left: string | null): Promise<void> {
    const { kv, wiping, dropped } = this.parts;
    await wiping?.();
    const own = (await this.stored()).filter(({ account }) => account === left).map(({ id }) => id);
    await kv.delete(...own.map((id) => this.parts.prefix + id));
    await dropped?.(own);
  }

  /** Another tab may have added and sent some. */
  private async read(): Promise<void> {
    const account = this.owner;
    if (account === null) return;
    const { writes } = this;
    const stored = await this.stored();
    if (account !== this.owner) return;
    if (writes !== this.writes) return this.read();
    this.queued = new Map(stored.flatMap((item) => (item.account === account ? [[item.id, item]] : [])));
    this.parts.changed();
  }

  private async stored(): Promise<readonly Item[]> {
    const { kv, prefix, parse } = this.parts;
    return (await kv.entries()).flatMap(([key, value]) => (key.startsWith(prefix) && parse(value)) || []);
  }

  private changed(): void {
    this.parts.channel?.postMessage(null);
    this.parts.changed();
  }
}
