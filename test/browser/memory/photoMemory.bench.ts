// What the application still holds after hundreds of a place's photos were looked at and everything was closed again.
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { bench } from "vitest";
import { LocalApplication } from "../../../scripts/localApplication.ts";
import { placeChanged } from "../../../standin/backend/calls/places/publishedPlaces.ts";
import { addSamplePhoto } from "../../../standin/backend/samples/samplePhoto.ts";
import { madeFolder } from "../../made/madeFolder.ts";
import { SLOW_MS } from "../builtPage.ts";
import { WatchedBrowser } from "./watchedBrowser.ts";

/** QM_PHOTOS makes them fewer. */
const PHOTOS = Number(process.env.QM_PHOTOS ?? 500);
const PLACE = "West Bay";
/** Close by, with one photo: what the first look leaves for good, such as compiled code, is no growth. */
const FIRST_PLACE = "Hollin Haven";
/** So many are looked at in full size too. */
const FULL = 20;
const GROWTH_MAX_MIB = 3;

const folder = madeFolder();
const application = await LocalApplication.start({ folder });
application.backend.perform((asked) => {
  const place = asked.db.get<{ id: string; author: string }>("SELECT id, author FROM places WHERE name = :PLACE", {
    PLACE,
  });
  if (!place) throw new Error(`there is no ${PLACE}`);
  for (let seed = 2; seed < PHOTOS; seed += 1) {
    addSamplePhoto(asked, { author: place.author, kind: "place", place: place.id, seed });
  }
  placeChanged(asked, place.id);
});
const browser = await WatchedBrowser.open({
  ...{ url: application.signedInAddress, profile: join(folder, "browser"), size: [1280, 800] },
});

/** What is seen and has such words, as an expression of the page. */
const seen = (selector: string, words = /^/) =>
  `[...document.querySelectorAll(${JSON.stringify(selector)})].find((one) => one.checkVisibility() &&
    ${words}.test((one.ariaLabel || one.textContent).trim()))`;

async function until(expression: string): Promise<void> {
  const endMs = performance.now() + 2 * SLOW_MS;
  while (!(await browser.run(`Boolean(${expression})`))) {
    if (performance.now() > endMs) throw new Error(`it never came to ${expression}`);
    await sleep(20);
  }
}

async function press(selector: string, words?: RegExp): Promise<void> {
  await until(seen(selector, words));
  await browser.run(`${seen(selector, words)}.click()`);
}

const TILES = `[...document.querySelectorAll(".qm-photo img")]`;

/** Opens a place, looks at all its photos, at the first ones in full size, and closes everything. */
async function look(place: string, photos: number, full: number): Promise<void> {
  await press("button", /^Search/);
  await until(seen("input[type=search]"));
  await browser.run(`{
    const field = ${seen("input[type=search]")};
    field.value = ${JSON.stringify(place)};
    field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  }`);
  await press(".qm-search button", new RegExp(`${place}\\s*(Anchorage|Harbour)`));
  await until(`${TILES}.length >= ${photos} && ${TILES}.every(({ naturalWidth }) => naturalWidth > 0)`);
  await press(".qm-photo-open");
  for (let n = 1; n <= full; n += 1) {
    await until(`${seen(".qm-viewer-picture img")}?.naturalWidth > 0`);
    if (n < full) await press(".qm-viewer-foot button", /^Next/);
  }
  await press(".qm-viewer-foot button", /^Close/);
  await press("button", /^Close/);
  await until(`!${seen(".qm-photo")}`);
}

bench(
  `${PHOTOS} photos looked at, and all closed`,
  async () => {
    await look(FIRST_PLACE, 1, 1);
    const before = new Map([...(await browser.heaps()), ...(await browser.processes())]);
    await look(PLACE, PHOTOS, FULL);
    const after = new Map([...(await browser.heaps()), ...(await browser.processes())]);
    const names = ["page: objects", "page: arrays", "process: renderer", "process: browser"];
    const rounded = (value = 0) => Math.round(value * 10) / 10;
    console.table(
      Object.fromEntries(
        names.map((name) => [name, { before: rounded(before.get(name)), after: rounded(after.get(name)) }]),
      ),
    );
    const grownMib = (after.get("page: objects") ?? 0) - (before.get("page: objects") ?? 0);
    if (grownMib > GROWTH_MAX_MIB) throw new Error("photos stay in the page's memory");
  },
  {
    ...{ iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
    async teardown(_task, mode) {
      if (mode !== "run") return;
      await browser.close();
      await application.close();
    },
  },
);
