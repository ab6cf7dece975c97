// The page without a network, and as a newer build of it arrives.
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { SLOW_MS, VisitedPage } from "./builtPage.ts";
import type {} from "./corePage/main.ts";

/**
 * A page under the control of its service worker is opened first; then the served side changes, by
 * stopping the server or by overwriting files in the build's folder, and a reload or a fetch shows
 * what the page makes of it. The folder and the server are shared by the tests, so the index page
 * and the worker's script are written back and the server is started again.
 */
const built = new VisitedPage("corePage");

beforeAll(() => writeFileSync(join(built.folder, "other.html"), "<!doctype html><title>Another page</title>"));

/** The page once its offline worker serves it. */
async function opened(): Promise<Page> {
  const page = await built.context.newPage();
  await page.goto(built.served.address);
  // The first load comes from the server, before any worker is in charge. Without this wait a
  // reload could go past the worker.
  await page.waitForFunction(() => navigator.serviceWorker.controller !== null);
  return page;
}

/**
 * Right after a reload there may be no state yet, which counts as not armed.
 */
const armed = (page: Page) => page.waitForFunction(() => Boolean(window.core.watchState?.armed?.anchor));

test("without a network the page opens again, and the watch goes on", async () => {
  const page = await opened();
  await page.evaluate(() => window.core.command({ type: "anchor.drop", lat: 50.15, lon: -5.06, radius: 35 }));
  await armed(page);
  // Another page of the same site must not become what opens offline.
  const other = await built.context.newPage();
  await other.goto(`${built.served.address}other.html`);
  expect(await other.title()).toBe("Another page");
  await other.close();
  await built.served.stop();
  try {
    // The server is gone, so the page comes from the worker and the anchor from what the device
    // kept.
    await page.reload();
    await armed(page);
  } finally {
    // Started again even after a failure, as the following tests need it.
    await built.served.start();
  }
});

test("a newer page whose scripts are lost on the way, and a server in trouble, leave the page that is kept", async () => {
  const page = await opened();
  const file = join(built.folder, "index.html");
  const whole = readFileSync(file, "utf8");
  // First the page names a script that the folder does not have, as "assets/newer-0.js"; then the
  // page itself is missing.
  const troubles = [
    () => writeFileSync(file, whole.replaceAll(/assets\/[\w-]+\.js/g, "assets/newer-0.js")),
    () => rmSync(file),
  ];
  try {
    for (const trouble of troubles) {
      trouble();
      // The second time it would come from what the first one kept.
      for (let visit = 0; visit < 2; visit += 1) {
        await page.reload();
        await page.waitForFunction(() => window.core.standing.state === "running");
      }
    }
  } finally {
    writeFileSync(file, whole);
  }
});

test("what the site serves beside the build's own files is read anew each time", async () => {
  const page = await opened();
  const read = () => page.evaluate(async () => (await fetch("./release.json")).text());
  // An answer kept from the first round would give "1" again in the second.
  for (const release of ["1", "2"]) {
    writeFileSync(join(built.folder, "release.json"), release);
    expect(await read()).toBe(release);
  }
});

test("a newer build waits until it is asked for; the same build anew takes over by itself", async () => {
  const page = await opened();
  const file = join(built.folder, "serviceWorker.js");
  const worker = readFileSync(file, "utf8");
  const [, build = ""] = /build: ?["`](\w{10})["`]/.exec(worker) ?? [];
  /** Asks again: a question that joins an earlier one gets the answer of before. */
  const untilFound = async (isThere: () => boolean) => {
    // The registration cannot be handed out of the page, so the result is emptied.
    const update = () => page.evaluate(async () => (await navigator.serviceWorker.ready).update().then(() => {}));
    await expect
      .poll(() => update().then(() => page.evaluate(isThere)), { timeout: SLOW_MS, interval: 1000 })
      .toBe(true);
  };
  const workerOf = () => page.evaluate(() => navigator.serviceWorker.controller);
  await page.evaluate(() => {
    navigator.serviceWorker.addEventListener("controllerchange", () => {
      document.title = "taken over";
    });
  });
  // One more comment changes the script's bytes, which is enough for the browser to install it as
  // a new worker, while the build's id stays the same.
  writeFileSync(file, `${worker}\n// Released again.`);
  await untilFound(() => document.title === "taken over");
  expect(await workerOf()).not.toBeNull();
  // Another id of the same length makes it a different build, which has to wait.
  writeFileSync(file, worker.replaceAll(build, "0123456789"));
  await untilFound(() => window.updater.waiting === "0123456789");
  // Listens before the update is applied, because applying it loads the page again.
  const loaded = page.waitForEvent("load");
  expect(await page.evaluate(() => window.updater.apply())).toBe(true);
  await loaded;
  await page.waitForFunction(async () => (await caches.keys()).includes("quillomarn-shell-0123456789"));
  writeFileSync(file, worker);
});
