// What conversations are about, as this page knows it.
import { chatThread, flotillaThread } from "../../src/watch/chat/chatThreads.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { profileCards } from "../model/account/profileCards.ts";
import type { ThreadFacts } from "../screens/chat/threadHead.ts";
import type { PageParts } from "./pageParts.ts";

/**
 * The account and the crew are taken once, at the call, so a caller that needs later ones must
 * call again. The two functions look up names and counts each time they are asked.
 */
export function threadFacts({
  watch,
  flotillas,
  posts,
}: Pick<PageParts, "watch" | "flotillas" | "posts">): ThreadFacts {
  const nameOf = (thread: string): string | null => {
    const to = chatThread(thread);
    // The first question about a post reads it.
    if (to?.kind === "post") return posts.titleOf(to.id);
    // A thread that is no post's is compared with the thread of each listed flotilla; without a
    // match the name is null.
    return flotillas.list.find(({ id }) => flotillaThread(id) === thread)?.name ?? null;
  };
  const commentsOf = (thread: string): number => {
    const to = chatThread(thread);
    return to?.kind === "post" ? (posts.find(to.id)?.comments ?? 0) : 0;
  };
  const account = accountStore.snapshot.user?.id ?? null;
  return { account, crew: watch.core.watchState?.crew, cards: profileCards, nameOf, commentsOf };
}
