// Desktop notifications. On Linux they can be clicked and closed.
import { EventEmitter } from "node:events";
import { createClient, type MessageBus } from "@homebridge/dbus-native";
import type { NoteOptions, ShownNote } from "../desktopShell.ts";
import { launch, powershell, powershellText } from "./programs.ts";

/**
 * These are types alone and add nothing at run time, so a signature that differs from the
 * package's real one shows only when the call is made.
 */
declare module "@homebridge/dbus-native" {
  export function createClient(options: { busAddress: string }): MessageBus;
  interface MessageBus {
    requestName(name: string, flags: number, done: () => void): void;
    setMethodCallHandler(
      path: string,
      to: string,
      name: string,
      handler: readonly [answer: unknown, type: string],
    ): void;
    sendSignal(path: string, from: string, name: string, signature: string, body: readonly unknown[]): void;
  }
}

const NAME = "org.freedesktop.Notifications";
const PATH = "/org/freedesktop/Notifications";
/**
 * The D-Bus message type of a signal; calls, answers and errors have other numbers, and `hear`
 * passes over them.
 */
const SIGNAL = 4;
const URGENCY = { low: 0, normal: 1, critical: 2 } as const;
const NEVER = 0;
const SERVERS_CHOICE = -1;

interface Signal {
  readonly type: number;
  readonly interface: string;
  readonly member: string;
  readonly body?: readonly unknown[];
}

/** The notification server of a session. */
export class SystemNotifications {
  private readonly busAddress: string;
  private readonly appName: string;
  /**
   * Undefined before the first notification and again after the connection is lost; `connect` then
   * opens a new one.
   */
  private bus: MessageBus | undefined;
  /**
   * Asked anew for each connection. It never rejects, so a server that cannot answer counts as one
   * without markup.
   */
  private showsMarkup: Promise<boolean> = Promise.resolve(false);
  /**
   * By the server's id. An entry is made when "Notify" has answered and goes when the server tells
   * of the closing.
   */
  private readonly shown = new Map<number, EventEmitter>();

  constructor(busAddress: string, appName: string) {
    this.busAddress = busAddress;
    this.appName = appName;
  }

  /**
   * Returns before the server has given an id, so handlers can be attached at once. If the
   * notification cannot be shown, they hear "close", as if it had come and gone.
   */
  show(options: NoteOptions): ShownNote {
    const events = new EventEmitter();
    const id = this.notify(options);
    id.then(
      (shown) => this.shown.set(shown, events),
      () => events.emit("close"),
    );
    return {
      // Waits for the id, so a close asked for early is sent once the id is known. The "close"
      // event comes from the server's own signal, not from here.
      close: () => id.then((shown) => this.call("CloseNotification", "u", [shown])).catch(() => {}),
      on: (event, handler) => void events.on(event, handler),
    };
  }

  close(): void {
    this.bus?.connection.stream.destroy();
  }

  private async notify({ title, body, silent, urgency = "normal" }: NoteOptions): Promise<number> {
    // Must come before the wait below, since a new connection replaces `showsMarkup`.
    this.connect();
    // Where markup is understood, "a < b" is sent as "a &#60; b" and shown as written. A server
    // without markup would show the code itself, so it gets the plain text.
    const text = (await this.showsMarkup) ? body.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`) : body;
    // Pairs of a name and a variant, which is its type and its value: "y" is a byte, "b" a
    // boolean.
    const hints = [
      ["urgency", ["y", URGENCY[urgency]]],
      ["suppress-sound", ["b", silent]],
    ];
    const expires = urgency === "critical" ? NEVER : SERVERS_CHOICE;
    // In the order of the signature. The 0 replaces no earlier notification, and "default" is the
    // action of a click on the notification itself.
    const fields = [this.appName, 0, "", title, text, ["default", "Open"], hints, expires];
    return Number(await this.call("Notify", "susssasa{sv}i", fields));
  }

  private connect(): void {
    if (this.bus) return;
    const bus = createClient({ busAddress: this.busAddress });
    this.bus = bus;
    const lost = () => {
      // A late event of an old connection must not drop the newer one that took its place.
      if (this.bus === bus) this.bus = undefined;
    };
    bus.connection.on("error", lost).on("end", lost);
    // A click may arrive together with the id that it is for, which is noted only after this turn.
    bus.connection.on("message", (message: Signal) => setImmediate(() => this.hear(message)));
    const match = `type='signal',interface='${NAME}'`;
    const bound = {
      destination: "org.freedesktop.DBus",
      path: "/org/freedesktop/DBus",
      interface: "org.freedesktop.DBus",
    };
    // The bus passes on broadcast signals only to those who asked for them; without this, clicks
    // would go unheard.
    bus.invoke({ ...bound, member: "AddMatch", signature: "s", body: [match] }, () => {});
    // `call` uses `this.bus`, which therefore has to be set by now.
    this.showsMarkup = this.call("GetCapabilities").then(
      (able) => Array.isArray(able) && able.includes("body-markup"),
      () => false,
    );
  }

  private hear({ type, interface: from, member, body: [id] = [] }: Signal): void {
    if (type !== SIGNAL || from !== NAME || typeof id !== "number") return;
    const events = this.shown.get(id);
    if (member === "ActionInvoked") events?.emit("click");
    // `delete` answers whether the id was noted here, so other programs' notifications and a
    // second closing emit nothing.
    if (member === "NotificationClosed" && this.shown.delete(id)) events?.emit("close");
  }

  private call(member: string, signature?: string, body?: readonly unknown[]): Promise<unknown> {
    const { bus } = this;
    return new Promise((resolve, reject) => {
      if (!bus) return reject(new Error("no notification server"));
      // Without this, a caller would wait for ever when the connection ends before the answer.
      const lost = () => reject(new Error("the notification server is gone"));
      bus.connection.once("error", lost).once("end", lost);
      const message = { destination: NAME, path: PATH, interface: NAME, member, signature, body };
      bus.invoke(message, (error, value) => {
        // The connection outlives the call, and listeners left on it would pile up with each one.
        bus.connection.off("error", lost).off("end", lost);
        if (error) reject(new Error(String(error.message)));
        else resolve(value);
      });
    });
  }
}

const silentNote: ShownNote = { close: () => {}, on: () => {} };

/** Where a notification cannot be heard of again. */
export function showByCommand({ title, body, silent }: NoteOptions): ShownNote | null {
  if (process.platform === "darwin") {
    const show = `display notification body with title heading${silent ? "" : ' sound name "default"'}`;
    // Title and body go in as arguments of the script, not as part of its text, so quotes in them
    // need no escaping.
    launch(["osascript", "-e", "on run {heading, body}", "-e", show, "-e", "end run", title, body]);
    return silentNote;
  }
  if (process.platform === "win32") {
    // The balloon belongs to the icon, and the icon to this process, which therefore stays for 20
    // seconds before it removes the icon.
    const script = [
      "Add-Type -AssemblyName System.Windows.Forms, System.Drawing",
      "$icon = New-Object System.Windows.Forms.NotifyIcon",
      "$icon.Icon = [System.Drawing.SystemIcons]::Warning",
      "$icon.Visible = $true",
      `$icon.ShowBalloonTip(20000, ${powershellText(title)}, ${powershellText(body || " ")}, 'None')`,
      "Start-Sleep 20",
      "$icon.Dispose()",
    ];
    launch(powershell(script.join("; ")));
    return silentNote;
  }
  return null;
}
