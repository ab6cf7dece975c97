// Notifications of unread messages, one for each thread, and their words.
import { t } from "../../i18n/index.ts";
import { asText, recordsOf } from "../../json.ts";
import { keepRecent } from "../../keepRecent.ts";
import type { CrewStepContext } from "../context.ts";
import { bodyPreview } from "./chatBody.ts";
import type { ChatState } from "./chatState.ts";
import { chatThread, isUuid, peerOf } from "./chatThreads.ts";

/** How long a notification waits for the server to say who somebody is. */
const NAME_WAIT_MS = 5000;
/**
 * Counted in UTF-16 units, with the ellipsis included.
 */
const TEXT_MAX = 140;
/**
 * Bounds both the rows taken from one list and the names remembered.
 */
const NAMED_MAX = 100;
const NAME_MAX = 60;

interface NoticeWords {
  readonly title: string;
  readonly body: string;
}

/**
 * Makes at most one notification for each thread in `became`. A thread that still waits for a name
 * stays there, so messages that come meanwhile join the same notification.
 */
export function notifyThreads(chat: ChatState, c: CrewStepContext): void {
  for (const [thread, news] of chat.became) {
    // A thread that is on the screen, or has nothing unread any more, is dropped for good and not
    // notified later.
    if (thread === chat.device.viewing || !chat.unread.has(thread)) {
      forget(chat, thread);
      continue;
    }
    // The deadline is set at the first try and then kept: news at 1000 wait until 6000, even if
    // another message comes at 3000.
    const untilM = chat.nameWaits.get(thread) ?? c.m + NAME_WAIT_MS;
    const words = noticeWords(chat, thread, news, c.m >= untilM);
    if (words === null) {
      chat.nameWaits.set(thread, untilM);
      continue;
    }
    forget(chat, thread);
    c.request({ kind: "notify", key: thread, ...words, thread });
  }
}

function forget({ became, nameWaits }: ChatState, thread: string): void {
  became.delete(thread);
  nameWaits.delete(thread);
}

type News = readonly { readonly sender: string | null; readonly body: string }[];

/** Null: a name is to be asked first. `asIs`: it is waited for no longer. */
function noticeWords(chat: ChatState, thread: string, news: News, asIs: boolean): NoticeWords | null {
  const last = news.at(-1);
  const to = chatThread(thread);
  if (!last || !to) return { title: "", body: "" };
  const { sender } = last;
  const text = cut(bodyPreview(last.body));
  // The number is that of all unread messages in the thread, not only the new ones: with two new
  // and seven unread it says seven.
  const many =
    news.length > 1 ? t("crewCore.chat.newMessages", { n: chat.unread.get(thread)?.size ?? news.length }) : null;
  if (to.kind === "direct") {
    const person = personName(chat, peerOf(thread, chat.account) ?? "", asIs);
    // The text is shown only in a thread in which this account has written; before that, the
    // notification says just that there is a new message.
    const body = many ?? (chat.wrote.has(thread) ? text : t("crewCore.chat.newMessage"));
    return person === null ? null : { title: person, body };
  }
  // Crew notices never wait for the server, because `crewName` always has a word to fall back on.
  if (to.kind === "crew") {
    const { vessel } = chat.device.facts;
    const title =
      vessel?.id === to.id && vessel.name
        ? t("crewCore.chat.crewOf", { boat: vessel.name })
        : t("crewCore.chat.boatCrew");
    return { title, body: many ?? fromName(crewName(chat, sender), text) };
  }
  const title =
    to.kind === "post"
      ? (chat.postNames.get(to.id) ?? t("crewCore.chat.post"))
      : (chat.flotillaNames.get(to.id) ?? t("crewCore.chat.flotilla"));
  // With several messages, or no sender, no person is named, so no name is asked for and nothing
  // waits.
  if (many !== null || sender === null) return { title, body: many ?? text };
  const person = personName(chat, sender, asIs);
  return person === null ? null : { title, body: fromName(person, text) };
}

/**
 * A text of 141 units becomes 139 and the ellipsis, 140 in all. If the cut would leave the first
 * half of a surrogate pair at the end, that half goes too.
 */
function cut(text: string): string {
  if (text.length <= TEXT_MAX) return text;
  // No half of a character.
  return `${text.slice(0, TEXT_MAX - 1).replace(/[\uD800-\uDBFF]$/, "")}…`;
}

const fromName = (name: string, text: string) => (name ? t("crewCore.chat.fromName", { name, text }) : text);

function crewName(chat: ChatState, account: string | null): string {
  if (account === null) return t("crewCore.chat.formerMember");
  // `||` lets an empty name fall through to the device's name and then to the general word.
  return chat.names.get(account) || deviceName(chat, account) || t("crewCore.chat.member");
}

const deviceName = ({ device }: ChatState, account: string): string =>
  device.facts.members.find((member) => member.account === account)?.name.trim() ?? "";

/** Null: the server is asked. */
function personName(chat: ChatState, account: string, asIs: boolean): string | null {
  // An empty name is an answer too: the server has none, so it is returned and not asked for
  // again.
  const known = chat.names.get(account);
  if (known !== undefined) return known;
  const name = deviceName(chat, account);
  if (name || asIs) return name;
  chat.namesWanted.add(account);
  return null;
}

/** The names of flotillas or posts as the page has them. */
export function takeNames(chat: ChatState, value: "fl" | "pn", list: unknown): void {
  const names = value === "fl" ? chat.flotillaNames : chat.postNames;
  // Compared as text, order included, so the store is written only when the names or their order
  // changed.
  const before = JSON.stringify([...names]);
  for (const { id, name } of recordsOf(list).slice(0, NAMED_MAX)) {
    const text = asText(name);
    // Spreading the text counts whole code points, so the limit of 60 never splits a surrogate
    // pair.
    if (isUuid(id) && text !== null) keepRecent(names, id, [...text.trim()].slice(0, NAME_MAX).join(""), NAMED_MAX);
  }
  if (JSON.stringify([...names]) !== before) chat.store.set(value, Object.fromEntries(names));
}
