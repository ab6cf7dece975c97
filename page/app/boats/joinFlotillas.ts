// Joins the page of flotillas, and the screen of each.
import { flotillaThread } from "../../../src/watch/chat/chatThreads.ts";
import { onChangedRecords } from "../../core/changedRecords.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { ownBoats } from "../../model/boats/ownBoatShare.ts";
import { FlotillaBoatsModel } from "../../model/flotillas/flotillaTree.ts";
import { FlotillaScreen } from "../../screens/flotillas/flotillaScreen.ts";
import { FlotillasPage } from "../../screens/flotillas/flotillasPage.ts";
import type { PageParts } from "../pageParts.ts";

/** Who calls need not wait for longer. */
const RENEWED_MS = 2000;

export function joinFlotillas(parts: PageParts): void {
  const { boats, boatSharing, calls, flotillas, linkOpeners, menu, openers, openPerson, settings, tasks, threads } =
    parts;
  // A change made elsewhere to the account's flotillas reaches the page through this refresh.
  onChangedRecords(parts.watch.core, ["flotillas"], () => void flotillas.refresh());
  const one = new FlotillaScreen({
    ...{ tasks, openPerson, service: flotillas, cards: profileCards },
    message: (id) => threads.open(flotillaThread(id)),
    boats: new FlotillaBoatsModel({
      service: flotillas,
      registry: boats,
      // The token the screen holds may be out of date, so the list is refreshed first, for
      // RENEWED_MS at the longest. If the refresh takes 3 seconds, the ring goes on after 2 with
      // what the list holds by then.
      ring: async (known, { boatId }) => {
        // Another of her devices may answer by now.
        await Promise.race([boats.refresh(), new Promise((resolve) => setTimeout(resolve, RENEWED_MS))]);
        // The boat is looked up after the wait, so a renewed token wins. Where she is not in the
        // list, or has no token there, the one that the caller knew is used.
        const callToken = boats.list.find(({ id }) => id === boatId)?.callToken ?? known;
        // startCall tells of failure by a falsy result; the throw turns it into a rejection that
        // the caller of ring can notice.
        if (!(await calls.controller.startCall([callToken]))) throw new Error("The ring could not be started.");
      },
    }),
    back: () => void tasks.openPage("flotillas"),
    sharing: boatSharing,
    // Of the user's boats in this flotilla, the one aboard comes first, then the first in the
    // list. Null means that none of them takes part.
    ownBoat: (flotilla) => {
      const own = ownBoats({ boats, vessels: settings.vessels }).filter(({ id }) =>
        flotilla.boats.some(({ vesselId }) => vesselId === id),
      );
      return own.find(({ id }) => id === boats.vesselId) ?? own[0] ?? null;
    },
    openSharing: (boat) => openers.sharing?.("boat", boat),
  });
  const page = new FlotillasPage({
    service: flotillas,
    openFlotilla: (id) => one.open(id),
    signIn: () => void tasks.openPage("account"),
    // Read at the time of the call, since the friend opener may be set after this function has
    // run.
    friendLink: () => linkOpeners.friend,
  });
  menu.add(page.menuPage);
  openers.flotilla = (id) => one.open(id);
  // The page is opened before the code is handed to it, so that joining goes on with the page in
  // front.
  linkOpeners.flotilla = (code) => {
    tasks.openPage("flotillas");
    void page.joinByLink(code);
  };
}
