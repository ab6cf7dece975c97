// What this device shares with its crew: the person's contact details, its camera and its position.
import { html, nothing } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import type { PanelActions } from "../panel/panelState.ts";
import { doneButton, openCrewSheet } from "./crewSheet.ts";

/**
 * Opens a crew sheet for the device's own roster id and fills it with a way to the contact
 * details, a camera switch and a position switch. Both switches take their state from panel.view
 * at the time of drawing. A change goes out of here by two ways: the camera through the host's
 * setCameraShared, the position as a crew.track-share message to the panel.
 */
export function showSharing(panel: PanelActions): void {
  openCrewSheet(panel, panel.roster.selfId, t("crew.sharing"), (close) => {
    // The sheet is closed before the contacts are opened, so they do not open with it still there.
    const openContacts = () => {
      close();
      panel.host.openContacts();
    };
    return html`
      <div>
        <button type="button" class="qm-link" @click=${openContacts}>${t("crew.yourContactDetails")}</button>
        <p class="qm-hint">
          ${t(panel.host.accountName() === null ? "crew.contacts.signedOut" : "crew.contacts.signedIn")}
        </p>
      </div>
      ${cameraShare(panel)} ${trackShare(panel)} ${doneButton(close)}
    `;
  });
}

function cameraShare(panel: PanelActions): unknown {
  const { camera } = panel.view.self;
  const { setCameraShared } = panel.host.actions;
  // Nothing on this page can share a camera.
  if (!setCameraShared) return nothing;
  const change = ({ target }: Event) => {
    if (target instanceof HTMLInputElement) setCameraShared(target.checked);
  };
  // The order decides which words win: while the camera is waiting, an earlier problem is not
  // told. With waiting false and the problem "open-app" the note is "paused"; no problem, or one
  // not named here, gives "streams". The note is drawn only where the camera is on or has a
  // problem.
  const note = camera.waiting
    ? "looking"
    : camera.problem === "no-camera"
      ? "none"
      : camera.problem === "open-app"
        ? "paused"
        : "streams";
  return html`<div>
    <label class="qm-check">
      <input type="checkbox" .checked=${camera.on} ?disabled=${camera.waiting} @change=${change} />
      ${t("crew.shareCamera")}
    </label>
    ${camera.on || camera.problem ? html`<p class="qm-hint">${t(`crew.camera.${note}`)}</p>` : nothing}
    ${panel.host.inService ? html`<p class="qm-hint">${t("crew.cameraRestartNote")}</p>` : nothing}
  </div>`;
}

function trackShare(panel: PanelActions): unknown {
  const { self, crew } = panel.view;
  // A missing crew, a missing vessel and a name of blanks end in the same words, since || also
  // replaces the empty string that trim() leaves.
  const boat = crew?.vessel?.name.trim() || t("sharing.boat.unnamed");
  const change = ({ target }: Event) => {
    if (target instanceof HTMLInputElement) panel.send({ type: "crew.track-share", on: target.checked });
  };
  return html`<div>
    <label class="qm-check">
      <input type="checkbox" .checked=${self.trackShare} @change=${change} />
      ${t("crew.trackShare", { boat })}
    </label>
    <p class="qm-hint">${t("crew.trackShareNote", { boat })}</p>
  </div>`;
}
