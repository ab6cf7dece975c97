// Asks for the boat's size once an anchor is set, while the alarms still assume it.
import { t } from "../../../src/i18n/index.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { boatSizeCard, boatSizeQuestion } from "../../screens/settings/boatSizeCard.ts";
import type { PageParts } from "../pageParts.ts";

const SKIPPED_KEY = "quillomarn:boat-size-asked";

/**
 * Settings, the vessel list and a skip lead back to ask(), which works out the note from scratch
 * and shows it under the one key "size", or passes null when nothing needs asking. The closing
 * call covers the state at joining, before a listener has fired.
 */
export function joinBoatSize({ setNotes, settings, tasks }: PageParts): void {
  const { vessels } = settings;
  const skip = () => {
    deviceTexts.setItem(SKIPPED_KEY, "yes");
    ask();
  };
  const open = () => {
    const dialog = openDialog({
      title: () => t("settings.group.boat"),
      content: () =>
        boatSizeCard({
          onSkip: () => {
            skip();
            dialog.close();
          },
          onSave: ({ draft, loa }) => {
            // A size left out arrives as null, and spreading false adds nothing. With draft 1.8
            // and loa null, setParams gets { draft: 1.8 }, so the missing length is not written as
            // null.
            settings.setParams({ ...(draft !== null && { draft }), ...(loa !== null && { loa }) });
            dialog.close();
          },
        }),
    });
  };
  function ask(): void {
    const { draft, loa } = settings.params;
    const { active } = vessels;
    const isSized = draft !== null || loa !== null;
    // One of the two sizes is enough to stop the question. Without an active vessel, or with a
    // locked one, there is nothing here to fill in.
    const isAsked = isSized || !active || vessels.locked(active.id);
    const isOpen = !isAsked && deviceTexts.getItem(SKIPPED_KEY) === null;
    const answer = { words: () => t("settings.boatSize.enter"), run: open };
    const choose = { words: () => t("menu.vessels"), run: () => void tasks.openPage("vessels") };
    // The account has vessels with a size of their own, and she is one of them.
    const isListed =
      !isSized && vessels.isAssumed && vessels.vessels.some(({ id, archived }) => !archived && id !== active?.id);
    // This case comes before the skip is looked at: an earlier skip does not hold back the hint to
    // choose a vessel, and the note has no "later".
    if (isListed) setNotes.show("size", { words: boatSizeQuestion, answer: choose });
    else setNotes.show("size", isOpen ? { words: boatSizeQuestion, answer, later: skip } : null);
  }
  settings.onChange(ask);
  vessels.onListChange(ask);
  ask();
}
