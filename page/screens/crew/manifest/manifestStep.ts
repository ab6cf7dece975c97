// The list of the crew: its people with their devices, what there is to tell about them, and the ways to all of them.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../../src/i18n/index.ts";
import { isUp } from "../../../model/crew/crewRoster.ts";
import { reachLine } from "../../../model/crew/reachLine.ts";
import { noticeLine } from "../panel/noticeLine.ts";
import type { PanelActions, StepMaker } from "../panel/panelState.ts";
import { OwnDevice, personBlock } from "./personBlock.ts";

/**
 * Begins the key of a notice about one device that is to reconnect; the id of the device follows.
 */
const RECONNECT = "reconnect:";

export const manifestStep: StepMaker = (panel) => {
  // Made once per step and not per draw, because it holds the open name field: a new one at each
  // draw would throw away what is being typed.
  const own = new OwnDevice(panel);
  return {
    template: () => {
      const { roster, host, people } = panel;
      // The own device counts among the ids, so one id means nobody else. Where the boat may have
      // another crew the line is left out, since it would be misleading.
      const isAlone = roster.ids.length === 1 && !host.hasOtherCrew(panel.view.crew?.vessel?.id ?? "");
      return html`
        ${outsideLine(panel)} ${noticeLine(panel)} ${pairedLine(panel)}
        <ul class="qm-rows qm-crew-people" aria-label=${t("crew.membersLabel")} data-least>
          ${repeat(
            people,
            ({ key }) => key,
            (group) => personBlock(panel, group, own),
          )}
        </ul>
        ${isAlone ? html`<p class="qm-line">${t("crew.alone")}</p>` : nothing}
        ${fedLine(panel)} ${footNote(panel)} ${host.sharingRow()}
      `;
    },
    // Built apart from the list, and from the same live panel.
    foot: () => foot(panel),
    // Takes back a reconnect notice once its device is heard: the key reconnect:b2 gives the id
    // b2, and if that link is up the notice is cleared under the same key. Notices with other keys
    // stay.
    changed: () => {
      const id = panel.notice?.key.startsWith(RECONNECT) ? panel.notice.key.slice(RECONNECT.length) : null;
      if (id !== null && isUp(panel.roster.link(id))) panel.setNotice(null, RECONNECT + id);
    },
  };
};

/** Who stayed in the crew of a boat that was sold hears nothing of those aboard, also once she was given back. */
function outsideLine(panel: PanelActions): unknown {
  // Without a boat the empty id is asked about.
  if (!panel.host.isSold(panel.view.crew?.vessel?.id ?? "")) return nothing;
  return html`<p class="qm-crew-notice">
    <span>
      ${t("crew.outside")}
      <button type="button" class="qm-link" @click=${() => panel.go("join-scan")}>${t("crew.joinByInvite")}</button>
    </span>
  </p>`;
}

/** The device just paired with: an inviter can take a stranger back at once. */
function pairedLine(panel: PanelActions): unknown {
  const { pairedId: id, roster, pairing } = panel;
  // The line goes when the device leaves the crew or is no longer heard, even while it is still
  // the one paired with.
  if (id === null || !roster.has(id) || !isUp(roster.link(id))) return nothing;
  // The person's name comes first. The name from the invite helps only the joining side, as the
  // inviter has none, and the name of the device is the last resort.
  const name = roster.person(id) || (pairing.isHost ? "" : pairing.hostName) || roster.named(id);
  const remove = () => {
    panel.send({ type: "crew.remove", id });
    panel.go("manifest", null);
  };
  return html`<p class="qm-crew-notice" role="status">
    <span>${name === "" ? t("crew.connected") : t("crew.connectedTo", { name })}</span>
    ${pairing.isHost ? html`<button type="button" class="qm-link" @click=${remove}>${t("crew.notThem")}</button>` : nothing}
  </p>`;
}

/** Whoever takes that device home ends the alarm here. */
function fedLine({ host }: PanelActions): unknown {
  const fed = host.fedAlarm();
  return fed ? html`<p class="qm-hint">${t(`crew.fed.${fed.alarm}`, { from: fed.from })}</p>` : nothing;
}

/**
 * Devices with another format come before the line on reach, so the two do not show together. The
 * paragraph stays in the page, hidden while empty, because screen readers announce a change in a
 * status region more dependably than a region that has just been added.
 */
function footNote(panel: PanelActions): unknown {
  const { view, roster } = panel;
  const strangers = (view.crew?.otherFormats ?? []).map(({ from }) =>
    t("crew.otherFormat", { name: roster.named(from ?? "") || t("chart.crewDevice") }),
  );
  const words = strangers.length > 0 ? strangers.join(". ") : reachLine(view);
  return html`<p class="qm-crew-reach" role="status" ?hidden=${words === ""}>${words}</p>`;
}

function foot(panel: PanelActions): unknown {
  const { roster, view, host } = panel;
  const { messageCrew, call } = host.actions;
  const account = roster.account(roster.selfId);
  // The own device stands first in the ids and is skipped, as are further devices of the same
  // account. With a and b on one account and c on another, only c is left. When this device has no
  // account, every other device counts.
  const others = roster.ids.slice(1).filter((id) => account === null || roster.account(id) !== account);
  const isAnyHeard = others.some((id) => isUp(roster.link(id)));
  // The links are looked at again when the button is pressed, so a device lost or heard since the
  // last draw is treated as it is then.
  const callAll = () => call?.(roster.ids.slice(1).filter((id) => isUp(roster.link(id))));
  return html`
    ${
      view.problem === null
        ? html`<button type="button" class="qm-button primary" @click=${() => panel.invite()}>${t("crew.invite")}</button>`
        : html`<p class="qm-hint">${view.problem}</p>`
    }
    ${
      messageCrew && others.length > 0
        ? html`<button type="button" class="qm-button" @click=${messageCrew}>${t("crew.messageCrew")}</button>`
        : nothing
    }
    ${
      call && isAnyHeard
        ? html`<button type="button" class="qm-button" @click=${callAll}>${t("crew.callCrew")}</button>`
        : nothing
    }
  `;
}
