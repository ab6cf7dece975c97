// The conversations of the account: the core hands each message over once, and from then on they are kept here.
import type { DBSchema, IDBPDatabase } from "idb";
import { asText, parseJson, recordsOf } from "../../../src/json.ts";
import type { ChatCommand } from "../../../src/watch/chat/chatCommand.ts";
import { type ChatMessage, type ChatStateView, NO_CHAT } from "../../../src/watch/chat/chatStateView.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { inTransaction, type Opener, openVersionedDb, STRICT_DURABILITY } from "../../../storage/database.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { timeId } from "../../run/timeId.ts";
import type { AccountStore } from "../account/accountStore.ts";

/** The core needs a moment to count what was read. */
const REPORTED_MS = 10_000;
/** After a write that the device refused. */
const RETRY_MS = 10_000;

const GIVEN_MAX = 20;

export type KeptMessage = Omit<ChatMessage, "n">;

type SendCommand = Extract<ChatCommand, { readonly type: "chat.send" }>;

interface GivenMessage {
  readonly command: SendCommand;
  readonly account: string | null;
  /** Of the core that got it; undefined: the page has started anew since. */
  readonly startId: string | undefined;
  /** The core before had it too. */
  readonly isAgain: boolean;
}

interface ChatSchema extends DBSchema {
  messages: { key: string; value: KeptMessage; indexes: { time: [thread: string, sentAt: number] } };
  /** Whose messages these are, under "owner", and under "given" those of which no core has told yet. */
  facts: { key: string; value: string };
}

export const openChatDb = (): Opener<ChatSchema> =>
  openVersionedDb<ChatSchema>("quillomarn-chat", 1, (database) => {
    database.createObjectStore("messages", { keyPath: "id" }).createIndex("time", ["thread", "sentAt"]);
    database.createObjectStore("facts");
  });

export interface PageChatParts {
  readonly core: Pick<CoreHandle, "onWatchState" | "command" | "standing">;
  readonly account: Pick<AccountStore, "snapshot" | "subscribe" | "afterAccountExit">;
  readonly open: Opener<ChatSchema>;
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
  /** Messages of which the core has not told yet: one that hangs or ends takes them along, and so does the page's end. */
  private given: readonly GivenMessage[] = [];
  private readonly givenRead: Promise<void>;
  /** Those that two cores took along, or one could not keep. */
  private lost: readonly GivenMessage[] = [];
  /** One piece of work after the other, or a wipe would be overtaken by a batch. */
  private last: Promise<unknown> = Promise.resolve();
  private isTaking = false;
  private retry: ReturnType<typeof setTimeout> | undefined;

  constructor(parts: PageChatParts) {
    this.parts = parts;
    const { core, account } = parts;
    core.onWatchState((state) => this.hear(state));
    account.subscribe(() => {
      if (this.owner !== this.account) void this.inTurn(() => this.read());
      this.takeSoon();
    });
    account.afterAccountExit(() => this.inTurn(() => this.wipe()));
    this.givenRead = this.inTurn(() => this.readGiven());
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
    const { state } = this.parts.core.standing;
    if (state !== "running" && state !== "starting") return false;
    if (command.type === "chat.send") {
      if (!this.isCoreOwn) return false;
      this.give({ ...command, id: timeId() });
    } else this.parts.core.command(command);
    return true;
  }

  /** The bodies of messages that no core kept, oldest first. Whoever asks tells the user. */
  takeLost(thread: string): readonly string[] {
    const isMeant = (one: GivenMessage) => one.command.thread === thread && one.account === this.account;
    const taken = this.lost.filter(isMeant);
    if (taken.length > 0) this.lost = this.lost.filter((one) => !isMeant(one));
    return taken.map(({ command }) => command.body);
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

  private give(command: SendCommand): void {
    const { account, startId } = this;
    this.setGiven([...this.given, { command, account, startId, isAgain: false }].slice(-GIVEN_MAX));
    this.parts.core.command(command);
  }

  /** What the core has is in its hands. What it could not keep goes back to who wrote it. */
  private heardOf({ batch, refusedSend }: ChatStateView): void {
    const told = new Set(batch.map(({ id }) => id));
    const open = this.given.filter(({ command: { id = "" } }) => !told.has(id));
    const { n = 0, thread } = refusedSend ?? {};
    const refusals = n - (this.chat.refusedSend?.n ?? 0);
    // A core that lost its record counts from one again.
    const refused = open.filter(({ command }) => command.thread === thread).slice(0, refusals < 0 ? n : refusals);
    this.setGiven(open.filter((one) => !refused.includes(one)));
    this.lost = [...this.lost, ...refused].slice(-GIVEN_MAX);
  }

  /** Once: it may have been the end of that core. */
  private giveAgain(): void {
    const { account, startId } = this;
    const gone = this.given.filter((one) => one.account === account && one.startId !== startId);
    if (gone.length === 0 || !this.isCoreOwn) return;
    const again = gone.filter(({ isAgain }) => !isAgain).map((one) => ({ ...one, startId, isAgain: true }));
    this.setGiven([...again, ...this.given.filter((one) => !gone.includes(one))]);
    for (const { command } of again) this.parts.core.command(command);
    this.lost = [...this.lost, ...gone.filter(({ isAgain }) => isAgain)].slice(-GIVEN_MAX);
    this.listeners.tell();
  }

  private setGiven(given: readonly GivenMessage[]): void {
    if (given.length === 0 && this.given.length === 0) return;
    this.given = given;
    this.keepGiven().catch((error) => console.warn("messages on their way not kept:", error));
  }

  private async keepGiven(): Promise<void> {
    await this.givenRead;
    const transaction = (await this.parts.open()).transaction("facts", "readwrite");
    const rows = this.given.map(({ account, command: { thread, body, id } }) => ({ account, thread, body, id }));
    const written = transaction.store.put(JSON.stringify(rows), "given");
    // It stands without this page, which may end now.
    transaction.commit();
    await Promise.all([written, transaction.done]);
  }

  private async readGiven(): Promise<void> {
    const rows = recordsOf(parseJson(await (await this.parts.open()).get("facts", "given")));
    const given = rows.map(({ account, thread, body, id }): GivenMessage => {
      const command = { type: "chat.send", thread: String(thread), body: String(body), id: String(id) } as const;
      return { command, account: asText(account), startId: undefined, isAgain: false };
    });
    this.given = [...given, ...this.given];
    this.giveAgain();
  }

  private hear(state: WatchState): void {
    this.state = state;
    const { chat = NO_CHAT } = state;
    if (chat !== this.chat) {
      if (this.given.length > 0) this.heardOf(chat);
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
    this.given = [];
    this.lost = [];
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
