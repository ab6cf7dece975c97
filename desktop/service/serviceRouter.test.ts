/*
 * Drives the service router from both of its sides, as the main process and as the page, with a
 * real core that stores into a folder made for each test. The function made() builds the router
 * around instruments that only answer or take notes, and collects what goes to the main process. A
 * MadePort is the page's end: a test speaks through it and then takes what the router has posted.
 * Remote calls are answered in a later turn, so the tests let the turn end before they look, while
 * the core answers a ping at once.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { ServiceToMain } from "../../src/coreHost/hostMessages.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import type { ShellPort } from "../shell/desktopShell.ts";
import { CoreService } from "./coreService.ts";
import { type Instruments, ServiceRouter } from "./serviceRouter.ts";

class MadePort implements ShellPort {
  readonly got: Record<string, unknown>[] = [];
  isClosed = false;
  /**
   * Empty until the router has registered its own handlers, so speaking on a port that nobody has
   * taken does nothing.
   */
  private heard: (message: unknown, ports: readonly ShellPort[]) => void = () => {};
  private closed: () => void = () => {};

  post(message: unknown): void {
    this.got.push(message as Record<string, unknown>);
  }

  on(event: "message" | "close", handler: (message: unknown, ports: readonly ShellPort[]) => void): void {
    if (event === "message") this.heard = handler;
    else this.closed = handler as () => void;
  }

  /**
   * Nothing to do, as messages are handed over by direct calls and none wait in a queue.
   */
  start(): void {}

  /**
   * Only notes that the router closed the port. The close handler does not run by itself; a test
   * calls leave for that.
   */
  close(): void {
    this.isClosed = true;
  }

  /** What the page does. */
  say = (message: unknown) => this.heard(message, []);
  leave = () => this.closed();

  /**
   * Empties the list as well, so each comparison sees only what came since the last one.
   */
  take = () => this.got.splice(0);
}

let dir = "";
// A new folder each time, so that no core goes on from the record of another test.
beforeEach(() => {
  dir = madeFolder();
});

/**
 * Promise callbacks that are ready run before the next immediate, so a remote call whose method
 * waits for nothing outside has been answered by then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));
const NETWORK = { name: "network", data: { time: 1 } };

function made() {
  const main: ServiceToMain[] = [];
  const calls: unknown[] = [];
  // Makes a function that writes down its name and arguments, all in one list, so that the order
  // of calls across the made parts can be compared.
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args]);
  const instruments: Instruments = {
    configure: ({ mode }) => {
      // Fails with a code, as the real service does for a mode it cannot offer, to show that the
      // code reaches the page.
      if (mode === "usb") throw Object.assign(new Error("not here"), { code: "UNAVAILABLE" });
      return Promise.resolve();
    },
    search: () => ({
      lanLink: () => ({}),
      // Gives its options back, so the answer shows what was left of the page's arguments after
      // they were checked.
      sweep: (options) => options,
      resolveHost: async (host) => ({ address: `of ${host}` }),
      browseDnsSd: () => ({}),
      listenBeacons: () => ({}),
    }),
    listUploadDays: () => ({ days: [] }),
    coreState: note("coreState"),
    watchNetwork: note("watchNetwork"),
    replayNetwork: () => NETWORK,
    close: note("close"),
  };
  const router = new ServiceRouter({
    toMain: (message) => main.push(message),
    instruments: () => instruments,
    crewLan: () => {
      throw new Error("no crew here");
    },
    isOnline: () => true,
    exit: note("exit"),
    startAgain: note("startAgain"),
    slept: () => {},
  });
  const boot = () => router.fromMain({ type: "boot", dir });
  // Empties the list of messages to the main process too.
  const types = () => main.splice(0).map(({ type }) => type);
  return { router, main, types, calls, boot };
}

test("before and after the boot, until it quits", async () => {
  const { router, types, calls, boot } = made();
  const port = new MadePort();
  router.fromMain({ type: "ui", state: "gone" });
  // A page message without a port must do no harm.
  router.fromMain({ type: "page" });
  router.fromMain({ type: "page" }, [port]);
  port.say({ k: "rpc", id: 1, method: "nmea.resolveHost", args: { host: "boat" } });
  port.say({ k: "core", msg: { type: "ping", id: 1 } });
  await settled();
  // Before the boot there are no instruments, so the call is answered with null and not with an
  // error. The ping gets no answer, as there is no core yet.
  expect(port.take()).toEqual([{ k: "rpc", id: 1, ok: true, value: null }]);
  boot();
  expect(port.take()).toMatchObject([{ k: "core", msg: { type: "out" } }]);
  boot();
  // The second boot is ignored: the main process hears "ready" once.
  expect(types().filter((type) => type === "ready")).toHaveLength(1);
  port.say({ k: "core", msg: { type: "ping", id: 2 } });
  expect(port.take()).toMatchObject([{ k: "core", msg: { type: "pong", id: 2 } }]);
  router.fromMain({ type: "message-open", thread: "t" });
  router.fromMain({ type: "sound-fault", on: true });
  expect(port.take()).toEqual([
    { k: "event", name: "message-open", data: { thread: "t" } },
    { k: "event", name: "sound-fault", data: { on: true } },
  ]);
  router.fromMain({ type: "quit" });
  // The instruments are closed before the process is asked to exit.
  expect(calls.slice(-2)).toEqual([["close"], ["exit"]]);
});

test("a failed boot is told once, and the process stays", () => {
  const { router, main } = made();
  // A device file is no directory, so no folder can be made below it and the boot fails in the
  // file system.
  router.fromMain({ type: "boot", dir: "/dev/null/none" });
  // Arrays must agree in length here too, so this also proves that nothing else was told.
  expect(main).toMatchObject([{ type: "failed", error: expect.stringContaining("ENOTDIR") }]);
});

test("a new page takes the old one's place and first hears what it missed, then the core's last output", async () => {
  const { router, boot } = made();
  const [first, second] = [new MadePort(), new MadePort()];
  boot();
  router.fromMain({ type: "page" }, [first]);
  // Asked by the first page, but not yet answered when the second one takes its place in the same
  // turn.
  first.say({ k: "rpc", id: 5, method: "nmea.resolveHost", args: { host: "boat" } });
  router.fromMain({ type: "sound-fault", on: true });
  // Watched only from here on, so that the inputs of the boot are not counted.
  const inputs = vi.spyOn(CoreService.prototype, "input");
  router.fromMain({ type: "page" }, [second]);
  // The old port's closing arrives after the new page is there. It must not count as the loss of
  // the page, and no second input may follow from it.
  first.leave();
  expect(first.isClosed).toBe(true);
  // No conversation is on the screen any more: its messages are notified again.
  expect(inputs.mock.calls).toEqual([[{ kind: "command", cmd: { type: "chat.viewing", thread: null } }]]);
  expect(second.take()).toMatchObject([
    { k: "event", ...NETWORK },
    { k: "event", name: "sound-fault", data: { on: true } },
    { k: "core", msg: { type: "out" } },
  ]);
  await settled();
  // The answer to the first page's call goes to the page that is there now.
  expect(second.take()).toEqual([{ k: "rpc", id: 5, ok: true, value: { address: "of boat" } }]);
  router.fromMain({ type: "silence" });
  // The output that follows the silencing is not awaited by any message, so the test gives it 300
  // ms.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(second.take()).toMatchObject([{ k: "core", msg: { type: "out" } }]);
  router.fromMain({ type: "quit" });
});

test.each([true, false])(
  "a page that asked for the core before it was there hears its log, another does not: %s",
  async (asks) => {
    const { router, boot } = made();
    const port = new MadePort();
    const say = (msg: object) => port.say({ k: "core", msg });
    router.fromMain({ type: "page" }, [port]);
    // Comes before the core exists, so the router has to remember that this page asked.
    if (asks) say({ type: "init" });
    boot();
    const cmd = { type: "anchor.drop", lat: 50.1512, lon: -5.0584, radius: 35 };
    say({ type: "input", input: { kind: "command", cmd } });
    say({ type: "ping", id: 1 });
    await settled();
    say({ type: "ping", id: 2 });
    // Looks through the text of all that was posted, so it does not matter which message carries
    // the log's row.
    expect(JSON.stringify(port.take()).includes('"kind":"anchor-watch"')).toBe(asks);
    router.fromMain({ type: "quit" });
  },
);

test("a notification that is tapped while no window is open has its thread opened by the next page, once", () => {
  const { router } = made();
  const [first, second] = [new MadePort(), new MadePort()];
  // No page is there yet, so the thread is held for the first one that comes and then forgotten:
  // the second page gets nothing.
  router.fromMain({ type: "message-open", thread: "t" });
  router.fromMain({ type: "page" }, [first]);
  router.fromMain({ type: "page" }, [second]);
  expect([first.take(), second.take()]).toEqual([[{ k: "event", name: "message-open", data: { thread: "t" } }], []]);
});

test("remote calls answer a value, or what went wrong", async () => {
  const { router, main, boot } = made();
  const port = new MadePort();
  boot();
  router.fromMain({ type: "page" }, [port]);
  // Drops what the boot and the new page brought, so that only the calls below are compared.
  port.take();
  main.length = 0;
  const sweep = { hosts: ["10.0.0.2"], ports: [10110], connectTimeoutMs: 300, readMs: 500, concurrency: 8 };
  // "toString" is inherited by each object, and must still count as unknown. A host that is no
  // text is left out of the sweep, and an unknown theme mode becomes "auto".
  const cases: [method: string, args: unknown, answer: object][] = [
    ["toString", null, { ok: false, error: "no such service method: toString" }],
    ["nmea.configure", { mode: "usb" }, { ok: false, error: "not here", code: "UNAVAILABLE" }],
    ["nmea.configure", { mode: "tcp" }, { ok: true, value: null }],
    ["nmea.sweep", { ...sweep, hosts: ["10.0.0.2", 7] }, { ok: true, value: sweep }],
    ["nmea.listSources", null, { ok: true, value: { sources: [] } }],
    ["alarm.sample", { level: 0.5 }, { ok: false, error: "alarm.sample: a level and a length" }],
    ["alarm.sample", { level: 0.5, ms: 800 }, { ok: true, value: null }],
    ["theme.set", { mode: "pink" }, { ok: true, value: null }],
  ];
  // The ids start at 0, which has to be answered like any other id.
  for (const [id, [method, args, answer]] of cases.entries()) {
    port.say({ k: "rpc", id, method, args });
    await settled();
    expect(port.take()).toEqual([{ k: "rpc", id, ...answer }]);
  }
  // The sample without a length was refused before it reached the main process, so one sample and
  // one theme remain.
  expect(main).toEqual([
    { type: "sample", level: 0.5, ms: 800 },
    { type: "theme", theme: { mode: "auto", at: null } },
  ]);
  router.fromMain({ type: "quit" });
});
