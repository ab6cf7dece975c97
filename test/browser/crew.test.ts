// Two people in two browsers, who have nothing between them but the relay: they meet by an invite, see each other, and part.
import type { BrowserContext, Locator, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { rememberSignIn } from "./accountPage.ts";
import { isWhole, SLOW_MS } from "./builtPage.ts";
import { drawNoChart, servedApplication } from "./servedApplication.ts";
import { VOICE_ARGS } from "./voices.ts";

/** Beside the sample boat, and a little off. */
const PLACES = [
  { latitude: 46.8301, longitude: -29.9927, accuracy: 5 },
  { latitude: 46.8304, longitude: -29.9923, accuracy: 5 },
] as const;

// The made-up devices have a camera, too.
const served = servedApplication({ args: VOICE_ARGS, isCharted: false });
/**
 * Both pages are opened once and used by all three tests, each of which goes on from where the one
 * before it left the crew. The tests therefore depend on their order, and one alone would not find
 * its start.
 */
let sam: Page;
let ben: Page;

async function openContext(geolocation: (typeof PLACES)[number]): Promise<BrowserContext> {
  // Granted beforehand, so that no prompt of the browser stands in the way of a position or a
  // camera.
  const permissions = ["geolocation", "camera"];
  // Two charts drawn without a graphics card: small ones leave the machine some time for the rest.
  const context = await served.browser.newContext({ viewport: { width: 640, height: 360 }, permissions, geolocation });
  // Holds for every wait in the context that names no time of its own.
  context.setDefaultTimeout(4 * SLOW_MS);
  return context;
}

/** Signed in before. */
async function openPage({ email }: { readonly email: string }, place: (typeof PLACES)[number]): Promise<Page> {
  // A context for each person keeps their storage apart. The sign-in is put there before the page
  // exists, so its first load finds it.
  const context = await openContext(place);
  await rememberSignIn(context, served.application, email);
  return context.newPage();
}

/**
 * A string must match the whole name, so "Join" does not also find "Join a crew by invite"; a
 * regular expression matches as written. Where several buttons fit, the first is taken, as
 * Playwright refuses to click an ambiguous one.
 */
const button = (place: Page | Locator, name: string | RegExp) =>
  place.getByRole("button", { name, exact: typeof name === "string" }).first();
/**
 * For values that no locator can wait for: it reads again until the expectation holds.
 */
const poll = <T>(read: () => Promise<T>) => expect.poll(read, { timeout: 4 * SLOW_MS });

async function openCrew(page: Page): Promise<void> {
  await button(page, /^Social/).click();
  await button(page, /^Crew/).click();
}

/**
 * The invite is Sam's in every case. White space in the shown code is taken out, so "AB CD" would
 * become "ABCD".
 */
async function inviteCode(): Promise<string> {
  await button(sam, "Invite").click();
  const code = await sam.getByLabel("Pairing code").last().innerText();
  return code.replaceAll(/\s/g, "");
}

/** How many other devices the chart draws. */
const drawnPeers = (page: Page) =>
  page.evaluate(() => {
    const { map } = Reflect.get(window, "__quillomarn") as {
      map: { getLayer(id: string): unknown; queryRenderedFeatures(o: object): unknown[] };
    };
    // Until the layer exists the answer is 0, so a poll can begin before the chart is ready. It
    // counts drawn features, which is why the test asks for more than 0 and not for an exact
    // number.
    return map.getLayer("peer-dot") ? map.queryRenderedFeatures({ layers: ["peer-dot"] }).length : 0;
  });

beforeAll(async () => {
  // Sam's page is loaded here, Ben's stays empty: the invite link is to be the first thing he
  // opens.
  sam = await openPage(served.application.account, PLACES[0]);
  await sam.goto(served.application.address);
  ben = await openPage(served.application.second, PLACES[1]);
}, 6 * SLOW_MS);

test(
  "whoever opens the link of an invite is asked, comes aboard, and each chart shows the other's device",
  async () => {
    await openCrew(sam);
    await button(sam, /^Choose a boat/).click();
    await button(sam, /^Board/).click();
    await sam.getByText("On board", { exact: true }).first().waitFor();
    // Opened again, since going aboard has led away from the list that holds the invite.
    await openCrew(sam);
    const code = await inviteCode();
    // A camera reads it off a small phone, too.
    await sam.setViewportSize({ width: 360, height: 640 });
    // Polled, because the layout follows the new size a little later.
    await poll(() => isWhole(sam.getByRole("img", { name: "Pairing code" }))).toBe(true);
    await sam.setViewportSize({ width: 640, height: 360 });

    // As a phone's camera opens it.
    await ben.goto(`${served.application.address}join.html#crew=${encodeURIComponent(code)}`);
    await button(ben.getByRole("dialog", { name: /^Join .*crew\?$/ }), "Join").click();
    // Each side is waited for by itself: one may know of the connection before the other does.
    await sam.getByText("Connected to Ben Bower").waitFor();
    await ben.getByText("Connected to Sam Sample").waitFor();
    await button(sam, /^Social/).click();
    await button(sam, /Ben Bower aboard/).click();
    for (const page of [sam, ben]) {
      // Every look first moves both devices and then counts, so a position lost on the way is
      // followed by another.
      await poll(async () => {
        // The browser tells a place only when it changes.
        for (const [i, { latitude, ...place }] of PLACES.entries()) {
          // Less than 0.00001 degrees, about a metre, and always from the fixed place, so repeated
          // looks do not carry the boats away.
          const moved = { ...place, latitude: latitude + Math.random() / 1e5 };
          await [sam, ben][i]?.context().setGeolocation(moved);
        }
        return drawnPeers(page);
      }).toBeGreaterThan(0);
    }
  },
  20 * SLOW_MS,
);

test(
  "a device gets a name, which is typed undisturbed, and shows its camera",
  async () => {
    // Nobody looks at the charts any more.
    for (const page of [sam, ben]) {
      await drawNoChart(page.context());
      // The page loads anew without a chart, and by its stored state is still in the crew, so
      // nobody is invited again.
      await page.reload();
      await button(page, "Crew").click();
    }
    await button(ben, /^This device’s name/).click();
    const field = ben.getByRole("textbox", { name: "This device’s name" });
    await field.fill("Mast");
    // The list hears of the crew once a second meanwhile.
    await ben.waitForTimeout(3000);
    // Had the list rebuilt its rows on one of those updates, the field would be a new element
    // without the focus.
    expect(await field.evaluate((element) => element === document.activeElement)).toBe(true);
    // Added to what stands there: the name "Mast camera" on Sam's side shows that the first half
    // was not lost either.
    await field.pressSequentially(" camera");
    await field.press("Enter");
    await sam.getByText("Mast camera").first().waitFor();

    await button(ben, "Camera and position").click();
    await ben.getByRole("checkbox", { name: "Share my camera" }).check();
    await button(ben, "Done").click();
    await button(sam, /^More for/).click();
    await button(sam.getByRole("dialog", { name: "Mast camera" }), "Camera").click();
    const viewer = sam.getByRole("dialog", { name: "Camera" });
    // A video has the width 0 until its size is known, so more than 0 means that the camera's
    // stream has arrived.
    const width = () => viewer.locator("video").evaluate((video) => (video as HTMLVideoElement).videoWidth);
    await poll(width).toBeGreaterThan(0);
    // A roomy window and a phone held sideways: in both, picture and label must fit without being
    // cut.
    for (const [width, height] of [
      [1000, 700],
      [740, 360],
    ] as const) {
      await sam.setViewportSize({ width, height });
      for (const part of [viewer.locator("video"), viewer.getByText("Live", { exact: true })]) {
        await poll(() => isWhole(part)).toBe(true);
      }
    }
    await button(viewer, "Close").click();
  },
  20 * SLOW_MS,
);

test(
  "a guest who disembarked comes back by a pasted code alone, her owner by going aboard, until the captain disbands the crew",
  async () => {
    // Opened so that there is a dialog about Ben's device, which has to close by itself once he
    // has left.
    await button(sam, /^More for/).click();
    await button(ben, "Disembark").click();
    await ben.getByRole("dialog").getByText("To come back, you need an invite from the crew.").waitFor();
    // The first press only asks; the one in the dialog disembarks.
    await button(ben.getByRole("dialog"), "Disembark").click();
    await ben.getByText("Not aboard a boat", { exact: true }).waitFor();
    // A second crew of hers would see nobody.
    await button(ben, /^Choose a boat/).click();
    // Without an invite the boat's entry leads to the camera for codes, not aboard.
    await button(ben, /: Press to join by invite · her settings are used here$/).click();
    await ben.getByText("Point the camera at the other device’s code").waitFor();
    // What it said of a device that has left would not be true.
    await sam.getByRole("dialog").waitFor({ state: "hidden" });
    await sam
      .getByText("Nobody else in the crew right now. Others need an invite, even if they were aboard before.")
      .waitFor();

    // Both devices watch the depth.
    for (const page of [ben, sam]) {
      // With the same alarm on in both devices, Ben is asked on joining whether his own should go
      // off.
      await button(page, "Menu").click();
      await button(page, /^Alarms/).click();
      await page.getByRole("radio", { name: "Sounder" }).click();
      await button(page, "Crew").click();
    }
    const code = await inviteCode();
    await button(ben, /^Join a crew by invite/).click();
    await ben.getByText("Point the camera at the other device’s code").waitFor();
    // A locator is looked up at each use, so it may be made before the click that shows the field.
    const field = ben.getByRole("textbox", { name: "Paste a link instead" });
    await ben.getByText("Paste a link instead").click();
    // On a phone held sideways the camera's picture leaves room for the field alone.
    await field.fill(code.slice(0, 40));
    await button(ben, "Apply pasted link").click();
    await poll(() => isWhole(ben.getByText("That code is not valid"))).toBe(true);
    // This replaces the cut code, so the refusal must not keep the whole one from being accepted.
    await field.fill(code);
    await button(ben, "Apply pasted link").click();
    await sam.getByText("Connected to Ben Bower").waitFor();
    await button(ben.getByRole("dialog", { name: "Turn this device’s alarms off?" }), "Turn them off").click();

    await button(sam, "Disembark").click();
    await button(sam.getByRole("dialog"), "Disembark").click();
    await sam.getByText("Not aboard a boat", { exact: true }).waitFor();
    // The owner needs no code: she boards from the menu, and finds Ben still in the crew.
    await button(sam, /^Aboard/).click();
    await sam.getByRole("menuitem", { name: /^Board/ }).click();
    await button(sam, "Message Ben Bower").waitFor();

    // The question is opened and left unanswered. When the crew is disbanded it has lost its sense
    // and must be gone, which the last line checks.
    await button(ben, "Disembark").click();
    await button(sam, /^Aboard/).click();
    await sam.getByRole("menuitem", { name: /^Disband/ }).click();
    await button(sam.getByRole("dialog"), "Disband").click();
    // The message may stand in more than one place, and one of them is enough.
    await ben
      .getByText(/disbanded .*crew: this device has left the boat/)
      .first()
      .waitFor();
    await ben.getByText("Not aboard a boat", { exact: true }).waitFor();
    // There is nothing left to disembark from.
    expect(await ben.getByRole("dialog").count()).toBe(0);
  },
  20 * SLOW_MS,
);
