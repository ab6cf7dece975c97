// The switch of this device's anchor alarm: on at once, off at the second press.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { steadyPress } from "../../elements/seenPress.ts";
import { ConfirmPress } from "./confirmPress.ts";

/**
 * Keeps only the question whether to switch off. Whether the alarm is on comes in with each row
 * call, so the caller must draw again after `set` and after `changed`.
 */
export class AlarmSwitch {
  private readonly set: (on: boolean) => void;
  private readonly switchingOff: ConfirmPress;

  /** `changed` draws the switch. */
  constructor(set: (on: boolean) => void, changed: () => void) {
    this.set = set;
    this.switchingOff = new ConfirmPress(changed);
  }

  row(isOn: boolean): unknown {
    const { set, switchingOff } = this;
    const { isAsking } = switchingOff;
    // The same button carries both wordings: the first press turns its label into the question,
    // and the second one switches off.
    const off = t(isAsking ? "anchorConsole.confirm" : "anchorConsole.alarmOff");
    const switchOn = () => {
      // Withdraws an open question first, so that pressing On while asked leaves no half-made
      // switch-off behind.
      switchingOff.ask(false);
      set(true);
    };
    // Off reacts only while the alarm is on, so pressing it when already off neither asks nor
    // calls `set`.
    return html`<div class="qm-alarm-row">
      <span>${t("anchorConsole.alarmCaption")}</span>
      <div class="qm-segments" role="group" aria-label=${t("anchorConsole.anchorAlarm")}>
        <button type="button" class="qm-segment" aria-pressed=${isOn} @click=${switchOn}>${t("anchorConsole.alarmOn")}</button>
        <button
          type="button"
          class=${isAsking ? "qm-segment confirm" : "qm-segment"}
          aria-pressed=${!isOn}
          title=${isAsking ? t("anchorConsole.offConfirmTip") : ""}
          ${steadyPress(off, () => isOn && switchingOff.press(() => set(false)))}
        >${off}</button>
      </div>
      <p class="qm-hint" role="status" ?hidden=${isOn}>${t("anchorConsole.alarmOffNote")}</p>
    </div>`;
  }
}
