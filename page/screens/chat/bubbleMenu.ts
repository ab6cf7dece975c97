// What can be done about a message of somebody else.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { parseBody } from "../../../src/watch/chat/chatBody.ts";
import { openDialog } from "../../elements/dialogs.ts";
import type { KeptMessage } from "../../model/chat/chatDb.ts";
import { blockPersonDialog, reportContent } from "../social/reportContent.ts";

/**
 * Offers the sender's profile, a report of the message and blocking the sender. `sharedBoat` is
 * only handed on to the dialog for blocking.
 */
export function choiceMenu(
  { id, sender, body }: KeptMessage,
  name: string,
  openPerson: (id: string, name: string) => void,
  sharedBoat: string | null,
): void {
  // All the choices need a person's id, so without a sender no menu opens.
  if (sender === null) return;
  const person = { userId: sender, name };
  // `photo` is true as soon as the message body holds at least one file.
  const report = () =>
    reportContent("message", id, t("messages.thisMessage"), { person, photo: parseBody(body).files.length > 0 });
  const choices: readonly (readonly [string, () => unknown])[] = [
    [t("messages.profileOf", { name }), () => openPerson(sender, name)],
    [t("messages.reportMessage"), report],
    [t("messages.blockName", { name }), () => blockPersonDialog(sender, name, sharedBoat)],
  ];
  // Closes this menu before the choice runs, so a dialog it opens does not lie over this one.
  // `dialog` is assigned below, but read only on a click.
  const choose = (run: () => unknown) => () => {
    dialog.close();
    run();
  };
  const content = () =>
    html`${choices.map(
      ([words, run]) => html`<button type="button" class="qm-button" @click=${choose(run)}>${words}</button>`,
    )}`;
  const dialog = openDialog({ title: name, content });
}
