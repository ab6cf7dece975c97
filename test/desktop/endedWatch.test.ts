// What ends a watch on the desktop, or would silence it: the built application undoes it, or is heard.
import { once } from "node:events";
import { renameSync, writeFileSync } from "node:fs";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { madeFolder } from "../made/madeFolder.ts";
import { type MadeSystemBus, madeSystemBus } from "./madeSystemBus.ts";
import { isArmed, RunningApplication } from "./runningApplication.ts";

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });

let application: RunningApplication;
let bus: MadeSystemBus;

beforeAll(async () => {
  bus = await madeSystemBus(madeFolder());
  // Set before the application starts, which takes its environment from this process.
  vi.stubEnv("DBUS_SYSTEM_BUS_ADDRESS", bus.busAddress);
  application = await RunningApplication.start();
  await application.dropAnchor();
});
afterAll(async () => {
  // The browser would wait for answers there before it ends.
  await bus?.close();
  await application?.close();
});
// What a test waits for must be said during that test, not left from the one before.
beforeEach(() => {
  application.heard.all.length = 0;
});

/**
 * Keeps only the name of the sound: a path that ends in "alarm-cycle-siren.wav" becomes
 * "cycle-siren".
 */
const sounded = () => application.callsOf("paplay").map((call) => call.replace(/^.*alarm-|\.wav$/g, ""));

test("a page that is busy while its service ends is loaded anew without a question, and joined to the next one", async () => {
  application.keepPageBusy(4000);
  application.killService();
  // Only a page that is joined to a living service can change the circle.
  const asking = setInterval(() => application.command("anchor.radius", { radius: 31 }), 500);
  // The radius is sent every half second, because a command given while no service is joined may
  // be lost. Once 31 shows, one has reached the new service.
  await application.shows(({ drag }) => (drag as { radius?: number } | undefined)?.radius === 31);
  clearInterval(asking);
  expect(application.callsOf("zenity")).toEqual([]);
});

test("a computer that slept for four hours tells of that gap", async () => {
  const sleptMs = 4 * 3_600_000;
  application.wakeAfter(sleptMs);
  await application.shows(({ drag }) => {
    // A gap counts if its length is within a minute of 14400000 ms. Missing times become 0, so an
    // event without them has no length and does not match.
    const { events = [] } = drag as { events?: { event: { type: string; from?: number; to?: number } }[] };
    return events.some(
      ({ event: { type, from = 0, to = 0 } }) => type === "gap" && Math.abs(to - from - sleptMs) < 60_000,
    );
  });
  await application.shows(isArmed);
});

test("a store that cannot be opened is heard at once, and the watch is back when it can", async () => {
  const [store, away] = [application.at("data/watch-core"), application.at("away")];
  // The next service has to open the store anew and finds an empty file in its place.
  application.killService();
  renameSync(store, away);
  writeFileSync(store, "");
  const before = sounded().length;
  await vi.waitFor(() => expect(sounded().length).toBeGreaterThan(before), { timeout: 60_000 });
  // The real store is first brought beside its place, so that only one rename lies between taking
  // the empty file away and putting the store back. A service that starts just then hardly finds
  // the place vacant.
  renameSync(away, `${store}-`);
  renameSync(store, away);
  renameSync(`${store}-`, store);
  application.heard.all.length = 0;
  await application.shows(isArmed);
});

test("a system that shuts down is heard in the seconds that are left, and its chime outlives the application", async () => {
  // The one of the last test may still sound.
  await vi.waitFor(() => expect(application.soundsNow).toBe(false), { timeout: 30_000 });
  // Counted only once all is quiet, so the single new sound below belongs to the shutdown.
  const before = sounded().length;
  bus.say("PrepareForShutdown", true);
  await vi.waitFor(() => expect(sounded().slice(before)).toEqual([expect.stringMatching(/^chime/)]), { timeout: 5000 });
  const { main } = application;
  if (main === undefined) throw new Error("There is no main process");
  main.kill("SIGTERM");
  await once(main, "exit");
  // The application has exited by now, so the player must not have been ended along with it.
  expect(application.soundsNow).toBe(true);
});
