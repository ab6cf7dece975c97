// The messages of a conversation as bubbles, with the days between them and the state of one's own last one.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { weekdayDateText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { messageRefusalText } from "../../../src/social/refusalWords.ts";
import { parseBody } from "../../../src/watch/chat/chatBody.ts";
import type { SentMessage } from "../../../src/watch/chat/chatStateView.ts";
import { icon } from "../../elements/icon.ts";
import { outsideLink } from "../../elements/richText.ts";
import type { KeptMessage } from "../../model/chat/chatDb.ts";
import { clockHere, timeHere } from "../../model/timeHere.ts";
import { messageFiles } from "./messageFiles.ts";
import type { ThreadHead } from "./threadHead.ts";

/**
 * Turns a list of kept messages into lit-html templates, in the order given. chatBubbles compares
 * a message with its neighbours to decide whether a day line, a sender's name and a time stand
 * around its bubble, and gives the last own message its sending state besides. Nothing is held
 * between calls: names, states, the menu and the slot come in through the parts object, and today
 * and yesterday are reckoned from the clock at drawing time.
 */
export interface BubbleParts {
  readonly head: ThreadHead;
  readonly nameOf: (account: string | null) => string;
  readonly stateOf: (id: string) => SentMessage | undefined;
  /** What can be done about somebody else's message. */
  readonly menu: (message: KeptMessage, bubble: HTMLElement) => void;
  /** Stands after one's own last message in a conversation of two. */
  readonly slot: unknown;
}

const sideOf = (message: KeptMessage) => (message.mine ? "own" : "other");
const dayOf = ({ sentAt }: KeptMessage) => timeHere(sentAt).dayNumber;

/**
 * A missing neighbour never makes a run, so the first message of the list starts one and the last
 * ends one without a special case. Midnight also breaks a run, even when the sender stays the
 * same.
 */
const isRun = (a: KeptMessage | undefined, b: KeptMessage | undefined): boolean =>
  a !== undefined && b !== undefined && a.mine === b.mine && a.sender === b.sender && dayOf(a) === dayOf(b);

export function chatBubbles(messages: readonly KeptMessage[], parts: BubbleParts): unknown {
  // Compared by identity below, so state and slot stand at this message alone. Without an own
  // message it is undefined and neither appears.
  const lastOwn = messages.findLast(({ mine }) => mine);
  // The id as key lets a message keep its elements when older ones are put in above it.
  return repeat(
    messages,
    ({ id }) => id,
    (message, at) => {
      const [before, next] = [messages[at - 1], messages[at + 1]];
      const isNewDay = !before || dayOf(before) !== dayOf(message);
      const time = clockHere(message.sentAt);
      // A time closes a run, and also stands inside one where the shown clock moves on. Three
      // messages of one sender at 10:04, 10:04 and 10:05 give a time under the second and the
      // third only.
      const isTimed = !isRun(message, next) || (next !== undefined && clockHere(next.sentAt) !== time);
      // In a group the name stands once, above the first message of somebody else's run.
      const isNamed = parts.head.isGroup && !message.mine && !isRun(before, message);
      return html`
        ${isNewDay ? html`<p class="qm-chat-day">${dayWords(message.sentAt)}</p>` : nothing}
        ${isNamed ? html`<p class="qm-chat-name">${parts.nameOf(message.sender)}</p>` : nothing}
        ${bubble(message, isRun(before, message), parts)}
        ${isTimed ? html`<p class="qm-chat-time" data-side=${sideOf(message)}>${time}${message === lastOwn ? stateWords(message, parts) : nothing}</p>` : nothing}
        ${message === lastOwn && parts.head.peer !== null ? parts.slot : nothing}
      `;
    },
  );
}

function dayWords(timeMs: number): string {
  const [at, now] = [timeHere(timeMs), timeHere(Date.now())];
  // Counts calendar days, not spans of 24 hours: a message from 23:50 is "yesterday" at 00:10. A
  // day that lies ahead gives a negative number and is written as a date.
  const days = now.dayNumber - at.dayNumber;
  if (days === 0) return t("format.today");
  return days === 1 ? t("format.yesterday") : weekdayDateText(at, now);
}

function bubble(message: KeptMessage, isRunning: boolean, { menu }: BubbleParts): unknown {
  const { text, files } = parseBody(message.body);
  const content = html`${files.length > 0 ? messageFiles(files) : nothing}${text.trim() === "" ? nothing : html`<p>${linked(text)}</p>`}`;
  const side = sideOf(message);
  // Own messages return here without a menu, tab stop or handlers.
  if (message.mine) {
    return html`<div class="qm-bubble" data-side=${side} data-id=${message.id} ?data-run=${isRunning}>${content}</div>`;
  }
  const open = (target: EventTarget | null) => {
    if (target instanceof HTMLElement) menu(message, target);
  };
  const clicked = ({ target, currentTarget }: Event) => {
    // Buttons, links and videos inside the bubble keep their clicks. Otherwise the menu gets the
    // bubble itself, whatever inner element was hit.
    if (!(target instanceof Element && target.closest("button, a, video"))) open(currentTarget);
  };
  const pressed = (event: KeyboardEvent) => {
    // A key pressed on something inside the bubble belongs to that element; only the focused
    // bubble itself answers to Enter and Space. Preventing the default keeps Space from scrolling
    // the conversation.
    if (event.target !== event.currentTarget || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    open(event.currentTarget);
  };
  return html`<div
    class="qm-bubble"
    data-side=${side}
    data-id=${message.id}
    ?data-run=${isRunning}
    tabindex="0"
    role="group"
    aria-haspopup="menu"
    @click=${clicked}
    @keydown=${pressed}
  >${content}</div>`;
}

/**
 * The single capturing group makes split keep the addresses, so they land at the odd indexes that
 * linked relies on; a second group would shift them. The last character class leaves closing
 * punctuation, such as the full stop of a sentence, outside the link.
 */
const ADDRESS = /(https?:\/\/[^\s<>"]+[^\s<>".,;:!?)\]'])/g;

/** Words of others are text; what looks like a web address can be followed. */
const linked = (text: string): unknown[] =>
  text.split(ADDRESS).map((piece, at) => (at % 2 === 1 ? outsideLink(piece, piece) : piece));

/** Behind the time of one's own last message, which ends its run and so has one. */
function stateWords({ id }: KeptMessage, { head, stateOf }: BubbleParts): unknown {
  // A message with no entry among those being sent counts as sent. The default code matters only
  // for a refusal that came without one.
  const { state = "sent", code = "not_sent" } = stateOf(id) ?? {};
  if (state === "waiting") return html` · ${icon("clock")} ${t("messages.waiting")}`;
  if (state === "refused") return html` <strong>${messageRefusalText(code, head.title)}</strong>`;
  return html` · ${t("messages.sent")}`;
}
