// Answers a change that somebody suggested for a place of the user's.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import { openDialog } from "../../elements/dialogs.ts";
import type { Outcome } from "../../model/outcome.ts";
import { sendSuggestionAnswer } from "../../model/places/placeCalls.ts";

/** Null: the user thought better of it. */
function askDeclineReason(by: string | null): Promise<string | null> {
  // Made once, outside `content`, so that drawing the dialog again keeps what was typed.
  const field = document.createElement("textarea");
  Object.assign(field, { className: "qm-input", rows: 2, maxLength: PLACE_LIMITS.noteLength });
  // Stays null unless the decline button is pressed. An empty string is an answer too: declined
  // without a reason.
  let answer: string | null = null;
  return new Promise((resolve) => {
    const decline = () => {
      // Set before the dialog closes, since `closed` resolves with whatever `answer` holds by
      // then.
      answer = field.value.trim();
      dialog.close();
    };
    const dialog = openDialog({
      title: () => t("placeEdits.declineTitle"),
      // The one place that resolves, so cancelling and declining both end the wait here.
      closed: () => resolve(answer),
      content: () => {
        field.placeholder = t("placeEdits.whyOptional");
        field.setAttribute("aria-label", t("placeEdits.whyOptional"));
        // Tells the user beforehand that the one who suggested it will see the reason, by name
        // where it is known.
        return html`
          <p>${by ? t("placeEdits.declineSees", { name: by }) : t("placeEdits.declineSeesSailor")}</p>
          ${field}
          <div class="qm-actions">
            <button type="button" class="qm-button" @click=${() => dialog.close()}>${t("placeEdits.cancel")}</button>
            <button type="button" class="qm-button primary" @click=${decline}>${t("placeEdits.decline")}</button>
          </div>
        `;
      },
    });
  });
}

/** `by`: who suggested it. A refusal without words was the user's own. */
export async function answerSuggestion(id: string, accept: boolean, by: string | null): Promise<Outcome> {
  // Accepting asks nothing and sends an empty reason; declining waits for the dialog first.
  const reason = accept ? "" : await askDeclineReason(by);
  // Compared with null, not for being empty: a decline without a reason must still be sent.
  if (reason === null) return { ok: false, message: "" };
  try {
    await sendSuggestionAnswer(id, accept, reason);
    return { ok: true, message: t(accept ? "placeEdits.state.accepted" : "placeEdits.state.declined") };
  } catch (error) {
    // Errors become an outcome with words, so the caller need not catch what sending throws.
    return { ok: false, message: t("places.notSentWhy", { why: error instanceof Error ? error.message : "" }) };
  }
}
