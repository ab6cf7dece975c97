// The desktop shell over Chromium and the system's own programs.
import { EventEmitter } from "node:events";
import { accessSync, constants, existsSync, mkdirSync, mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { systemBeep } from "../systemSound.ts";
import { AppWindow } from "./browser/appWindow.ts";
import { startBrowser } from "./browser/browserProcess.ts";
import { findBrowser } from "./browser/findBrowser.ts";
import { Loopback } from "./browser/loopback.ts";
import type { PrivateOrigin } from "./browser/originRequests.ts";
import type { DesktopShell, ServiceProcess } from "./desktopShell.ts";
import { forkService } from "./serviceProcess.ts";
import type { SignedUpdates } from "./signedUpdates.ts";
import { lockInstance } from "./system/instanceLock.ts";
import { askUser } from "./system/messageBox.ts";
import { SystemNotifications, showByCommand } from "./system/notifications.ts";
import { launch, openExternal } from "./system/programs.ts";
import { registerShortcut, releaseShortcuts } from "./system/shortcuts.ts";
import { blockSleep } from "./system/sleepBlocker.ts";
import { onSystemEnds } from "./system/systemEnds.ts";
import { windowHints } from "./system/windowHints.ts";
import { XDisplay } from "./system/xDisplay.ts";

export interface ChromiumShellOptions {
  readonly name: string;
  readonly version: string;
  /** An installed build, not one run from its sources. */
  readonly packaged: boolean;
  /** The file of what runs in the page before its own scripts. */
  readonly bridgeScript: string;
  readonly log: (line: string) => void;
  readonly userDataDir: string;
  readonly updates: SignedUpdates | null;
}

/** The permissions that the main process may name, as the browser calls them. What is missing here needs none. */
const PERMISSIONS: Readonly<Record<string, string>> = {
  "audio-capture": "audioCapture",
  "video-capture": "videoCapture",
  notifications: "notifications",
  "clipboard-sanitized-write": "clipboardSanitizedWrite",
  "screen-wake-lock": "wakeLockScreen",
};

/**
 * How long quitting waits for the services before it kills them.
 */
const SERVICE_END_MS = 5000;

export function openChromiumShell(options: ChromiumShellOptions): DesktopShell {
  const { name, version, packaged, userDataDir, log, updates } = options;
  // An empty text stands for no browser found. The shell opens all the same, and only openWindow()
  // throws.
  const executable = findBrowser() ?? "";
  const events = new EventEmitter();
  const loopback = new Loopback();
  // Its signal goes along with every question to the user, and end() aborts it.
  const dialogs = new AbortController();
  // Those still running: forkService() adds one and its exit removes it, so what servicesEnd()
  // finds here after the wait has not ended yet.
  const services = new Set<ServiceProcess>();
  // A promise, so that the shell opens without waiting for the display. Whoever needs it waits for
  // it then.
  const xDisplay = XDisplay.open();
  const notifications = notificationServer(name);
  // Chromium refuses to run as root with its sandbox. Windows has no getuid, so nothing is added
  // there.
  let switches = [`--class=${name}`, ...(process.getuid?.() === 0 ? ["--no-sandbox"] : [])];
  // Until serveOrigin() is called every request gets a 404. Origin, permissions and switches are
  // handed over when a window opens, so they have to be set before openWindow().
  let origin: PrivateOrigin = { host: "localhost", answer: () => ({ status: 404, headers: {}, body: null }) };
  let permissions: readonly string[] = [];
  let window: AppWindow | undefined;
  let isQuitting = false;

  // The last step of both quit() and exit(). The window is closed and awaited while the loopback
  // still serves it, and process.exit() comes last because it cuts off whatever is still pending.
  async function end(code: number): Promise<void> {
    dialogs.abort();
    await window?.close();
    loopback.close();
    notifications?.close();
    hearNoEnd();
    process.exit(code);
  }
  async function servicesEnd(): Promise<void> {
    // Sends the services nothing itself: the handlers of "before-quit" have run by now. Without
    // services the list is empty and the wait is over at once.
    const all = Promise.all([...services].map((service) => new Promise((resolve) => service.on("exit", resolve))));
    await Promise.race([all, sleep(SERVICE_END_MS)]);
    for (const service of services) service.kill("SIGKILL");
  }
  const quit = () => {
    // Quitting can be asked for more than once, say by the updates and then by SIGTERM. Only the
    // first call counts.
    if (isQuitting) return;
    isQuitting = true;
    // Handlers run within emit(), so they are through before the updates get their turn and the
    // wait for the services begins.
    events.emit("before-quit");
    updates?.atQuit();
    servicesEnd().then(() => end(0));
  };
  updates?.onQuit(quit);
  // So the system says that it shuts down, and some say it sooner.
  process.on("SIGTERM", () => {
    // Before quit(), so that handlers know the system is behind it when "before-quit" reaches
    // them.
    events.emit("ended");
    quit();
  });
  // What it returns stops the listening, and end() calls it.
  const hearNoEnd = onSystemEnds({
    PrepareForShutdown: () => events.emit("ended"),
    PrepareForSleep: () => events.emit("sleeps"),
  });
  // Somebody at the terminal is asked like somebody at the window.
  const interrupted = () => {
    // Without a window the question goes to the handlers of "interrupted". emit() returns false
    // when there are none, and then it quits unasked.
    if (window) window.askToClose();
    else if (!events.emit("interrupted")) quit();
  };
  // A listener replaces Node's own reaction to these signals, which would end the process on the
  // spot.
  for (const signal of ["SIGINT", "SIGQUIT"]) process.on(signal, interrupted);
  // Only logged, so the process outlives its terminal.
  process.on("SIGHUP", () => log("the terminal was closed"));
  // Ctrl+Z would stop all that could sound an alarm.
  process.on("SIGTSTP", () => log("not suspended: it goes on watching"));

  return {
    version,
    packaged,
    executable,
    startedBy: [process.execPath, ...process.execArgv, ...process.argv.slice(1)],
    userDataDir,
    lockInstance: (onSecond) => lockInstance(userDataDir, onSecond),
    start: async (given) => {
      // Names come without their dashes: "lang=de" is passed as "--lang=de". A further call adds
      // to the earlier ones.
      switches = [...switches, ...given.map((one) => `--${one}`)];
    },
    serveOrigin: (host, answer) => {
      origin = { host, answer };
    },
    lockPermissions: (granted) => {
      // "screen-wake-lock" becomes "wakeLockScreen", and a name that the table lacks drops out. A
      // second call replaces the first list.
      permissions = granted.flatMap((permission) => PERMISSIONS[permission] ?? []);
    },
    registerShortcut: async (keys, press) => registerShortcut(await xDisplay, keys, press),
    releaseShortcuts: () => void xDisplay.then(releaseShortcuts).catch(() => {}),
    openWindow: async (shown) => {
      if (executable === "") throw new Error("there is no Chromium on this computer");
      const profile = profileIn(userDataDir);
      window = await AppWindow.open(shown, {
        // Run by the window, which supplies the first address. The switches are read at that
        // moment.
        startBrowser: (url) => startBrowser({ program: executable, switches, profile, url }),
        hints: (pid) => windowHints(xDisplay, pid),
        origin,
        permissions,
        bridgeScript: readFileSync(options.bridgeScript, "utf8"),
        loopback,
      });
      window.on("closed", () => events.emit("windows-closed"));
      return window;
    },
    openExternal,
    ask: (box) => askUser(box, log, dialogs.signal),
    // Without a notification server, as on Windows and macOS, a command shows the note.
    notify: (note) => (notifications ? notifications.show(note) : showByCommand(note)),
    blockSleep: (hindered) => blockSleep(hindered, log),
    beep: () => {
      const command = systemBeep();
      // The bell of the X display is the fallback where the system offers no command for a beep.
      // Without a display it stays silent.
      if (command) launch(command);
      else xDisplay.then((display) => display?.tell("Bell", 100)).catch(() => {});
    },
    forkService: (script, serviceName) => {
      const service = forkService(script, serviceName);
      services.add(service);
      service.on("exit", () => services.delete(service));
      return service;
    },
    updates,
    quit,
    exit: (code) => {
      // Unlike quit() it emits no "before-quit" and does not wait: the services are asked to end,
      // and the shell closes right away with the given code.
      for (const service of services) service.kill();
      end(code);
    },
    on: (event, handler) => void events.on(event, handler),
  };
}

/** The browser opens no window over a read-only disk. One that forgets its settings still shows the watch. */
function profileIn(userDataDir: string): string {
  const profile = join(userDataDir, "browser");
  try {
    mkdirSync(profile, { recursive: true, mode: 0o700 });
    // mkdirSync() is content with a folder that already exists, even one that cannot be written
    // to. This check throws for it and so leads to the temporary folder.
    accessSync(profile, constants.W_OK);
    return profile;
  } catch {
    // A new folder at each call, so nothing the browser kept earlier is found in it.
    return mkdtempSync(join(tmpdir(), "quillomarn-browser-"));
  }
}

/** The session's notifications on Linux, where something may show them. */
function notificationServer(name: string): SystemNotifications | undefined {
  if (process.platform !== "linux") return undefined;
  const socket = `/run/user/${process.getuid?.()}/bus`;
  // The session's own variable comes first, and an empty one counts as unset. Else the usual
  // socket is tried if it exists: user 1000 gets "unix:path=/run/user/1000/bus".
  const address = process.env.DBUS_SESSION_BUS_ADDRESS || (existsSync(socket) ? `unix:path=${socket}` : "");
  return address === "" ? undefined : new SystemNotifications(address, name);
}
