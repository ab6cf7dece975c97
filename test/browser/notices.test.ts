// News, messages and pushes in a real browser.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { chromium } from "../../scripts/chromium.ts";
import { SLOW_MS, VisitedPage } from "./builtPage.ts";
import type {} from "./noticesPage/main.ts";

// Where there are no windows, nobody can be notified.
const built = new VisitedPage("noticesPage", {}, chromium());

/**
 * Waits for what the page's script sets in its last statement, so everything on the stage is
 * connected by then. The path can carry a query such as "?core=service". Pages opened within one
 * test share the context and with it the device's storage.
 */
async function opened(path = ""): Promise<Page> {
  const page = await built.context.newPage();
  await page.goto(built.served.address + path);
  await page.waitForFunction(() => window.notices);
  return page;
}

/**
 * Places, threads, "changed" and "all news" all land in this one list in the order they happen, so
 * comparing it whole also shows that nothing else was opened.
 */
const happened = (page: Page) => page.evaluate(() => window.notices.opened);

test("a friend request is answered in the news, and stays where it was", async () => {
  const page = await opened();
  // The outcome is read at each press, so the same page can fail first and succeed after the
  // change below.
  await page.evaluate(() => {
    window.notices.outcome = { ok: false };
    window.notices.news();
  });
  const waiting = page.locator("section", { hasText: "Waiting for your answer" });
  await waiting.getByText("A sailor asked to be friends.").waitFor();
  await waiting.getByRole("button", { name: "Accept" }).click();
  await waiting.getByText("Could not send your answer. Try again.").waitFor();
  await page.evaluate(() => {
    window.notices.outcome = { ok: true };
  });
  await waiting.getByRole("button", { name: "Accept" }).click();
  await waiting.getByText("Accepted", { exact: true }).waitFor();
  // The answered request keeps its place in this section and loses only its buttons.
  expect(await waiting.getByRole("button").count()).toBe(0);
  await page.locator("section", { hasText: "Earlier" }).getByRole("button", { name: /Cove/ }).click();
  // This is the id of the place that the notice is about; the notice itself has the id "p".
  expect(await happened(page)).toEqual(["c"]);
  expect(await page.evaluate(() => window.notices.seen)).toEqual(["f", "p"]);
  // What was new when the page opened still looks new.
  expect(await page.locator(".qm-news[data-new]").count()).toBe(2);
});

test("the card reads the news when it comes into sight, and then stays as it is", async () => {
  const page = await opened();
  await page.evaluate(() => window.notices.card());
  const words = () => page.locator(".qm-news-words > span").allInnerTexts();
  // The two rows that the stage starts with.
  await expect.poll(words).toHaveLength(2);
  const before = await words();
  // The third row goes to the front, and the news page that opens now reads it through the reader
  // that the card uses too.
  await page.evaluate(() => {
    window.notices.rows.unshift({ id: "n", kind: "claim_declined" });
    window.notices.news();
  });
  await page.getByText("Your claim to A place was not granted.").waitFor();
  // The words are gathered from the card and the page together, and the card comes first in the
  // document. Had it taken up the new row, the claim would stand at the front here.
  expect((await words()).slice(0, 2)).toEqual(before);
  await page.getByRole("button", { name: "All news" }).click();
  expect(await happened(page)).toEqual(["all news"]);
});

test("whether this device may notify is asked until it is answered once", async () => {
  const page = await opened();
  const questions = page.getByRole("group");
  await expect.poll(() => questions.count()).toBe(2);
  // One answer settles both questions, the one for the boat and the one for messages, and
  // "changed" is heard once.
  await page
    .getByRole("group", { name: /boat’s crew/ })
    .getByRole("button", { name: "Not now" })
    .click();
  await expect.poll(() => questions.count()).toBe(0);
  expect(await happened(page)).toEqual(["changed"]);
  const again = await opened();
  // No questions would also be counted before they are drawn, so they get a moment to appear.
  await again.waitForTimeout(300);
  expect(await again.getByRole("group").count()).toBe(0);
});

test("a newcomer is told of no changes, and later of those that came since, until they are read", async () => {
  const page = await opened();
  const dialog = page.getByRole("dialog", { name: "What’s new" });
  const starts = (...ids: string[]) => page.evaluate((given) => window.notices.build(...given), ids);
  // The first start on a device only notes where the changes stand. With "a" known, the next start
  // has "c" and "b" as new, above the line "Last reviewed", and "a" below it.
  await starts("a");
  expect(await dialog.count()).toBe(0);
  await starts("c", "b", "a");
  expect((await dialog.getByRole("listitem").allInnerTexts()).map((words) => words.replace(/\s+/g, " "))).toEqual([
    ...["Change c New", "Change b New"],
    ...["Last reviewed", "Change a"],
  ]);
  // Escape closes the dialog without counting as read, so the same build shows it again; only "Got
  // it" settles it.
  await page.keyboard.press("Escape");
  await starts("c", "b", "a");
  await dialog.getByRole("button", { name: "Got it" }).click();
  await starts("c", "b", "a");
  // Back in an older build, which does not know what was read.
  await starts("a");
  // This covers the last two starts: a dialog opened by either would still stand, since nothing
  // closes it.
  expect(await dialog.count()).toBe(0);
});

test("a message of the core is shown, leads to its thread, and goes when it was read elsewhere", async () => {
  await built.context.grantPermissions(["notifications"]);
  const page = await opened();
  const hello = { kind: "notify", key: "c:1", title: "Ann", body: "Hello", thread: "c" };
  const shown = () => page.evaluate(() => window.notices.notes.map(({ title }) => title));
  const ask = (...requests: object[]) => page.evaluate((given) => window.notices.ask(...given), requests);
  // The second request has a number for its key and must be dropped, which leaves one note.
  await ask(hello, { ...hello, key: 7 });
  expect(await shown()).toEqual(["Ann"]);
  // A test cannot reach the system's notification, so the click is sent to the object that the
  // page made.
  await page.evaluate(() => window.notices.notes[0]?.dispatchEvent(new Event("click")));
  expect(await happened(page)).toEqual(["c"]);
  await page.evaluate(() => {
    window.notices.receivesPushes = true;
  });
  // Where the device receives pushes, a request marked as pushed is left to the push, and the page
  // adds no note. The same request without the mark is shown, as the second note.
  await ask({ ...hello, pushed: true });
  expect(await shown()).toEqual(["Ann"]);
  await ask(hello);
  // Not awaited yet: it has to listen before the request below closes the note.
  const closed = page.evaluate(
    () => new Promise((resolve) => window.notices.notes[1]?.addEventListener("close", resolve)),
  );
  await ask({ kind: "notify-clear", key: "c:1" });
  await closed;
});

test("beside the desktop's service the page shows no message a second time", async () => {
  // With the permission granted, a missing note can only be due to where the core runs.
  await built.context.grantPermissions(["notifications"]);
  const page = await opened("?core=service");
  await page.evaluate(() => window.notices.ask({ kind: "notify", key: "c:1", title: "Ann", body: "Hello" }));
  expect(await page.evaluate(() => window.notices.notes.length)).toBe(0);
});

test("a pushed message is shown while nobody looks, and opens its thread", async () => {
  const origin = new URL(built.served.address).origin;
  await built.context.grantPermissions(["notifications"], { origin });
  const page = await opened();
  await page.waitForFunction(() => navigator.serviceWorker.controller !== null);
  const [worker] = built.context.serviceWorkers();
  if (!worker) throw new Error("no worker");
  // The session hangs on a blank page, as the application's own page is closed before the push and
  // would take the session with it.
  const elsewhere = await built.context.newPage();
  const tools = await built.context.newCDPSession(elsewhere);
  const registration = new Promise<string>((resolve) => {
    // Enabling reports the registrations there are, so the listener has to be in place first.
    tools.on("ServiceWorker.workerRegistrationUpdated", ({ registrations }) => {
      const ours = registrations.find(({ scopeURL, isDeleted }) => scopeURL.startsWith(origin) && !isDeleted);
      if (ours) resolve(ours.registrationId);
    });
  });
  await tools.send("ServiceWorker.enable");
  const registrationId = await registration;
  const push = (data: string) => tools.send("ServiceWorker.deliverPushMessage", { origin, registrationId, data });
  // As texts: the types of a worker are not those of a page.
  const shown = () =>
    worker.evaluate("registration.getNotifications().then((all) => all.map((n) => [n.title, n.tag, n.data.thread]))");
  await page.close();
  // A push that cannot be read must neither show a note nor keep the worker from handling the next
  // one.
  await push("no JSON");
  // A window that has just closed still counts for a moment.
  const pushed = async () => {
    // Each try of the poll pushes again. The key becomes the tag, and a note with the same tag
    // replaces the earlier one, so several tries still leave one.
    await push(JSON.stringify({ key: "d:1", title: "Ben", body: "Ahoy", thread: "d" }));
    return shown();
  };
  await expect.poll(pushed, { timeout: SLOW_MS }).toEqual([["Ben", "d:1", "d"]]);

  const later = await opened();
  // The worker gets the event that a real tap would give it, with the note that it showed itself.
  await worker.evaluate(`registration.getNotifications().then(([notification]) => {
    dispatchEvent(new NotificationEvent("notificationclick", { notification }));
  })`);
  await expect.poll(() => happened(later)).toEqual(["d"]);
  expect(await shown()).toEqual([]);
  // A tap without any window opened one with this address.
  const tapped = await opened("?thread=d%3A2");
  // "d%3A2" reads as "d:2". The query is gone from the address afterwards, so a reload does not
  // open the thread again.
  expect([await happened(tapped), new URL(tapped.url()).search]).toEqual([["d:2"], ""]);
});
