// Joins the main bar's button that says where this device is, with the ways aboard and off.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { crewDisbandWords } from "../../model/crew/crewQuestions.ts";
import { vesselNames } from "../../model/vessels/vesselNames.ts";
import { type AboardFacts, aboardButton } from "../../screens/aboard/aboardButton.ts";
import type { PageParts } from "../pageParts.ts";
import { boardOrSay } from "./joinVessels.ts";

/** The rest stands on the page of vessels. */
const MOST_BOATS = 3;

/**
 * The button gets `facts` as a function, so crew, vessels and watch state are read anew whenever
 * it asks, and no copy can go stale.
 */
export function joinAboard(parts: PageParts): void {
  const { crew, crewPanel, mainBar, settings, watch } = parts;
  const { core } = watch;
  const { vessels } = settings;
  const facts = (): AboardFacts => {
    // Before the first watch state there is nothing to read, and the boat counts as neither ashore
    // nor recording.
    const { aboard, track } = core.watchState ?? {};
    const { members, crew: own } = crew.view;
    const listed = vessels.vessels.filter(({ id, archived }) => !archived && !vessels.isOthers(id));
    // Names are made from the whole list and only then cut to MOST_BOATS: of five boats all five
    // are named and the first three offered.
    const names = vesselNames(listed);
    return {
      ashore: aboard?.ashore ?? false,
      onBoat: vessels.active !== undefined,
      recording: track?.record ?? false,
      choice: {
        onVessel: own !== null,
        others: members.length > 0 && own?.mayDisband === true,
        board: listed.slice(0, MOST_BOATS).map(({ id }) => ({ id, name: names.get(id) ?? "" })),
      },
    };
  };
  // The words are taken from the crew as it is when the question opens, and the command goes out
  // only after a yes.
  const disband = async () => {
    const { title, lines } = crewDisbandWords(crew.view);
    const body = () => lines.map((line) => html`<p>${line}</p>`);
    if (await confirmDialog({ title, body, yes: t("crew.disband"), danger: true })) crew.send({ type: "crew.disband" });
  };
  const button = aboardButton(facts, {
    onAboard: (ashore) => core.command({ type: "aboard.tap", aboard: ashore }),
    onDisembark: () => void crewPanel.disembark(),
    onDisband: () => void disband(),
    onJoinByInvite: () => crewPanel.joinByInvite(),
    onBoard: (id) => void boardOrSay(parts, id),
  });
  mainBar.add(button);
  // The menu, where there is one, is drawn by a call of its own besides the bar's.
  core.onWatchState(() => {
    mainBar.draw();
    button.menu?.draw();
  });
}
