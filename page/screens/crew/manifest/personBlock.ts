// One person of the crew with the ways to reach them and their devices.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../../src/i18n/index.ts";
import { icon } from "../../../elements/icon.ts";
import { personRow } from "../../../elements/photos/personRow.ts";
import type { CrewGroup } from "../../../model/crew/crewGroups.ts";
import { isUp } from "../../../model/crew/crewRoster.ts";
import type { PanelActions } from "../panel/panelState.ts";
import { contactChips } from "../sheets/contactChips.ts";
import { showNameSheet } from "../sheets/nameSheet.ts";
import { showSharing } from "../sheets/sharingSheet.ts";
import { deviceNameInput } from "./deviceNameInput.ts";
import { memberRow } from "./memberRow.ts";

/** This device's own row, in which its name can be edited. */
export class OwnDevice {
  private readonly panel: PanelActions;
  /**
   * Null while the name stands as a button. While it is edited, this draws the field, and it is
   * kept from draw to draw because the field's state lives in it.
   */
  private editor: (() => unknown) | null = null;

  constructor(panel: PanelActions) {
    this.panel = panel;
  }

  /**
   * Shows either the name or the open field, whichever `editor` says at this draw. Leaving the
   * crew stays possible in both cases.
   */
  row(): unknown {
    const { panel, editor } = this;
    const { self } = panel.view;
    const name = panel.roster.device(self.id);
    const edit = () => this.edit();
    return html`<li class="qm-row qm-crew-device">
      <span class="qm-crew-place">
        ${
          editor
            ? editor()
            : html`<button
                type="button"
                class="qm-crew-name"
                ?data-unnamed=${self.label.trim() === ""}
                aria-label=${t("crew.deviceNameEditLabel", { name })}
                @click=${edit}
              >
                ${name} ${icon("pencil")}
              </button>`
        }
        <span class="qm-hint">${t("core.source.self")}</span>
      </span>
      <button type="button" class="qm-button" @click=${() => void panel.disembark()}>${t("crew.disembark")}</button>
    </li>`;
  }

  /**
   * Opens the field and draws at once. The text comes back through the callback, which also gets
   * null when nothing is to change.
   */
  private edit(): void {
    const { panel } = this;
    const { label, kind } = panel.view.self;
    // The label is trimmed because the field compares the trimmed text with it: with the label
    // Deck, typing Deck and a space sends nothing. An emptied field does send the empty text, as
    // that differs from Deck.
    this.editor = deviceNameInput(label.trim(), kind, (name) => {
      // Cleared before the draw, which then puts the name back. If taking the field out of the
      // page makes it lose the focus, its own check for being open stops a second answer.
      this.editor = null;
      if (name !== null) panel.send({ type: "crew.device-name", name });
      panel.draw();
    });
    panel.draw();
  }
}

/**
 * Puts the person on top, then the ways to reach them or, for the own person, the ways to edit,
 * then a row for each of their devices.
 */
export function personBlock(panel: PanelActions, group: CrewGroup, own: OwnDevice): unknown {
  const { roster, host } = panel;
  const { account, devices } = group;
  // The first device speaks for the person where the group itself has no name, and for the
  // contacts too.
  const first = devices[0] ?? "";
  const isOwn = devices.includes(roster.selfId);
  const name = group.name || roster.person(first) || t("crewCore.name.sailor");
  // A spread of false adds no property. So a person without an account gets the note that they are
  // not signed in, and only somebody else with an account can be opened.
  return html`<li class="qm-crew-person">
    ${personRow({
      name,
      photo: account === null ? null : host.face(account).photo,
      isCaptain: roster.captain !== null && devices.includes(roster.captain),
      ...(account === null && { sub: t("crew.notSignedIn") }),
      ...(account !== null && !isOwn && { open: () => host.openPerson(account, name) }),
    })}
    ${isOwn ? youLine(panel) : reachChips(panel, group, name)}
    <ul class="qm-rows">
      ${repeat(
        devices,
        (id) => id,
        (id) => (id === roster.selfId ? own.row() : memberRow(panel, id)),
      )}
    </ul>
  </li>`;
}

/**
 * The name can be edited here only while this device has no account name. A blank name shows the
 * invitation to add one, in the button and in its label.
 */
function youLine(panel: PanelActions): unknown {
  const name = panel.view.self.name.trim();
  const editName = () => showNameSheet(panel);
  return html`<p class="qm-crew-you">
    <span>${t("crew.you")}</span>
    ${
      panel.host.accountName() === null
        ? html`<button
            type="button"
            class="qm-link"
            aria-label=${name === "" ? t("crew.addYourName") : t("crew.yourNameEditLabel", { name })}
            @click=${editName}
          >
            ${name || t("crew.addYourName")}
          </button>`
        : nothing
    }
    <button type="button" class="qm-link" @click=${() => showSharing(panel)}>${t("crew.sharing")}</button>
  </p>`;
}

function reachChips(panel: PanelActions, { account, devices }: CrewGroup, name: string): unknown {
  const { roster, host } = panel;
  const { call, messagePerson } = host.actions;
  // Only devices that are heard are rung, and without one the call is not offered at all.
  const reachable = devices.filter((id) => isUp(roster.link(id)));
  // Three sources in a fixed order: a call needs a device that is heard, a message needs an
  // account, and the contacts come from the first device. Each may give nothing.
  const chips = [
    ...(call && reachable.length > 0
      ? [
          html`<button
            type="button"
            class="qm-button qm-chip"
            aria-label=${t("crew.callOnQuillomarn", { name })}
            @click=${() => call(reachable)}
          >
            ${icon("phone")} ${t("crew.quillomarnCall")}
          </button>`,
        ]
      : []),
    ...(messagePerson && account !== null
      ? [
          html`<button
            type="button"
            class="qm-button qm-chip"
            aria-label=${t("crew.messagePerson", { name })}
            @click=${() => messagePerson(account, name)}
          >
            ${t("crew.message")}
          </button>`,
        ]
      : []),
    ...contactChips(roster.contacts(devices[0] ?? ""), name),
  ];
  // With no chips the box is left out too, so that no empty one takes up room.
  return chips.length > 0 ? html`<div class="qm-chips">${chips}</div>` : nothing;
}
