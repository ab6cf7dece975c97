// Whether this device notifies its user: by pushes where it takes any, else by the page or the desktop's own process.
import { Listeners, type Release } from "../../storage/listeners.ts";
import type { PushRegistration, PushState } from "../model/notices/pushRegistration.ts";
import type { NotifyQuestion } from "./notifyQuestion.ts";

/** "while-open": no pushes reach this device, so it notifies as long as the application runs. */
export type DeviceNotifyState = PushState | "while-open";

export interface DeviceNoticesOptions {
  readonly push: PushRegistration;
  readonly question: NotifyQuestion;
  /** Asks for the page's own permission; nothing when there is nothing to ask. */
  readonly asker: () => (() => Promise<void>) | null;
  /** The page's own permission, which the desktop's process does not need. */
  readonly permission: () => NotificationPermission | "unsupported";
  readonly openSettings?: (() => Promise<unknown>) | undefined;
}

export class DeviceNotices {
  private readonly options: DeviceNoticesOptions;
  private readonly listeners = new Listeners<void>();
  private current: DeviceNotifyState = "signed-out";
  readonly openSettings: (() => Promise<unknown>) | undefined;

  constructor(options: DeviceNoticesOptions) {
    this.options = options;
    this.openSettings = options.openSettings;
    options.question.onChange(() => void this.refresh());
  }

  /** As it was when last looked at. */
  get state(): DeviceNotifyState {
    return this.current;
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** The user may have changed the permission in the device's settings. */
  async refresh(): Promise<void> {
    const { push } = this.options;
    const pushed = await push.state();
    const state = pushed === "unsupported" ? this.withoutPushes() : pushed;
    if (state === this.current) return;
    this.current = state;
    this.listeners.tell();
  }

  async turn(on: boolean): Promise<void> {
    const { push, asker, question } = this.options;
    // First: browsers ask only right after a press.
    if (on && (await push.state()) === "unsupported") await asker()?.();
    await (on ? push.enable() : push.disable());
    await question.check();
    await this.refresh();
  }

  private withoutPushes(): DeviceNotifyState {
    const { push, permission } = this.options;
    if (!push.hasAccount) return "signed-out";
    const allowed = permission();
    if (allowed === "denied" || allowed === "unsupported") return allowed;
    return allowed === "granted" && !push.isTurnedOff ? "while-open" : "off";
  }
}
