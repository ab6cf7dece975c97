// What a conversation is called, who is on the other side, and what can be done in it.
import { t } from "../../../src/i18n/index.ts";
import { chatThread, crewThread, peerOf } from "../../../src/watch/chat/chatThreads.ts";
import type { CrewView } from "../../../src/watch/crew/crewView.ts";
import type { ProfileCards } from "../../model/account/profileCards.ts";

export interface ThreadHead {
  readonly title: string;
  /** The other one of two. */
  readonly peer: string | null;
  /** The face's id. */
  readonly photo: string | null;
  readonly isWritable: boolean;
  /** Photos and videos may go with a message. */
  readonly takesFiles: boolean;
  readonly placeholder: string;
  /** Messages come from several people. */
  readonly isGroup: boolean;
  readonly isPost: boolean;
}

/** Who and what conversations are about, as far as this device knows. */
export interface ThreadFacts {
  readonly account: string | null;
  readonly crew: CrewView | undefined;
  readonly cards: Pick<ProfileCards, "card" | "isNone">;
  /** The names of flotillas, posts and boats that this device was aboard, by thread. */
  readonly nameOf: (thread: string) => string | null;
  /** The account has no boat in that flotilla any more. */
  readonly isLeft: (thread: string) => boolean;
  /** How many comments a post has, as far as was heard. */
  readonly commentsOf: (thread: string) => number;
}

export const threadOfCrew = (crew: CrewView | undefined): string | null =>
  crew?.crew?.vessel ? crewThread(crew.crew.vessel.id) : null;

/** As others see the account; of who is aboard and shows nothing, as the crew knows them. */
export function personName({ cards, crew }: ThreadFacts, account: string | null): string {
  if (account === null) return t("messages.formerMember");
  const member = crew?.members.find((one) => one.account === account);
  return cards.card(account)?.name?.trim() || member?.name.trim() || t("social.news.aSailor");
}

export function threadHead(facts: ThreadFacts, thread: string): ThreadHead {
  const to = chatThread(thread);
  const { account, crew, cards, nameOf } = facts;
  const group = { peer: null, photo: null, isWritable: true, takesFiles: true, isGroup: true, isPost: false };
  if (to?.kind === "crew") {
    const isOwn = thread === threadOfCrew(crew);
    const boat = isOwn ? crew?.crew?.vessel?.name : nameOf(thread);
    const title = boat ? t("messages.crewOf", { boat }) : t("messages.boatCrew");
    return { ...group, title, isWritable: isOwn, placeholder: t("messages.toCrew") };
  }
  if (to?.kind === "flotilla") {
    const title = nameOf(thread) ?? t("messages.flotilla");
    return { ...group, title, isWritable: !facts.isLeft(thread), placeholder: t("messages.toFlotilla") };
  }
  if (to?.kind === "post") {
    const title = nameOf(thread) ?? t("messages.post");
    return { ...group, title, takesFiles: false, isPost: true, placeholder: t("messages.addComment") };
  }
  const peer = account === null ? null : peerOf(thread, account);
  const name = personName(facts, peer);
  return {
    title: account === null ? t("messages.title") : name,
    ...{ peer, photo: (peer && cards.card(peer)?.photos[0]) ?? null },
    // Of two who blocked each other neither hears from the other, and an account that is gone reads nothing.
    ...{ isWritable: peer !== null && !cards.isNone(peer), takesFiles: true, isGroup: false, isPost: false },
    placeholder: t("messages.toPerson", { name }),
  };
}
