// The main process on a shell that only notes what it is asked to do.
import { EventEmitter } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MainToService, ServiceToMain } from "../src/coreHost/hostMessages.ts";
import { DEADMAN } from "../src/watch/present/deadman.ts";
import { madeFolder } from "../test/made/madeFolder.ts";
import { start } from "./main.ts";
import type { DesktopShell, MessageBox, ServiceProcess, ShellPort, ShellWindow } from "./shell/desktopShell.ts";
import { messageChannel } from "./shell/messagePorts.ts";

/**
 * Takes the place of the service process. It notes what it is sent, and a test speaks for it
 * through `says` or ends it by emitting "exit".
 */
class MadeService extends EventEmitter {
  readonly heard: MainToService[] = [];
  readonly ports: ShellPort[] = [];
  post(message: MainToService, ports: readonly ShellPort[] = []): void {
    this.heard.push(message);
    this.ports.push(...ports);
  }
  kill(): void {
    // The exit is told at once, within the call, with null where there would be an exit code.
    this.emit("exit", null);
  }
  says(message: ServiceToMain): void {
    this.emit("message", message);
  }
}

let dir: string;
let done: string[];
let services: MadeService[];
let boxes: MessageBox[];
/** The button that the user presses. */
let pressed: number;
let isFirst: boolean;
/**
 * Events of the shell and of the window have an emitter each. The functions below are the handlers
 * that the main process hands over, kept so that a test can call them as the shell would.
 */
let shellEvents: EventEmitter;
let windowEvents: EventEmitter;
let ask: () => Promise<boolean>;
let outward: (url: string) => void;
let askPort: (url: string, port: ShellPort) => void;
let clickNote: () => void;
let secondStart: () => void;

beforeEach(async () => {
  // The fake clock must be in place before `started`, or the timers set during start-up would run
  // on real time and couldn't be advanced.
  vi.useFakeTimers();
  dir = madeFolder();
  [done, services, boxes, pressed, isFirst] = [[], [], [], 0, true];
  [shellEvents, windowEvents] = [new EventEmitter(), new EventEmitter()];
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Makes a function that only notes its name; `void` keeps the array's new length from being
 * returned.
 */
const does = (what: string) => () => void done.push(what);

const madeWindow = (): ShellWindow => ({
  load: (url) => done.push(`load ${url}`),
  reload: does("reload"),
  show: does("show"),
  minimise: does("minimise"),
  bounds: async () => ({ x: 1, y: 2, width: 800, height: 600, maximised: false }),
  keepAbove: () => {},
  flash: () => {},
  on: (event: string, handler: (why?: string) => void) => void windowEvents.on(event, handler),
  onClosing: (handler) => {
    ask = handler;
  },
  onOutward: (handler) => {
    outward = handler;
  },
  onPortRequest: (handler) => {
    askPort = handler;
  },
});

async function started(): Promise<void> {
  const shell: DesktopShell = {
    version: "1.2.3",
    packaged: false,
    executable: "/nowhere/chromium",
    startedBy: ["quillomarn"],
    userDataDir: dir,
    // Keeps the handler for a second start, and answers with `isFirst`, which a test can set to
    // false before it calls `started`.
    lockInstance: async (onSecond) => {
      secondStart = onSecond;
      return isFirst;
    },
    start: async () => {},
    serveOrigin: () => {},
    lockPermissions: () => {},
    registerShortcut: async () => false,
    releaseShortcuts: does("shortcuts released"),
    openWindow: async ({ place }) => {
      // Calls `place` with a single display of 1000 by 700, so the line shows the bounds that the
      // main process works out and not ones made up here.
      done.push(`window ${JSON.stringify(place([{ x: 0, y: 0, width: 1000, height: 700 }]))}`);
      return madeWindow();
    },
    openExternal: (url) => done.push(`browser ${url}`),
    ask: async (box) => {
      boxes.push(box);
      return pressed;
    },
    notify: ({ title, silent }) => {
      done.push(`note ${title}${silent ? " silently" : ""}`);
      return {
        close: does(`closed ${title}`),
        on: (event, handler) => {
          // Only the newest notification's click handler is kept, so `clickNote` acts on the last
          // one shown.
          if (event === "click") clickNote = handler;
        },
      };
    },
    blockSleep: () => () => {},
    beep: () => {},
    // Each fork is a new object, so the length of `services` is the number of starts so far.
    forkService: () => {
      const service = new MadeService();
      services.push(service);
      return service as unknown as ServiceProcess;
    },
    updates: null,
    quit: does("quit"),
    exit: (code) => done.push(`exit ${code}`),
    on: (event, handler) => void shellEvents.on(event, handler),
  };
  // The mark tells log lines from calls on the shell, since both go into one list to show their
  // order.
  const log = (message: string) => void done.push(`| ${message}`);
  await start(shell, { log, writeLog: log }, { bundle: dir, serviceScript: "service.js" });
}

/**
 * Hands over the list and begins an empty one, so each check sees only what happened since the
 * last call. A bare `did()` throws away what came before.
 */
function did(): string[] {
  const all = done;
  done = [];
  return all;
}

const lastService = () => services.at(-1) ?? new MadeService();
const armed = { type: "status", armed: true, alarm: null, sound: null } as const;

test("the service is started before the window, and told of it", async () => {
  await started();
  expect(did()).toEqual([
    `| started 1.2.3 on ${process.platform}`,
    "| CommandOrControl+Alt+S is taken: Silence is the window's alone",
    'window {"width":1000,"height":700}',
    "load https://localhost/",
  ]);
  windowEvents.emit("loaded");
  // The window is attached already, so "responsive" brings neither a log line nor a message. Only
  // a change of state is passed on.
  windowEvents.emit("responsive");
  windowEvents.emit("unresponsive");
  expect(did()).toEqual(["| window attached", "| window gone"]);
  expect(lastService().heard).toEqual([
    { type: "boot", dir: join(dir, "watch-core"), application: { command: ["quillomarn"], dataDir: dir } },
    { type: "ui", state: "attached" },
    { type: "ui", state: "gone" },
  ]);
  outward("https://example.com/");
  expect(did()).toEqual(["browser https://example.com/"]);
});

test("a second start only tells the first one", async () => {
  isFirst = false;
  await started();
  expect([did(), services]).toEqual([["quit"], []]);
});

test("a service that exits is started again, and the page with it", async () => {
  await started();
  windowEvents.emit("loaded");
  did();
  const [near, far] = messageChannel();
  askPort("https://localhost/", far);
  // This host merely begins with the application's own. Its port must not reach the service, so
  // only `far` arrives.
  askPort("https://localhost.example.com/", near);
  expect(lastService().ports).toEqual([far]);
  lastService().emit("exit", 9);
  // Emptied so that the check below shows that a port asked for between two services goes to
  // neither. The new one hears just "boot" and "ui", and the reloaded page can ask again.
  lastService().heard.length = 0;
  askPort("https://localhost/", far);
  vi.advanceTimersByTime(999);
  expect([did(), services.length, lastService().heard]).toEqual([["| service exited (9); restarting"], 1, []]);
  vi.advanceTimersByTime(1);
  expect(did()).toEqual(["reload"]);
  expect(lastService().heard.map(({ type }) => type)).toEqual(["boot", "ui"]);
});

test("a service that is started anew hears that the window must sound the alarms", async () => {
  await started();
  // With an empty PATH no player can be found by its name, so the sound falls to the window. The
  // real value is needed only until the status has been handled, and is put back at once.
  vi.stubEnv("PATH", "");
  const sound = { tone: "weather", level: 1, vibrate: [], priority: 4, outM: 0 } as const;
  lastService().says({ type: "status", armed: true, alarm: null, sound });
  vi.unstubAllEnvs();
  expect(lastService().heard.at(-1)).toEqual({ type: "sound-fault", on: true });
  lastService().emit("exit", 9);
  vi.advanceTimersByTime(1000);
  expect(services.length).toBe(2);
  // Nobody asked for a sound since the restart. The message comes from what stands, which is told
  // again to each new service.
  expect(lastService().heard.at(-1)).toEqual({ type: "sound-fault", on: true });
});

test("a service that cannot boot ends the application", async () => {
  await started();
  did();
  lastService().says({ type: "failed", error: "the store is held" });
  // The exit after a failed boot must not bring a restart: one service in all, even five seconds
  // later.
  lastService().emit("exit", 1);
  await vi.advanceTimersByTimeAsync(5000);
  const asks = "Is Quillomarn already open on this computer?";
  const message = `Quillomarn could not start its background service: the store is held\n\n${asks}`;
  expect(boxes).toEqual([expect.objectContaining({ type: "error", message })]);
  expect([did().at(-1), services.length]).toEqual(["exit 1", 1]);
});

test.each([
  ["cannot boot", () => lastService().says({ type: "failed", error: "no disk" })],
  ["ends before its first word", () => {}],
])("with a watch set a service that %s is tried again each second, and heard at once", async (_, fails) => {
  await started();
  const deadman = { ...DEADMAN, watching: true, armed: true };
  // What the service left goes into the "boot" of the next one, and the guard's frame is what
  // makes the main process take a watch as set. Without them the first failure would end the
  // application, as in the test above.
  lastService().says({ type: "left", left: { watching: true, anchor: true } });
  lastService().says({ type: "guard", frame: { deadman, alarm: null, sound: null, watchLine: "" } });
  did();
  // Four failures a second apart make five services with the first. Neither a box nor an exit may
  // come of them, and the user is notified once, not four times.
  for (let tries = 0; tries < 4; tries += 1) {
    fails();
    lastService().emit("exit", null);
    await vi.advanceTimersByTimeAsync(1000);
    expect(lastService().heard[0]).toMatchObject({ type: "boot", left: { watching: true } });
  }
  const all = did();
  expect([services.length, boxes, all.filter((line) => line.startsWith("exit"))]).toEqual([5, [], []]);
  expect(all.filter((line) => line === `note ${DEADMAN.alarm.title} silently`).length).toBe(1);
});

test("a service that hangs before its first word is replaced after a minute, and one that spoke is not", async () => {
  await started();
  // A silent service gets a minute, and its successor starts a second after it. At 59 seconds
  // nothing has changed; at 61.1 the next one is there, with its own minute just begun.
  for (const count of [1, 2]) {
    await vi.advanceTimersByTimeAsync(59_000);
    expect(services.length).toBe(count);
    await vi.advanceTimersByTimeAsync(2100);
    expect(services.length).toBe(count + 1);
  }
  lastService().says({ type: "ready" });
  await vi.advanceTimersByTimeAsync(120_000);
  expect(services.length).toBe(3);
});

test("a page that keeps crashing is given up within the minute, and told of once", async () => {
  await started();
  did();
  // Three crashes are answered by a reload, the fourth and fifth are not, and there is one box for
  // both of them.
  for (let i = 0; i < 5; i += 1) windowEvents.emit("gone", "crashed");
  const lines = ["reloading", "reloading", "reloading", "giving up", "giving up"];
  const logged = did().filter((line) => line !== "| window gone");
  expect(logged).toEqual(
    lines.flatMap((end) => [`| window process gone (crashed); ${end}`, ...(end === "reloading" ? ["reload"] : [])]),
  );
  expect(boxes.length).toBe(1);
  // A second start opens it anew, and the count with it.
  secondStart();
  windowEvents.emit("gone", "crashed");
  // One reload comes from the second start itself and one from the crash after it, which would
  // have been given up without the new count.
  expect(did().filter((line) => line === "reload").length).toBe(2);
  vi.advanceTimersByTime(60_001);
  windowEvents.emit("gone", "crashed");
  expect(did().at(-1)).toBe("reload");
});

test("closing asks while a watch is armed", async () => {
  await started();
  lastService().says(armed);
  did();
  // Button 0 keeps the watch: the window is minimised instead of closed, and its bounds aren't
  // saved. They are written only once closing is allowed, as checked below.
  expect([await ask(), did(), existsSync(join(dir, "window.json"))]).toEqual([false, ["minimise"], false]);
  pressed = 1;
  expect(await ask()).toBe(true);
  // Dismissing the box without a choice must count as keeping the watch, so `cancelId` has to
  // point at that button.
  expect(boxes.map(({ buttons, cancelId }) => buttons[cancelId ?? -1])).toEqual(["Keep watching", "Keep watching"]);
  expect(JSON.parse(readFileSync(join(dir, "window.json"), "utf8"))).toMatchObject({ x: 1, width: 800 });
  shellEvents.emit("windows-closed");
  shellEvents.emit("before-quit");
  // An exit after "before-quit" is expected, so no new service may follow, however long one waits.
  lastService().emit("exit", 0);
  vi.advanceTimersByTime(5000);
  expect(did()).toEqual(["quit", "shortcuts released"]);
  expect([lastService().heard.at(-1), services.length]).toEqual([{ type: "quit" }, 1]);
});

test("a system that sleeps under a watch is known beforehand", async () => {
  await started();
  lastService().says(armed);
  did();
  shellEvents.emit("sleeps");
  expect(did()).toContain("| the system sleeps: nobody watches until it wakes");
});

test("an interrupt without a window asks as one would", async () => {
  await started();
  const interrupted = async () => {
    did();
    shellEvents.emit("interrupted");
    // Advancing by nothing still lets pending promises run, which the question and its answer need
    // before the result can be read.
    await vi.advanceTimersByTimeAsync(0);
    return did().includes("quit");
  };
  lastService().says(armed);
  expect([await interrupted(), boxes.length]).toEqual([false, 1]);
  pressed = 1;
  expect(await interrupted()).toBe(true);
  // With no watch armed there is nothing to ask: it quits, and the number of boxes stays at 2.
  lastService().says({ ...armed, armed: false });
  expect([await interrupted(), boxes.length]).toEqual([true, 2]);
});

test("a message has one notification, which opens its thread", async () => {
  await started();
  did();
  lastService().says({ type: "notify", key: "crew", title: "Ann", body: "Hello", thread: "t1" });
  lastService().says({ type: "notify", key: "crew", title: "Bo", body: "Hi", thread: "t2", quiet: true });
  // The new notification is shown before the old one with the same key is closed, so the message
  // is never without one.
  expect(did()).toEqual(["note Ann", "closed Ann", "note Bo silently"]);
  clickNote();
  expect([did(), lastService().heard.at(-1)]).toEqual([["show"], { type: "message-open", thread: "t2" }]);
  lastService().says({ type: "notify", key: "crew", clear: true });
  expect(did()).toEqual(["closed Bo"]);
});
