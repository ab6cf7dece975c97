// Joins the page of flotillas, and the screen of each.
import { profileCards } from "../model/account/profileCards.ts";
import { FlotillaBoatsModel } from "../model/flotillas/flotillaTree.ts";
import { FlotillaScreen } from "../screens/flotillas/flotillaScreen.ts";
import { FlotillasPage } from "../screens/flotillas/flotillasPage.ts";
import type { ChartScreen } from "./pageParts.ts";

/**
 * The list and the screen of one flotilla lead to each other: the page opens the screen by id, and
 * the screen's way back opens the page again.
 */
export function joinFlotillas({
  boats,
  crewActions,
  flotillas,
  linkOpeners,
  menu,
  openPerson,
  tasks,
}: ChartScreen): void {
  const screen = new FlotillaScreen({
    ...{ tasks, openPerson, service: flotillas, cards: profileCards, actions: crewActions },
    boats: new FlotillaBoatsModel({
      service: flotillas,
      registry: boats,
      // callBoat is looked up when somebody rings, so it may be set after this joining; without it
      // the ring rejects.
      ring: async (callToken, { boatName }) => {
        if (!crewActions.callBoat) throw new Error("This page can ring nobody.");
        await crewActions.callBoat(callToken, boatName);
      },
    }),
    back: () => void tasks.openPage("flotillas"),
  });
  const page = new FlotillasPage({
    service: flotillas,
    openFlotilla: (id) => screen.open(id),
    signIn: () => void tasks.openPage("account"),
  });
  menu.add(page.menuPage);
  // joinLinks finds this opener by the link's kind. The page is opened first, so that joining by
  // the code happens in front of the user.
  linkOpeners.flotilla = (code) => {
    tasks.openPage("flotillas");
    void page.joinByLink(code);
  };
}
