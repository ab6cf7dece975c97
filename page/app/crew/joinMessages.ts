// Joins the conversations: kept, listed in the menu, and opened by notifications, people's cards and the crew's screens.
import { chatThread, directThread } from "../../../src/watch/chat/chatThreads.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { onAccountLeft } from "../../model/account/otherAccount.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { chatFileStore } from "../../model/chat/media/chatFileStore.ts";
import { fileMessages } from "../../model/chat/media/fileMessages.ts";
import { logReads } from "../../model/social/logReads.ts";
import { forgetDrafts } from "../../screens/chat/chatComposer.ts";
import { MessagesPage } from "../../screens/chat/messagesPage.ts";
import { threadOfCrew } from "../../screens/chat/threadHead.ts";
import type { PageParts } from "../pageParts.ts";
import { threadFacts } from "./threadFacts.ts";

/**
 * Read anew at each call, since the user may sign in or out while the page lives; null means
 * signed out.
 */
const account = () => accountStore.snapshot.user?.id ?? null;

export function joinMessages(parts: PageParts): void {
  const { watch, tasks, menu, mainBar, openPerson, notices, threads, crewActions, flotillas, posts, openers, chat } =
    parts;
  const { core } = watch;
  // Files and drafts belong to the account that leaves, so they are forgotten before another one
  // could meet them here.
  onAccountLeft(() => {
    chatFileStore.forget();
    forgetDrafts();
  });
  fileMessages.serve((command) => chat.sendKept(command));
  // Lists and facts are passed as functions, so each draw sees their present state. The page must
  // exist before `threads.serve` below, whose callback opens it.
  const page = new MessagesPage({
    ...{ store: chat, core, tasks, openPerson, cards: profileCards, facts: () => threadFacts(parts) },
    flotillas: () => flotillas.list,
    question: () => notices.question.line("messages"),
    signIn: () => void tasks.openPage("account"),
  });
  menu.add(page.menuPage);
  chat.onChange(() => mainBar.draw());
  for (const source of [posts, logReads]) source.onChange(() => page.draw());
  threads.serve((thread, way) => {
    // "post:ab" gives the kind "post" and the id "ab"; a thread without a colon gets an empty id.
    // Posts and follows open elsewhere, and of the rest just what `chatThread` can read opens a
    // conversation.
    const [kind, id = ""] = thread.split(":");
    // Notifications also tell of posts and of friends that came near.
    if (kind === "post") openers.post?.(id);
    else if (kind === "follow") openPerson(id, "");
    else if (chatThread(thread)) page.open(thread, way);
  });

  crewActions.messageCrew = () => {
    const thread = threadOfCrew(core.watchState?.crew);
    // There is no thread without a crew, and the press then does nothing.
    if (thread !== null) page.open(thread);
  };
  crewActions.messagePerson = (person) => {
    const own = account();
    // A direct thread needs two different accounts, so nothing opens while signed out or for one's
    // own card.
    if (own !== null && own !== person) page.open(directThread(own, person));
  };
  // Notifications of a flotilla's messages bear its name.
  flotillas.subscribe((list) => {
    page.draw();
    // An empty list is not sent to the core; the page itself is redrawn in either case.
    if (list.length > 0) {
      core.command({ type: "chat.flotillas", flotillas: list.map(({ id, name }) => ({ id, name })) });
    }
  });
}
