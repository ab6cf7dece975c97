// Registers this device with the account for pushed notices, and keeps the account's notification switches.
import { recordOf } from "../../../src/json.ts";
import type { NotifyCommand } from "../../../src/watch/pageCommand.ts";
import type { BackendAnswer } from "../../backend/backendClient.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";
import { noticeTitles } from "./noticeTitles.ts";
import type { PushDevice, PushPermission } from "./pushDevice.ts";

/** The backend's column for each switch. */
const COLUMNS = {
  messages: "messages",
  crew: "crew",
  comments: "comments",
  flotillas: "flotillas",
  requests: "requests",
  places: "places",
  postsNearby: "posts_nearby",
  nearYou: "near_you",
} as const;

export type PushSwitch = keyof typeof COLUMNS;
export type PushPrefs = Readonly<Record<PushSwitch, boolean>>;
export type PushState = "unsupported" | "signed-out" | "denied" | "on" | "off";

export const PUSH_SWITCHES = Object.keys(COLUMNS) as readonly PushSwitch[];

const DEVICE_KEY = "quillomarn:push-device";
/** Each holds the account that it is true of. */
const REGISTERED_KEY = "quillomarn:push-registered";
const TURNED_OFF_KEY = "quillomarn:push-off";

/** Signing out does not wait longer for the backend, nor for a registration that is under way. */
export const LEAVE_MS = 5000;

export interface PushRegistrationOptions {
  readonly device: PushDevice | null;
  readonly account: () => string | null;
  readonly call: (name: string, args: object) => Promise<BackendAnswer>;
  readonly command: (command: NotifyCommand) => void;
  readonly texts: DeviceTexts;
}

export class PushRegistration {
  private readonly options: PushRegistrationOptions;
  private last: { readonly account: string | null; readonly prefs: PushPrefs } | null = null;
  private permission: PushPermission = "default";
  private registering: Promise<void> = Promise.resolve();
  private unregistered = 0;

  constructor(options: PushRegistrationOptions) {
    this.options = options;
  }

  /** Pushes of the signed-in account come to this device. */
  get isRegistered(): boolean {
    return this.permission === "granted" && this.isOf(REGISTERED_KEY);
  }

  get hasAccount(): boolean {
    return this.options.account() !== null;
  }

  /** The user wants no notices of this account on this device. */
  get isTurnedOff(): boolean {
    return this.isOf(TURNED_OFF_KEY);
  }

  async state(): Promise<PushState> {
    const { device, account } = this.options;
    if (!device) return "unsupported";
    if (account() === null) return "signed-out";
    await this.allowed(device, false);
    if (this.permission === "denied") return "denied";
    return this.isRegistered ? "on" : "off";
  }

  async canAsk(): Promise<boolean> {
    const { device, account } = this.options;
    if (!device || account() === null || this.isOf(TURNED_OFF_KEY)) return false;
    return (await this.allowed(device, false)) === "default";
  }

  async enable(): Promise<PushState> {
    const { device, texts } = this.options;
    texts.removeItem(TURNED_OFF_KEY);
    this.tellCore();
    if (device && (await this.allowed(device, true)) === "granted") await this.register();
    return this.state();
  }

  async disable(): Promise<PushState> {
    const { account, texts } = this.options;
    const id = account();
    if (id !== null) texts.setItem(TURNED_OFF_KEY, id);
    this.tellCore();
    await this.unregister();
    return this.state();
  }

  /** At the start, and whenever another account signed in. */
  async refresh(): Promise<void> {
    const { device, account } = this.options;
    if (account() === null) return;
    const { unregistered } = this;
    // At once: messages that are pushed as well are not to be shown twice while the switches are read.
    const permission = device && (await this.allowed(device, false));
    await this.readPrefs();
    if (unregistered !== this.unregistered) return;
    if (permission === "granted" && !this.isOf(TURNED_OFF_KEY)) await this.register();
  }

  /** While the account can still say so. A device that stays registered would go on showing its messages. */
  async unregister(): Promise<void> {
    const { device, texts } = this.options;
    this.unregistered += 1;
    // One that is under way takes back what it told the backend: that, too, needs the account.
    await Promise.race([this.registering, new Promise((resolve) => setTimeout(resolve, LEAVE_MS))]);
    if (texts.getItem(REGISTERED_KEY) === null) return;
    texts.removeItem(REGISTERED_KEY);
    if (await this.tellUnregistered()) return;
    await device?.end().catch((error) => console.warn("push: the address was not ended", error));
  }

  private tellUnregistered(): Promise<BackendAnswer | null> {
    return this.ask("push_unregister", { p_device: this.deviceId() }, "this device was not unregistered");
  }

  /** All on until they were read for this account. */
  get prefs(): PushPrefs {
    return this.known ?? prefsOf(null);
  }

  /** Nothing until they were read for this account. */
  get known(): PushPrefs | null {
    return this.last?.account === this.options.account() ? this.last.prefs : null;
  }

  async readPrefs(): Promise<PushPrefs> {
    const answer = await this.ask("push_prefs", {}, "the notification switches were not read");
    return answer ? this.take(answer.data) : this.prefs;
  }

  /** Nothing when there was nothing to change, or it was not kept. */
  async setPrefs(changes: Partial<PushPrefs>): Promise<PushPrefs | null> {
    const given = PUSH_SWITCHES.filter((name) => typeof changes[name] === "boolean");
    if (given.length === 0) return null;
    const p_prefs = Object.fromEntries(given.map((name) => [COLUMNS[name], changes[name]]));
    const answer = await this.ask("push_prefs_set", { p_prefs }, "the notification switches were not saved");
    return answer && this.take(answer.data);
  }

  private register(): Promise<void> {
    this.registering = this.registering.then(() => this.registerNow());
    return this.registering;
  }

  private async registerNow(): Promise<void> {
    const { device, account, texts } = this.options;
    const { unregistered } = this;
    const id = account();
    try {
      const address = await device?.address();
      if (!device || !address || id === null) return;
      const { endpoint, p256dh, auth } = address;
      const args = {
        p_device: this.deviceId(),
        p_platform: device.platform,
        p_endpoint: endpoint,
        p_words: noticeTitles(),
      };
      const failure = "this device was not registered";
      const answer = await this.ask("push_register", { ...args, p_p256dh: p256dh, p_auth: auth }, failure);
      if (unregistered !== this.unregistered) {
        await this.tellUnregistered();
        // The account may be gone by now.
        await device.end();
      } else if (answer && account() === id) texts.setItem(REGISTERED_KEY, id);
    } catch (error) {
      console.warn("push: this device was not registered", error);
    }
  }

  /** An answer for an account that has left is none. */
  private async ask(name: string, args: object, failure: string): Promise<BackendAnswer | null> {
    const { account, call } = this.options;
    const id = account();
    try {
      const answer = await call(name, args);
      if (answer.error) throw answer.error;
      return account() === id ? answer : null;
    } catch (error) {
      console.warn(`push: ${failure}`, error);
      return null;
    }
  }

  private async allowed(device: PushDevice, ask: boolean) {
    this.permission = await device.permission(ask).catch(() => "default" as const);
    return this.permission;
  }

  private take(row: unknown): PushPrefs {
    const prefs = prefsOf(row);
    this.last = { account: this.options.account(), prefs };
    this.tellCore();
    return prefs;
  }

  /** The core keeps the switches, also without a network: what was never read here must not turn one on there. */
  private tellCore(): void {
    this.options.command({ type: "notify.prefs", ...this.known, device: !this.isOf(TURNED_OFF_KEY) });
  }

  private isOf(key: string): boolean {
    const id = this.options.account();
    return id !== null && this.options.texts.getItem(key) === id;
  }

  private deviceId(): string {
    const { texts } = this.options;
    const kept = texts.getItem(DEVICE_KEY);
    if (kept !== null) return kept;
    const made = crypto.randomUUID();
    texts.setItem(DEVICE_KEY, made);
    return made;
  }
}

/** Only what the backend holds as false is off. */
function prefsOf(row: unknown): PushPrefs {
  const columns = recordOf(row);
  return Object.fromEntries(PUSH_SWITCHES.map((name) => [name, columns[COLUMNS[name]] !== false])) as PushPrefs;
}
