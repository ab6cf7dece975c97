// One page of pictures of the chart: each view by day and at night, in both looks, on a phone, a laptop and a large screen.
// `npx tsx scripts/chartPictures.ts`, with words of the names of views, looks, themes or screens to draw only those.
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Browser, Page } from "playwright-core";
import { OBJECTS } from "../standin/data/area.ts";
import { LocalApplication } from "./localApplication.ts";
import { readyBrowser } from "./readyBrowser.ts";

/**
 * Starts the application on this computer and photographs its page in a browser. Each chosen
 * combination of view, screen, look and theme gets a browser context of its own, so that no stored
 * setting carries over to the next picture. `picture` brings the page to its view and waits until
 * the chart has settled. The rows gathered on the way become index.html at the end, which
 * therefore shows only the pictures of this run.
 */
const OUT = fileURLToPath(new URL("../dist/pictures/", import.meta.url));
const { westBay, ardvale, ardvaleHarbour, narrows, middleGround } = OBJECTS;
const MOST_MS = 300_000;
/** Names, hills, and then the rose come after the depths. */
const REST_MS = 12_000;
const POSITION_MS = 1000;

interface View {
  readonly name: string;
  readonly at: { readonly lon: number; readonly lat: number };
  readonly zoom: number;
  /** How far north of the boat her anchor lies: beyond its circle she drags. */
  readonly anchorM?: number;
}

/**
 * The radius in metres. With her anchor 25 m away the boat lies inside the circle; at 2 * 60 = 120
 * m she is outside.
 */
const CIRCLE_M = 60;
/** The alarm waits for positions that agree. */
const DRAG_MS = 15_000;

const VIEWS: readonly View[] = [
  { name: "whole-area", at: { lon: -29.9, lat: 46.81 }, zoom: 9.6 },
  { name: "mountain-coast", at: { lon: ardvale.lon + 0.03, lat: ardvale.lat + 0.02 }, zoom: 12.5 },
  { name: "west-bay", at: westBay, zoom: 13.5 },
  { name: "harbour-town", at: ardvaleHarbour, zoom: 14.5 },
  { name: "strait", at: narrows, zoom: 13.5 },
  { name: "at-anchor", at: westBay, zoom: 15.5, anchorM: 25 },
  { name: "drag-alarm", at: westBay, zoom: 15.5, anchorM: 2 * CIRCLE_M },
  { name: "open-sea", at: { lon: middleGround.lon + 0.02, lat: middleGround.lat }, zoom: 11.5 },
];
/**
 * Sizes are in CSS pixels and the ratio multiplies them: the phone's picture is 390 * 3 = 1170 by
 * 844 * 3 = 2532 pixels.
 */
const SCREENS = [
  { name: "phone", width: 390, height: 844, ratio: 3 },
  { name: "laptop", width: 1440, height: 900, ratio: 2 },
  { name: "large", width: 2560, height: 1440, ratio: 1 },
] as const;
const LOOKS = [
  { name: "traditional", prefs: { chartLook: "traditional" } },
  { name: "with-rose", prefs: { chartLook: "traditional", traditionalParts: true } },
  { name: "standard", prefs: { chartLook: "standard" } },
] as const;
const THEMES = ["day", "night"] as const;

const wanted = process.argv.slice(2);
/**
 * Each list looks only at the words that name something in it, and a list that no word names is
 * taken whole. With "phone night" there is one screen and one theme, but all 8 views and 3 looks:
 * 24 pictures. A misspelt word narrows nothing.
 */
const isWanted = (name: string, all: readonly { readonly name: string }[]): boolean => {
  const named = wanted.filter((word) => all.some((one) => one.name === word));
  return named.length === 0 || named.includes(name);
};
const chosen = <Item extends { readonly name: string }>(all: readonly Item[]): readonly Item[] =>
  all.filter(({ name }) => isWanted(name, all));

const AT_THE_BOAT = { latitude: westBay.lat, longitude: westBay.lon };

/** Lets `dropAnchor` talk to the watch. */
function keepCoreWorker(): void {
  // This runs inside the page, where the function arrives as text, so it can use nothing of this
  // module. It must be in place before the page makes its workers, or the one named "core" is not
  // kept.
  window.Worker = class extends Worker {
    constructor(url: string | URL, options?: WorkerOptions) {
      super(url, options);
      if (options?.name === "core") Reflect.set(window, "coreWorker", this);
    }
  };
}

async function dropAnchor(page: Page, northM: number): Promise<void> {
  // A degree of latitude is about 111,200 m, so 120 m to the north adds about 0.00108 degrees. The
  // longitude stays the boat's, which makes `northM` the whole distance.
  const cmd = { type: "anchor.drop", lat: westBay.lat + northM / 111_200, lon: westBay.lon, radius: CIRCLE_M };
  await page.evaluate((command) => {
    const core = Reflect.get(window, "coreWorker") as Worker;
    core.postMessage({ type: "input", input: { kind: "command", cmd: command } });
  }, cmd);
  await page.waitForTimeout(DRAG_MS);
}

/**
 * The order counts: first a depth such as 4.2 must be shown, then the anchor goes down, and only
 * then does the chart move, so that the wait for pending depths is about the view that is
 * photographed.
 */
async function picture(page: Page, { at, zoom, anchorM }: View): Promise<Buffer> {
  const hasDepth = page.locator(".qm-hud-depth").filter({ hasText: /\d\.\d/ });
  await hasDepth.waitFor();
  if (anchorM !== undefined) await dropAnchor(page, anchorM);
  await page.evaluate(
    ([lon, lat, to]) => {
      const { map } = Reflect.get(window, "__quillomarn") as {
        map: { fire(name: string): void; jumpTo(view: object): void };
      };
      // So that the chart no longer follows the boat.
      map.fire("dragstart");
      map.jumpTo({ center: [lon, lat], zoom: to });
    },
    [at.lon, at.lat, zoom] as const,
  );
  await page.waitForFunction(() => {
    const { chart } = Reflect.get(window, "__quillomarn") as { chart: { depth: { shownPending(): number } } };
    return chart.depth.shownPending() === 0;
  });
  await page.waitForTimeout(REST_MS);
  return page.screenshot();
}

const application = await LocalApplication.start({ folder: join(OUT, "application") });
const browser: Browser = await readyBrowser();
const rows: string[] = [];
try {
  for (const view of chosen(VIEWS)) {
    const cells: string[] = [];
    for (const { name: screen, width, height, ratio } of chosen(SCREENS)) {
      for (const { name: look, prefs } of chosen(LOOKS)) {
        // The themes are bare strings, wrapped because `chosen` picks by name.
        for (const { name: theme } of chosen(THEMES.map((name) => ({ name })))) {
          const context = await browser.newContext({
            ...{ viewport: { width, height }, deviceScaleFactor: ratio, hasTouch: screen === "phone" },
            ...{ permissions: ["geolocation"], geolocation: AT_THE_BOAT },
          });
          context.setDefaultTimeout(MOST_MS);
          const stored = { "quillomarn:v1": JSON.stringify(prefs), "quillomarn:theme": theme };
          // An init script, so that the settings are in localStorage before the page's own scripts
          // read them.
          await context.addInitScript((texts) => {
            for (const [key, text] of Object.entries(texts)) localStorage.setItem(key, text);
          }, stored);
          await context.addInitScript(keepCoreWorker);
          // A single one is old before the chart is drawn, and the boat would be missing.
          const tell = () => void context.setGeolocation(AT_THE_BOAT).catch(() => {});
          // Goes on until the picture is taken. A call that fails, as when the context closes
          // under it, is ignored.
          const positions = setInterval(tell, POSITION_MS);
          const page = await context.newPage();
          await page.goto(application.signedInAddress);
          // For example west-bay-phone-standard-night.png; the four names together keep the files
          // apart.
          const file = `${[view.name, screen, look, theme].join("-")}.png`;
          mkdirSync(OUT, { recursive: true });
          writeFileSync(join(OUT, file), await picture(page, view));
          clearInterval(positions);
          await context.close();
          console.log(file);
          cells.push(
            `<figure><img src="${file}" loading="lazy"><figcaption>${screen}, ${look}, ${theme}</figcaption></figure>`,
          );
        }
      }
    }
    rows.push(`<h2>${view.name}</h2><div>${cells.join("")}</div>`);
  }
} finally {
  // Also reached when a picture fails; the error then goes on, and index.html is not written.
  await browser.close();
  await application.close();
}
const style =
  "body{font:1rem sans-serif}div{display:flex;flex-wrap:wrap;gap:1rem}img{max-width:40rem;max-height:40rem}figure{margin:0}";
writeFileSync(
  join(OUT, "index.html"),
  `<!doctype html><meta charset="utf-8"><title>Chart</title><style>${style}</style>${rows.join("")}`,
);
console.log(join(OUT, "index.html"));
process.exit(0);
