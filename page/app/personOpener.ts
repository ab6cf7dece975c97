// Opens somebody's card. The ways to reach a person come from the crew: nobody else is told them.
import { directThread } from "../../src/watch/chat/chatThreads.ts";
import { featureOn } from "../backend/buildSettings.ts";
import { accountStore } from "../model/account/accountStore.ts";
import type { PageCalls } from "../model/calls/pageCalls.ts";
import { sharedBoat } from "../model/crew/sharedBoat.ts";
import type { SocialOpeners } from "../model/social/socialOpeners.ts";
import { openPersonCard } from "../screens/social/personCard.ts";
import type { AccountBoats } from "./joinBoats.ts";
import type { GivenParts } from "./pageParts.ts";

/**
 * Takes the parts of the page once and gives back the function that opens a card for an id and a
 * name. The card reads the crew through functions, so contacts and presence aboard follow the
 * watch state, while the user's own account is read once, at opening. Message and relation are
 * left out when signed out and on one's own card.
 */
export const personOpener =
  (
    { watch, threads }: Pick<GivenParts, "watch" | "threads">,
    { controller, accounts }: PageCalls,
    { friends, follows }: Pick<AccountBoats, "friends" | "follows">,
    openers: SocialOpeners,
  ) =>
  (id: string, name: string): void => {
    // Members are matched by account, so a person with two devices appears twice. The contacts are
    // taken from the first.
    const aboard = () => (watch.core.watchState?.crew?.members ?? []).filter(({ account }) => account === id);
    const own = accountStore.snapshot.user?.id;
    // Handed to the card only when own is set, so the empty fallback just satisfies the type.
    const message = () => threads.open(directThread(own ?? "", id));
    openPersonCard({
      ...{ id, name },
      openBoat: (boat, boatName) => openers.boat?.(boat, undefined, { name: boatName }),
      openEntry: (entry) => openers.entry?.(entry),
      contacts: () => aboard()[0]?.contacts.methods ?? [],
      isAboard: () => aboard().length > 0,
      sharedBoat: () => sharedBoat(watch.core.watchState?.crew, id),
      call: () => {
        // Rings all the devices this person has in the crew. With none there, the call is placed
        // by account id.
        const devices = aboard().map((member) => member.id);
        // Within the crew no server is needed.
        void (devices.length > 0 ? controller.startCall(devices) : accounts.place(id));
      },
      ...(own &&
        own !== id && {
          message,
          relation: { friends: featureOn("friends") ? friends : null, follows: featureOn("follows") ? follows : null },
        }),
    });
  };
