// Two sailors of different boats: what each learns of the other as a friend, by a live link and in a flotilla, and how they
// call each other.
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { tellDelta } from "../../standin/backend/deltas.ts";
import { addSamplePhoto } from "../../standin/backend/samples/samplePhoto.ts";
import { goAboard, knownBoat, signedInPage } from "./accountPage.ts";
import { isWhole, SLOW_MS } from "./builtPage.ts";
import { drawNoChart, servedApplication } from "./servedApplication.ts";
import { followVoices, heard, VOICE_ARGS } from "./voices.ts";

/**
 * Two pages, Ann's and Ben's, stay signed in to one served application through all the tests, so
 * these build on each other and must run in the order written. Ann owns the boat and changes who
 * may see her; Ben's chart shows what comes of it. The first test opens Ben's page, the third
 * founds and joins the flotilla which the last one leaves. Some steps write straight to the
 * backend's database, and where Ben's page must notice soon, a delta sent to his account makes it
 * read again.
 */
const BOAT = "Wild Duck";
const TOGETHER = "Summer cruise";
const TEST_MS = 10 * SLOW_MS;

const served = servedApplication({ args: VOICE_ARGS, isCharted: false });
/** Aboard the boat. Her page has no chart. */
let ann: Page;
/** Opens the application with her friend link, and looks at its chart. */
let ben: Page;

/**
 * The text is matched as a part and whatever its case. Since only the first match is taken,
 * count() gives 0 or 1.
 */
const label = (page: Page, name: string) => page.locator(".qm-social-label", { hasText: name }).first();
/**
 * A string must be the button's whole name, so "Call" does not find "Call Wild Duck on
 * Quillomarn". A pattern decides by itself how much of the name it wants.
 */
const button = (page: Page, name: string | RegExp) =>
  page.getByRole("button", { name, exact: typeof name === "string" }).first();
const press = (page: Page, name: string | RegExp) => button(page, name).click();

async function openInMenu(page: Page, name: RegExp): Promise<void> {
  await press(page, "Menu");
  await press(page, name);
}

/**
 * His page reads whose boats he sees, as when another device of his chose who sees one: by itself it does every fifteen
 * seconds.
 */
function readForBen(): void {
  const { backend, second } = served.application;
  // The second account serves as the query's parameters, its email filling :email. The delta
  // carries no data: it only names the records of which there is news.
  backend.perform((asked) => {
    const { id = "" } = asked.db.get<{ id: string }>("SELECT id FROM accounts WHERE email = :email", second) ?? {};
    tellDelta(asked, id, { family: "records", stream: "vessels", data: null });
  });
}

const setSeen = (page: Page, by: string) => page.getByRole("radio", { name: by, exact: true }).first().click();

beforeAll(async () => {
  const { application, browser } = served;
  ann = await signedInPage(browser, application, application.account.email, { hasChart: false });
  await followVoices(ann);
  await goAboard(ann, BOAT);
  await knownBoat(application, "boat_live", BOAT.toLowerCase());
}, 6 * SLOW_MS);

test(
  "a friend link opens the question, its yes brings the boat onto the chart, and the end of the friendship takes her off",
  async () => {
    const { application, browser } = served;
    await openInMenu(ann, /^Sharing/);
    await setSeen(ann, "Friends");
    await ann.getByText(`You have no friends on Quillomarn yet, so only you see ${BOAT}.`).waitFor();
    await openInMenu(ann, /^Account/);
    await press(ann, "Your profile");
    await press(ann, /^Friends/);
    await press(ann, "Send a friend link");
    // On this low screen it would stand below the page's edge.
    await ann.waitForFunction(() =>
      [...document.querySelectorAll(".qm-status:not(:empty)")].some((line) => {
        // The probe lies one pixel in from the left edge, at half height. For a point outside the
        // window elementFromPoint gives null, and for a covered line the element above it, so
        // neither counts. In a window 390 high, a line at 380 that is 30 high is probed at 395 and
        // fails.
        const { x, y, height } = line.getBoundingClientRect();
        return line.textContent?.trim() && document.elementFromPoint(x + 1, y + height / 2) === line;
      }),
    );
    const link = await ann.locator(".qm-friend-code code").innerText();

    ben = await signedInPage(browser, application, application.second.email, { link });
    await followVoices(ben);
    await button(ben, "Accept").waitFor();
    // Whoever sees a boat of the samples has heard of all that may be seen.
    await label(ben, "Solveig").waitFor({ state: "attached" });
    // count() looks once and does not wait. Asked before the other boat's label was there, it
    // would give 0 even if this boat were about to appear.
    expect(await label(ben, BOAT).count()).toBe(0);
    await press(ben, "Accept");
    await ben.getByText(/are friends now/).waitFor();
    await press(ben, /^(Done|OK)$/);
    // Attached is enough here and below: the label must be in the document, wherever the chart
    // happens to stand.
    await label(ben, BOAT).waitFor({ state: "attached" });

    // The rows go straight from the database, so the read must be asked for after this. The fifth
    // test puts a friendship back.
    application.backend.perform(({ db }) => db.run("DELETE FROM friendships"));
    readForBen();
    await label(ben, BOAT).waitFor({ state: "detached" });
  },
  TEST_MS,
);

test(
  "a boat shows to others as her owner chose, on their charts and by a link",
  async () => {
    await openInMenu(ann, /^Sharing/);
    // The friendship is gone by now, so what Ben sees of her next comes from this choice and not
    // from the one before.
    await setSeen(ann, "All sailors");
    await press(ann, `Show ${BOAT}`);
    await ann.getByText("Live now on other sailors’ charts.").waitFor();
    readForBen();
    await label(ben, BOAT).waitFor({ state: "attached" });

    await ann.getByRole("switch", { name: "Share a live link" }).click();
    const address = await ann.getByRole("textbox", { name: "Live link" }).inputValue();
    // A new context shares no cookies or storage with the sailors' pages, so the link is opened by
    // somebody who is not signed in.
    const visitor = await (await served.browser.newContext()).newPage();
    visitor.setDefaultTimeout(2 * SLOW_MS);
    await visitor.goto(address);
    await visitor.getByRole("heading", { name: BOAT }).waitFor();
    await label(visitor, BOAT).waitFor({ state: "attached" });
    // The owner's name is taken from Ann's own page, so the check follows whatever the account is
    // called. The link may tell of the boat but not whose she is.
    const owner = await ann.locator('[data-sharing="you"] h3').innerText();
    expect(await visitor.locator("main").innerText()).not.toContain(owner);
    // Whose data it is can be read there too.
    const credits = await visitor.locator(".qm-attrib-text").evaluate((text: HTMLElement) => {
      // A hidden element measures zero on all sides and would fail the test of its top, so it is
      // shown first. It must then begin below the window's upper edge and end within its width.
      text.hidden = false;
      const { top, right } = text.getBoundingClientRect();
      return top > 0 && right <= innerWidth;
    });
    expect(credits).toBe(true);

    // This browser gets a context of its own, prepared before its page opens, so that the visitor
    // above keeps a chart.
    const old = await served.browser.newContext();
    await drawNoChart(old);
    const without = await old.newPage();
    without.setDefaultTimeout(2 * SLOW_MS);
    await without.goto(address);
    await without.getByText("This browser can’t draw the chart.").waitFor();
    // Without a chart the place stands in words: any minutes from 49.000 to 49.999 will do.
    await without.getByText(/46° 49\.\d{3}′ N/).waitFor();
    await without.getByText(/^Updated /).waitFor();
    // The text is read once, so it is read only after the time of an update has shown that data
    // came.
    expect(await without.locator("main").innerText()).not.toContain("No connection");
    await old.close();

    // The same switch now ends the link while the visitor still has it open.
    await ann.getByRole("switch", { name: "Share a live link" }).click();
    // Who looks elsewhere asks at once, and not only every fifteen seconds.
    await visitor.setViewportSize({ width: 740, height: 360 });
    await visitor.getByText("This link was cancelled.").waitFor();
    await label(visitor, BOAT).waitFor({ state: "detached" });
    await visitor.context().close();
    await setSeen(ann, "Only its crew");
    await ann.getByText(`Only you see ${BOAT}.`).waitFor();
    readForBen();
    await label(ben, BOAT).waitFor({ state: "detached" });
  },
  TEST_MS,
);

/** Founds or joins. An answer may be lost on a busy machine: then it is pressed again. */
async function sendFlotilla(page: Page, field: string, text: string, button: string): Promise<void> {
  const row = page.getByRole("button", { name: new RegExp(`^${TOGETHER}`) }).first();
  const press = page.getByRole("button", { name: button, exact: true });
  await expect
    .poll(
      async () => {
        // Looking for the row first keeps a retry from sending twice when the flotilla was made
        // and only its answer came late.
        if (await row.isVisible()) return true;
        if (!(await press.isEnabled())) return false;
        await page.getByRole("textbox", { name: field }).fill(text);
        await press.click();
        // A wait that runs out becomes false instead of an error, and the next round tries again.
        return row.waitFor({ timeout: 5000 }).then(
          () => true,
          () => false,
        );
      },
      { timeout: 4 * SLOW_MS, interval: 1000 },
    )
    .toBe(true);
  await row.click();
}

test(
  "a boat that publishes her place shows to the others of her flotilla, in its list and on the chart",
  async () => {
    const { application } = served;
    // Ann's page still stands at Sharing, where the test before left it. Ben is no friend of hers
    // now, so this choice alone shows him nothing and the flotilla must be what does.
    await setSeen(ann, "Friends");
    await openInMenu(ann, /^Flotillas/);
    await sendFlotilla(ann, "New flotilla name", TOGETHER, "Create");
    await press(ann, "Invite");
    const code = await ann.getByRole("dialog").locator(".qm-flotilla-code").innerText();
    // The dialog's picture is also looked at in a lower window. Afterwards the size is set to 844
    // x 390 for the steps that follow.
    await ann.setViewportSize({ width: 740, height: 360 });
    await expect.poll(() => isWhole(ann.getByRole("dialog").locator("img")), { timeout: SLOW_MS }).toBe(true);
    await ann.setViewportSize({ width: 844, height: 390 });
    await press(ann, "Done");

    await goAboard(ben, "Gannet");
    await knownBoat(application, "seats", "gannet");
    // Checked before he joins, so that her label at the end can be put down to the flotilla.
    expect(await label(ben, BOAT).count()).toBe(0);
    await openInMenu(ben, /^Flotillas/);
    // A friend's code is taken here too. There is no camera: the field for a link opens by itself.
    await ben.evaluate(() => {
      navigator.mediaDevices.getUserMedia = async () => {
        throw new DOMException("none", "NotFoundError");
      };
    });
    await press(ben, "Scan a flotilla QR");
    await ben
      .getByRole("textbox", { name: "Paste a link instead" })
      .fill(`${application.address}join.html#friend=none`);
    await press(ben, "Apply pasted link");
    await ben.getByRole("dialog").getByText("This friend link isn’t valid.").waitFor();
    await ben.getByRole("dialog").getByRole("button").last().click();
    await ben.evaluate(() => Reflect.deleteProperty(navigator.mediaDevices, "getUserMedia"));
    await sendFlotilla(ben, "Join code", code, "Join");
    readForBen();
    const boats = ben.getByRole("list", { name: "Boats in this flotilla" });
    const duck = boats.getByRole("listitem").filter({ hasText: BOAT }).first();
    // How long ago she was heard does not matter: "Live" passes, and so does "Last seen 5 min
    // ago".
    await duck.getByText(/^(Live|Last seen .+)$/).waitFor();
    await label(ben, BOAT).waitFor({ state: "attached" });
  },
  TEST_MS,
);

/** Answers, until both have heard the other; then the caller hangs up. */
async function talk(caller: Page, called: Page): Promise<void> {
  await press(called, "Answer");
  // Voices need a moment after the answer, so both pages are asked repeatedly. Hanging up earlier
  // could end the call before either had heard anything.
  for (const page of [caller, called]) await expect.poll(() => heard(page), { timeout: 2 * SLOW_MS }).toBe(1);
  await press(caller, "Hang up");
  // Both dialogs must be gone, or the next call would find the old one still open.
  for (const page of [caller, called]) {
    await page.getByRole("dialog", { name: "Call" }).waitFor({ state: "detached" });
  }
}

test(
  "a live boat of the flotilla is rung, and so is a friend",
  async () => {
    const { account, second, backend } = served.application;
    // Each account is picked by its address, which gives one pair and so one row, accepted from
    // the start. No page is told of it here.
    backend.db.run(
      `INSERT INTO friendships (requester_id, addressee_id, status)
        SELECT one.id, other.id, 'accepted' FROM accounts one, accounts other
        WHERE one.email = :account AND other.email = :second`,
      { account: account.email, second: second.email },
    );
    // Ben gets a picture, which Ann's call dialog must show further down.
    backend.perform((asked) => {
      const friend = asked.db.get<{ id: string }>("SELECT id FROM accounts WHERE email = :email", second);
      addSamplePhoto(asked, { author: friend?.id ?? "", kind: "person", seed: 1 });
    });
    await press(ben, `Call ${BOAT} on Quillomarn`);
    // He may hang up only once it rings at her side, because she then calls back from what the
    // missed call left her.
    await button(ann, "Answer").waitFor();
    await press(ben, "Hang up");
    await press(ann, /^Call .* back$/);
    await talk(ann, ben);

    // Her list has him by now, though she did nothing.
    await press(ann, /Ben Bower/);
    await press(ann, "Call");
    await ann.getByRole("dialog", { name: "Call" }).locator(".qm-face img").waitFor();
    await talk(ann, ben);
  },
  TEST_MS,
);

test(
  "whoever joined a flotilla reads there that only their crew sees them, and leaves",
  async () => {
    await openInMenu(ben, /^Sharing/);
    await setSeen(ben, "Only its crew");
    await ben.getByText("Only you see Gannet.").waitFor();
    await openInMenu(ben, /^Flotillas/);
    await press(ben, new RegExp(`^${TOGETHER}`));
    await ben.getByText("Gannet is shown only to its crew, so this flotilla does not see where it is.").waitFor();

    await press(ben, "Leave flotilla");
    // Searched within the dialog, since "Leave" is matched as a part here and would also fit the
    // "Leave flotilla" button outside it.
    await ben.getByRole("dialog").getByRole("button", { name: "Leave" }).click();
    await ben.getByText("You are not in a flotilla").waitFor();
  },
  TEST_MS,
);
