// What the sign-in gate lets a user see and reach.
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { ReopenedPage } from "./builtPage.ts";
import type {} from "./gatePage/main.ts";

const built = new ReopenedPage("gatePage");
let page: Page;

// Each test gets a page opened anew, so `mounts` starts from 0. `window.gate` is assigned last in
// the page's script, so once it is there the gate has been built and attached.
beforeEach(async () => {
  page = await built.open(1280, 720);
  await page.waitForFunction(() => window.gate);
});

const application = () => page.getByRole("button", { name: "Application" });
const email = () => page.getByLabel("Email");

test("nothing counts before the account was read; then the form asks, and keeps what is typed", async () => {
  await page.evaluate(() => window.gate.set({ user: "me" }));
  await page.evaluate(() => window.gate.set({ user: null }));
  await page.getByText("Acquiring position…").waitFor();
  expect(await page.evaluate(() => window.gate.mounts)).toBe(0);
  await page.evaluate(() => window.gate.ready());
  await email().fill("a@b.example");
  await page.getByText("You opened a friend link from Ana <b>.").waitFor();
  // The value is the same as before, yet `set` still calls its hearers. A gate that built its form
  // again on such a call would lose the typed address.
  await page.evaluate(() => window.gate.set({ sessionLost: false }));
  expect(await email().inputValue()).toBe("a@b.example");
});

test("a running watch stays in sight after signing out, and is covered once it ends", async () => {
  await page.evaluate(() => {
    window.gate.set({ user: "me" });
    window.gate.ready();
  });
  await application().click();
  await page.evaluate(() => window.gate.setWatch(true));
  await page.evaluate(() => window.gate.set({ user: null }));
  // Playwright clicks an element only once it would receive the click, so this fails if something
  // covers the application while the watch runs.
  await application().click();
  await page.evaluate(() => window.gate.setWatch(false));
  await email().waitFor();
  // Covered, it can't be reached with the keyboard either.
  for (let i = 0; i < 4; i++) await page.keyboard.press("Tab");
  expect(await page.evaluate(() => document.activeElement?.textContent)).not.toBe("Application");
  await page.evaluate(() => window.gate.set({ user: "me" }));
  await application().click();
  // Signing in again uncovers the application that was mounted before instead of mounting another.
  expect(await page.evaluate(() => window.gate.mounts)).toBe(1);
});

test("an application that cannot start says so, once and for all", async () => {
  await page.evaluate(() => {
    // This has to be set before `ready`, as `mountApp` reads it when the gate calls it.
    window.gate.failsWith = "made to fail";
    window.gate.set({ user: "me" });
    window.gate.ready();
  });
  await page.getByRole("alertdialog", { name: "Quillomarn could not start." }).waitFor();
  await page.evaluate(() => window.gate.set({ user: null }));
  expect(await email().count()).toBe(0);
  // The failed attempt is counted too, so 1 means that the gate did not try again after the change
  // of user.
  expect(await page.evaluate(() => window.gate.mounts)).toBe(1);
});
