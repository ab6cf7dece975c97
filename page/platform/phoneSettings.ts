// Lines that lead to the phone's own settings where those hold alarms and calls back.
import { html } from "lit-html";
import { type MessageKey, t } from "../../src/i18n/index.ts";
import { isRecord } from "../../src/json.ts";
import type { NativeHost } from "./nativeHost.ts";

const LINES = {
  /** Alarms and calls cannot light a locked screen. */
  fullScreen: "native.fullScreenOff",
  /** Do Not Disturb silences the crew's calls. */
  quietCalls: "native.quietCalls",
} as const satisfies Record<string, MessageKey>;

type Setting = keyof typeof LINES;

const SETTINGS = Object.keys(LINES) as readonly Setting[];

export class PhoneSettings {
  private readonly host: NativeHost;
  private readonly changed: () => void;
  private blocking: readonly Setting[] = [];

  /** `changed` draws the screen that holds the lines. */
  constructor(host: NativeHost, changed: () => void) {
    this.host = host;
    this.changed = changed;
    // The user comes back from the phone's settings.
    document.addEventListener("visibilitychange", () => {
      if (document.visibilityState === "visible") this.read();
    });
    this.read();
  }

  /** Nothing while no setting holds anything back. */
  lines(): unknown {
    return this.blocking.map(
      (setting) =>
        html`<button type="button" class="qm-link" title=${t("native.openSettings")} @click=${() => this.open(setting)}>
          ${t(LINES[setting])}
        </button>`,
    );
  }

  private async read(): Promise<void> {
    // A phone that cannot tell shows no line: there would be nothing behind it.
    const held = await this.host.call("settings.blocking").catch(() => undefined);
    this.blocking = SETTINGS.filter((setting) => isRecord(held) && held[setting] === true);
    this.changed();
  }

  private open(setting: Setting): void {
    this.host.call("settings.open", { setting }).catch((error) => console.warn("phone settings:", error));
  }
}
