// Opens somebody's card. The ways to reach a person come from the crew: nobody else is told them.
import { directThread } from "../../src/watch/chat/chatThreads.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { openPersonCard } from "../screens/social/personCard.ts";
import type { GivenParts } from "./pageParts.ts";

export const personOpener =
  ({ watch, threads }: Pick<GivenParts, "watch" | "threads">) =>
  (id: string, name: string): void => {
    const { core } = watch;
    const contacts = () => core.watchState?.crew?.members.find(({ account }) => account === id)?.contacts.methods ?? [];
    const own = accountStore.snapshot.user?.id;
    const message = () => threads.open(directThread(own ?? "", id));
    openPersonCard({ id, name, contacts, ...(own && own !== id && { message }) });
  };
