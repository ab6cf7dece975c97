// Tells whoever looks after a place that something about it is wrong.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { kindLabel } from "../../../src/places/placeKinds.ts";
import { FLAG_REASONS, type FlagReason, PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { breaksTextRule } from "../../../src/places/textRule.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { reportWrongPlace } from "../../model/places/placeCalls.ts";
import { choiceDialog } from "../social/choiceDialog.ts";

/**
 * The satisfies clause makes a reason without words a type error, and as const keeps the keys
 * literal.
 */
const REASON_WORDS = {
  closed: "places.flag.closed",
  not_here: "places.flag.notHere",
  details_wrong: "places.flag.details",
  gone: "places.flag.gone",
  duplicate: "places.flag.duplicate",
  other: "places.flag.other",
} as const satisfies Record<FlagReason, string>;

/** `near`: other places beside it. Answers whether a report was sent. */
export function openPlaceFlagSheet({ id, name, source }: ShownPlace, near: readonly ShownPlace[]): Promise<boolean> {
  // Who gets the report depends on where the place came from, and the sheet says so before
  // anything is written.
  const goesTo = t(source === "sailor" ? "placeEdits.goesToSailor" : "placeEdits.goesToUs");
  // "duplicate" is offered only when near has a place in it. With an empty near there would be
  // nothing to choose, and sending could only end in the request to choose a copy.
  return choiceDialog<FlagReason>({
    title: t("placeEdits.flagTitle"),
    lead: `${t("placeEdits.whatWrongWith", { name })} ${goesTo}`,
    question: t("placeEdits.whatWrong"),
    reasons: FLAG_REASONS.filter((reason) => reason !== "duplicate" || near.length > 0).map((reason) => [
      reason,
      t(REASON_WORDS[reason]),
    ]),
    note: { maxLength: PLACE_LIMITS.noteLength, words: t("places.whatYouFound") },
    words: {
      ...{ cancel: t("placeEdits.cancel"), send: t("placeEdits.send") },
      ...{ sent: t("placeEdits.sentThanks"), done: t("placeEdits.done") },
    },
    // The note is checked first, so nobody picks a copy for a report that its text would stop
    // anyway. Each failure is thrown as an Error whose message is already in the user's language.
    send: async (reason, note) => {
      if (breaksTextRule(note)) throw new Error(t("places.textRule"));
      // Opens a second dialog and waits for it. For the other reasons the report goes with
      // duplicate null.
      const duplicate = reason === "duplicate" ? await chooseDuplicateOf(near) : null;
      if (reason === "duplicate" && duplicate === null) throw new Error(t("placeEdits.chooseCopy"));
      // The catch hangs on this call alone, so only a failed report gets the "not sent" words, and
      // the two errors above keep their own.
      await reportWrongPlace({ place: id, reason, note: note.trim(), duplicate }).catch((error) => {
        throw new Error(t("places.notSentWhy", { why: error instanceof Error ? error.message : "" }));
      });
      return undefined;
    },
  });
}

/** Null: none was chosen. */
function chooseDuplicateOf(near: readonly ShownPlace[]): Promise<string | null> {
  // The promise settles in one place, the closed callback, with whatever was chosen by then. A
  // dialog that is closed without a choice therefore answers null and does not leave the sender
  // waiting.
  let chosen: string | null = null;
  return new Promise((resolve) => {
    // The choice is stored before the dialog closes, because closed reads it and may run within
    // close.
    const choose = (id: string | null) => () => {
      chosen = id;
      dialog.close();
    };
    const dialog = openDialog({
      title: () => t("placeEdits.copyOf"),
      closed: () => resolve(chosen),
      content: () => html`
        <ul class="qm-rows qm-dialog-list">
          ${near.map(
            ({ id, name, kind }) => html`<li>
              <button type="button" class="qm-row" @click=${choose(id)}>${name} · ${t(kindLabel(kind))}</button>
            </li>`,
          )}
        </ul>
        <div class="qm-actions">
          <button type="button" class="qm-button" @click=${choose(null)}>${t("placeEdits.cancel")}</button>
        </div>
      `,
    });
  });
}
