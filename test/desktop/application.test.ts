// The built application as a user has it: an anchor watch that drags, dies, comes back and is closed.
import { once } from "node:events";
import { existsSync } from "node:fs";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { childrenOf, isArmed, isRunning, RunningApplication } from "./runningApplication.ts";
import { pressClose } from "./shownPage.ts";

// Above the longest single wait in these tests, which is 90 seconds.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });

/**
 * One application for all tests, and each goes on where the last one stopped: the anchor is
 * dropped only in the first, and the later ones need that watch.
 */
let application: RunningApplication;

beforeAll(async () => {
  application = await RunningApplication.start();
});
afterAll(() => application?.close());

test("a boat that leaves her circle sounds the siren", async () => {
  // The computer is muted, and its system lets nobody keep it from sleeping or restarting.
  application.madeProgram(
    "pactl",
    "0",
    "Default Sink: speakers\nSink #0\n\tName: speakers\n\tMute: yes\n\tVolume: 80%",
  );
  application.madeProgram("systemd-inhibit", "0");
  application.endsWith("systemd-inhibit", 1);
  await application.dropAnchor();
  // Nothing has sounded yet, so the siren below comes from the boat's leaving.
  expect(application.callsOf("paplay")).toEqual([]);
  application.boat.sail(Date.now(), 5, 90);
  await vi.waitFor(() => expect(application.callsOf("paplay").at(-1)).toMatch(/alarm-cycle-siren\.wav$/), {
    timeout: 90_000,
  });
  await vi.waitFor(() => expect(application.output).toMatch(/alarm sounding: /), { timeout: 30_000 });
  // The made pactl says "Mute: yes"; a 0 here takes the mute off.
  await vi.waitFor(() => expect(application.callsOf("pactl")).toContain("set-sink-mute @DEFAULT_SINK@ 0"));
});

test("a service that is killed comes back with the watch, and the page with it", async () => {
  const [service] = childrenOf(application.main?.pid);
  // Cleared before the kill, so that messages of the old service cannot satisfy the waits below.
  application.heard.all.length = 0;
  process.kill(Number(service), "SIGKILL");
  // Node gives null as the exit code of a process that a signal ended.
  await vi.waitFor(() => expect(application.output).toMatch(/service exited \(null\); restarting/), {
    timeout: 30_000,
  });
  // What is said at Set is said to this page, too.
  await application.heard.next(
    (message) => message.k === "event" && /muted.*sleeps.*restarts/.test(JSON.stringify(message.data.found)),
  );
  await application.shows(isArmed);
});

test("a second start only brings the first one forward", async () => {
  expect(await once(application.startMain(), "exit")).toEqual([0, null]);
  // Stays null while a process runs: the first one has not ended.
  expect(application.main?.exitCode).toBeNull();
});

const asked = () => application.callsOf("zenity");
/** While somebody is asked, closing asks nothing more: the last answer may still be on its way. */
async function closedUntilAsked(close: () => unknown): Promise<string | undefined> {
  // With two questions asked so far, this waits for a third and returns the one at index 2. A try
  // that brings no question within five seconds is swallowed, and closing is tried again.
  const before = asked().length;
  while (asked().length === before) {
    await close();
    const isAsked = () => expect(asked().length).toBeGreaterThan(before);
    await vi.waitFor(isAsked, { timeout: 5000 }).catch(() => {});
  }
  return asked()[before];
}

test("a terminal that is closed, or that would suspend it, changes nothing; closing and Ctrl+C ask while the watch is set", async () => {
  // An answer of no, so the watch goes on after each question. The last way of closing changes
  // this to 0, which is yes.
  application.endsWith("zenity", 1);
  const pid = Number(application.main?.pid);
  for (const ended of [pid, Number(childrenOf(pid)[0])]) {
    for (const signal of ["SIGHUP", "SIGTSTP"]) process.kill(ended, signal);
  }
  for (const close of [() => process.kill(pid, "SIGINT"), pressClose]) {
    expect(await closedUntilAsked(close)).toMatch(/An anchor watch is set\. Closing Quillomarn stops it\./);
  }
  expect(application.output).toMatch(/not suspended/);
  // The one exit is that of the service killed in the earlier test; these signals added none.
  expect(application.output.match(/service exited/g)?.length).toBe(1);
});

test("whoever closes it all the same ends everything", async () => {
  application.endsWith("zenity", 0);
  const { main } = application;
  if (main === undefined) throw new Error("There is no main process");
  // Taken while the main process lives, as its children can no longer be found through it
  // afterwards. The wait for its exit also begins before closing, so the event cannot be missed.
  const children = childrenOf(main.pid);
  const exited = once(main, "exit");
  await closedUntilAsked(pressClose);
  expect(await exited).toEqual([0, null]);
  // The children may end a little after the main process.
  await vi.waitFor(() => expect(children.filter(isRunning)).toEqual([]));
  expect(existsSync(application.at("data/window.json"))).toBe(true);
});

test("a main process that is killed comes back with the watch", async () => {
  const { pid } = application.startMain();
  application.heard.all.length = 0;
  // No anchor is dropped again: the watch comes from what the last run kept.
  await application.shows(isArmed);
  const [service] = childrenOf(pid);
  process.kill(Number(pid), "SIGKILL");
  // Only the main process was killed; its service has to end by itself, or two would run beside
  // each other.
  await vi.waitFor(() => expect(isRunning(Number(service))).toBe(false), { timeout: 60_000 });
  // Another main process has come, and just one.
  const [next, ...others] = application.mainPids();
  expect([next === pid, others]).toEqual([false, []]);
  application.heard.all.length = 0;
  await application.shows(isArmed);
});
