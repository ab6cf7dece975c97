// The phone's own settings where those hold alarms and calls back, or the watch after a restart.
import { html } from "lit-html";
import { type MessageKey, t } from "../../src/i18n/index.ts";
import { isRecord } from "../../src/json.ts";
import { Listeners } from "../../storage/listeners.ts";
import { type NativeHost, nativeHost } from "./nativeHost.ts";

const LINES = {
  /** Alarms and calls cannot light a locked screen. */
  fullScreen: "native.fullScreenOff",
  /** Do Not Disturb silences the crew's calls. */
  quietCalls: "native.quietCalls",
} as const satisfies Record<string, MessageKey>;

/** The last: the location is allowed only while the application is open. */
const SETTINGS = ["fullScreen", "quietCalls", "restartLocation"] as const;
type Setting = (typeof SETTINGS)[number];

export class PhoneSettings {
  readonly changed = new Listeners<void>();
  private readonly host: Pick<NativeHost, "call">;
  private blocking: readonly Setting[] = [];

  constructor(host: Pick<NativeHost, "call">) {
    this.host = host;
    // The user comes back from the phone's settings.
    document.addEventListener("visibilitychange", () => {
      if (document.visibilityState === "visible") void this.read();
    });
    void this.read();
  }

  isBlocking(setting: Setting): boolean {
    return this.blocking.includes(setting);
  }

  /** Nothing while no setting holds an alarm or a call back. */
  lines(): unknown {
    return (Object.keys(LINES) as (keyof typeof LINES)[])
      .filter((setting) => this.isBlocking(setting))
      .map(
        (setting) =>
          html`<button type="button" class="qm-link" title=${t("native.openSettings")} @click=${() => this.open(setting)}>
            ${t(LINES[setting])}
          </button>`,
      );
  }

  /** What the user allowed there is read when the page shows again; some phones ask in a window over it. */
  async open(setting: Setting): Promise<void> {
    await this.host.call("settings.open", { setting }).catch((error) => console.warn("phone settings:", error));
    await this.read();
  }

  private async read(): Promise<void> {
    // A phone that cannot tell shows no line: there would be nothing behind it.
    const held = await this.host.call("settings.blocking").catch(() => undefined);
    this.blocking = SETTINGS.filter((setting) => isRecord(held) && held[setting] === true);
    this.changed.tell();
  }
}

/** Nothing in a browser and on a desktop. */
export const phoneSettings = nativeHost && new PhoneSettings(nativeHost);
