// A crew of two in browsers that can draw no chart: the watch, and what it needs of the crew, is all there.
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { SLOW_MS } from "./builtPage.ts";
import { command, crewOf, hearCore, signedIn } from "./coreOfPage.ts";
import { servedApplication } from "./servedApplication.ts";

/**
 * Without 3D interfaces the browser has no WebGL for the map. The tests below share this one
 * application and its pages, and build on what the earlier ones left, so their order matters.
 */
const served = servedApplication({ args: ["--disable-3d-apis"] });
let ada: Page;
let ben: Page;
/** Ada's boat had it until an account was deleted. */
let goneId: string;

/**
 * Each call makes a context with storage of its own, so it stands for another device, even when
 * the account is the same.
 */
async function open(account: { readonly email: string }): Promise<Page> {
  // Far outside the boat's circle.
  const geolocation = { latitude: 46.83, longitude: -29.99, accuracy: 5 };
  const context = await served.browser.newContext({ permissions: ["geolocation"], geolocation });
  context.setDefaultTimeout(3 * SLOW_MS);
  // Set on the context before it has a page, so that it is in place when the first one loads.
  await hearCore(context);
  // This runs in each new document ahead of the page's scripts. The mark is on window, so it is
  // gone after a navigation until the page asks again.
  await context.addInitScript(() => {
    const { wakeLock } = navigator;
    // Bound because a browser method called without its object throws. The wrapper marks that the
    // lock was asked for, not that it was granted, and passes the request on.
    const request = wakeLock.request.bind(wakeLock);
    wakeLock.request = (type) => {
      Reflect.set(window, "isKeptAwake", true);
      return request(type);
    };
  });
  const page = await context.newPage();
  await page.goto(served.application.signedInAddressOf(account));
  await signedIn(page);
  return page;
}

const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).first().click();

beforeAll(async () => {
  [ada, ben] = [await open(served.application.account), await open(served.application.second)];
  goneId = await ada.evaluate(() => JSON.parse(localStorage.getItem("quillomarn:vessels") ?? "").active);
  // The id is listed as gone before the crew starts, so the crew begins on a boat that can't keep
  // it.
  served.application.backend.db.run("INSERT INTO gone_boats VALUES (:goneId)", { goneId });
  await command(ada, "crew.start", { vesselId: goneId, name: "" });
  await command(ada, "crew.invite");
  // The code is there only after the backend has answered the invitation, so the page is watched
  // until it has a value. What comes back is a handle, hence jsonValue below.
  const code = await ada.waitForFunction(() => Reflect.get(window, "crewView")?.pairing.code);
  await command(ben, "crew.join", { code: await code.jsonValue() });
  // Both must see a live member before any test starts; the later ones take a working crew for
  // granted.
  for (const page of [ada, ben]) {
    await page.waitForFunction(() => Reflect.get(window, "crewView")?.members[0]?.live);
  }
}, 12 * SLOW_MS);

test("a boat whose account was deleted goes on under another id, with her crew", async () => {
  const boatOf = async (page: Page) => (await crewOf(page))?.crew?.vessel?.id;
  await expect.poll(() => boatOf(ada), { timeout: SLOW_MS }).not.toBe(goneId);
  const id = await boatOf(ada);
  await expect.poll(() => boatOf(ben)).toBe(id);
  // The pages could agree while the backend still had the old id. Two rows, one for each of the
  // crew, show that both seats moved.
  const seats = () => served.application.backend.db.all("SELECT vessel FROM seats WHERE vessel = :id", { id: `${id}` });
  await expect.poll(seats, { timeout: SLOW_MS }).toHaveLength(2);
});

test(
  "a tab that does not watch sets no anchor, though it knows where it is",
  async () => {
    // A tab in the same context shares storage with the first one, which is already watching; a
    // new context would count as another device.
    const tab = await ada.context().newPage();
    await tab.goto(served.application.address);
    await tab.getByText("The anchor alarm runs in your other Quillomarn tab.").waitFor();
    // The latitude 46.83 is 46° and 0.83 × 60 = 49.8 minutes. Once it is shown, a missing position
    // can't be the reason why the button is disabled.
    await tab.getByText("46° 49").waitFor();
    expect(await tab.getByRole("button", { name: "Anchor", exact: true }).first().isDisabled()).toBe(true);
    await tab.close();
  },
  5 * SLOW_MS,
);

test("the figures stand side by side: one above the other they left a call no room on a phone held sideways", async () => {
  const tops = await ada
    .locator(".qm-hud-cell")
    .evaluateAll((cells) => cells.map((cell) => cell.getBoundingClientRect().top));
  // Comparing with three copies of the first top demands equal heights and exactly three cells.
  expect(tops).toEqual([tops[0], tops[0], tops[0]]);
});

test(
  "whoever watches an anchor reads that its alarm may go off before this boat's crew is asked aboard",
  async () => {
    // The same account on a new device, which has not joined the crew and so can set an anchor of
    // its own.
    const tablet = await open(served.application.account);
    await press(tablet, "Anchor");
    await tablet.locator(".qm-bar-aboard").click();
    const boats = tablet.getByRole("menuitem", { name: /^Board/ });
    // A new device's own boat stands there too, until the account's is known.
    await expect.poll(() => boats.count(), { timeout: SLOW_MS }).toBe(1);
    await boats.click();
    const question = tablet.getByRole("dialog");
    await question.getByText(/joining switches the alarm off/).waitFor();
    await question.getByRole("button", { name: "Cancel" }).click();
    await question.waitFor({ state: "hidden" });
    await tablet.context().close();
  },
  12 * SLOW_MS,
);

test(
  "a device turns on its alarm for the boat's anchor, hears who raised it, and the captain disbands the crew",
  async () => {
    await press(ada, "Anchor");
    await press(ben, "On");
    await press(ada, "Crew");
    await ada.getByText("Anchor alarm on", { exact: true }).waitFor();
    // By now both alarms are on. Neither may report dragging, and each page must have asked to
    // keep its screen awake.
    for (const page of [ada, ben]) {
      expect(await page.getByText("DRAGGING ANCHOR").count()).toBe(0);
      await page.waitForFunction(() => Reflect.get(window, "isKeptAwake"));
    }
    // Where the wind turns, she lies outside the circle in which she was when it was set.
    await press(ben, "Larger circle");
    // The button takes its question back after four seconds, which a busy machine may need for a press.
    await command(ben, "anchor.raise");
    await ada.getByText("Anchor raised · Ben Bower").waitFor();
    // The old text has to go first, or the wait for the second alarm below would be met by it at
    // once.
    await ada.getByText("Anchor alarm on", { exact: true }).waitFor({ state: "hidden" });
    await press(ada, "Anchor");
    // The alarm is turned on again because the question before disbanding warns of it only while
    // it runs.
    await press(ben, "On");
    await ada.getByText("Anchor alarm on", { exact: true }).waitFor();
    await ada.locator(".qm-bar-aboard").click();
    await ada.getByRole("menuitem", { name: /^Disband/ }).click();
    await ada.getByRole("dialog").getByText("Ben Bower’s anchor alarm is on: it stops.").waitFor();
    await ada.getByRole("dialog").getByRole("button", { name: "Disband" }).click();
    await press(ben, "Crew");
    await ben.getByText("Not aboard a boat", { exact: true }).waitFor();
  },
  12 * SLOW_MS,
);

test(
  "ships that come too close are named, also those that only others hear",
  async () => {
    // The page must already be asking for ships around it; only then do the boat and the ship get
    // going.
    await ben.waitForResponse(/\/ais\/\?bbox=/);
    // Only a boat that makes way can keep clear.
    served.application.boat.command("sail 70 1.2");
    served.application.boat.command("ship 24");
    await ben.getByText(/^BOLD AURORA \(cargo ship\) (comes|passes)/).waitFor();
  },
  5 * SLOW_MS,
);

test(
  "links to people open, and what needs the chart says that this browser can’t draw it",
  async () => {
    await ben.goto(`${served.application.address}join.html#person=${(await crewOf(ada))?.self.account}`);
    await ben.getByRole("heading", { name: "Sam Sample" }).waitFor();
    // A page that is open follows them too.
    const link = (fragment: string) => ben.evaluate((hash) => location.assign(hash), `#${fragment}`);
    await link("friend=nobodys");
    await ben.getByRole("dialog").getByText("This friend link isn’t valid.").waitFor();
    await ben.keyboard.press("Escape");
    // A locator is looked up afresh at each use, so this one serves for several toasts. It is
    // awaited hidden in between, so that the last wait can't be met by the earlier toast.
    const why = ben.locator(".qm-toast").getByText("This opens on the chart, which this browser can’t draw.");
    await link("trip=nobodys");
    await why.waitFor();
    await press(ben, "Menu");
    await ben.getByRole("button", { name: /^Account/ }).click();
    await press(ben, "Your profile");
    await why.waitFor({ state: "hidden" });
    await press(ben, "Write in your log");
    await why.waitFor();
  },
  5 * SLOW_MS,
);

test(
  "whoever sells a boat reads what goes and what stays beside the address, also on a phone held sideways",
  async () => {
    // This size, and the dialog opened below, stay as they are for the next test.
    await ada.setViewportSize({ width: 740, height: 360 });
    await press(ada, "Menu");
    await ada.getByText("Vessels", { exact: true }).click();
    await press(ada, "Add a vessel");
    await ada.getByRole("dialog").getByRole("textbox").fill("Gannet");
    await ada.keyboard.press("Enter");
    await press(ada, "More for Gannet");
    await ada.getByRole("dialog").getByRole("button", { name: "Transfer" }).click();
    const sale = ada.getByRole("dialog", { name: "Transfer Gannet" });
    const parts = [
      sale.getByText(
        /Her links, flotillas, sharing and crew’s access end\..* Messages, readings and tracks so far stay with you\./,
      ),
      sale.getByRole("textbox"),
      sale.getByRole("button", { name: "Transfer" }),
    ];
    const boxes = await Promise.all(parts.map((part) => part.boundingBox()));
    const card = await sale.boundingBox();
    // A part that is not shown has no box and counts as ending at infinity, so it fails the
    // comparison instead of being passed over.
    const endOf = (box: typeof card) => (box ? box.y + box.height : Number.POSITIVE_INFINITY);
    for (const box of boxes) expect(endOf(box)).toBeLessThan(endOf(card));
    const [, field, button] = boxes;
    // The field must end above the button: one at 200 that is 40 high ends at 240, so the button
    // has to start lower. The text is held only to the card, as it may stand beside the field.
    expect(endOf(field ?? null)).toBeLessThan(button?.y ?? 0);
  },
  5 * SLOW_MS,
);

test(
  "whoever is given a boat reads so in the news, and takes her into use there",
  async () => {
    // The dialog is still open from the test before, which must have run first.
    const sale = ada.getByRole("dialog", { name: "Transfer Gannet" });
    await sale.getByRole("textbox").fill(served.application.second.email);
    await sale.getByRole("button", { name: "Transfer" }).click();
    await ada.getByText("Gannet has a new owner.").waitFor();
    await press(ben, "Menu");
    await ben.getByRole("button", { name: /^News/ }).click();
    await ben.getByText("Sam Sample transferred Gannet to you.").waitFor();
    await press(ben, "Add to your vessels");
    await ben.getByRole("button", { name: "Board Gannet" }).waitFor();
  },
  5 * SLOW_MS,
);
