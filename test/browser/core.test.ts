// The watch core in a worker of a real browser's page.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { PageCommand } from "../../src/watch/pageCommand.ts";
import { busSentences, gpsSentences, MadeBoat } from "../made/madeBoat.ts";
import { VisitedPage } from "./builtPage.ts";
import type {} from "./corePage/main.ts";

/**
 * Both the boat's place and the point where the anchor drops, so she lies in the middle of her
 * circle from the start.
 */
const ANCHOR = { lat: 50.1512, lon: -5.0584 };

const built = new VisitedPage("corePage");

async function opened(): Promise<Page> {
  const page = await built.context.newPage();
  await page.goto(built.served.address);
  return page;
}

/**
 * Read in the page over and over until it holds. A tab that is not the watching one stays at
 * "other-tab" and would time out here.
 */
const running = (page: Page) => page.waitForFunction(() => window.core.standing.state === "running");
const command = (page: Page, cmd: PageCommand) => page.evaluate((given) => window.core.command(given), cmd);
/**
 * The tests that widen the circle later go to 40 or more, so a radius other than 35 tells that a
 * later command arrived.
 */
const drop = (page: Page) => command(page, { type: "anchor.drop", ...ANCHOR, radius: 35 });
/**
 * There is no watch state until the core first tells one, hence the optional steps. After a reload
 * the page's objects are new, so an anchor seen then was told by the core anew.
 */
const armed = (page: Page) => page.waitForFunction(() => Boolean(window.core.watchState?.armed?.anchor));

test("it takes sentences and positions, and a page loaded anew goes on with the watch", async () => {
  const page = await opened();
  const boat = new MadeBoat(ANCHOR).at(0);
  const sentences = [gpsSentences.rmc(boat, Date.now()), busSentences.dpt(7.4)];
  await page.evaluate((all) => {
    for (const sentence of all) window.core.input({ kind: "nmea", sentence });
  }, sentences);
  // Position and depth come by separate sentences, so both are waited for before the other way in,
  // a ready fix, is tried.
  await page.waitForFunction(() => {
    const { position, depth } = window.core.watchState?.instruments ?? {};
    return position !== undefined && depth !== undefined;
  });
  // Made in the page, so that the fix carries the time of the clock that the page itself reads.
  await page.evaluate(({ lat, lon }) => {
    const now = Date.now();
    const fix = { lat, lon, fixTime: now, gpsTime: now, clockUncertaintyMs: 1000, acc: 4, source: "gps" };
    window.core.input({ kind: "fix", ...fix });
  }, ANCHOR);
  await drop(page);
  await armed(page);
  // Nothing is dropped again after this: the anchor can only come from what was stored.
  await page.reload();
  await armed(page);
});

// The first step waits for a plain false. While there is no crew yet the value is undefined, which
// does not pass, so the core has surely noticed the missing network before it gets one.
test("a core that began without a network hears that there is one, and that it went again", async () => {
  const page = await opened();
  await running(page);
  await command(page, { type: "crew.start", vesselId: "duck", name: "Duck" });
  for (const isOnline of [false, true, false]) {
    await built.context.setOffline(!isOnline);
    await page.waitForFunction((is) => window.core.watchState?.crew?.internetOnline === is, isOnline);
  }
  // The loop ends with the network cut, and the cut belongs to the context, not to this page.
  await built.context.setOffline(false);
});

test("the browser's position comes as it is, or as a block until it is allowed", async () => {
  const page = await opened();
  // Started before the permission is given, so that a block is heard first. Nobody starts it a
  // second time: the fix must come once the permission is there.
  await page.evaluate(() => window.position.start());
  await page.waitForFunction(() => window.blocks.includes(true));
  await built.context.grantPermissions(["geolocation"]);
  await built.context.setGeolocation({ latitude: ANCHOR.lat, longitude: ANCHOR.lon, accuracy: 7 });
  await page.waitForFunction(() => window.fixes.length > 0);
  const [fix] = await page.evaluate(() => window.fixes);
  // Only a place and an accuracy were set, so heading and speed have to be null and not 0, which
  // would mean north and standing still.
  expect(fix).toMatchObject({ ...ANCHOR, accuracy: 7, heading: null, speed: null });
});

test("a second tab says that the first one watches, and takes over when that closes", async () => {
  const first = await opened();
  // The first tab must be running before the second opens, or either of them could become the one
  // that watches.
  await running(first);
  await drop(first);
  await armed(first);
  const second = await opened();
  await second.waitForFunction(() => window.core.standing.state === "other-tab");
  // The tab that waits shows no state at all, rather than an old one.
  expect(await second.evaluate(() => window.core.watchState)).toBeUndefined();
  await first.close();
  // The anchor was dropped in the first tab only, so the second must have it from storage.
  await armed(second);
  expect(await second.evaluate(() => window.core.standing.state)).toBe("running");
});

test.each(["an error", "the device's sleep"])("after %s the core starts anew from what it stored", async (why) => {
  const page = await opened();
  await running(page);
  await drop(page);
  await armed(page);
  const [worker] = page.workers();
  // Listened for before the worker is made to fail: a new worker that came sooner would be missed.
  const another = page.waitForEvent("worker");
  await worker?.evaluate((isError) => {
    if (isError) {
      // Thrown from a timer, the error is uncaught in the worker. Thrown directly, it would only
      // reject this evaluate call and the core would run on.
      setTimeout(() => {
        throw new Error("made to fail");
      });
    }
    // The original function needs its own object as receiver, hence bind. From here on the
    // worker's clock reads 3 × 3,600,000 ms, three hours, more than before, while Date.now stays
    // as it was.
    const awakeM = performance.now.bind(performance);
    performance.now = () => awakeM() + 3 * 3_600_000;
  }, why === "an error");
  await another;
  // Only a core that knows of the anchor can widen its circle.
  await command(page, { type: "anchor.radius", radius: 40 });
  // Dropped with 35, so 40 shows both that the anchor survived and that the new core takes
  // commands.
  await page.waitForFunction(() => window.core.watchState?.drag?.radius === 40);
});

test("a full disk is told: what was set would end with a reload, though not with the core's worker", async () => {
  const page = await opened();
  await page.waitForFunction(() => window.core.standing.state === "running");
  const [worker] = page.workers();
  await worker?.evaluate(() => {
    // Changed on the prototype, so handles that are open already fail too. The change lives in
    // this worker's global scope alone and ends with the worker.
    const { prototype } = Reflect.get(globalThis, "FileSystemSyncAccessHandle");
    prototype.write = () => {
      throw new DOMException("full", "QuotaExceededError");
    };
  });
  await drop(page);
  // The anchor is dropped although it cannot be written; the page learns of that by isKept.
  await page.waitForFunction(() => !window.core.isKept);
  const another = page.waitForEvent("worker");
  await worker?.evaluate(() => {
    setTimeout(() => {
      throw new Error("made to fail");
    });
  });
  await another;
  await command(page, { type: "anchor.radius", radius: 40 });
  // The new worker has an unchanged write, so the anchor that was never stored is now kept, and
  // isKept turns true again.
  await page.waitForFunction(() => window.core.watchState?.drag?.radius === 40 && window.core.isKept);
});

test("a device that is full at its first visit watches, and keeps the watch as soon as there is room, also once it is full again", async () => {
  // Not by opened(), which would load the page at once: the quota has to be in force before the
  // first visit.
  const page = await built.context.newPage();
  // The quota can only be set over the DevTools protocol, which ties this test to Chromium.
  const browser = await built.context.newCDPSession(page);
  const { origin } = new URL(built.served.address);
  const giveRoom = (quotaSize: number) => browser.send("Storage.overrideQuotaForOrigin", { origin, quotaSize });
  // Radius and isKept are checked in one look, so that an isKept from before the command cannot
  // pass for the new one.
  const widen = async (radius: number, isKept: boolean) => {
    await command(page, { type: "anchor.radius", radius });
    await page.waitForFunction(
      ([wanted, is]) => window.core.watchState?.drag?.radius === wanted && window.core.isKept === is,
      [radius, isKept] as const,
    );
  };
  await giveRoom(1);
  await page.goto(built.served.address);
  await running(page);
  await drop(page);
  await armed(page);
  // The watch goes on in memory: the radius changes while nothing is kept.
  await widen(40, false);
  // Enough for the watch, not for what is kept free for it.
  await giveRoom(100_000);
  // No command is sent in between, so the core must try again by itself.
  await page.waitForFunction(() => window.core.isKept);
  await giveRoom(1e9);
  await widen(45, true);
  // One byte again, yet 50 and 55 must both be kept: it takes room that was set aside while there
  // was plenty.
  await giveRoom(1);
  await widen(50, true);
  await widen(55, true);
  await page.reload();
  // 55 was set while the disk was full. Finding it after the reload proves that it was truly
  // written, not merely reported as kept.
  await page.waitForFunction(() => window.core.watchState?.drag?.radius === 55);
});
