// A small card over the Crew task that follows the crew while it is open.
import { html } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { type Dialog, openDialog } from "../../../elements/dialogs.ts";
import type { PanelActions } from "../panel/panelState.ts";

let open: Dialog | null = null;

/** One at a time, until the device that it is about has left the crew. `content` gets how to close it. */
export function openCrewSheet(
  panel: PanelActions,
  device: string,
  title: string,
  content: (close: () => void) => unknown,
): Dialog {
  open?.close();
  let release = () => {};
  const close = () => dialog.close();
  const dialog = openDialog({
    title,
    className: "qm-crew-sheet",
    content: () => content(close),
    closed: () => {
      release();
      if (open === dialog) open = null;
    },
  });
  open = dialog;
  release = panel.host.source.subscribe(() => {
    if (panel.roster.has(device)) dialog.view.draw();
    else close();
  });
  return dialog;
}

export const doneButton = (close: () => void): unknown => html`<div class="qm-actions">
  <button type="button" class="qm-button primary" data-focus @click=${close}>${t("crew.done")}</button>
</div>`;
