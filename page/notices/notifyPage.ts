// The menu's page of notifications: whether this device is notified, and of what the account is.

import { html, nothing, type TemplateResult } from "lit-html";
import { t, wordsOf } from "../../src/i18n/index.ts";
import { Listeners } from "../../storage/listeners.ts";
import { StatusLine } from "../elements/statusLine.ts";
import {
  PUSH_SWITCHES,
  type PushPrefs,
  type PushRegistration,
  type PushSwitch,
} from "../model/notices/pushRegistration.ts";
import type { MenuPage } from "../screens/settings/menuPages.ts";
import { checkRow } from "../screens/settings/settingRows.ts";
import type { DeviceNotices, DeviceNotifyState } from "./deviceNotices.ts";

/**
 * What the page says for each state of this device: `short` is the summary in the menu, `words`
 * the sentence on the page itself. The `satisfies` demands a row for each `DeviceNotifyState`, so
 * a new state does not compile until it has its words. In the summary "while-open" reads like "on"
 * and "unsupported" like "off"; only the page tells them apart.
 */
const STATES = {
  "signed-out": { short: "account.signIn", words: "account.error.signInFirst" },
  on: { short: "social.page.you.notifyOn", words: "menu.notify.state.on" },
  "while-open": { short: "social.page.you.notifyOn", words: "menu.notify.state.whileOpen" },
  off: { short: "social.page.you.notifyOff", words: "menu.notify.state.off" },
  denied: { short: "social.page.you.notifyBlocked", words: "menu.notify.state.denied" },
  unsupported: { short: "social.page.you.notifyOff", words: "menu.notify.state.unsupported" },
} as const satisfies Readonly<Record<DeviceNotifyState, { short: string; words: string }>>;

export class NotifyPage {
  private readonly device: DeviceNotices;
  private readonly push: PushRegistration;
  /**
   * The status line draws nothing itself: its callback tells `changed`, which the menu page
   * follows. `changed` is initialised further down, so the callback must not run during
   * construction.
   */
  private readonly status = new StatusLine(() => this.changed.tell());
  /** Shown over what the account has until the backend has answered. */
  private sending: Partial<PushPrefs> = {};
  /** One after the other: the last press of a switch is the one that stands. */
  private sent: Promise<void> = Promise.resolve();
  /**
   * While the account's switches are unknown, this tells "still reading" from "could not be read",
   * which offers a retry.
   */
  private isReading = false;
  private readonly changed = new Listeners<void>();

  constructor(device: DeviceNotices, push: PushRegistration) {
    this.device = device;
    this.push = push;
  }

  get menuPage(): MenuPage {
    return {
      ...{ name: "notifications", icon: "bell", titleKey: "social.page.you.notify" },
      summary: () => wordsOf(STATES[this.device.state].short),
      template: () => this.template(),
      follows: [(changed) => this.device.onChange(changed), (changed) => this.changed.add(changed)],
      // Neither call is awaited: the page shows at once what is known and draws again as each
      // answer comes.
      opened: () => {
        void this.device.refresh();
        void this.read();
      },
      left: () => this.status.clear(),
    };
  }

  private template(): TemplateResult {
    const { state } = this.device;
    return html`
      <p role="status">${wordsOf(STATES[state].words)}</p>
      ${this.deviceButton(state)}
      <p class="qm-hint">${t("menu.notify.alarmsStay")}</p>
      ${state === "signed-out" ? nothing : this.switches()} ${this.status.line()}
    `;
  }

  /**
   * At most one button, by state. Signed out or unsupported there is none, and a denied permission
   * gets one only where the device can open its own settings.
   */
  private deviceButton(state: DeviceNotifyState): unknown {
    const button = (words: string, press: () => Promise<unknown>) => html`<div class="qm-actions">
      <button type="button" class="qm-button" @click=${press}>${words}</button>
    </div>`;
    const { openSettings } = this.device;
    if (state === "off") return button(t("menu.notify.turnOn"), () => this.device.turn(true));
    if (state === "on" || state === "while-open")
      return button(t("menu.notify.turnOff"), () => this.device.turn(false));
    return state === "denied" && openSettings ? button(t("menu.notify.openSettings"), openSettings) : nothing;
  }

  /**
   * Until `push.known` is there, this is a line of text instead of switches, so no switch ever
   * shows a guessed position.
   */
  private switches(): unknown {
    const { known } = this.push;
    if (!known) {
      if (this.isReading) return html`<p class="qm-line" role="status">${t("menu.notify.reading")}</p>`;
      return html`<p class="qm-line" role="status">
        ${t("menu.notify.notRead")}
        <button type="button" class="qm-link" @click=${() => this.read()}>${t("social.page.retry")}</button>
      </p>`;
    }
    // Presses still under way lie over the known values: a switch known as off with `true` in
    // `sending` is drawn as on.
    const shown = { ...known, ...this.sending };
    return html`<fieldset class="qm-setting-group">
      <legend>${t("menu.notify.of")}</legend>
      ${PUSH_SWITCHES.map((name) => checkRow(t(`menu.notify.of.${name}`), shown[name], (on) => this.set(name, on)))}
    </fieldset>`;
  }

  /**
   * Tells twice, for the start and for the end. The result is not taken from the call but read
   * from `push.known` at the next drawing.
   */
  private async read(): Promise<void> {
    this.isReading = true;
    this.changed.tell();
    await this.push.readPrefs();
    this.isReading = false;
    this.changed.tell();
  }

  private set(name: PushSwitch, on: boolean): void {
    const wish = { [name]: on };
    this.sending = { ...this.sending, ...wish };
    this.status.clear();
    // Each call begins only after the one before has finished, so the backend gets the presses in
    // the order they were made.
    this.sent = this.sent.then(async () => {
      const kept = await this.push.setPrefs(wish);
      // It was pressed again meanwhile.
      if (this.sending[name] !== on) return;
      // Takes out this switch alone, as others may still wait for their answers. Pressed on and
      // then off, the first answer finds `false` where it sent `true` and leaves the entry; the
      // second removes it.
      const { [name]: _, ...others } = this.sending;
      this.sending = others;
      // With its entry gone the switch shows `push.known` again, so after a failure it falls back
      // to what the account really has.
      if (kept) this.changed.tell();
      else this.status.fail(t("account.failed"));
    });
  }
}
