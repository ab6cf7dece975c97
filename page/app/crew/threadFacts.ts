// What conversations are about, as this page knows it.
import { logEntryTitle } from "../../../src/social/logbookEntry.ts";
import { chatThread, flotillaThread } from "../../../src/watch/chat/chatThreads.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { logReads } from "../../model/social/logReads.ts";
import type { ThreadFacts } from "../../screens/chat/threadHead.ts";
import type { PageParts } from "../pageParts.ts";

/**
 * `account` and `crew` are read once, at this call, while the functions read their stores whenever
 * asked. A caller that draws again should therefore ask for new facts, as `joinMessages` does by
 * passing a function.
 */
export function threadFacts({
  watch,
  flotillas,
  posts,
  settings,
}: Pick<PageParts, "watch" | "flotillas" | "posts" | "settings">): ThreadFacts {
  const flotillaOf = (thread: string) => flotillas.list.find(({ id }) => flotillaThread(id) === thread);
  // Until the flotillas are ready, a missing one may just not have loaded, so it does not count as
  // left. Once they are ready, a thread of another kind gives true too, so this is a question for
  // flotilla threads.
  const isLeft = (thread: string) => flotillas.state === "ready" && !flotillaOf(thread);
  const nameOf = (thread: string): string | null => {
    const to = chatThread(thread);
    if (to?.kind === "post") {
      // The first question about either reads it: a log entry has comments as well.
      const entry = logReads.entry(to.id);
      // A loaded log entry goes first, then the title of a post. The log is asked for a title just
      // when the posts know that they have none of this id.
      return entry
        ? logEntryTitle(entry)
        : (posts.titleOf(to.id) ?? (posts.isNone(to.id) ? logReads.titleOf(to.id) : null));
    }
    if (to?.kind === "crew") return settings.vessels.nameOf(to.id) || null;
    // Null tells the caller that the name is not known, also for threads that are no flotilla's.
    return flotillaOf(thread)?.name ?? null;
  };
  const commentsOf = (thread: string): number => {
    const to = chatThread(thread);
    return to?.kind === "post" ? ((posts.find(to.id) ?? logReads.entry(to.id))?.comments ?? 0) : 0;
  };
  const account = accountStore.snapshot.user?.id ?? null;
  return { account, crew: watch.core.watchState?.crew, cards: profileCards, nameOf, isLeft, commentsOf };
}
