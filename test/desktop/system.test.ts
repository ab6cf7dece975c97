// What the desktop's shell asks of the system, against a real display and a real message bus.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { createClient } from "@homebridge/dbus-native";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { MessageBox } from "../../desktop/shell/desktopShell.ts";
import { lockInstance } from "../../desktop/shell/system/instanceLock.ts";
import { askUser } from "../../desktop/shell/system/messageBox.ts";
import { SystemNotifications } from "../../desktop/shell/system/notifications.ts";
import { registerShortcut, releaseShortcuts } from "../../desktop/shell/system/shortcuts.ts";
import { blockSleep } from "../../desktop/shell/system/sleepBlocker.ts";
import { onSystemEnds } from "../../desktop/shell/system/systemEnds.ts";
import { windowHints } from "../../desktop/shell/system/windowHints.ts";
import { XDisplay } from "../../desktop/shell/system/xDisplay.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { Happened } from "./happened.ts";
import { type MadeScreen, madeScreen } from "./madeScreen.ts";
import { madeSystemBus } from "./madeSystemBus.ts";

// Runs the shell's system functions against an X server and message buses started for the tests,
// and against small scripts that take the place of the system's programs. Callbacks end up in a
// `Happened`, from which a test takes them in order; its `next` has no time limit of its own, so
// what never comes ends as a timeout of the test. The tests share one screen and `dir`, which
// holds sockets, scripts and notes of calls. Those that change `PATH` or the home put it back, as
// later tests run in the same process.
vi.setConfig({ testTimeout: 30_000 });

const dir = madeFolder();
let screen: MadeScreen;

beforeAll(async () => {
  screen = await madeScreen();
  delete process.env.XDG_SESSION_TYPE;
});
afterAll(async () => {
  await screen.close();
});

async function openDisplay(): Promise<XDisplay> {
  const display = await XDisplay.open();
  if (!display) throw new Error("There is no display");
  return display;
}

/** Presses the keys in this order and lets them go again. */
async function type(display: XDisplay, keySymbols: readonly number[]): Promise<void> {
  const [first, last] = display.keycodes;
  const layout = (await display.ask("GetKeyboardMapping", first, last - first + 1)) as number[][];
  // Row i of the layout belongs to keycode first + i: with 8 as the first, row 30 is key 38. A
  // symbol has to be in the layout, for -1 would lead to the code before the first.
  const codes = keySymbols.map((symbol) => first + layout.findIndex((row) => row.includes(symbol)));
  const keyboard = await new Promise<{ FakeInput(...event: readonly number[]): void }>((resolve) => {
    display.client.require("xtest", (_, extension) => resolve(extension as never));
  });
  const [down, up] = [2, 3];
  for (const code of codes) keyboard.FakeInput(down, code, 0, 0, 0, 0);
  for (const code of codes.reverse()) keyboard.FakeInput(up, code, 0, 0, 0, 0);
  // A question that has an answer: the server takes a connection's requests in order, so once it
  // answers, the keys before it have been handled.
  await display.ask("GetInputFocus");
}

const [CONTROL, ALT, NUM_LOCK, S] = [0xffe3, 0xffe9, 0xff7f, 0x73];
const CARDINAL = 6;

async function setNumbers(display: XDisplay, window: number, property: string, values: readonly number[]) {
  await display.tell("ChangeProperty", 0, window, await display.atom(property), CARDINAL, 32, values);
}

test("a shortcut is heard with Num Lock on, and belongs to one program", async () => {
  const [own, others] = [await openDisplay(), await openDisplay()];
  const pressed = new Happened<string>();
  expect(await registerShortcut(own, "CommandOrControl+Alt+S", () => pressed.tell("silence"))).toBe(true);
  expect(await registerShortcut(others, "CommandOrControl+Alt+S", () => {})).toBe(false);
  // Pressed and let go, Num Lock stays on. X counts it as a modifier, so a grab of Control, Alt
  // and S alone would miss the next keys.
  await type(others, [NUM_LOCK]);
  await type(others, [CONTROL, ALT, S]);
  expect(await pressed.next()).toBe("silence");
  await releaseShortcuts(own);
  expect(await registerShortcut(others, "CommandOrControl+Alt+S", () => {})).toBe(true);
  own.close();
  others.close();
});

test("the window manager is asked to keep the browser's window above the others", async () => {
  const manager = await openDisplay();
  const asked = new Happened<{ name: string; wid: number; data: readonly number[] }>();
  manager.client.on("event", asked.tell);
  // With SubstructureRedirect on the root window this connection acts as the window manager and
  // receives the messages meant for one.
  const redirect = 0x100000;
  await manager.tell("ChangeWindowAttributes", manager.root, { eventMask: redirect });
  const window = manager.client.AllocID();
  await manager.tell("CreateWindow", window, manager.root, 0, 0, 100, 100);
  await setNumbers(manager, window, "_NET_WM_PID", [4711]);
  // The window can be found as a real one is: the root lists it, and it names its process. None
  // listed has 4712, hence the false below.
  await setNumbers(manager, manager.root, "_NET_CLIENT_LIST", [window]);
  const opened = openDisplay();
  const above = await manager.atom("_NET_WM_STATE_ABOVE");
  expect(await windowHints(opened, 4712).keepAbove(true)).toBe(false);
  expect(await windowHints(opened, 4711).keepAbove(true)).toBe(true);
  // 1 adds the state, the atom says which, 0 stands for no second state, and the next 1 marks an
  // application as the sender.
  expect(await asked.next(({ name }) => name === "ClientMessage")).toMatchObject({
    wid: window,
    data: [1, above, 0, 1, 0],
  });
  await windowHints(opened, 4711).smallest(480, 360);
  const hints = await manager.numbers(window, "WM_NORMAL_HINTS");
  // Of the 18 numbers the first holds flags, where 16 marks the smallest size as given; that size
  // stands at 5 and 6.
  expect([hints.length, hints[0], hints[5], hints[6]]).toEqual([18, 16, 480, 360]);
  (await opened).close();
  manager.close();
});

test("a notification can be clicked, and is closed", async () => {
  const daemon = spawn("dbus-daemon", ["--session", "--nofork", "--print-address", `--address=unix:path=${dir}/bus`], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  await once(daemon.stdout, "data");
  const busAddress = `unix:path=${dir}/bus`;
  const server = notificationServer(busAddress);
  await server.isReady;
  const notifications = new SystemNotifications(busAddress, "Quillomarn");
  const note = notifications.show({ title: "Drag", body: "40 m <b>& more</b>", silent: true, urgency: "critical" });
  const heard = new Happened<string>();
  note.on("click", () => heard.tell("click"));
  note.on("close", () => heard.tell("close"));
  // The first call noted is `Notify`, since the question for capabilities is not noted. The
  // skipped values are the id to replace and the icon.
  const [name, , , title, body, actions, hints, expires] = (await server.calls.next()).body ?? [];
  // The server says that it reads markup, so the body's own angle brackets and ampersand come as
  // numbered entities. The 0 at the end means that the note does not expire.
  expect([name, title, body, actions, expires]).toEqual([
    "Quillomarn",
    "Drag",
    "40 m &#60;b&#62;&#38; more&#60;/b&#62;",
    ["default", "Open"],
    0,
  ]);
  expect(JSON.stringify(hints)).toMatch(/"urgency".*2.*"suppress-sound".*true/);
  // The server sent this click right after its answer with the id; the test sends the next one.
  expect(await heard.next()).toBe("click");
  server.signal("ActionInvoked", "us", [7, "default"]);
  expect(await heard.next()).toBe("click");
  note.close();
  expect(await server.calls.next()).toMatchObject({ member: "CloseNotification", body: [7] });
  server.signal("NotificationClosed", "uu", [7, 3]);
  expect(await heard.next()).toBe("close");
  notifications.close();
  server.close();
  daemon.kill();
  await once(daemon, "exit");
});

test("the system says some seconds before that it shuts down or sleeps, and nobody else can", async () => {
  const bus = await madeSystemBus(dir);
  const heard = new Happened<string>();
  const hear = { PrepareForShutdown: () => heard.tell("shutdown"), PrepareForSleep: () => heard.tell("sleep") };
  const end = onSystemEnds(hear, bus.busAddress);
  // A signal is not kept for late listeners, so the subscription gets time to reach the bus.
  await sleep(200);
  bus.say("PrepareForShutdown", true, "other");
  // It woke.
  bus.say("PrepareForSleep", false);
  // Silence gives nothing to wait for, so the two signals get time in which a wrong one would be
  // heard.
  await sleep(200);
  expect(heard.all).toEqual([]);
  bus.say("PrepareForSleep", true);
  expect(await heard.next()).toBe("sleep");
  bus.say("PrepareForShutdown", true);
  expect(await heard.next()).toBe("shutdown");
  end();
  await bus.close();
});

interface Call {
  readonly member: string;
  readonly body?: readonly unknown[];
}

/**
 * Plays the desktop's notification service: it notes the calls, gives each note the id 7 and
 * clicks it at once. Await `isReady` before the first call, or the bus has nobody under that name.
 */
function notificationServer(busAddress: string) {
  const bus = createClient({ busAddress });
  const calls = new Happened<Call>();
  const answers = {
    GetCapabilities: ["as", ["body-markup"]],
    Notify: ["u", 7],
    CloseNotification: ["", null],
  } as const;
  for (const [member, [signature, value]] of Object.entries(answers)) {
    const answer = (...given: readonly unknown[]) => {
      // The last argument comes from the library and is no part of the message's body.
      if (member !== "GetCapabilities") calls.tell({ member, body: given.slice(0, -1) });
      // Put off until the handler has returned, so that the id goes out before the click that
      // names it.
      if (member === "Notify") setImmediate(clickAtOnce);
      return value;
    };
    bus.setMethodCallHandler("/org/freedesktop/Notifications", "org.freedesktop.Notifications", member, [
      answer,
      signature,
    ]);
  }
  /** A busy process reads the click together with the notification's id. */
  const clickAtOnce = () => {
    signal("ActionInvoked", "us", [7, "default"]);
    // The shell's client runs in this same process and cannot read for 60 ms; after that both
    // messages wait for it.
    for (const end = performance.now() + 60; performance.now() < end; );
  };
  const isReady = new Promise<void>((resolve) => bus.requestName("org.freedesktop.Notifications", 0, resolve));
  const signal = (member: string, signature: string, body: readonly unknown[]) =>
    bus.sendSignal("/org/freedesktop/Notifications", "org.freedesktop.Notifications", member, signature, body);
  return { calls, isReady, signal, close: () => bus.connection.stream.destroy() };
}

test("the application runs once, also after one that was killed", async () => {
  const data = join(dir, "data");
  mkdirSync(data);
  // What a killed instance leaves behind.
  const killed = spawn(
    process.execPath,
    ["-e", `require("net").createServer().listen(${JSON.stringify(`${data}/instance.sock`)}, () => console.log("up"))`],
    {
      stdio: ["ignore", "pipe", "inherit"],
    },
  );
  await once(killed.stdout, "data");
  const exited = once(killed, "exit");
  // SIGKILL leaves it no moment to remove its socket file.
  killed.kill("SIGKILL");
  await exited;
  const seconds = new Happened<string>();
  expect(await lockInstance(data, () => seconds.tell("second"))).toBe(true);
  expect(await lockInstance(data, () => {})).toBe(false);
  expect(await seconds.next()).toBe("second");
});

test("the application starts where no address can be had: another user may hold the last one", async () => {
  const nowhere = join(madeFolder(), "no such directory");
  vi.stubEnv("HOME", nowhere);
  vi.stubEnv("TMPDIR", nowhere);
  const isAlone = await lockInstance(nowhere, () => {});
  vi.unstubAllEnvs();
  expect(isAlone).toBe(true);
});

// The last column names the home: `home` is made below, `nowhere` is not. The long name has 100
// characters and with `/instance.sock` 114, where Linux takes 107 for the path of a socket.
test.each([
  ["takes no sockets", "no such directory", "home"],
  ["takes no sockets, nor does the user's own", "no such directory either", "nowhere"],
  ["has a long path", "long ".repeat(20), "home"],
])("the application also runs alone where its directory %s", async (_, name, home) => {
  const common = madeFolder();
  const nowhere = join(common, name);
  mkdirSync(join(common, "home"));
  vi.stubEnv("HOME", join(common, home));
  vi.stubEnv("TMPDIR", common);
  const seconds = new Happened<string>();
  expect(await lockInstance(nowhere, () => seconds.tell("second"))).toBe(true);
  // Anybody could take an address in the common folder for temporary files first.
  expect(readdirSync(common).some((entry) => entry.startsWith("quillomarn-"))).toBe(home === "nowhere");
  // Asked while the made folders still stand in the environment, so that both starts look in the
  // same places.
  expect(await lockInstance(nowhere, () => {})).toBe(false);
  vi.unstubAllEnvs();
  expect(await seconds.next()).toBe("second");
});

test("another user's socket at its address does not keep the application from starting", async () => {
  const data = madeFolder();
  const starts = () => lockInstance(data, () => {});
  expect([await starts(), await starts()]).toEqual([true, false]);
  // Nobody but root can give a socket away: this process becomes the other user instead.
  const user = vi.spyOn(process, "getuid").mockReturnValue(4_000_000_000);
  // The socket is still held, but its owner is now a user other than this one, so it does not
  // count as a first instance.
  const isAlone = await starts();
  user.mockRestore();
  expect(isAlone).toBe(true);
});

const box: MessageBox = {
  type: "warning",
  title: "Quillomarn",
  message: "An anchor watch is set.",
  buttons: ["Keep watching", "Close"],
  defaultId: 0,
};

// The program, the code it ends with and the index of the button: zenity's 0 is a yes and so means
// 1, `Close`.
test.each([
  ["zenity", "0", 1],
  ["zenity", "1", 0],
  ["kdialog", "0", 1],
  ["xmessage", "1", 0],
])("%s that ends with %s means button %i", async (program, code, button) => {
  const programs = mkdtempSync(join(dir, "path-"));
  writeFileSync(join(programs, program), `#!/bin/sh\nexit ${code}\n`);
  chmodSync(join(programs, program), 0o755);
  const path = process.env.PATH;
  // The whole path is replaced, so a dialog installed on this computer is not found. The script
  // still runs, for it names `/bin/sh` in full and `exit` is the shell's own.
  process.env.PATH = programs;
  expect(await askUser(box, () => {}, new AbortController().signal)).toBe(button);
  process.env.PATH = path;
});

test("what is refused is told, and at least the rest is held: a closed lid, a restart; what is ended is asked anew", async () => {
  const calls = join(dir, "inhibited");
  const pid = join(dir, "inhibitor");
  // Blocking the lid switch or a shutdown is refused with 1, delaying a shutdown is not. The one
  // for idle notes its process id for the kill below.
  const refuses = `case "$*" in *lid*|*shutdown*block*) exit 1;; *idle*) echo $$ > ${pid};; esac`;
  // `cat` holds the program open until its input ends, and then it notes `over`.
  const script = `#!/bin/sh\necho "$*" >> ${calls}\n${refuses}\ncat\necho over >> ${calls}\n`;
  writeFileSync(join(dir, "systemd-inhibit"), script);
  chmodSync(join(dir, "systemd-inhibit"), 0o755);
  vi.stubEnv("PATH", `${dir}${delimiter}${process.env.PATH}`);
  const [lines, found]: [string[], (readonly string[])[]] = [[], []];
  const allowSleep = blockSleep(
    (hindrances) => found.push(hindrances),
    (line) => lines.push(line),
  );
  const called = () => (existsSync(calls) ? readFileSync(calls, "utf8").trim().split("\n").sort() : []);
  const asked = (what: string, mode = "block") =>
    `--what=${what} --mode=${mode} --who=Quillomarn --why=An anchor watch is set cat`;
  const [shutdown, idle, lid] = [asked("shutdown"), asked("sleep:idle"), asked("sleep:idle:handle-lid-switch")];
  await expect.poll(called).toEqual([shutdown, asked("shutdown:sleep", "delay"), idle, lid].sort());
  expect(found.at(-1)?.toSorted()).toEqual(["lid", "restarts"]);
  await sleep(2500);
  process.kill(Number(readFileSync(pid, "utf8")), "SIGKILL");
  // After the kill, idle is asked for again and the lid with it, but not the shutdown.
  await expect.poll(called).toEqual([shutdown, asked("shutdown:sleep", "delay"), idle, idle, lid, lid].sort());
  allowSleep();
  // Two and not three: the delay and the second idle end with their input, the killed one noted
  // nothing, and the refused ones had ended before `cat`.
  await expect.poll(() => called().filter((line) => line === "over").length).toBe(2);
  expect(new Set(lines)).toEqual(
    new Set([
      "the computer may sleep with its lid closed: systemd-inhibit ended with 1",
      "the computer may restart: systemd-inhibit ended with 1",
    ]),
  );
  vi.unstubAllEnvs();
});

test("without a program that asks, the safe answer is taken and logged", async () => {
  const path = process.env.PATH;
  // `dir` itself holds no program that asks: those of the test above lie in folders within it.
  process.env.PATH = dir + delimiter;
  const lines: string[] = [];
  expect(await askUser(box, (line) => lines.push(line), new AbortController().signal)).toBe(0);
  expect(lines.length).toBe(1);
  process.env.PATH = path;
});
