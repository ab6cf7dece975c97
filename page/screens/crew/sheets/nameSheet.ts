// Asks the person's name, which the crew sees beside their devices.
import { html } from "lit-html";
import { createRef, ref } from "lit-html/directives/ref.js";
import { t } from "../../../../src/i18n/index.ts";
import { type Dialog, openDialog } from "../../../elements/dialogs.ts";
import { NAME_MAX } from "../manifest/deviceNameInput.ts";
import type { PanelActions } from "../panel/panelState.ts";

/**
 * Asks for a name in a single dialog, sends one command when that closes, and then runs what was
 * waiting for the answer. This variable holds the open dialog with its waiting `next`, so a second
 * call changes what follows without opening another.
 */
let open: { readonly dialog: Dialog; next: () => void } | null = null;

/** `next` runs whatever the answer. Opened a second time, only the last one does. */
export function showNameSheet(panel: PanelActions, next: () => void = () => {}): void {
  if (open) {
    open.next = next;
    return;
  }
  const isSignedIn = panel.host.accountName() !== null;
  const field = createRef<HTMLInputElement>();
  // Stays empty unless the form is saved, which is how `closed` tells the two ways out apart. A
  // name of spaces alone is trimmed to nothing and counts as skipped.
  let name = "";
  const save = () => {
    name = field.value?.value.trim() ?? "";
    dialog.close();
  };
  const submit = (event: Event) => {
    event.preventDefault();
    save();
  };
  const dialog = openDialog({
    title: () => t(isSignedIn ? "crew.yourName" : "crew.yourNameOnDevice"),
    content: () => html`<form class="qm-crew-form" @submit=${submit}>
      <p>${t(isSignedIn ? "crew.nameLeadAccount" : "crew.nameLead")}</p>
      <input
        class="qm-input"
        data-focus
        maxlength=${NAME_MAX}
        autocomplete="name"
        .defaultValue=${panel.view.self.name}
        placeholder=${t("crew.yourName")}
        aria-label=${t("crew.yourName")}
        ${ref(field)}
      />
      <div class="qm-actions">
        <button type="button" class="qm-button" @click=${() => dialog.close()}>${t("crew.skip")}</button>
        <button class="qm-button primary">${t("crew.save")}</button>
      </div>
    </form>`,
    closed: () => {
      // Read from `open` and not from the parameter, which a later call may have replaced. `open`
      // is cleared before `next` runs, so `next` may show the sheet again.
      const { next } = open ?? {};
      open = null;
      panel.send(name === "" ? { type: "crew.name-asked" } : { type: "crew.person-name", name });
      panel.draw();
      next?.();
    },
  });
  open = { dialog, next };
  // Selects the name that is filled in, so typing replaces it.
  field.value?.select();
}

/** Goes on at once, unless the person's name was never asked for. */
export function withNamePrompt(panel: PanelActions, next: () => void): void {
  const { name, nameAsked } = panel.view.self;
  if (name.trim() !== "" || nameAsked || panel.host.accountName() !== null) next();
  else showNameSheet(panel, next);
}
