// Chat in the core: it belongs to the account that is signed in, and does its work in each step in one order.
import { asText, recordOf } from "../../json.ts";
import type { CrewStepContext } from "../context.ts";
import type { ChatPart } from "../core/crewContracts.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import { storedJson } from "../storedJson.ts";
import { takeChatCommand } from "./chatCommands.ts";
import type { ChatMember, ChatPort } from "./chatFacts.ts";
import { type ChatItem, chatItem } from "./chatItem.ts";
import { notifyThreads } from "./chatNotices.ts";
import { chatSection, emptySection } from "./chatSection.ts";
import { type ChatDevice, type ChatState, newChatDevice, newChatState } from "./chatState.ts";
import { type ChatStateView, NO_CHAT } from "./chatStateView.ts";
import { sayHave } from "./link/catchUp.ts";
import { takeChatItem } from "./link/chatFrames.ts";
import { SWEEP_MS, sweep } from "./link/chatSweep.ts";
import { owe, sendAgain } from "./link/owedItems.ts";
import { takeAnswer } from "./server/serverAnswers.ts";
import { serverDue, serverPass } from "./server/serverPass.ts";
import { ACCOUNT_KEY } from "./store/chatEntry.ts";
import { ChatStore } from "./store/chatStore.ts";

/** While news come by themselves, the server is still asked so often. */
const FETCH_EVERY_MS = 120_000;
/** After a write that the store refused. */
const STORE_RETRY_MS = 5000;
/**
 * A member with 250 ids to acknowledge gets three items, of 100, 100 and 50 ids, in one send.
 */
const ACK_IDS_MAX = 100;

/** The sign-in and the connection of the step before. */
interface Before {
  readonly token: string | null;
  readonly online: boolean | null;
}
/**
 * With no token and `online` null, the first step that finds a session or a working connection
 * counts as a change in `hearServer`.
 */
const NOTHING_BEFORE: Before = { token: null, online: null };

/**
 * Commands, frames and server events change the state and set `touched`; `step` then does the
 * work, and `view` gives the page what came of it. Whatever needs an account first goes through
 * `bound`, which loads, swaps or drops `chat` as the sign-in changes.
 */
export class ChatEngine implements ChatPart {
  private readonly device: ChatDevice;
  private chat: ChatState | null = null;
  private before = NOTHING_BEFORE;
  /**
   * Compared by identity in `step`, which works because the facts give the same list while it says
   * the same. A new array means that the members must be looked at again.
   */
  private members: readonly ChatMember[] | null = null;
  private shown: ChatStateView = NO_CHAT;
  private dueM: number | null = null;
  /**
   * Time of the latest step, also of one that did nothing. `due` holds `dueM` against it, so a
   * time that has already been reached is not announced again.
   */
  private lastM = Number.NEGATIVE_INFINITY;

  constructor(port: ChatPort, c: CrewStepContext) {
    this.device = newChatDevice(port, port.facts(c));
  }

  intent(c: CrewStepContext, command: CoreCommand): void {
    // Set before `bound`, so the thread on the screen is known even when nobody is signed in.
    if (command.type === "chat.viewing") this.device.viewing = asText(command.thread);
    const chat = this.bound(c);
    this.device.touched = true;
    if (chat) takeChatCommand(chat, c, command);
  }

  frame(c: CrewStepContext, from: string, item: ChatItem): void {
    const chat = this.bound(c);
    this.device.touched = true;
    if (chat) takeChatItem(chat, c, from, item);
  }

  pageGone(): void {
    this.device.viewing = null;
  }

  serverEvent(): void {
    if (this.chat) this.chat.fetchWanted = true;
    this.device.touched = true;
  }

  /** The account's messages leave this device. */
  signOut(c: CrewStepContext): void {
    // Without a chat in memory, the threads to clear come from the kept `un` record. They are
    // taken before `store.clear`, since afterwards that record could no longer name them.
    const store = this.chat?.store ?? ChatStore.load(c);
    const threads = this.chat?.unread.keys() ?? Object.keys(recordOf(store.get("un")));
    for (const thread of threads) c.request({ kind: "notify-clear", key: thread });
    store.clear(c);
    c.log("chat", { action: "cleared", why: "sign-out" });
    this.forget();
  }

  step(c: CrewStepContext, fetched: CoreInput | null): void {
    this.lastM = c.m;
    const chat = this.bound(c);
    if (!chat) {
      // The next token after a time without an account then differs from the one before, and the
      // server is tried at once.
      this.before = NOTHING_BEFORE;
      this.dueM = null;
      return;
    }
    const { device } = this;
    // Must come before the check below, because it may set `touched`.
    this.hearServer(device);
    // Only an answer whose id begins with `chat-` is handed to `work`; any other input that was
    // fetched gives chat no reason to work.
    const isAnswer = asText(fetched?.id)?.startsWith("chat-") === true;
    const isDue = this.dueM !== null && c.m >= this.dueM;
    const areSame = device.facts.members === this.members;
    // `dueM` stays as it was when the step ends here, so an idle step does not move the next time.
    if (!device.touched && !isAnswer && !isDue && areSame && !chat.sayHave) return;
    // Cleared before the work, so that whatever the work itself marks is left for the next step.
    device.touched = false;
    this.members = device.facts.members;
    this.work(chat, c, isAnswer ? fetched : null);
  }

  due(): number | null {
    return this.dueM !== null && this.dueM > this.lastM ? this.dueM : null;
  }

  view(c: CrewStepContext): ChatStateView {
    // The same object is returned until something sets `dirty`. Making a section is more than
    // reading: it also gives messages their numbers.
    if (!this.device.dirty) return this.shown;
    this.device.dirty = false;
    this.shown = this.chat ? chatSection(this.chat, c) : emptySection(this.device.refusedSend);
    return this.shown;
  }

  /** A new sign-in, and the internet's return, try the server at once. */
  private hearServer(device: ChatDevice): void {
    const { session, online } = device.facts;
    const token = session?.accessToken ?? null;
    // Null to true counts as the internet's return just as false to true does. A lane with a call
    // under way is left alone; only idle ones are reset.
    if (token !== this.before.token || (online === true && this.before.online !== true)) {
      for (const lane of [device.up, device.get]) if (lane.call === null) lane.ok();
      device.touched = true;
    }
    if (token !== this.before.token || online !== this.before.online) this.before = { token, online };
  }

  private work(chat: ChatState, c: CrewStepContext, answer: CoreInput | null): void {
    const { device } = this;
    const { members, joined } = device.facts;
    // Only a member who was not heard in the step before sets `sayHave`: from a, b to b, c it is c
    // that does, while the loss of a does nothing. The set is replaced as a whole, so a member who
    // falls silent counts as new when heard again.
    const heard = new Set(members.filter((member) => member.heard).map(({ id }) => id));
    if ([...heard].some((id) => !chat.heard.has(id))) chat.sayHave = true;
    chat.heard = heard;
    // Taken before the flush, so that what the answer changed is kept before anything is sent on
    // the strength of it.
    if (answer) takeAnswer(chat, c, answer);
    if (chat.sayHave) sayHave(chat, c);
    chat.sayHave = false;
    // Only the id, the part in chat and the account count here. A new name or a change of `heard`
    // alone brings no early sweep.
    const key = members.map(({ id, chat: takes, account }) => `${id} ${takes} ${account}`).join();
    if (key !== chat.membersKey || c.m - chat.sweptM >= SWEEP_MS) sweep(chat, c);
    chat.membersKey = key;
    sendAgain(chat, c);
    // `fetchedM` starts at minus infinity, so the first step with the topic joined asks at once.
    // After a fetch at 10000 the next is wanted from 130000.
    if (joined && c.m - device.fetchedM >= FETCH_EVERY_MS) chat.fetchWanted = true;
    if (!this.flush(chat, c)) return;
    // `nextDue` comes last because it reads what the steps before it leave behind, such as the
    // name deadlines that `notifyThreads` sets.
    send(chat, c);
    serverPass(chat, c);
    notifyThreads(chat, c);
    this.dueM = nextDue(chat, c);
  }

  /** Nothing that rests on a change leaves the device before the change is kept. */
  private flush(chat: ChatState, c: CrewStepContext): boolean {
    if (chat.unreadDirty) {
      // Each thread gets a list of `[id, created, sent]` rows, the form that `readUnread` takes
      // apart at the next load. It is built once a step, however many messages changed, and before
      // `store.flush` so that it goes with the rest.
      const rows = [...chat.unread].map(([thread, messages]) => [
        thread,
        [...messages].map(([id, { created, sent }]) => [id, created, sent]),
      ]);
      chat.store.set("un", Object.fromEntries(rows));
      chat.unreadDirty = false;
    }
    if (chat.store.flush(c)) return true;
    c.log("chat", { action: "store-refused" });
    // These all rest on changes that were not kept. An acknowledgement, for one, would tell a
    // member that this device has a message which a restart could lose.
    chat.outbox.length = 0;
    chat.acks.clear();
    chat.became.clear();
    chat.nameWaits.clear();
    this.dueM = c.m + STORE_RETRY_MS;
    return false;
  }

  /** The chat of the account that is signed in now. */
  private bound(c: CrewStepContext): ChatState | null {
    const { device } = this;
    // Facts are asked for anew on every call, so commands, frames and steps notice a change of
    // account before they touch any state.
    device.facts = device.port.facts(c);
    const { account } = device.facts;
    if (this.chat?.account === account) return this.chat;
    // Without an account only the memory is dropped. The store stays, and is used again if the
    // same account comes back; `signOut` is what clears it.
    if (account === "") {
      if (this.chat) this.forget();
      return null;
    }
    // The threads of the account before must lose their notifications while its `unread` is still
    // at hand.
    for (const thread of this.chat?.unread.keys() ?? []) c.request({ kind: "notify-clear", key: thread });
    const kept = recordOf(storedJson(c, ACCOUNT_KEY)).u;
    if (kept !== account) {
      // Also messages of which nobody knows whose they are.
      ChatStore.load(c).clear(c);
      if (kept !== undefined) c.log("chat", { action: "cleared", why: "account" });
    }
    this.forget();
    this.chat = this.load(c, account);
    return this.chat;
  }

  private load(c: CrewStepContext, account: string): ChatState {
    const { device } = this;
    const store = ChatStore.load(c);
    store.own(c, account);
    const chat = newChatState(device, account, store);
    // `newChatState` starts with `owed` and `pageOwed` empty, so both are filled again from the
    // kept entries. A message for the page starts with null and gets a new number when it is
    // prepared.
    for (const { i: id, o, p } of store.live.values()) {
      for (const to of o ?? []) owe(chat, c, to, { kind: "msg", id }, 0);
      if (p) chat.pageOwed.set(id, null);
    }
    for (const { i: id, o } of chat.readItems) for (const to of o) owe(chat, c, to, { kind: "read", id }, 0);
    // Above every number that was given before a restart.
    device.nextN = Math.max(device.nextN, Math.ceil(c.t));
    c.log("chat", { action: "store", messages: store.ids.size, held: store.live.size, shards: store.shardCount });
    return chat;
  }

  /** In memory alone: the store keeps what it has. */
  private forget(): void {
    const { device } = this;
    this.chat = null;
    device.up.call = null;
    device.get.call = null;
    // `bound` runs before `step` checks `touched`, so the first step of a newly loaded account is
    // not skipped.
    device.touched = true;
    device.dirty = true;
  }
}

function send({ acks, outbox, device }: ChatState, c: CrewStepContext): void {
  for (const [to, ids] of acks) {
    const items: ChatItem[] = [];
    for (let at = 0; at < ids.length; at += ACK_IDS_MAX) {
      items.push(chatItem("chat-ack", { ids: ids.slice(at, at + ACK_IDS_MAX) }));
    }
    device.port.send(c, items, to);
  }
  acks.clear();
  // `splice(0)` empties the shared list while handing over its items, so nothing goes out twice.
  // Without `to`, the items go to every member.
  for (const { items, to } of outbox.splice(0)) device.port.send(c, items, to);
}

function nextDue(chat: ChatState, c: CrewStepContext): number | null {
  const { device, owed, fetchWanted, sweptM, nameWaits } = chat;
  // The earliest of the next sweep, the server's own time and the name deadlines. The periodic
  // fetch joins in only while none is wanted already.
  let first = Math.min(sweptM + SWEEP_MS, serverDue(chat, c) ?? Number.POSITIVE_INFINITY, ...nameWaits.values());
  if (device.facts.joined && !fetchWanted) first = Math.min(first, Math.max(device.fetchedM + FETCH_EVERY_MS, c.m + 1));
  for (const items of owed.values()) {
    // Null waits for the device to be heard and sets no time. A time already past becomes `c.m +
    // 1`, so that the next step lies ahead of this one.
    for (const { nextM } of items.values()) if (nextM !== null && nextM < first) first = Math.max(nextM, c.m + 1);
  }
  return Math.ceil(first);
}
