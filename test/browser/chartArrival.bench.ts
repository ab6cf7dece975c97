// How soon a new view of the engraved chart has its depths, its marks and names, and its hills: the whole application, with
// the data of an earlier visit on the disk.
import type { Map as MapRenderer } from "maplibre-gl";
import type { Page } from "playwright-core";
import { bench, describe } from "vitest";
import type { ChartMap } from "../../page/chart/map/chartMap.ts";
import type { HachureLayer } from "../../page/chart/relief/hachureLayer.ts";
import type { DrawnTexture } from "../../page/chart/relief/reliefComposite.ts";
import type { WantedTile } from "../../page/chart/relief/reliefRequests.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import { readyBrowser } from "../../scripts/readyBrowser.ts";
import { LEVELS } from "../../src/chart/hachure/reliefGate.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";

/** Milliseconds from the move on. */
interface Arrival {
  /**
   * A stage that does not come within MOST_MS is left out of the result, and its cell in the table
   * stays empty.
   */
  readonly depths: number;
  readonly marks: number;
  /**
   * The first frame in which any texture of hills is visible, even if others are still to come.
   */
  readonly hills: number;
  /**
   * When every tile of strokes that the view itself needs is whole.
   */
  readonly allHills: number;
}

const { ardvale, westBay } = OBJECTS;
const MOUNTAINS = { center: [ardvale.lon + 0.03, ardvale.lat], zoom: 13 } as const;
/**
 * Every measured move to the mountains on a page in use starts from here, so that it is a real
 * change of view.
 */
const AWAY = { center: [westBay.lon, westBay.lat], zoom: 14 } as const;
const MOST_MS = 60_000;
/** Where no graphics processor draws, frames take as long as they are large: the figures are not to be about that. */
const SIZE = { width: 640, height: 400 };

const application = await LocalApplication.start({ folder: madeFolder() });
const browser = await readyBrowser();

async function opened(): Promise<Page> {
  const context = await browser.newContext({ viewport: SIZE });
  context.setDefaultTimeout(4 * SLOW_MS);
  // The loader of this file calls it in each function that has a name.
  await context.addInitScript({ content: "globalThis.__name = (named) => named" });
  const page = await context.newPage();
  await page.goto(application.signedInAddress);
  // A figure with a decimal, such as 4.2, in the depth readout shows that the application runs and
  // has a depth to tell.
  await page
    .locator(".qm-hud-depth")
    .filter({ hasText: /\d\.\d/ })
    .waitFor();
  return page;
}

/**
 * Moves the chart and notes when each of the four stages first holds. The function runs inside the
 * page, where this module's constants do not exist, so the view, the time limit and the coarsest
 * level of strokes are handed over as arguments.
 */
const arrival = (page: Page, view: typeof MOUNTAINS | typeof AWAY): Promise<Arrival> =>
  page.evaluate(
    async ([to, most, coarsest]) => {
      const { map, chart } = Reflect.get(window, "__quillomarn") as { map: MapRenderer; chart: ChartMap };
      const relief = (map.getLayer("relief") as unknown as { implementation: HachureLayer }).implementation;
      // What it is drawn from, for the view that it is drawn for.
      let hasHills = false;
      const composite = Reflect.get(Reflect.get(relief, "drawing"), "composite");
      // The original comes from the prototype, not from the object, which may still carry the
      // wrapper of an earlier call. Wrappers therefore never pile up, and each call watches its
      // own flag.
      const { draw } = Object.getPrototypeOf(composite);
      composite.draw = (...args: unknown[]) => {
        hasHills = (args[3] as readonly DrawnTexture[]).some(({ visibility }) => visibility > 0);
        draw.apply(composite, args);
      };
      const sources = ["feat-src", "feat-osm-src", "hazard-dot-src", "place-lettering", "mark-labels"];
      const hasPictures = () =>
        map.querySourceFeatures("place-lettering", { sourceLayer: "names" }).every(({ properties: { img } }) => {
          // A picture one pixel wide is only a placeholder and does not count as there. Names
          // without a picture hold nothing up.
          const image = img && map.getImage(`lettering-${chart.look.theme}~${img}`);
          return !img || (image && image.data.width > 1);
        });
      const tests: Record<keyof Arrival, () => boolean> = {
        // Without a depth layer this is undefined and not 0, so the stage does not count as
        // reached.
        depths: () => chart.depth?.shownPending() === 0,
        marks: () => sources.every((id) => map.isSourceLoaded(id)) && hasPictures(),
        hills: () => hasHills,
        allHills: () => {
          // Where no archive is, the coarse tiles that stand in for strokes never come.
          const wanted = Reflect.get(relief, "wanted") as readonly WantedTile[];
          const strokes = wanted.filter(({ prio, spec }) => prio === 0 && spec.zr >= coarsest);
          // An empty list would pass the second check, so there has to be at least one tile of
          // strokes.
          return strokes.length > 0 && strokes.every((tile) => Reflect.get(relief, "isWhole").call(relief, tile));
        },
      };
      // So that the chart no longer follows the boat.
      map.fire("dragstart");
      // Nothing is awaited between the wrapping of draw and the jump, so no frame of the old view
      // can set the flag.
      const startMs = performance.now();
      map.jumpTo(to as object);
      const found = new Map<string, number>();
      while (found.size < 4 && performance.now() - startMs < most) {
        // Gives the page time to work between two looks. The figures are therefore no finer than
        // about 10 ms.
        await new Promise((resolve) => setTimeout(resolve, 10));
        const ms = Math.round(performance.now() - startMs);
        for (const [name, isThere] of Object.entries(tests)) if (!found.has(name) && isThere()) found.set(name, ms);
      }
      return Object.fromEntries(found) as unknown as Arrival;
    },
    [view, MOST_MS, LEVELS.top + 1] as const,
  );

/**
 * The reload drops what the page holds in memory and leaves what is on the disk. The relief layer
 * must exist before arrival can reach into it, and the trip away makes the mountains a new view
 * again.
 */
async function openAgain(page: Page): Promise<void> {
  await page.reload();
  await page.waitForFunction(() => Reflect.get(window, "__quillomarn")?.map.getLayer("relief"));
  await arrival(page, AWAY);
}

/** As if the view's archives were on the disk, and it had never been shown. */
const forgetCoverage = (page: Page): Promise<void> =>
  page.evaluate(async () => {
    const names = (await indexedDB.databases()).map(({ name = "" }) => name);
    const kept = names.filter((name) => name.startsWith("quillomarn-relief-levels"));
    // With nothing to delete, the next figure would be about another case than its row says, so
    // the bench stops.
    if (kept.length === 0) throw new Error("no coverage was kept");
    for (const name of kept) {
      await new Promise((resolve, reject) => {
        // The handlers are set after the request is made, which is in time: its events come only
        // once this code has returned.
        Object.assign(indexedDB.deleteDatabase(name), { onsuccess: resolve, onerror: reject });
      });
    }
  });

/**
 * Filled by both benches and printed by the last teardown.
 */
const rows: Record<string, Arrival> = {};

describe("a view of mountains", () => {
  // One run and no warm-up, because a first visit happens once: a second run would find the data
  // on the disk.
  const options = { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 };
  bench(
    "out of archives, and once more",
    async () => {
      // The order matters, as each row needs what the steps before it left: first nothing, then
      // data without coverage, then both.
      const page = await opened();
      rows["first visit, hills out of archives"] = await arrival(page, MOUNTAINS);
      await forgetCoverage(page);
      await openAgain(page);
      rows["data on the disk, never shown"] = await arrival(page, MOUNTAINS);
      await openAgain(page);
      rows["shown on an earlier visit"] = await arrival(page, MOUNTAINS);
      // No reload here, so the return finds what the page still has in memory.
      await arrival(page, AWAY);
      rows["seen a moment ago"] = await arrival(page, MOUNTAINS);
      await page.context().close();
    },
    options,
  );
  bench(
    "traced by the page, and once more",
    async () => {
      // From here on the archives are missing, and the page has to trace the hills itself. The
      // fault is set before the page opens, in a new context with empty storage, so no archive of
      // the first bench can help.
      Object.assign(application.data.service, { fault: "missing", faulty: /relief-v1-archives/ });
      const page = await opened();
      await arrival(page, AWAY);
      rows["hills traced anew"] = await arrival(page, MOUNTAINS);
      await openAgain(page);
      rows["hills kept from an earlier visit"] = await arrival(page, MOUNTAINS);
    },
    {
      ...options,
      // Only the end of the last bench's run may close the browser and the application. Its
      // warm-up calls this too, in another mode.
      async teardown(_task, mode) {
        if (mode !== "run") return;
        console.table(rows);
        console.log("aims: marks 1000 after depths; hills 500, traced anew 3000, all of them 10000");
        await browser.close();
        await application.close();
      },
    },
  );
});
