// What the account writes for others to see, kept on the device until the backend has it.
import type { OutboxArgs, OutboxItem, OutboxKind, OutboxState } from "../../../src/account/outboxItem.ts";
import { withDependents } from "../../../src/account/outboxOrder.ts";
import { t } from "../../../src/i18n/index.ts";
import { openKvStore, STRICT_DURABILITY } from "../../../storage/database.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type BackendClient, backendClient } from "../../backend/backendClient.ts";
import { type Alone, aloneAs } from "../../run/oneTab.ts";
import { timeId } from "../../run/timeId.ts";
import { type AccountStore, accountStore } from "../account/accountStore.ts";
import { OutboxSender } from "./outboxSender.ts";
import { type KeptWrite, nextKey, OutboxStore } from "./outboxStore.ts";

/** More wait on no device. */
const ITEMS_MAX = 500;
/** Nobody stands longer before a form whose words are kept: a server that says nothing may take minutes. */
const OUTCOME_MS = 6000;

export interface OutboxParts {
  readonly account: Pick<AccountStore, "snapshot" | "subscribe" | "afterAccountExit">;
  readonly client: Pick<BackendClient, "rpc">;
  readonly store: OutboxStore;
  readonly online: () => boolean;
  /** One tab sends. */
  readonly alone: Alone;
}

export class Outbox {
  private readonly store: OutboxStore;
  private readonly sender: OutboxSender;
  private readonly listeners = new Listeners<void>();
  private readonly drops: ((ids: readonly string[]) => Promise<unknown>)[] = [];
  private account: string | null = null;
  private held: readonly KeptWrite[] = [];
  /** The writes of the account that is signed in have been read. */
  ready: Promise<void> = Promise.resolve();

  constructor({ account, client, store, online, alone }: OutboxParts) {
    this.store = store;
    this.sender = new OutboxSender({ client, store, online, alone, changed: () => this.read() });
    store.onOtherTab(() => {
      void this.read();
      this.sender.leaveToOther();
    });
    const take = () => this.setAccount(account.snapshot.user?.id ?? null);
    account.subscribe(take);
    account.afterAccountExit(async () => {
      const left = this.account;
      this.setAccount(null);
      if (left !== null) await store.leave(left);
    });
    take();
  }

  /** Answers the item's id once the device keeps it; fails with the words to show. `id`: a new one unless it is given. */
  async add<Kind extends OutboxKind>(rpc: Kind, args: OutboxArgs[Kind], id = timeId()): Promise<string> {
    const { account } = this;
    if (account === null) throw new Error(t("places.outbox.signIn"));
    const kept = await this.store
      .change(account, (writes) => {
        if (writes.some((write) => write.id === id) || writes.length >= ITEMS_MAX) return {};
        const key = nextKey(account, writes, Date.now());
        return { put: [{ key, id, rpc, args, ...WAITING, tried: false } as KeptWrite] };
      })
      .catch(() => null);
    if (!kept?.some((write) => write.id === id)) throw new Error(t("places.outbox.notKept"));
    this.take(account, kept);
    void this.send();
    return id;
  }

  /** Those that the backend does not have, in the order in which they were added. */
  items(): readonly OutboxItem[];
  items<Kind extends OutboxKind>(rpc: Kind): readonly OutboxItem<Kind>[];
  items(rpc?: OutboxKind): readonly OutboxItem[] {
    return rpc === undefined ? this.held : this.held.filter((write) => write.rpc === rpc);
  }

  /** Null: the backend has it, or it was dropped. */
  state(id: string): OutboxState | null {
    return this.held.find((write) => write.id === id) ?? null;
  }

  /** Asks the device itself: another tab may have just added it, or sent it. */
  async heldIds(): Promise<ReadonlySet<string>> {
    const { account } = this;
    const writes = account === null ? [] : await this.store.read(account);
    return new Set(writes.map(({ id }) => id));
  }

  /** Resolves when it was sent (null), was refused, or has to wait, and soon in any case. */
  outcome(id: string): Promise<OutboxState | null> {
    return new Promise((resolve) => {
      const settle = () => {
        clearTimeout(timer);
        release();
        resolve(this.state(id));
      };
      const timer = setTimeout(settle, OUTCOME_MS);
      const release = this.onChange(() => {
        const state = this.state(id);
        if (!state || state.state === "failed") settle();
      });
      this.ready.then(() => this.sender.settled).then(settle, settle);
    });
  }

  /** Other arguments for one that is not sent yet, which is then sent again. Answers whether it was in time. */
  async update<Kind extends OutboxKind>(rpc: Kind, id: string, args: OutboxArgs[Kind]): Promise<boolean> {
    return this.changeOne(id, (write) => {
      // What may have arrived can't be said anew under the same id.
      const isLate = write.rpc !== rpc || write.state === "sending" || write.tried;
      return isLate ? null : ({ ...write, ...WAITING, args } as KeptWrite);
    });
  }

  /** Sends a refused one again. */
  async retry(id: string): Promise<void> {
    await this.changeOne(id, (write) => (write.state === "failed" ? { ...write, ...WAITING } : null));
  }

  /** Drops it, with the writes and photos that need it. Answers whether it was in time. */
  async remove(id: string): Promise<boolean> {
    const { account } = this;
    if (account === null) return false;
    let going: readonly KeptWrite[] = [];
    const kept = await this.store.change(account, (writes) => {
      going = withDependents(writes, id);
      const [first] = going.filter((write) => write.id === id);
      if (!first || going.some(({ state }) => state === "sending") || (first.tried && first.rpc !== "place_add")) {
        going = [];
        return {};
      }
      // It may have arrived: then it is taken back there.
      const takesBack = first.tried
        ? [{ key: first.key, id: timeId(), rpc: "place_remove", args: { p_id: id }, ...WAITING, tried: false } as const]
        : [];
      return { put: takesBack, drop: first.tried ? going.filter((write) => write !== first) : going };
    });
    if (!kept || going.length === 0) return false;
    this.take(account, kept);
    for (const drop of this.drops) await drop(going.map((write) => write.id));
    void this.send();
    return true;
  }

  /** Hears which writes were dropped, to drop what needs them. */
  onDrop(hear: (ids: readonly string[]) => Promise<unknown>): void {
    this.drops.push(hear);
  }

  /** Hears of every item that comes, goes or changes its state. */
  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** Sends what can go now. Answers when all of it was tried. */
  send(): Promise<void> {
    return this.sender.run();
  }

  private async changeOne(id: string, change: (write: KeptWrite) => KeptWrite | null): Promise<boolean> {
    const { account } = this;
    if (account === null) return false;
    let isChanged = false;
    const kept = await this.store.change(account, (writes) => {
      const write = writes.find((one) => one.id === id);
      const changed = write ? change(write) : null;
      isChanged = changed !== null;
      return { put: changed ? [changed] : [] };
    });
    if (!kept || !isChanged) return false;
    this.take(account, kept);
    void this.send();
    return true;
  }

  private setAccount(account: string | null): void {
    if (account === this.account) return;
    this.account = account;
    this.held = [];
    this.sender.setAccount(account);
    this.ready = this.read();
    this.listeners.tell();
    if (account !== null) void this.ready.then(() => this.send());
  }

  private async read(): Promise<void> {
    const { account } = this;
    if (account === null) return;
    const writes = await this.store.read(account).catch((error) => {
      console.warn("outbox: not read", error);
      return null;
    });
    if (writes) this.take(account, writes);
  }

  private take(account: string, writes: readonly KeptWrite[]): void {
    if (account !== this.account) return;
    this.held = writes;
    this.listeners.tell();
  }
}

export const WAITING = { state: "waiting", message: "", refusal: null, match: null } as const;

const channel = typeof BroadcastChannel === "undefined" ? null : new BroadcastChannel("quillomarn-outbox");

export const outbox = new Outbox({
  account: accountStore,
  client: backendClient,
  store: new OutboxStore({
    kv: openKvStore("quillomarn-outbox", globalThis.indexedDB, STRICT_DURABILITY.durability),
    alone: aloneAs("quillomarn-outbox"),
    channel,
  }),
  online: () => navigator.onLine,
  alone: aloneAs("quillomarn-outbox-sending"),
});
