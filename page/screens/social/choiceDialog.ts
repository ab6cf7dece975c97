// A card that asks for one reason and a note, and sends them.
import { html, nothing } from "lit-html";
import { openDialog } from "../../elements/dialogs.ts";

/**
 * Asks for one reason and an optional note in a dialog, and resolves to whether they were sent.
 * The reason, the sending flag and the problem text live in the closure, and each change to them
 * is followed by a redraw. A failed send keeps the form open with its problem; a successful one
 * swaps the form for a closing page. The promise settles only when the dialog closes, not when the
 * send ends.
 */
export interface ChoiceDialog<Reason extends string> {
  readonly title: string;
  readonly lead: string;
  /** Names the group of reasons to a screen reader. */
  readonly question: string;
  readonly reasons: readonly (readonly [Reason, string])[];
  readonly note: { readonly maxLength: number; readonly words: string };
  /** Stands under the note. */
  readonly also?: () => unknown;
  readonly words: { readonly send: string; readonly cancel: string; readonly sent: string; readonly done: string };
  /** Fails with the words to show. Answers what to say beside the success, if anything. */
  readonly send: (reason: Reason, note: string) => Promise<string | undefined>;
}

/** Answers whether it was sent, however the card closes. */
export function choiceDialog<Reason extends string>(choice: ChoiceDialog<Reason>): Promise<boolean> {
  const { title, lead, question, reasons, note, also, words } = choice;
  let chosen: Reason | null = null;
  let isSending = false;
  let isSent = false;
  let problem = "";
  const send = async (event: SubmitEvent) => {
    event.preventDefault();
    // A form can be submitted without its button, by the Enter key for example, so the conditions
    // that disable the button are checked here too.
    if (chosen === null || isSending || !(event.target instanceof HTMLFormElement)) return;
    // The note isn't kept in a variable: it stays in the textarea, which the redraws leave alone,
    // and is read once at the moment of sending.
    const written = String(new FormData(event.target).get("note") ?? "");
    isSending = true;
    problem = "";
    dialog.view.draw();
    try {
      // After a success this text isn't an error but the extra remark of send, shown under the
      // words of the closing page. Undefined becomes "", which hides the line.
      problem = (await choice.send(chosen, written)) ?? "";
      isSent = true;
    } catch (error) {
      // isSent stays false here, so the form remains with its choice and note, and the user can
      // send again.
      problem = error instanceof Error ? error.message : String(error);
    }
    isSending = false;
    dialog.view.draw();
  };
  const choose = (reason: Reason) => () => {
    chosen = reason;
    dialog.view.draw();
  };
  const status = () => html`<p class="qm-status" role="status" data-error ?hidden=${problem === ""}>${problem}</p>`;
  const content = () =>
    isSent
      ? html`
          <p role="status">${words.sent}</p>
          ${status()}
          <div class="qm-actions">
            <button type="button" class="qm-button primary" @click=${() => dialog.close()}>${words.done}</button>
          </div>
        `
      : html`
          <p>${lead}</p>
          <form class="qm-settings" @submit=${send}>
            <div role="radiogroup" aria-label=${question}>
              ${reasons.map(
                ([reason, said]) => html`<label class="qm-check">
                  <input type="radio" name="reason" .checked=${reason === chosen} @change=${choose(reason)} />
                  ${said}
                </label>`,
              )}
            </div>
            <textarea
              class="qm-input"
              name="note"
              rows="2"
              maxlength=${note.maxLength}
              placeholder=${note.words}
              aria-label=${note.words}
            ></textarea>
            ${also?.() ?? nothing} ${status()}
            <div class="qm-actions">
              <button type="button" class="qm-button" @click=${() => dialog.close()}>${words.cancel}</button>
              <button class="qm-button primary" ?disabled=${chosen === null || isSending}>${words.send}</button>
            </div>
          </form>
        `;
  // Declared ahead of its value because the handlers above refer to it; they run only on user
  // events, after openDialog has returned.
  let dialog: ReturnType<typeof openDialog>;
  return new Promise((resolve) => {
    dialog = openDialog({ title, content, closed: () => resolve(isSent) });
  });
}
