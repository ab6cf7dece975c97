// Joins the conversations: kept, listed in the menu, and opened by notifications and by people's cards.
import { accountStore } from "../model/account/accountStore.ts";
import { profileCards } from "../model/account/profileCards.ts";
import { chatFileStore } from "../model/chat/media/chatFileStore.ts";
import { openChatDb, PageChatStore } from "../model/chat/pageChatStore.ts";
import { MessagesPage } from "../screens/chat/messagesPage.ts";
import type { PageParts } from "./pageParts.ts";

/**
 * The store keeps the conversations for the signed-in account, and the page shows them. Both read
 * the account through accountStore, so a change of user needs no new joining.
 */
export function joinMessages({ watch, tasks, menu, mainBar, openPerson, notices, threads }: PageParts): void {
  const { core } = watch;
  const store = new PageChatStore({ core, account: accountStore, open: openChatDb() });
  // Files kept for chats belong to the account that left.
  accountStore.afterAccountExit(() => chatFileStore.forget());
  const page = new MessagesPage({
    ...{ store, core, tasks, openPerson, cards: profileCards },
    account: () => accountStore.snapshot.user?.id ?? null,
    flotillas: () => [],
    question: () => notices.question.line("messages"),
    signIn: () => void tasks.openPage("account"),
  });
  menu.add(page.menuPage);
  // A changed conversation redraws the main bar as well.
  store.onChange(() => mainBar.draw());
  // Whoever asks threads for a conversation gets it opened on this page.
  threads.serve((thread) => page.open(thread));
}
