// Whether this phone sends its logs to the product's service while nobody uses it: the switch of those who develop it.
import type { PageCommand } from "../../../src/watch/pageCommand.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { serviceUrl } from "../../backend/buildSettings.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";

/** Holds the account whose logs they are. */
const KEY = "quillomarn:send-logs";

export interface LogSendingHost {
  readonly texts: Pick<DeviceTexts, "getItem" | "setItem" | "removeItem">;
  readonly account: () => string | null;
  readonly command: (command: PageCommand) => void;
}

export class LogSending {
  readonly changed = new Listeners<void>();
  private readonly host: LogSendingHost;

  constructor(host: LogSendingHost) {
    this.host = host;
  }

  /** Another account on this phone has to say so itself. */
  get isOn(): boolean {
    const account = this.host.account();
    return account !== null && this.host.texts.getItem(KEY) === account;
  }

  set(on: boolean): void {
    const { texts, account, command } = this.host;
    const owner = account() ?? "";
    if (on) texts.setItem(KEY, owner);
    else texts.removeItem(KEY);
    command({ type: "log-upload.policy", on, owner, url: serviceUrl("logs"), tapes: on });
    this.changed.tell();
  }
}
