// One conversation on the screen: its messages, which count as read once they were in sight, and the field under them.

import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { parseBody } from "../../../src/watch/chat/chatBody.ts";
import { face } from "../../elements/photos/face.ts";
import { signInFirst } from "../../elements/signInFirst.ts";
import { type Follow, followed, View } from "../../elements/view.ts";
import type { KeptMessage } from "../../model/chat/chatDb.ts";
import { fileMessages } from "../../model/chat/media/fileMessages.ts";
import type { PageChatStore } from "../../model/chat/pageChatStore.ts";
import { sharedBoat } from "../../model/crew/sharedBoat.ts";
import { dropFrameJob, queueFrameJob } from "../../run/frameJobs.ts";
import { choiceMenu } from "./bubbleMenu.ts";
import { chatBubbles } from "./chatBubbles.ts";
import { ChatComposer } from "./chatComposer.ts";
import { endVideos } from "./messageFiles.ts";
import { sendingBubbles } from "./sendingBubbles.ts";
import { personName, type ThreadFacts, type ThreadHead, threadHead } from "./threadHead.ts";
import "./chat.css";

/** Messages that are drawn, and how many more at the top. */
const WINDOW = 60;
const UNREAD_MAX = 300;
/** So close to its end a conversation counts as read to the end. */
const NEAR_END_PX = 48;
const NEAR_TOP_PX = 200;
const DAY_MS = 86_400_000;
/** How often the comments of a post that is looked at are asked for. */
const COMMENTS_MS = 20_000;
/** The words of a message that was refused so can be sent again. */
const RETURNED: readonly (string | undefined)[] = ["rate_minute", "length", "text_rule", "not_sent"];

/** Refused messages whose words stood in the field again: once is enough. */
const returned = new Set<string>();

const followSending: Follow = (changed) => fileMessages.onChange(changed);

export interface ChatViewParts {
  readonly store: PageChatStore;
  readonly facts: () => ThreadFacts;
  readonly openPerson: (id: string, name: string) => void;
  /** Stands in the page already: the conversation measures what it lies in. */
  readonly root: HTMLElement;
  readonly scroller: HTMLElement;
  /** Asks about notifications, after one's own last message. */
  readonly question: () => unknown;
  readonly titled: (title: string) => void;
  readonly signIn: () => void;
}

export class ChatView {
  readonly thread: string;
  private readonly root: HTMLElement;
  private readonly parts: ChatViewParts;
  private readonly lines = new View(() => this.template());
  private readonly composer: ChatComposer;
  private readonly ending = new AbortController();
  private readonly job = () => this.render();
  private readonly sending = () => sendingBubbles(this.thread, (message) => this.composer.takeBack(message));
  private size: number;
  private firstId: string | null = null;
  private isFresh = true;
  /** Its end is in sight, and stays there when a keyboard takes room, the phone is turned or photos have loaded. */
  private isFollowed = true;
  /** The heights of what is seen and of all, as they were when the end was last put in sight. */
  private heights = "";
  private askedBefore: number | null = null;
  private refusals: number;
  private title = "";

  constructor(thread: string, parts: ChatViewParts) {
    this.thread = thread;
    this.parts = parts;
    const { store, scroller, root } = parts;
    this.root = root;
    this.refusals = store.view.refusedSend?.n ?? 0;
    // Whoever opens it has all that is new in the list.
    this.size = Math.min(UNREAD_MAX, WINDOW + (store.view.unread[thread] ?? 0));
    this.composer = new ChatComposer(thread, {
      account: () => parts.facts().account,
      head: () => this.head,
      send: (body) => store.send({ type: "chat.send", thread, body }),
      sendFiles: (text, picks) => fileMessages.add(thread, text, picks),
      sent: () => {
        this.isFresh = true;
        this.draw();
      },
    });
    this.lines.root.className = "qm-chat-lines";
    this.root.append(this.lines.root, this.composer.root);
    void this.composer.restoreDraft().then(() => this.takeRefusedFiles());
    const { signal } = this.ending;
    document.addEventListener("visibilitychange", () => this.sightChanged(), { signal });
    scroller.addEventListener("scroll", () => this.scrolled(), { signal, passive: true });
    const sizes = new ResizeObserver(() => this.followEnd());
    for (const part of [scroller, this.lines.root, this.composer.root]) sizes.observe(part);
    signal.addEventListener("abort", () => sizes.disconnect());
    const endRefusals = fileMessages.onChange(() => this.takeRefusedFiles());
    signal.addEventListener("abort", endRefusals);
    if (this.head.peer !== null) store.send({ type: "chat.left", thread });
    // Who has not commented on a post is not told of its comments: they are asked for, whatever the clocks say.
    if (this.head.isPost) {
      const before = Date.now() + DAY_MS;
      const ask = () => document.visibilityState === "visible" && store.send({ type: "chat.older", thread, before });
      ask();
      const timer = setInterval(ask, COMMENTS_MS);
      this.ending.signal.addEventListener("abort", () => clearInterval(timer));
    }
    this.sightChanged();
    this.render();
  }

  close(): void {
    this.ending.abort();
    dropFrameJob(this.job);
    this.parts.store.send({ type: "chat.viewing", thread: null });
    this.composer.close();
    this.lines.close();
    endVideos();
  }

  draw(): void {
    if (!this.ending.signal.aborted) queueFrameJob(this.job);
  }

  /** The core forgets it when it starts anew. */
  sightChanged(): void {
    const isSeen = document.visibilityState === "visible";
    this.parts.store.send({ type: "chat.viewing", thread: isSeen ? this.thread : null });
    if (isSeen) this.draw();
    else this.composer.keepDraft();
  }

  private get head(): ThreadHead {
    return threadHead(this.parts.facts(), this.thread);
  }

  private get messages(): readonly KeptMessage[] {
    return this.parts.store.messages(this.thread).slice(-this.size);
  }

  private render(): void {
    const { scroller, titled } = this.parts;
    const { title } = this.head;
    if (title !== this.title) titled(title);
    this.title = title;
    const { messages } = this;
    this.takeRefusals(messages);
    this.isFollowed ||= this.isFresh;
    const fromEnd = scroller.scrollHeight - scroller.scrollTop;
    this.lines.drawNow();
    this.drawComposer();
    const first = messages[0]?.id ?? null;
    if (this.isFollowed) scroller.scrollTop = scroller.scrollHeight;
    else if (first !== this.firstId) scroller.scrollTop = scroller.scrollHeight - fromEnd;
    if (messages.length > 0) this.isFresh = false;
    this.firstId = first;
    this.markShown(messages);
  }

  private followEnd(): void {
    const { scroller } = this.parts;
    this.heights = this.heightsNow;
    if (this.isFollowed) scroller.scrollTop = scroller.scrollHeight;
  }

  private get heightsNow(): string {
    const { scrollHeight, clientHeight } = this.parts.scroller;
    return `${clientHeight} of ${scrollHeight}`;
  }

  private get isAtEnd(): boolean {
    const { scrollHeight, scrollTop, clientHeight } = this.parts.scroller;
    return scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
  }

  private scrolled(): void {
    const { store, scroller } = this.parts;
    // Moved by a change of size, not by a finger.
    if (this.isFollowed && this.heights !== this.heightsNow) {
      this.followEnd();
      return;
    }
    this.isFollowed = this.isAtEnd;
    if (this.isFollowed) this.markShown(this.messages);
    if (this.isFresh || scroller.scrollTop > NEAR_TOP_PX) return;
    const all = store.messages(this.thread);
    const [oldest] = all;
    if (this.size < all.length) {
      this.size += WINDOW;
      this.draw();
    } else if (oldest && oldest.sentAt !== this.askedBefore) {
      this.askedBefore = oldest.sentAt;
      store.send({ type: "chat.older", thread: this.thread, before: oldest.sentAt, beforeId: oldest.id });
    }
  }

  private markShown(messages: readonly KeptMessage[]): void {
    const isSeen = document.visibilityState === "visible" && this.root.isConnected && this.root.clientHeight > 0;
    if (!isSeen || !this.isAtEnd) return;
    this.parts.store.shown(
      this.thread,
      messages.filter(({ mine }) => !mine).map(({ id }) => id),
    );
  }

  private template(): unknown {
    const { facts, openPerson, store, question, signIn } = this.parts;
    const { head, messages } = this;
    const known = facts();
    // The sign-in ended while it was read.
    if (known.account === null) return signInFirst(signIn);
    const { peer } = head;
    const states = new Map(store.view.out.map((sent) => [sent.id, sent]));
    return html`
      ${
        peer === null
          ? nothing
          : html`<button
              type="button"
              class="qm-chat-head"
              aria-label=${t("messages.profileOf", { name: head.title })}
              @click=${() => openPerson(peer, head.title)}
            >
              ${face(head.photo, head.title)}<span>${head.title}</span>
            </button>`
      }
      ${this.startLine(head, messages)}
      ${chatBubbles(messages, {
        head,
        nameOf: (account) => personName(known, account),
        stateOf: (id) => states.get(id),
        menu: (message) => this.openMenu(message),
        slot: question(),
      })}
      ${followed(followSending, this.sending)}
    `;
  }

  private startLine({ peer, title: name, isPost }: ThreadHead, messages: readonly KeptMessage[]): unknown {
    // They are still being read.
    if (messages.length === 0 && this.parts.store.threads.some(({ thread }) => thread === this.thread)) return nothing;
    let words = "";
    if (peer !== null && messages.every(({ mine }) => mine)) {
      const left = this.parts.store.view.left[this.thread] ?? 0;
      words = [t("messages.start", { name }), ...(left > 0 ? [t("messages.canSend", { n: left, name })] : [])].join(
        " ",
      );
    } else if (messages.length === 0 && fileMessages.waiting(this.thread).length === 0) {
      const isExpected = this.parts.facts().commentsOf(this.thread) > 0;
      const none = isExpected ? t("posts.commentsReading") : t("messages.noComments");
      words = isPost ? none : t("messages.threadEmpty");
    }
    return words === "" ? nothing : html`<p class="qm-chat-start">${words}</p>`;
  }

  /** Where nobody may write now, words say why. */
  private drawComposer(): void {
    const { isWritable, peer, title: name } = this.head;
    const mustWait = peer !== null && this.parts.store.view.left[this.thread] === 0;
    const isSignedIn = this.parts.facts().account !== null;
    const closed = isWritable ? (mustWait ? t("messages.waitReply", { name }) : "") : t("messages.readOnly");
    const why = isSignedIn ? closed : "";
    this.composer.draw();
    this.composer.root.hidden = why !== "" || !isSignedIn;
    const line = this.root.querySelector<HTMLElement>(":scope > .qm-chat-start");
    if (why === "") line?.remove();
    else if (line) line.textContent = why;
    else this.root.append(Object.assign(document.createElement("p"), { className: "qm-chat-start", textContent: why }));
  }

  private openMenu(message: KeptMessage): void {
    const { facts, openPerson } = this.parts;
    const { sender } = message;
    const boat = sender === null ? null : sharedBoat(facts().crew, sender);
    choiceMenu(message, personName(facts(), sender), openPerson, boat);
  }

  /** Words that were not taken stand in the field again. */
  private takeRefusals(messages: readonly KeptMessage[]): void {
    const { refusedSend, out } = this.parts.store.view;
    const refusals = refusedSend?.n ?? 0;
    const why = refusals > this.refusals ? t("messages.noStorage") : t("messages.notSent");
    this.refusals = refusals;
    // Each goes above what stands in the field.
    for (const body of this.parts.store.takeLost(this.thread).toReversed()) void this.composer.lost(body, why);
    this.takeRefusedFiles();
    const last = messages.findLast(({ mine }) => mine);
    const state = last && out.find(({ id }) => id === last.id);
    if (!last || state?.state !== "refused" || returned.has(last.id)) return;
    returned.add(last.id);
    const { text, files } = parseBody(last.body);
    if (RETURNED.includes(state.code) && files.length === 0 && this.composer.isEmpty) this.composer.putBack(text);
  }

  private takeRefusedFiles(): void {
    for (const message of fileMessages.waiting(this.thread)) {
      if (message.state === "failed" && this.composer.hasRoomFor(message)) this.composer.takeBack(message);
    }
  }
}
