// The list of conversations: the crew's first, then whoever wrote last.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { clockFromNow, dateText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { bodyPreview } from "../../../src/watch/chat/chatBody.ts";
import { icon } from "../../elements/icon.ts";
import { face } from "../../elements/photos/face.ts";
import type { KeptMessage } from "../../model/chat/chatDb.ts";
import type { PageChatStore } from "../../model/chat/pageChatStore.ts";
import { timeHere } from "../../model/timeHere.ts";
import { personName, type ThreadFacts, threadHead, threadOfCrew } from "./threadHead.ts";
import "./chat.css";

/**
 * Counted in code points, and the ellipsis comes on top: a shortened name has up to 15 signs.
 */
const NAME_MAX = 14;

/**
 * `facts` and `flotillas` are functions because they are asked anew at each drawing; a value kept
 * from an earlier one could be out of date.
 */
export interface MessageListParts {
  readonly store: PageChatStore;
  readonly facts: () => ThreadFacts;
  /** The account's flotillas, also those in which nobody wrote yet. */
  readonly flotillas: () => readonly string[];
  readonly open: (thread: string) => void;
}

export function messageList({ store, facts, flotillas, open }: MessageListParts): unknown {
  const known = facts();
  // Looks up the last message by thread. A thread missing here has no message yet, and its row
  // says so.
  const newest = new Map(store.threads.map((message) => [message.thread, message]));
  const crew = threadOfCrew(known.crew);
  // A Set keeps the first place of a value that comes twice, so this order is the order on the
  // screen. With the crew `c:1`, written threads `d:x`, `c:1`, `f:2` and flotillas `f:2`, `f:3`,
  // the rows are `c:1`, `d:x`, `f:2`, `f:3`.
  const threads = new Set([...(crew === null ? [] : [crew]), ...newest.keys(), ...flotillas()]);
  if (threads.size === 0) return html`<p class="qm-line">${t("messages.empty")}</p>`;
  return html`<ul class="qm-rows">
    ${repeat(
      threads,
      (thread) => thread,
      (thread) => row(known, thread, newest.get(thread), store.view.unread[thread] ?? 0, open),
    )}
  </ul>`;
}

/** Those in which somebody wrote last; null while nobody wrote anywhere. */
export function newestThreads(count: number, { store, facts, open }: Omit<MessageListParts, "flotillas">): unknown {
  // Nothing is sorted here: the result relies on the store giving its threads with the latest
  // first. Unlike in the full list, the crew gets no place of its own.
  const newest = store.threads.slice(0, count);
  if (newest.length === 0) return null;
  const known = facts();
  return html`<ul class="qm-rows">
    ${repeat(
      newest,
      ({ thread }) => thread,
      (last) => row(known, last.thread, last, store.view.unread[last.thread] ?? 0, open),
    )}
  </ul>`;
}

function row(
  facts: ThreadFacts,
  thread: string,
  last: KeptMessage | undefined,
  unread: number,
  open: (thread: string) => void,
): unknown {
  // Without a peer there is no single face to show, so groups get the sign for people. A
  // conversation of two gets it too while no account is known, since `threadHead` then gives no
  // peer.
  const { title, photo, peer, isGroup } = threadHead(facts, thread);
  const sign =
    peer === null
      ? html`<span class="qm-face" data-large>${icon("people")}</span>`
      : face(photo, title, { large: true });
  return html`<li>
    <button type="button" class="qm-row qm-thread" ?data-unread=${unread > 0} @click=${() => open(thread)}>
      ${sign}
      <span class="qm-thread-words">
        <strong>${title}</strong>
        <span>${last ? lastLine(facts, last, isGroup) : t("messages.noneYet")}</span>
      </span>
      <span class="qm-thread-side">
        ${last ? html`<small>${whenText(last.sentAt)}</small>` : nothing}
        ${unread > 0 ? html`<b class="qm-count">${unread}</b>` : nothing}
      </span>
    </button>
  </li>`;
}

function lastLine(facts: ThreadFacts, { mine, sender, body }: KeptMessage, isGroup: boolean): string {
  // The account's own words are marked as such in either kind of conversation; a sender's name is
  // added in groups alone, as between two the title already tells it.
  const text = bodyPreview(body);
  if (mine) return t("messages.fromYou", { text });
  return isGroup ? t("messages.fromName", { name: shortName(personName(facts, sender)), text }) : text;
}

/** A long one would leave no room for what was written. */
function shortName(name: string): string {
  // Spreading splits by code points, so the cut can't halve a surrogate pair as `slice` on the
  // string could. If the 14th sign is a space, `trimEnd` drops it and the ellipsis follows the
  // 13th directly.
  const letters = [...name];
  return letters.length > NAME_MAX ? `${letters.slice(0, NAME_MAX).join("").trimEnd()}…` : name;
}

function whenText(timeMs: number): string {
  // Calendar days are compared, not hours passed: something sent at 23:50 and looked at at 00:10
  // already gets its date.
  const [at, now] = [timeHere(timeMs), timeHere(Date.now())];
  return at.dayNumber === now.dayNumber ? clockFromNow(at, now) : dateText(at, now);
}
