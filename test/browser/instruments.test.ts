// The menu in a real browser: the boat's Signal K server and its skipper's decisions, and settings that hold.
import type { BrowserContextOptions, Page } from "playwright-core";
import { beforeAll, describe, expect, test } from "vitest";
import { SampleBoat } from "../../standin/boat/sampleBoat.ts";
import { SLOW_MS, VisitedPage } from "./builtPage.ts";
import type {} from "./instrumentPage/main.ts";

/**
 * Drives the menu as a skipper would and checks what arrives in the watch core, mostly on a phone
 * with touch. A helper opens a fresh page in a browser context, waits until the core runs and
 * enters one menu page; the tests go on from there. Pages of one context share what is stored,
 * which is why the control check at the end brings a context of its own. Reloads show which
 * decisions were kept.
 */
const PHONE: BrowserContextOptions = { viewport: { width: 360, height: 740 }, hasTouch: true };
const built = new VisitedPage("instrumentPage", PHONE);

async function opened(menuPage: string, context = built.context): Promise<Page> {
  const page = await context.newPage();
  await page.goto(built.served.address);
  // The question mark matters: window.core is missing until the page's script has run to its end,
  // and a plain access would throw meanwhile.
  await page.waitForFunction(() => window.core?.standing.state === "running");
  await open(page, menuPage);
  return page;
}

async function open(page: Page, menuPage: string): Promise<void> {
  await page.getByRole("button", { name: "Menu", exact: true }).first().click();
  await page.locator(".qm-menu-row", { hasText: menuPage }).click();
}

test("a Signal K server that wants to be asked: waiting, denied, asked again, approved, and known after a reload", async () => {
  // A server that lets nobody in unasked, so the page has to request access and the test decides
  // on it through the access object.
  const boat = await SampleBoat.start({ signalK: { access: { isOpen: false } } });
  try {
    const { port, access } = boat.signalK;
    const page = await opened("Instruments");
    const state = page.locator(".qm-link-state");
    await state.getByText("Off").waitFor();
    await page.getByLabel("Address").fill(`http://127.0.0.1:${port}/admin`);
    await page.getByRole("button", { name: "Connect", exact: true }).tap();
    await state.getByText(/^Connecting: approve Quillomarn in your Signal K admin/).waitFor();
    access.decide("DENIED");
    await state.getByText(/^The Signal K server denied Quillomarn/).waitFor();
    access.forget();
    await state.getByRole("button", { name: "Ask again" }).tap();
    await state.getByText(/approve Quillomarn/).waitFor();
    access.decide("APPROVED");
    const connected = `Connected · Signal K 127.0.0.1:${port}`;
    await state.getByText(connected).waitFor();
    // The words on the screen could be ahead of the data: this waits until a position from the
    // server has reached the watch.
    await page.waitForFunction(() => window.core.watchState?.instruments?.position !== undefined);

    await page.reload();
    await page.waitForFunction(() => window.core?.watchState?.instruments?.position !== undefined);
    await open(page, "Instruments");
    await state.getByText(connected).waitFor();
    await page.getByRole("button", { name: "Disconnect" }).tap();
    await state.getByText("Off").waitFor();
    await expect.poll(() => boat.signalK.clientCount, { timeout: SLOW_MS }).toBe(0);
  } finally {
    await boat.close();
  }
});

test("a measure, the units and an alarm mode reach the watch and are there after a reload", async () => {
  const page = await opened("Boat");
  const draft = page.getByRole("slider", { name: "Draft" });
  const said = () => draft.getAttribute("aria-valuetext");
  expect(await said()).toBe("1.8 m");
  await page.getByRole("button", { name: "Draft: more" }).tap();
  await expect.poll(said).toBe("1.9 m");
  await page.getByRole("button", { name: "Back to Menu" }).tap();
  await page.locator(".qm-menu-row", { hasText: "Units" }).tap();
  await page.getByRole("radio", { name: "ft" }).tap();
  await page.getByRole("button", { name: "Back to Menu" }).tap();
  // 1.9 m divided by 0.3048 is 6.23 ft, shown as 6.2: the step made before the change of units was
  // kept.
  await page.locator(".qm-menu-row", { hasText: "Draft 6.2 ft" }).waitFor();
  await page.reload();
  await page.waitForFunction(() => window.core?.standing.state === "running");
  await open(page, "Boat");
  await expect.poll(said).toBe("6.2 ft");
});

test("an alarm is heard as a test, in the chosen language, and ends when the page is left", async () => {
  const page = await opened("Units");
  await page.locator("select").selectOption({ label: "Español" });
  await page.waitForFunction(() => document.documentElement.lang === "es");
  // The page speaks Spanish from here on.
  await page.locator(".qm-task-back").tap();
  await page.locator(".qm-menu-row").nth(1).tap();
  // Not awaited yet: the listener has to be in place before the tap that sets the alarm off, or
  // its output could be missed.
  const alarm = page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        window.core.onHost((output) => output.alarm && resolve(output.alarm.title));
      }),
  );
  await page
    .getByRole("button", { name: /^Probar: / })
    .first()
    .tap();
  expect(await alarm).toMatch(/^PRUEBA: /);
  const sounds = page.evaluate(
    () =>
      new Promise<boolean>((resolve) => {
        window.core.onHost((output) => output.sound === null && resolve(false));
      }),
  );
  // Closing the page must end the test sound by itself, since nothing here presses a stop. The
  // promise above resolves once an output carries a sound of null.
  await page.locator(".qm-sheet-close").last().tap();
  expect(await sounds).toBe(false);
});

/** What a finger can't hit: smaller than a fingertip, or under something else. */
const missed = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>(".qm-task-panel :is(button, input, select)")].flatMap((element) => {
      if (element.offsetWidth === 0) return [];
      element.scrollIntoView({ block: "center" });
      // A tick box is measured by the row around it, because pressing that row counts as well.
      const box = (element.closest(".qm-check") ?? element).getBoundingClientRect();
      const over = document.elementFromPoint((box.left + box.right) / 2, (box.top + box.bottom) / 2);
      // The element at the centre may be a child of the control or a parent of it. Whatever sits
      // inside a label passes this part regardless, as the label takes the press for it.
      const isHit =
        over !== null && (element.contains(over) || over.contains(element) || element.closest("label") !== null);
      const isInside = box.left >= 0 && box.right <= innerWidth;
      return isHit && isInside && box.width >= 44 && box.height >= 44
        ? []
        : [element.textContent?.trim() || element.outerHTML];
    }),
  );

describe("every control of every page can be hit", () => {
  let page: Page;
  beforeAll(async () => {
    const context = await built.visitor(PHONE);
    page = await opened("Instruments", context);
    await page.getByRole("button", { name: "Back to Menu" }).click();
    // Vitest runs a function returned from beforeAll once the group is done, which closes this
    // context.
    return () => context.close();
  });

  test.each([
    [360, 640],
    [740, 360],
    [1440, 900],
  ])("at %d by %d", async (width, height) => {
    await page.setViewportSize({ width, height });
    for (const name of ["Instruments", "Alarms", "Boat", "Anchoring", "Units", "Display"]) {
      await page.locator(".qm-menu-row", { hasText: name }).first().click();
      await page.evaluate(() => window.layout.settle());
      // The page's name stands on both sides so that a failure tells which page it was found on.
      expect([name, ...(await missed(page))]).toEqual([name]);
      await page.getByRole("button", { name: "Back to Menu" }).click();
      expect(await missed(page)).toEqual([]);
    }
  });
});
