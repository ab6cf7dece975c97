// The conversations of the account: the core hands each message over once, and from then on they are kept here.
import type { IDBPDatabase } from "idb";
import type { ChatCommand } from "../../../src/watch/chat/chatCommand.ts";
import { type ChatStateView, NO_CHAT } from "../../../src/watch/chat/chatStateView.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { inTransaction, STRICT_DURABILITY } from "../../../storage/database.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { timeId } from "../../run/timeId.ts";
import type { AccountStore } from "../account/accountStore.ts";
import type { ChatDb, ChatSchema, KeptMessage } from "./chatDb.ts";
import { GivenMessages, type SendCommand } from "./givenMessages.ts";

/** The core needs a moment to count what was read. */
const REPORTED_MS = 10_000;
/** After a write that the device refused. */
const RETRY_MS = 10_000;

export interface PageChatParts {
  readonly core: Pick<CoreHandle, "onWatchState" | "command" | "standing">;
  readonly account: Pick<AccountStore, "snapshot" | "subscribe" | "afterAccountExit">;
  readonly open: ChatDb;
}

export class PageChatStore {
  private readonly parts: PageChatParts;
  private readonly listeners = new Listeners<void>();
  private state: WatchState | null = null;
  private chat = NO_CHAT;
  private owner: string | null = null;
  /** The newest message of each thread. */
  private newest: ReadonlyMap<string, KeptMessage> = new Map();
  /** The thread that is read, oldest first. */
  private thread: { readonly id: string; messages: readonly KeptMessage[] } | null = null;
  private readonly stamped = new Map<string, number>();
  /** When the core was last told that a message was on screen. */
  private readonly reported = new Map<string, number>();
  private readonly given: GivenMessages;
  /** One piece of work after the other, or a wipe would be overtaken by a batch. */
  private last: Promise<unknown> = Promise.resolve();
  private isTaking = false;
  private retry: ReturnType<typeof setTimeout> | undefined;

  constructor(parts: PageChatParts) {
    this.parts = parts;
    const { core, account } = parts;
    this.given = new GivenMessages({
      ...{ open: parts.open, command: (command) => core.command(command), inTurn: (run) => this.inTurn(run) },
      restored: () => this.giveAgain(),
    });
    core.onWatchState((state) => this.hear(state));
    account.subscribe(() => {
      if (this.owner !== this.account) void this.inTurn(() => this.read());
      this.takeSoon();
    });
    account.afterAccountExit(() => this.inTurn(() => this.wipe()));
    void this.inTurn(() => this.read());
  }

  get view(): ChatStateView {
    return this.chat;
  }

  get unread(): number {
    return Object.values(this.chat.unread).reduce((sum, count) => sum + count, 0);
  }

  /** The threads with messages, each with its newest, the latest first. */
  get threads(): readonly KeptMessage[] {
    return this.isOwn ? [...this.newest.values()].sort((a, b) => b.sentAt - a.sentAt) : [];
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** Oldest first. The first question reads them; the listeners hear of it. */
  messages(thread: string): readonly KeptMessage[] {
    if (this.thread?.id !== thread) {
      this.thread = { id: thread, messages: [] };
      void this.inTurn(() => this.readThread(thread));
    }
    return this.isOwn ? this.thread.messages : [];
  }

  /** False: no core takes it. One that has no sign-in, or another one's, would drop a message without a word. */
  send(command: ChatCommand): boolean {
    if (command.type === "chat.send") return this.give(command) !== null;
    if (this.isRunning) this.parts.core.command(command);
    return this.isRunning;
  }

  /** As `send`. Answers once the device keeps the message until the core has told of it. */
  async sendKept(command: SendCommand & { readonly id: string }): Promise<boolean> {
    // It has gone, and its page ended before it could note that.
    if (await (await this.parts.open()).get("messages", command.id)) return true;
    const kept = this.give(command);
    await kept;
    return kept !== null;
  }

  /** The bodies of messages that no core kept, oldest first. Whoever asks tells the user. */
  takeLost(thread: string): readonly string[] {
    return this.given.takeLost(thread, this.account);
  }

  /** These were on screen. */
  shown(thread: string, ids: readonly string[]): void {
    if ((this.chat.unread[thread] ?? 0) === 0) return;
    const now = performance.now();
    const news = ids.filter((id) => now - (this.reported.get(id) ?? Number.NEGATIVE_INFINITY) > REPORTED_MS);
    if (news.length === 0 || !this.send({ type: "chat.read", thread, ids: news })) return;
    for (const id of news) this.reported.set(id, now);
  }

  private get account(): string | null {
    return this.parts.account.snapshot.user?.id ?? null;
  }

  private get isOwn(): boolean {
    return this.owner !== null && this.owner === this.account;
  }

  /** After a change of account the core may still speak of the one before. */
  private get isCoreOwn(): boolean {
    return this.account !== null && this.state?.crew?.self.account === this.account;
  }

  private get startId(): string | undefined {
    return this.state?.crew?.startId;
  }

  private get isRunning(): boolean {
    const { state } = this.parts.core.standing;
    return state === "running" || state === "starting";
  }

  private give(command: SendCommand): Promise<void> | null {
    if (!this.isRunning || !this.isCoreOwn) return null;
    const { account, startId } = this;
    return this.given.give({ id: timeId(), ...command }, { account, startId });
  }

  private giveAgain(): void {
    const { account, startId } = this;
    if (this.isCoreOwn && this.given.giveAgain({ account, startId })) this.listeners.tell();
  }

  private hear(state: WatchState): void {
    this.state = state;
    const { chat = NO_CHAT } = state;
    if (chat !== this.chat) {
      this.given.heard(chat, this.chat.refusedSend?.n ?? 0);
      this.chat = chat;
      this.listeners.tell();
      this.takeSoon();
    }
    this.giveAgain();
  }

  private takeSoon(): void {
    if (this.isTaking) return;
    this.isTaking = true;
    void this.inTurn(async () => {
      this.isTaking = false;
      await this.take();
    });
  }

  /** A batch is kept whole or not at all, and only then the core hears that it was. */
  private async take(): Promise<void> {
    const { chat, account, startId } = this;
    const { batch, stamps } = chat;
    if (account === null || !this.isCoreOwn) return;
    const moved = Object.entries(stamps).filter(([id, sentAt]) => this.stamped.get(id) !== sentAt);
    const last = batch.at(-1);
    if (!last && moved.length === 0) return;
    const messages = batch.map(({ n: _, ...message }) => message);
    try {
      const changed = await this.keep(account, messages, moved);
      for (const [id, sentAt] of moved) this.stamped.set(id, sentAt);
      this.show(changed);
    } catch (error) {
      console.warn("messages not kept:", error);
      clearTimeout(this.retry);
      this.retry = setTimeout(() => this.takeSoon(), RETRY_MS);
      return;
    }
    // A core that started meanwhile numbers its own ones, which may be lower.
    if (last && startId === this.startId) this.send({ type: "chat.seen", upTo: last.n });
  }

  private async keep(
    account: string,
    messages: readonly KeptMessage[],
    moved: readonly (readonly [id: string, sentAt: number])[],
  ): Promise<readonly KeptMessage[]> {
    const database = await this.parts.open();
    const transaction = database.transaction(["messages", "facts"], "readwrite", STRICT_DURABILITY);
    const isAnothers = await inTransaction(transaction, async () => {
      const store = transaction.objectStore("messages");
      const facts = transaction.objectStore("facts");
      const owner = await facts.get("owner");
      if (owner !== account) {
        await store.clear();
        await facts.put(account, "owner");
      }
      await Promise.all(messages.map((message) => store.put(message)));
      return owner !== account;
    });
    if (isAnothers || this.owner !== account) {
      this.newest = new Map();
      if (this.thread) this.thread = { id: this.thread.id, messages: [] };
      this.stamped.clear();
      this.owner = account;
    }
    return [...messages, ...(await moveAll(database, moved))];
  }

  private show(changed: readonly KeptMessage[]): void {
    if (changed.length === 0) return;
    const newest = new Map(this.newest);
    for (const message of changed) {
      const before = newest.get(message.thread);
      if (!before || before.id === message.id || before.sentAt <= message.sentAt) newest.set(message.thread, message);
    }
    this.newest = newest;
    const { thread } = this;
    const own = changed.filter((message) => message.thread === thread?.id);
    if (thread && own.length > 0) {
      const byId = new Map([...thread.messages, ...own].map((message) => [message.id, message]));
      thread.messages = [...byId.values()].sort(inTime);
    }
    this.listeners.tell();
  }

  private async read(): Promise<void> {
    const database = await this.parts.open();
    const { store } = database.transaction("messages");
    const newest = new Map<string, KeptMessage>();
    let cursor = await store.index("time").openCursor(null, "prev");
    while (cursor) {
      const { thread } = cursor.value;
      newest.set(thread, cursor.value);
      // To the last message of the thread before.
      cursor = await cursor.continue([thread, Number.NEGATIVE_INFINITY]);
    }
    this.owner = (await database.get("facts", "owner")) ?? null;
    this.newest = newest;
    if (this.thread) await this.readThread(this.thread.id);
    this.listeners.tell();
  }

  private async readThread(id: string): Promise<void> {
    const range = IDBKeyRange.bound([id, Number.NEGATIVE_INFINITY], [id, Number.POSITIVE_INFINITY]);
    const messages = await (await this.parts.open()).getAllFromIndex("messages", "time", range);
    if (this.thread?.id !== id) return;
    this.thread.messages = messages.sort(inTime);
    this.listeners.tell();
  }

  private async wipe(): Promise<void> {
    const database = await this.parts.open();
    const transaction = database.transaction(["messages", "facts"], "readwrite", STRICT_DURABILITY);
    await inTransaction(transaction, async () => {
      await transaction.objectStore("messages").clear();
      await transaction.objectStore("facts").clear();
    });
    this.owner = null;
    this.given.forget();
    this.newest = new Map();
    this.thread = null;
    this.stamped.clear();
    this.listeners.tell();
  }

  private inTurn(run: () => Promise<void>): Promise<void> {
    const turn = this.last.then(run).catch((error) => console.warn("messages:", error));
    this.last = turn;
    return turn;
  }
}

const inTime = (a: KeptMessage, b: KeptMessage) => a.sentAt - b.sentAt || (a.id < b.id ? -1 : 1);

/** The server's times count for everybody. */
async function moveAll(
  database: IDBPDatabase<ChatSchema>,
  moved: readonly (readonly [id: string, sentAt: number])[],
): Promise<readonly KeptMessage[]> {
  if (moved.length === 0) return [];
  const transaction = database.transaction("messages", "readwrite");
  return inTransaction(transaction, async () => {
    const rows: KeptMessage[] = [];
    for (const [id, sentAt] of moved) {
      const message = await transaction.store.get(id);
      if (!message || message.sentAt === sentAt) continue;
      rows.push({ ...message, sentAt });
      await transaction.store.put({ ...message, sentAt });
    }
    return rows;
  });
}
