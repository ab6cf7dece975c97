// The page's layout in a real browser, from a small phone to a wide screen.
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { el } from "../../src/i18n/el/core.ts";
import { LANGS } from "../../src/i18n/languages.ts";
import { ReopenedPage } from "./builtPage.ts";
import type {} from "./layoutPage/main.ts";

/**
 * Puts the page's layout into windows of many sizes and measures where things end up. Most tests
 * share one pattern: open the page at a size, fill it through window.stage, wait until the layout
 * has settled, then read its report or the boxes of elements. Tests about fingers, palms and
 * history use a context of their own with touch switched on or off, and close it themselves.
 * Measuring before the layout has settled would catch an arrangement on its way, so a change on
 * the stage is followed by that wait wherever boxes matter.
 */
const built = new ReopenedPage("layoutPage");

/**
 * Tests start here with a page of the given size whose stage is ready. Sizes at which words just
 * fit are only comparable between machines because the font is fixed after loading.
 */
async function opened(size: readonly [width: number, height: number]): Promise<Page> {
  const page = await built.open(...size);
  await page.waitForFunction(() => window.stage);
  // What fits into a window depends on the font, and browsers bring others with them.
  await page.addStyleTag({ content: ':root { --qm-font: "DejaVu Sans", sans-serif; }' });
  return page;
}

/** Two presses that are further apart are no pair. */
const PAIR_MS = 350;

/**
 * Settling also returns the layout's report, from which the tests read cost, steps, band or modal.
 * The promise is awaited inside the page.
 */
const settled = (page: Page) => page.evaluate(() => window.stage.layout.settle());

/** Controls and readouts that a user can't reach: outside the window, or under something else. */
const unreachable = (page: Page) =>
  page.evaluate(() => {
    const wanted = document.querySelectorAll(".qm-alert *, .qm-hud-value, .qm-tool, .qm-foot button, .qm-card button");
    return [...wanted].flatMap((element) => {
      // Something that can be scrolled into view counts as reachable, so it is brought there
      // before its box is taken.
      element.scrollIntoView({ block: "nearest" });
      const { left, top, right, bottom } = element.getBoundingClientRect();
      // An element without an area is hidden on purpose or empty, and is left out instead of being
      // reported.
      if (right <= left || bottom <= top) return [];
      const over = document.elementFromPoint((left + right) / 2, (top + bottom) / 2);
      const inside = left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight;
      // The centre may show a child, such as an icon in a button, or a parent, where the element
      // lets presses through. Whatever else lies there covers it, and its text goes into the list.
      return inside && (element.contains(over) || over?.contains(element)) ? [] : [element.textContent?.trim()];
    });
  });

const SIZES = [
  [360, 560],
  [360, 740],
  [640, 360],
  [740, 360],
  [768, 1024],
  [1024, 600],
  [1440, 900],
  [2560, 1300],
] as const;

// The demands loosen as the page fills. With a card nothing may be over, held or taken from the
// chart; with an alarm the chart may give way; with a task as well, only "held" must stay 0, and
// the row marked as the least to be seen must end within the window.
test.each(SIZES)("at %d by %d everything is on the screen and can be touched", async (...size) => {
  const page = await opened(size);
  await page.evaluate(() => {
    window.stage.fill(3);
    window.stage.card();
    window.stage.reportButton();
  });
  expect(await settled(page)).toMatchObject({ cost: { over: 0, held: 0, chart: 0 } });
  expect(await unreachable(page)).toEqual([]);

  await page.evaluate(() => window.stage.alarm());
  expect(await settled(page)).toMatchObject({ cost: { over: 0, held: 0 } });
  expect(await unreachable(page)).toEqual([]);

  await page.evaluate(() => window.stage.openTask("task"));
  expect(await settled(page)).toMatchObject({ task: true, cost: { held: 0 } });
  const least = await page.locator("[data-least]").boundingBox();
  expect(least && least.y + least.height <= size[1]).toBe(true);
});

const BAR = ["anchorConsole.aboard", "anchorConsole.modeAnchored", "anchorConsole.social", "anchorConsole.search"];

test.each([
  [360, 740, 1],
  [740, 360, 1],
  [360, 740, 1.6],
])("at %d by %d, in words %d times as large, the main bar shows each language's words whole", async (...at) => {
  const [width, height, larger] = at;
  const page = await opened([width, height]);
  await page.evaluate((size) => document.documentElement.style.setProperty("--qm-size", String(size)), larger);
  for (const lang of LANGS) {
    // The words are spread over two modules for a language. Their exported objects are merged into
    // one table, so a key is found whichever module holds it.
    const files = [import(`../../src/i18n/${lang}/anchorConsole.ts`), import(`../../src/i18n/${lang}/menu.ts`)];
    const words: Record<string, string> = Object.assign({}, ...(await Promise.all(files)).flatMap(Object.values));
    const cut = await page.evaluate(
      (bar) => window.stage.bar(bar),
      [...BAR, "menu.title"].map((key) => words[key] ?? ""),
    );
    // The language is repeated on both sides: the loop covers many, and a bare empty list would
    // not say which one failed.
    expect({ lang, cut }).toEqual({ lang, cut: [] });
  }
});

test("on a phone one reads to its end why the grounding alarm does not watch", async () => {
  const page = await opened([360, 740]);
  await page.addStyleTag({ path: fileURLToPath(new URL("../../page/chart/hud/hud.css", import.meta.url)) });
  // Text that is wider than its box is cut. A missing strip counts as cut too, so the test can't
  // pass on a page where the foot was never added.
  const isCut = await page.evaluate(() => {
    window.stage.fill(0);
    const foot = document.createElement("div");
    foot.className = "qm-hud-foot";
    foot.innerHTML = `<p class="qm-hud-strip">Συναγερμός προσάραξης: δεν επιτηρεί: χωρίς θέση</p>
      <span class="qm-hud-path">όργανα εδώ</span>`;
    document.querySelector(".qm-hud")?.append(foot);
    const strip = foot.querySelector("p");
    return strip === null || strip.scrollWidth > strip.clientWidth;
  });
  expect(isCut).toBe(false);
});

/**
 * Plain markup with the chart's class names, so that the real style sheet applies to it while no
 * chart code runs.
 */
const WIND = `<div class="qm-hud-wind-row">${["q", "a", "side", "s", "u"].map((part) => `<span class="qm-hud-wind-${part}">12</span>`).join("")}</div>`;
const FIGURE = `<span class="qm-hud-label">SOG</span><span class="qm-hud-value">10,8<small>kn</small></span>`;
const READOUTS = `<div class="qm-hud-cells"><div class="qm-hud-cell">${FIGURE}</div>
  <div class="qm-hud-cell qm-hud-wind">${WIND}${WIND}</div><div class="qm-hud-cell qm-hud-speed">${FIGURE}</div></div>
  <div class="qm-hud-foot"><p class="qm-hud-strip">Συναγερμός προσάραξης κλειστός</p><span class="qm-hud-path">όργανα εδώ</span></div>`;

/** The readouts as the chart has them, in place of the plainer ones. */
async function fillReadouts(page: Page): Promise<void> {
  await page.addStyleTag({ path: fileURLToPath(new URL("../../page/chart/hud/hud.css", import.meta.url)) });
  await page.evaluate((readouts) => {
    window.stage.fill(0);
    const hud = document.querySelector<HTMLElement>(".qm-hud");
    if (!hud) return;
    hud.dataset.ui = "hud";
    hud.innerHTML = readouts;
  }, READOUTS);
}

test("beside a note the readouts of a low phone stay on one row", async () => {
  const page = await opened([740, 360]);
  await fillReadouts(page);
  const heightPx = async () => {
    await settled(page);
    return page.locator(".qm-hud").evaluate(({ offsetHeight }: HTMLElement) => offsetHeight);
  };
  // Measured first without the note and used as the limit: no height is written down, so the test
  // survives a change of the style as long as the note adds no second row.
  const alonePx = await heightPx();
  await page.evaluate(() => window.stage.warn("Parts of this view have no chart data"));
  expect(await heightPx()).toBeLessThanOrEqual(alonePx);
});

test("in the largest words a small phone shows the first rows of a search, and a warning beside the chart", async () => {
  const page = await opened([360, 640]);
  await fillReadouts(page);
  const boxes = () =>
    page.evaluate(async () => {
      await window.stage.layout.settle();
      // What lies below the window is not counted: a box from 500 to 900 in a window 640 high
      // gives 140. An element that is missing gives 0 and fails the comparison.
      const heightOf = (query: string) => {
        const { top = 0, bottom = 0 } = document.querySelector(query)?.getBoundingClientRect() ?? {};
        return Math.min(bottom, innerHeight) - top;
      };
      return { body: heightOf(".qm-task-body"), warning: heightOf(".qm-status-box") };
    });
  await page.evaluate(() => {
    document.documentElement.style.setProperty("--qm-size", "1.6");
    const { task, layout } = window.stage;
    // A row of 600 px is more than the screen can hold beside the readouts, so the panel's height
    // is what the layout grants and not what the content needs.
    task.body.innerHTML = '<p style="height: 600px">Row</p>';
    layout.setTask({ frame: task, surface: "task", tall: true, fullscreen: false });
  });
  expect((await boxes()).body).toBeGreaterThan(130);

  // The same page is turned sideways and its task is removed: the warning is then judged against
  // the chart alone.
  await page.setViewportSize({ width: 740, height: 360 });
  await page.evaluate(() => {
    window.stage.layout.setTask(null);
    window.stage.warn("Η άγκυρα είναι κάτω, αλλά σε αυτή τη συσκευή δεν υπάρχει ενεργός συναγερμός.");
  });
  expect((await boxes()).warning).toBeGreaterThan(60);
});

test("an alarm over a long warning leaves the bar at the bottom and the open task on a phone's screen", async () => {
  const page = await opened([360, 740]);
  await page.evaluate(() => {
    window.stage.fill(0);
    window.stage.note("Nobody watches when the screen goes dark. ".repeat(18));
    window.stage.openTask("task");
    window.stage.alarm();
  });
  await settled(page);
  const least = await page.locator("[data-least]").evaluate((element) => {
    const { left, top, height } = element.getBoundingClientRect();
    // The point lies 5 px above the lower edge, where a cover from below would show first. Testing
    // the centre would miss a row whose lower half is hidden.
    return element.contains(document.elementFromPoint(left + 10, top + height - 5));
  });
  expect(least).toBe(true);
  expect(await unreachable(page)).toEqual([]);
});

test("under a long notice a small phone still shows its warning, beside the tools", async () => {
  const page = await opened([360, 480]);
  await page.evaluate(() => {
    window.stage.fill(0);
    window.stage.note("How deep is your keel? ".repeat(8));
    window.stage.warn("This device: battery 9 %. Its anchor alarm runs on it. Charge it.");
    window.stage.openTask("task");
  });
  expect(await settled(page)).toMatchObject({ cost: { over: 0, held: 0 } });
  // An upper demand alone would be met by a warning squeezed to nothing, so its height is checked
  // beside the cost.
  const heightPx = await page.locator(".qm-status-box").evaluate((box: HTMLElement) => box.offsetHeight);
  expect(heightPx).toBeGreaterThan(30);
});

test("a form under warnings shows its fields over its button", async () => {
  const page = await opened([360, 740]);
  await page.evaluate(() => {
    window.stage.fill(3);
    window.stage.note("The chart is not whole here. ".repeat(4));
    const fields = document.createElement("div");
    // Fields far taller than the panel make the task compete with the warnings for room; short
    // ones would fit without a decision.
    fields.style.height = "600px";
    window.stage.tasks.open("form", "New place", [fields], { form: true });
  });
  expect(await settled(page)).toMatchObject({ cost: { held: 0 } });
  const heightPx = await page.locator(".qm-task-body").evaluate(({ clientHeight }) => clientHeight);
  expect(heightPx).toBeGreaterThan(200);
});

test("the button under a form keeps in sight where there is room for a field over it", async () => {
  const page = await opened([360, 740]);
  await page.addStyleTag({ path: fileURLToPath(new URL("../../page/screens/compose/compose.css", import.meta.url)) });
  await page.evaluate(() => {
    window.stage.fill(0);
    const fields = document.createElement("div");
    fields.innerHTML = '<div style="height: 600px"></div><div class="qm-compose-foot">Send</div>';
    window.stage.tasks.open("form", "New place", [fields], { form: true });
  });
  const isSeen = async () => {
    await settled(page);
    const foot = await page.locator(".qm-compose-foot").boundingBox();
    // A foot that has no box gives NaN, which is below nothing, so the first check also proves
    // that it exists. In the second, at 240 px of height, it is meant to have left the screen.
    return (foot?.y ?? Number.NaN) < (page.viewportSize()?.height ?? 0);
  };
  expect(await isSeen()).toBe(true);
  await page.setViewportSize({ width: 740, height: 240 });
  expect(await isSeen()).toBe(false);
});

test.each([
  [740, 360, "col", "The GPS could not be started. Check that location is on and allowed, and try again."],
  [360, 640, "row", el["core.stall.both.noGps"]],
] as const)("on a phone of %d by %d status lines that scroll show an error's words whole", async (...shown) => {
  const [width, height, band, words] = shown;
  const page = await opened([width, height]);
  await page.evaluate((given) => window.stage.failed(given), words);
  await settled(page);
  // The scrolling arrangement is forced after settling, whatever the layout chose by itself. That
  // way it is the style of this very state that is measured, in a column as well as in a row.
  const cutPx = await page.evaluate((side) => {
    const { shell } = window.stage.layout.parts;
    shell.classList.add("fit-statusscroll");
    shell.dataset.band = side;
    const box = document.querySelector(".qm-status-box") as HTMLElement;
    return box.scrollHeight - box.clientHeight;
  }, band);
  expect(cutPx).toBe(0);
});

test("the report button covers no tool beside a task", async () => {
  const page = await opened([844, 390]);
  await page.evaluate(() => {
    window.stage.fill(1);
    window.stage.reportButton();
    window.stage.openTask("task");
  });
  await settled(page);
  const covered = await page.evaluate(() => {
    const boxOf = (element: Element) => element.getBoundingClientRect();
    const button = boxOf(document.querySelector(".qm-reportslot > *") as Element);
    // Tools without a width are folded away at this size and can't be covered.
    const tools = [...document.querySelectorAll(".qm-railslot .qm-tool")].map(boxOf).filter(({ width }) => width > 0);
    // Two boxes overlap when each begins before the other ends, in both directions. Boxes that
    // merely touch, such as one ending at 300 where the next begins, do not.
    const isCovered = (tool: DOMRect) =>
      tool.left < button.right && button.left < tool.right && tool.top < button.bottom && button.top < tool.bottom;
    // The result tells besides that more than one tool was there, or an empty rail would pass.
    return { tools: tools.length > 1, covered: tools.filter(isCovered).length };
  });
  expect(covered).toEqual({ tools: true, covered: 0 });
});

test("over an open page the report button covers no status line", async () => {
  const page = await opened([360, 740]);
  await page.evaluate(() => {
    window.stage.fill(3);
    window.stage.reportButton();
  });
  await settled(page);
  const button = page.locator(".qm-reportslot > *");
  expect(await button.isVisible()).toBe(true);
  await page.evaluate(() => window.stage.openTask("sheet"));
  await settled(page);
  expect(await button.isVisible()).toBe(false);

  // Nor the main bar under a task that fills a low screen.
  await page.setViewportSize({ width: 740, height: 360 });
  await page.evaluate(() => {
    const { task, layout } = window.stage;
    layout.setTask({ frame: task, surface: "task", tall: true, fullscreen: true });
  });
  await settled(page);
  expect(await button.isVisible()).toBe(false);
});

test("on a narrow page a card keeps its width: the report button lies above it", async () => {
  const page = await opened([360, 640]);
  await page.evaluate(() => {
    window.stage.fill(0);
    // The first thing in the info slot is taken out, which leaves the card and the button to share
    // the room.
    document.querySelector(".qm-info > *")?.remove();
    window.stage.card();
    window.stage.reportButton();
  });
  await settled(page);
  const card = await page.locator(".qm-cardslot > *").boundingBox();
  const button = await page.locator(".qm-reportslot > *").boundingBox();
  expect(card?.width).toBeGreaterThan(330);
  // The lower edge of the button may touch the upper edge of the card but not pass it.
  expect((button?.y ?? 0) + (button?.height ?? 0)).toBeLessThanOrEqual(card?.y ?? 0);
});

test.each([
  [740, 360, 1, "beside a task", true],
  [667, 375, 1, "beside a task", true],
  [740, 360, 1.6, "beside a task", false],
  [740, 360, 1.6, "on the chart", true],
])("at %d by %d, in words %d times as large, a card %s can be read or gives way", async (...at) => {
  const [width, height, larger, where, isShown] = at;
  const page = await opened([width, height]);
  await page.evaluate((size) => {
    document.documentElement.style.setProperty("--qm-size", String(size));
    window.stage.fill(0);
    window.stage.card();
    window.stage.reportButton();
  }, larger);
  if (where === "beside a task") await page.evaluate(() => window.stage.openTask("task"));
  await settled(page);
  const card = await page.locator(".qm-cardslot > *").boundingBox();
  // A card that gave way has no box and counts as 0 wide. One that stays has to be wider than 260
  // px, so a card squeezed into a narrow strip fails where it should be shown, and passes for
  // hidden where it should not.
  expect((card?.width ?? 0) > 260).toBe(isShown);
});

test("where no chart is drawn no card gives way for it", async () => {
  const page = await opened([360, 640]);
  await page.evaluate(() => {
    window.stage.fill(1);
    window.stage.note("The boat has left its swing circle. ".repeat(3));
    window.stage.card();
    window.stage.layout.setAlarmFocus(true);
  });
  // First the step has to be taken with a chart on the page. Only then does its absence after the
  // map is removed say anything about the chart.
  expect((await settled(page)).steps).toContain("fit-card");
  await page.evaluate(() => document.getElementById("map")?.remove());
  expect((await settled(page)).steps).not.toContain("fit-card");
});

test("on a narrow card no figure of a spot runs over the next", async () => {
  const page = await opened([360, 640]);
  await page.addStyleTag({ path: fileURLToPath(new URL("../../page/chart/spot/spotReadout.css", import.meta.url)) });
  const overPx = await page.evaluate(() => {
    const figures = document.createElement("div");
    figures.className = "qm-readout-figs";
    // A fixed width makes three figures tight, independent of the window.
    figures.style.width = "225px";
    figures.innerHTML =
      `<p class="qm-figure"><span>Now</span><strong>42,2<small>m</small></strong><span></span></p>`.repeat(3);
    document.querySelector(".qm-shell")?.append(figures);
    const [first, next] = [...figures.querySelectorAll("strong")].map((figure) => figure.getBoundingClientRect());
    // The gap between the first two numbers, negative when there is one: an end at 70 and a start
    // at 78 give -8. A figure that is missing gives NaN and fails.
    return (first?.right ?? Number.NaN) - (next?.left ?? Number.NaN);
  });
  expect(overPx).toBeLessThan(0);
});

test("with the largest words the readouts of a small phone leave an open page a row", async () => {
  const page = await opened([360, 640]);
  await page.evaluate(() => {
    document.documentElement.style.setProperty("--qm-size", "1.6");
    window.stage.fill(2);
    window.stage.openTask("sheet");
  });
  await settled(page);
  const [row, body] = await page.evaluate(() =>
    ["[data-least]", ".qm-task-body"].map((one) => document.querySelector(one)?.getBoundingClientRect().bottom ?? 0),
  );
  // One pixel is allowed for rounding between the two edges.
  expect(row).toBeLessThanOrEqual((body ?? 0) + 1);
});

test("a low task shows the end of its first row: the margin over it is no room for it", async () => {
  const page = await opened([844, 220]);
  await page.evaluate(() => {
    window.stage.fill(0);
    window.stage.openTask("task");
    // The row is made so tall that little is left below it. A layout that reckoned the margin
    // above as usable room would then cut its end.
    const first = document.querySelector<HTMLElement>("[data-least]");
    if (first) first.style.height = "96px";
  });
  await settled(page);
  const [row, body] = await page.evaluate(() =>
    ["[data-least]", ".qm-task-body"].map((one) => document.querySelector(one)?.getBoundingClientRect().bottom ?? 0),
  );
  expect(row).toBeLessThanOrEqual(body ?? 0);
});

test("a page with room takes no step, and one that was fitted before its frame came is left alone", async () => {
  const page = await opened([1440, 900]);
  await page.evaluate(() => window.stage.fill(2));
  expect(await settled(page)).toMatchObject({ fitLevel: 0, steps: [] });
  const fits = await page.evaluate(async () => {
    const { layout } = window.stage;
    let count = 0;
    layout.onFitted(() => count++);
    // A pass is queued for the next frame and run at once by hand. The half second after it gives
    // the queued one time to come, so a count of 1 shows that it found nothing left to do.
    layout.queueFit("test");
    layout.runFit();
    await new Promise((resolve) => setTimeout(resolve, 500));
    return count;
  });
  expect(fits).toBe(1);
});

test("a layout that never rests says so", async () => {
  const page = await opened([800, 600]);
  const failure = await page.evaluate(() => {
    const { layout } = window.stage;
    let odd = false;
    // The class changes in answer to each finished pass, and thereby gives the layout a reason for
    // another one without end.
    layout.onFitted(() => {
      odd = !odd;
      layout.parts.shell.classList.toggle("odd", odd);
    });
    // The error is turned into its message inside the page. With a limit of 3 the wait gives up
    // and does not hang the test.
    return layout.settle(3).catch((error: Error) => error.message);
  });
  expect(failure).toBe("layout did not settle in 3 passes");
});

test("the field that is typed into stays above the keyboard, in a task and in a dialog", async () => {
  const page = await opened([360, 740]);
  await page.evaluate(() => {
    window.stage.fill(1);
    window.stage.openTask("task");
  });
  await settled(page);
  await page.focus("#field");
  const bottomOf = (selector: string) => page.locator(selector).evaluate((e) => e.getBoundingClientRect().bottom);
  const type = (height: number) => page.evaluate((px) => window.stage.layout.keyboard.setNative(px), height);
  // A keyboard of 300 px on a screen of 740 leaves 440, the limit that the field's lower edge is
  // held to. Setting it back to 0 must return the bar to the bottom.
  await type(300);
  await settled(page);
  expect(await bottomOf("#field")).toBeLessThanOrEqual(440);
  expect(await unreachableReadouts(page)).toEqual([]);
  await type(0);
  await settled(page);
  expect(await bottomOf(".qm-foot")).toBeGreaterThan(700);
});

test("on a phone held sideways the field that is typed into has the room above the keyboard", async () => {
  const page = await opened([740, 360]);
  await page.evaluate(() => {
    window.stage.fill(1);
    window.stage.openTask("task");
  });
  await settled(page);
  await page.focus("#field");
  await page.evaluate(() => window.stage.layout.keyboard.setNative(195));
  await settled(page);
  const seen = await page.locator("#field").evaluate((field) => {
    const { left, top, width, bottom } = field.getBoundingClientRect();
    // 360 less 195 leaves 165 px above the keyboard. Both ends of the field are probed 2 px inside
    // its box, so one that is half covered fails as well.
    return [top + 2, bottom - 2].map((y) => document.elementFromPoint(left + width / 2, y) === field && y < 165);
  });
  expect(seen).toEqual([true, true]);
  await page.evaluate(() => window.stage.layout.keyboard.setNative(0));
  await settled(page);
  expect(await page.locator(".qm-foot").isVisible()).toBe(true);
});

/**
 * Narrower than the check for all controls: it looks at the figures alone and does not scroll, as
 * they have to be seen where they stand. Values without a height are skipped. Callers care only
 * whether the list is empty. Being a constant further down than its first use is fine, because
 * test bodies run after the module has been read.
 */
const unreachableReadouts = async (page: Page) => {
  const hidden = await page.locator(".qm-hud-value").evaluateAll((values) =>
    values.filter((value) => {
      const { left, top, right, bottom } = value.getBoundingClientRect();
      return bottom > top && !value.contains(document.elementFromPoint((left + right) / 2, (top + bottom) / 2));
    }),
  );
  return hidden.map(String);
};

test("a dialog covers neither an alarm nor the readouts, and yields to an alarm until it is asked for again", async () => {
  const page = await opened([360, 740]);
  await page.evaluate(() => {
    window.stage.fill(0);
    window.stage.alarm();
    window.stage.dialog();
  });
  expect(await settled(page)).toMatchObject({ modal: true });
  const dialog = page.locator(".qm-modal-host > .qm-card");
  // The card has to begin at or below the lower edge of the readouts. Both boxes must exist for
  // that to count.
  const [hud, card] = [await page.locator(".qm-hud").boundingBox(), await dialog.boundingBox()];
  expect(hud && card && card.y >= hud.y + hud.height).toBe(true);

  await page.evaluate(() => window.stage.layout.modal.yield());
  expect(await settled(page)).toMatchObject({ modal: false });
  expect(await dialog.isVisible()).toBe(false);
  // Nobody touched the page: a dialog that opens by itself waits too.
  await page.evaluate(() => window.stage.dialog());
  expect(await settled(page)).toMatchObject({ modal: false });
  // A click on the page marks the user as present again; the same call that was held back before
  // it now opens the dialog.
  await page.mouse.click(180, 400);
  await page.evaluate(() => window.stage.dialog());
  expect(await settled(page)).toMatchObject({ modal: true });
});

test.each([
  [360, 740],
  [740, 360],
  [1440, 900],
])("at %d by %d a drawer opens beside its tool, on the screen, and leaves the readouts in sight", async (...size) => {
  const page = await opened(size);
  // The stage returns a function, which can't be copied out of the browser. The handle keeps it
  // there, to be called further down when the drawer's content is taken away.
  const taken = await page.evaluateHandle(() => {
    window.stage.fill(2);
    return window.stage.drawer(30);
  });
  expect(await settled(page)).toMatchObject({ cost: { held: 0 } });
  const [drawer, anchor] = [
    await page.locator(".qm-drawer").boundingBox(),
    await page.getByRole("button", { name: "Layers" }).boundingBox(),
  ];
  if (!drawer || !anchor) throw new Error("not shown");
  expect(drawer.x).toBeGreaterThanOrEqual(0);
  // The drawer opens to the left: its right edge may reach the left edge of the button that it
  // belongs to.
  expect(drawer.x + drawer.width).toBeLessThanOrEqual(anchor.x);
  expect(drawer.height).toBeGreaterThan(100);
  expect(drawer.y + drawer.height).toBeLessThanOrEqual(size[1]);
  expect(await unreachableReadouts(page)).toEqual([]);
  // The last layers lie beyond the drawer's lower edge, so reaching number 30 proves that the list
  // scrolls and that the row can be hit there.
  await page.getByText("Layer 30").scrollIntoViewIfNeeded();
  await page.getByText("Layer 30").click();

  await taken.evaluate((take) => take());
  await settled(page);
  // The owner is told that its drawer was lost, and hears it once.
  expect(await page.evaluate(() => window.stage.taskEvents)).toEqual(["drawer lost"]);
});

test("tools that a low screen has no room for open beside the last one", async () => {
  const page = await opened([740, 330]);
  await page.evaluate(() => window.stage.fill(1));
  expect((await settled(page)).steps).toContain("fit-tooloverflow");
  const [more, find] = [page.getByRole("button", { name: "More" }), page.getByRole("button", { name: "Find" })];
  expect(await find.isVisible()).toBe(false);
  await more.click();
  await settled(page);
  await find.click();
  expect(await unreachable(page)).toEqual([]);
  // Two ways out are tried, the key and then a click on the chart, and after both the extra tools
  // are hidden again.
  await page.keyboard.press("Escape");
  await settled(page);
  expect([await find.isVisible(), await more.isVisible()]).toEqual([false, true]);
  await more.click();
  await settled(page);
  await page.mouse.click(300, 200);
  await settled(page);
  expect(await find.isVisible()).toBe(false);

  await page.setViewportSize({ width: 740, height: 900 });
  await settled(page);
  const names = await page.locator(".qm-railslot button:visible").allInnerTexts();
  // With 900 px of height the full list is back in its order, and the button for more is gone from
  // it.
  expect(names).toEqual(["In", "Out", "N-up", "Boat", "Find", "Auto"]);
});

test("a title stands beside the sign of the way back where the name of what that leads to has no room", async () => {
  const page = await opened([360, 740]);
  const between = (from: string) =>
    page.evaluate(async (name) => {
      const { layout, task } = window.stage;
      window.stage.openTask("task");
      task.show("Πλήρωμα Wild Duck");
      task.setBack(true, name);
      await layout.settle();
      const [sign, title] = [".qm-task-back > span", ".qm-task-title"].map((query) => document.querySelector(query));
      // The distance from the sign of the way back to the title shows whether a name stands
      // between them: under 60 px there is no room for one, and a short name pushes the title
      // beyond 40.
      return (title?.getBoundingClientRect().left ?? 0) - (sign?.getBoundingClientRect().left ?? 0);
    }, from);
  expect(await between("Ειδοποιήσεις και μηνύματα")).toBeLessThan(60);
  expect(await between("Νέα")).toBeGreaterThan(40);
});

test("a task grows with its words, as far as the chart allows", async () => {
  const page = await opened([600, 1100]);
  await page.evaluate(() => window.stage.openTask("task"));
  await settled(page);
  // Paragraphs add up, since nothing removes the earlier one: the second call has 60 and 900 px in
  // the panel. The free share is the part of the window above the panel's body.
  const grown = (px: number) =>
    page.evaluate(async (height) => {
      const words = document.createElement("p");
      words.style.height = `${height}px`;
      const { body } = window.stage.task;
      body.append(words);
      await window.stage.layout.settle();
      return { hidden: body.scrollHeight - body.clientHeight, free: body.getBoundingClientRect().top / innerHeight };
    }, px);
  expect(await grown(60)).toMatchObject({ hidden: 0 });
  // On a window 1100 px high the body has to start below 440, however long its words are.
  expect((await grown(900)).free).toBeGreaterThan(0.4);
});

test("who reads a long task goes on reading when it grows above, in browsers that see to it themselves and in others", async () => {
  const page = await opened([360, 740]);
  // Scroll anchoring is switched off and on by its CSS value, so that browsers without it are
  // covered by the first round. The shift of what is read must stay under one pixel in both.
  for (const anchor of ["none", "auto"]) {
    expect(Math.abs(await page.evaluate((by) => window.stage.growAbove(by), anchor))).toBeLessThan(1);
  }
});

test("while something follows the finger the page takes no other arrangement back", async () => {
  const page = await opened([360, 560]);
  await page.evaluate(() => {
    window.stage.fill(3);
    window.stage.card();
  });
  const { steps } = await settled(page);
  // Without a step taken at the start there would be nothing to keep, and the comparisons below
  // would hold for no reason.
  expect(steps).not.toEqual([]);
  await page.evaluate(() => {
    // The card is removed while the drag goes on. Fewer steps would now do, but taking them back
    // would move the page under the finger; they go once the gesture ends.
    window.stage.layout.setGesture("drag", true);
    document.querySelector(".qm-cardslot > *")?.remove();
  });
  expect((await settled(page)).steps).toEqual(steps);
  await page.evaluate(() => window.stage.layout.setGesture("drag", false));
  expect((await settled(page)).steps.length).toBeLessThan(steps.length);
});

test("a status line that can be dismissed goes when it is pressed", async () => {
  const page = await opened([360, 740]);
  await page.evaluate(() => window.stage.dismissible("The watch was paused for 3 min."));
  await settled(page);
  const line = page.getByRole("button", { name: "The watch was paused for 3 min." });
  await line.click();
  await line.waitFor({ state: "detached" });
});

test("a task's head names its buttons and tells its owner of them, by keyboard too", async () => {
  const page = await opened([1024, 700]);
  await page.evaluate(() => {
    window.stage.fill(0);
    window.stage.openTask("task");
  });
  expect(await settled(page)).toMatchObject({ pos: "side", taskHud: "beside" });
  await page.getByRole("button", { name: "Back to Menu" }).focus();
  // Enter presses Back, Tab moves to the next button, which is the one for the full screen, and
  // Enter presses that. The list of events at the end shows that the order of the buttons held.
  await page.keyboard.press("Enter");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.getByRole("region", { name: "Anchor alarm" }).getByRole("button", { name: "Close" }).click();
  expect(await page.evaluate(() => window.stage.taskEvents)).toEqual(["back", "fullscreen true", "close"]);
});

test.each([
  ["under a card", [360, 740], "row", 0.3],
  ["beside a column of readouts and warnings", [640, 330], "col", 0.07],
] as const)("the camera is told of the chart that is free: %s", async (_, size, band, share) => {
  const page = await opened(size);
  await page.evaluate((isColumn) => {
    window.stage.fill(isColumn ? 2 : 0);
    if (!isColumn) return window.stage.card();
    window.stage.note("Nobody watches when the screen goes dark. ".repeat(6));
    window.stage.openTask("task");
  }, band === "col");
  expect(await settled(page)).toMatchObject({ band });
  const free = await page.evaluate(() => {
    const { top, right, bottom, left } = window.stage.layout.openChartPadding();
    // The free rectangle is probed every 10 px. The map itself or something in the info slot may
    // be hit; the rest is noted with its place and class, which names the culprit in a failure.
    const covered: string[] = [];
    for (let x = left + 1; x < innerWidth - right; x += 10) {
      for (let y = top + 1; y < innerHeight - bottom; y += 10) {
        const over = document.elementFromPoint(x, y);
        if (over?.id !== "map" && !over?.closest(".qm-info")) covered.push(`${x},${y} ${over?.className}`);
      }
    }
    return { covered, area: (innerWidth - left - right) * (innerHeight - top - bottom) };
  });
  expect(free.covered).toEqual([]);
  // An empty rectangle would cover nothing and pass, so a least area is asked for: under a card
  // 0.3 of 360 by 740, about 79,900 square pixels.
  expect(free.area).toBeGreaterThan(share * size[0] * size[1]);
});

test("tasks open one after another, and Back leads out of each", async () => {
  const page = await opened([360, 740]);
  const heard = await page.evaluate(async () => {
    const { tasks, layout } = window.stage;
    const heard: string[] = [];
    for (const name of ["search", "menu"]) tasks.onClose(name, () => heard.push(name));
    const body = () => document.createElement("p");
    tasks.open("search", "Search", [body()], { tall: true });
    tasks.open("menu", "Menu", [body()], {
      surface: "sheet",
      backFrom: "Search",
      back: () => tasks.open("search", "Search", [body()]),
    });
    await layout.settle();
    return [...heard, layout.sheetOpen, layout.taskOpen];
  });
  // Opening the menu closed the search, whose owner heard it, while the menu is still open and
  // silent. It lies on a sheet, so the layout reports no task.
  expect(heard).toEqual(["search", true, false]);
  const title = () => page.evaluate(() => window.stage.tasks.current);
  // What was pressed goes with its page: the keys go on in the next one.
  const next = await page.evaluate(() => {
    const { tasks } = window.stage;
    const row = document.createElement("button");
    tasks.open("menu", "Menu", [row], { surface: "sheet", back: () => tasks.open("search", "Search", []) });
    row.focus();
    // The focused row disappears with its page, as a list would when it is closed. The focus must
    // then move into the page that follows, and its label is read in the same call, before
    // anything else can move it.
    tasks.onClose("menu", () => row.remove());
    tasks.open("page", "Page", [document.createElement("p")], {
      surface: "sheet",
      back: () => tasks.open("search", "Search", []),
    });
    return document.activeElement?.getAttribute("aria-label");
  });
  expect(next).toBe("Page");
  await page.keyboard.press("Escape");
  expect(await title()).toBe("search");
  // The browser's own Back has the same effect as Escape had. It takes a moment to arrive, hence
  // the polling.
  await page.goBack();
  await expect.poll(title).toBeNull();
  expect(await page.evaluate(() => window.stage.layout.settle())).toMatchObject({ sheet: "closed", task: false });
});

test("Back leads to the card from which another was opened, but to none that was closed before", async () => {
  const page = await opened([390, 844]);
  const open = (name: string) =>
    page.evaluate((name) => {
      // The way back is read before the card opens, because opening changes where one is. A card
      // hands on how to show it again, which the next one receives as its way back.
      const { tasks } = window.stage;
      const show = (back?: () => void) => tasks.open(name, name, [], { again: show, ...(back && { back }) });
      show(tasks.wayHere?.back);
    }, name);
  const task = () => page.evaluate(() => window.stage.tasks.current);
  // Ann is closed by hand, so Ben starts without a way back. Cleo opens over Ben: the first Back
  // shows Ben, the second shows nothing, and Ann does not return.
  await open("Ann");
  await page.getByRole("button", { name: "Close" }).click();
  await open("Ben");
  await open("Cleo");
  for (const next of ["Ben", null]) {
    await page.goBack();
    await expect.poll(task).toBe(next);
  }
});

test("a link that is followed in the open page is no Back, and Back closes what is open from there as well", async () => {
  const page = await opened([844, 390]);
  const open = () => page.evaluate(() => window.stage.tasks.open("menu", "Menu", [], { surface: "sheet" }));
  const task = () => page.evaluate(() => window.stage.tasks.current);
  const follow = (link: string) =>
    page.evaluate(async (hash) => {
      // The listener is set before the address changes, and it hears one change only, so that the
      // loop of links below gets an answer for each.
      const heard = new Promise((resolve) =>
        addEventListener("hashchange", () => resolve(location.hash), { once: true }),
      );
      location.assign(hash);
      return heard;
    }, link);
  await open();
  expect(await follow("#trip=1")).toBe("#trip=1");
  expect(await task()).toBe("menu");
  await page.keyboard.press("Escape");
  // Nothing is open: it went back by itself before the link was read.
  for (const link of ["#trip=2", "#trip=3", "#trip=4"]) expect(await follow(link)).toBe(link);
  // After three links were followed with nothing open, the history has grown. Back must still
  // close the menu first.
  await open();
  await page.goBack();
  await expect.poll(task).toBeNull();
});

/**
 * Takes the place of a box that is missing, so the numbers can be read out. A press computed from
 * it lands in the corner of the page, and the expected events stay away.
 */
const NO_BOX = { x: 0, y: 0, width: 0, height: 0 };

/**
 * Whether a page has touch is fixed when its context is made, so these tests can't use the shared
 * page. The context is returned too, because the caller has to close it.
 */
async function byFinger(hasTouch = true) {
  const context = await built.visitor({ hasTouch, viewport: { width: 844, height: 390 } });
  const page = await context.newPage();
  await page.goto(built.served.address);
  await page.waitForFunction(() => window.stage);
  return { context, page };
}

test("after a reload with something open, each Back does something", async () => {
  const { context, page } = await byFinger();
  const open = () => page.evaluate(() => window.stage.tasks.open("menu", "Menu", []));
  await open();
  await page.reload();
  await page.waitForFunction(() => window.stage);
  await open();
  await page.goBack();
  await expect.poll(() => page.evaluate(() => window.stage.tasks.current)).toBeNull();
  // The menu was open before the reload and opened again after it. Had the reload left an entry
  // behind, this second Back would change nothing; it has to leave the page for the blank one that
  // the tab began with.
  await page.goBack();
  await expect.poll(() => page.url()).toBe("about:blank");
  await context.close();
});

test.each([true, false])("a quick second press hits nothing that has just opened, by finger: %s", async (hasTouch) => {
  const { context, page } = await byFinger(hasTouch);
  // For the mouse the click count is given by hand, as the second press of a pair must say 2. A
  // finger has no such number and is told from a new press by time alone.
  const press = async ({ x, y }: { x: number; y: number }, clickCount: number) => {
    if (hasTouch) return page.touchscreen.tap(x, y);
    await page.mouse.move(x, y);
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
  };
  // Reading empties the list, so each call returns what has happened since the one before.
  const heard = () => page.evaluate(() => window.stage.taskEvents.splice(0));
  for (const [name, control] of [
    ["choice", page.getByRole("button", { name: "All sailors" })],
    ["slider", page.getByRole("slider")],
  ] as const) {
    await page.evaluate(() => window.stage.rowThatLeads());
    await page.getByRole("button", { name: "Sharing" }).click();
    // The first round only finds out where the control will appear. The row is then shown anew,
    // and the presses are aimed at that spot before the control is there.
    const { x, y, width, height } = (await control.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
    const spot = { x: x + width / 2, y: y + height / 2 };
    await page.evaluate(() => window.stage.rowThatLeads());
    await page.waitForTimeout(PAIR_MS);
    await heard();
    await press(spot, 1);
    await press(spot, 2);
    // The first press opens the page through the row, and the second falls on what has just come
    // and must not be heard.
    expect(await heard()).toEqual(["row"]);
    await page.waitForTimeout(PAIR_MS);
    // What is there by now is meant, also twice.
    await press(spot, 1);
    await press(spot, 2);
    // After the pause the same pair is meant. The choice reports both presses, while a slider
    // pressed twice in one place reports the one change.
    expect((await heard()).slice(0, 2)).toEqual(name === "choice" ? [name, name] : [name]);
    if (name === "slider") continue;
    // Whoever misses it at first hits it at once.
    await page.waitForTimeout(PAIR_MS);
    // The first press lands 20 px beside the control and the second 6 px inside its edge. They are
    // quick but not a repeat of one press on something that changed, so the second counts.
    await press({ ...spot, x: x + width + 20 }, 1);
    await press({ ...spot, x: x + width - 6 }, 2);
    expect(await heard()).toEqual([name]);
  }
  await context.close();
});

test.each([
  ["on a page that is held up", { heldMs: 700 }, [400], false],
  ["on what opens late", { afterMs: 300 }, [400], false],
  ["of a hand that goes on", {}, [120, 120, 120, 120], false],
  ["of a hand that goes on, on what is urgent,", { urgent: true }, [120, 120], true],
] as const)("a tap %s counts only on what was seen", async (_, how, pausesMs, isHeard) => {
  const { context, page } = await byFinger();
  await page.evaluate(() => window.stage.rowThatLeads());
  await page.getByRole("button", { name: "Sharing" }).click();
  const { x, y, width, height } = (await page.getByRole("button", { name: "All sailors" }).boundingBox()) ?? NO_BOX;
  await page.evaluate((as) => window.stage.rowThatLeads(as), how);
  await page.waitForTimeout(PAIR_MS);
  await page.evaluate(() => window.stage.taskEvents.splice(0));
  const tap = () => page.touchscreen.tap(x + width / 2, y + height / 2);
  // The taps are not awaited one by one, because a page that is held up would answer late and
  // stretch the pauses. They are collected and waited for together at the end.
  const taps = [tap()];
  for (const ms of pausesMs) {
    // The pause runs in Node, so it goes on while the page is busy.
    await new Promise((resolve) => setTimeout(resolve, ms));
    taps.push(tap());
  }
  await Promise.all(taps);
  const heard = await page.evaluate(() => window.stage.taskEvents);
  // The row was heard first in every case. Whether the control that came after it was heard too
  // depends on how it opened.
  expect([heard[0], heard.includes("choice")]).toEqual(["row", isHeard]);
  await context.close();
});

test("a touch presses nothing that came while the finger was down, and the next one counts on what is urgent", async () => {
  const { context, page } = await byFinger();
  // The browser's own protocol can put a finger down and lift it in separate steps, which leaves
  // time in between for the page to change. A plain tap has no such gap.
  const finger = await context.newCDPSession(page);
  await page.evaluate(() => window.stage.rowThatLeads());
  const row = page.getByRole("button", { name: "Sharing" });
  await row.click();
  const { x, y, width, height } = (await page.getByRole("button", { name: "All sailors" }).boundingBox()) ?? NO_BOX;
  const touchPoints = [{ x: x + width / 2, y: y + height / 2 }];
  await page.evaluate(() => window.stage.rowThatLeads({ urgent: true }));
  await page.waitForTimeout(PAIR_MS);
  await page.evaluate(() => window.stage.taskEvents.splice(0));
  // Events add up over both rounds. In the first the row is pressed by script while the finger is
  // down, so the choice appears under it and lifting must press nothing. In the second the choice
  // is already there and is heard.
  for (const heard of [["row"], ["row", "choice"]]) {
    await finger.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints });
    if (await row.isVisible()) await row.dispatchEvent("click");
    await finger.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
    await expect.poll(() => page.evaluate(() => window.stage.taskEvents)).toEqual(heard);
  }
  await context.close();
});

test("Silence is heard though a palm has slid over the page, and still rests there", async () => {
  const { context, page } = await byFinger();
  const finger = await context.newCDPSession(page);
  await page.evaluate(() => window.stage.rowThatLeads({ urgent: true }));
  await page.getByRole("button", { name: "Sharing" }).dispatchEvent("click");
  const { x, y, width, height } = (await page.getByRole("button", { name: "Silence" }).boundingBox()) ?? NO_BOX;
  const palm = { x: 20, y: 200, id: 0 };
  const slid = { ...palm, y: palm.y + 40 };
  const tapping = { x: x + width / 2, y: y + height / 2, id: 1 };
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...touchPoints: (typeof palm)[]) =>
    finger.send("Input.dispatchTouchEvent", { type, touchPoints });
  await touch("touchStart", palm);
  // The palm moves from 200 to 240 in steps of 5 px, as a real one would; one jump might not be
  // taken for a slide.
  for (let y = palm.y; y <= slid.y; y += 5) await touch("touchMove", { ...palm, y });
  // From here on the touch lists both points with their own numbers, by which the browser tells
  // the palm from the finger.
  await touch("touchStart", slid, tapping);
  await touch("touchEnd", tapping);
  await expect.poll(() => page.evaluate(() => window.stage.taskEvents)).toEqual(["row", "choice"]);
  await context.close();
});

test.each([
  ["is heard while a palm rests on the glass", "palm first", [], true],
  ["is heard though a palm comes down after the finger", "palm last", [], true],
  ["is not pressed by a pinch", "palm last", [60], false],
  ["is not pressed by a pinch that ends where it began", "palm last", [60, 0], false],
] as const)("Silence %s", async (_, order, movesPx, isHeard) => {
  const { context, page } = await byFinger();
  const finger = await context.newCDPSession(page);
  await page.evaluate(() => window.stage.rowThatLeads({ urgent: true }));
  await page.getByRole("button", { name: "Sharing" }).dispatchEvent("click");
  // As on the chart, which hears of pinches itself.
  await page.addStyleTag({ content: "body { touch-action: none }" });
  const { x, y, width, height } = (await page.getByRole("button", { name: "Silence" }).boundingBox()) ?? NO_BOX;
  const palm = { x: 20, y: 200, id: 0 };
  const tapping = { x: x + width / 2, y: y + height / 2, id: 1 };
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...touchPoints: (typeof palm)[]) =>
    finger.send("Input.dispatchTouchEvent", { type, touchPoints });
  // Whichever comes first starts alone, and the next event adds the other. The order matters,
  // since the first touch is the one that a browser treats as the main one.
  await touch("touchStart", order === "palm first" ? palm : tapping);
  await touch("touchStart", palm, tapping);
  // The moves are distances from where the palm began. With 60 and then 0 it ends at its starting
  // place, so looking at the end alone would not reveal the pinch.
  for (const px of movesPx) await touch("touchMove", { ...palm, y: palm.y + px }, tapping);
  await touch("touchEnd", tapping);
  await touch("touchEnd");
  // In two of the cases nothing more is expected. The pause gives a late press time to show up
  // before the list is read.
  await page.waitForTimeout(PAIR_MS);
  expect(await page.evaluate(() => window.stage.taskEvents)).toEqual(isHeard ? ["row", "choice"] : ["row"]);
  await context.close();
});

test("a question holds the focus, is unanswered when it is left, and gives the focus back", async () => {
  const page = await opened([360, 740]);
  await page.evaluate(() => window.stage.fill(0));
  const menu = page.getByRole("button", { name: "Menu" });
  // The focus is put on the menu button before asking, so that there is a known place for it to
  // return to when the question is gone.
  const ask = async () => {
    await menu.focus();
    await page.evaluate(() => {
      window.stage.ask();
    });
    await page.getByRole("dialog", { name: "Raise the anchor?" }).waitFor();
  };
  const answers = () => page.evaluate(() => window.stage.answers);
  const focused = () => page.evaluate(() => document.activeElement?.textContent?.trim());
  await ask();
  expect(await focused()).toBe("Raise");
  await page.keyboard.press("Tab");
  expect(await focused()).toBe("Keep watching");
  await page.keyboard.press("Escape");
  // Escape gives null, which is different from a false: the question was left, not answered with
  // no. A click beside it does the same at the end.
  await expect.poll(answers).toEqual([null]);
  expect(await focused()).toBe("Menu");
  await ask();
  await page.getByRole("button", { name: "Raise", exact: true }).click();
  await expect.poll(answers).toEqual([null, true]);
  await ask();
  await page.mouse.click(10, 700);
  await expect.poll(answers).toEqual([null, true, null]);
});

test("a finger beside a question leaves it, and presses nothing that lies there", async () => {
  const { context, page } = await byFinger();
  await page.evaluate(() => {
    window.stage.rowThatLeads();
    window.stage.ask();
  });
  const { x, y } = (await page.getByText("Sharing").boundingBox()) ?? { x: 0, y: 0 };
  // The spot is taken from the row that lies under the question. The tap must close the question
  // and go no further, which the empty list of events shows after the pause.
  await page.touchscreen.tap(x + 5, y + 5);
  await expect.poll(() => page.evaluate(() => window.stage.answers)).toEqual([null]);
  await page.waitForTimeout(PAIR_MS);
  expect(await page.evaluate(() => window.stage.taskEvents)).toEqual([]);
  await context.close();
});

test("on a phone held sideways a long question is read whole under the readouts", async () => {
  const page = await opened([740, 360]);
  const hidden = await page.evaluate(async () => {
    const { stage } = window;
    stage.fill(3);
    // The repeated sentence, the danger and a third button together make the tallest card that
    // this test can build from the options it uses.
    const lead = "All of your devices leave the boat, and an anchor alarm stops on them. ".repeat(8);
    stage.ask({ lead, danger: true, also: { label: "Remove this device", run: () => {} } });
    await stage.layout.settle();
    const card = document.querySelector("[role=dialog]");
    return card && card.scrollHeight - card.clientHeight;
  });
  expect(hidden).toBe(0);
});

test("no dialog has its words in a strip where the readouts leave it only the room beside them", async () => {
  const page = await opened([844, 390]);
  const lines = await page.evaluate(async () => {
    const { stage } = window;
    document.documentElement.style.setProperty("--qm-size", "1.4");
    stage.fill(1);
    stage.openTask("sheet");
    const found: [string, number][] = [];
    for (const [name, open] of Object.entries(stage.dialogs)) {
      open();
      await stage.layout.settle();
      for (const words of document.querySelectorAll("[role=dialog] p:not(:empty)")) {
        // Widths are counted in the size of the letters: 168 px with letters of 14 px are 12. That
        // keeps the limit meaningful though the words are enlarged by 1.4.
        found.push([name, words.clientWidth / Number.parseFloat(getComputedStyle(words).fontSize)]);
      }
      stage.closeDialogs();
    }
    return found;
  });
  // Both dialogs must have contributed words; otherwise an empty list of narrow lines would prove
  // nothing.
  expect(new Set(lines.map(([name]) => name)).size).toBe(2);
  expect(lines.filter(([, widthEm]) => widthEm < 12)).toEqual([]);
});

test("a form over a low page shows why it was not sent, and its first field at once", async () => {
  const page = await opened([740, 360]);
  await page.evaluate(() => window.stage.fill(1));
  await settled(page);
  const isWhole = (selector: string) =>
    page
      .locator(`[role=dialog] ${selector}`)
      .first()
      .evaluate((element) => {
        const { left, width, top, bottom } = element.getBoundingClientRect();
        // Probing 2 px inside the upper and the lower edge finds an element that is cut or covered
        // at one end, even if its centre is in sight.
        return [top + 2, bottom - 2].every((y) => document.elementFromPoint(left + width / 2, y) === element);
      });
  for (const form of ["boatSize", "claim"] as const) {
    await page.evaluate((name) => {
      // The form before has to go, or its input would be the first one found.
      window.stage.closeDialogs();
      window.stage[name]();
    }, form);
    await settled(page);
    expect([form, await isWhole("input")]).toEqual([form, true]);
  }
  // The form opened last is still there and is sent at both sizes. The reason has to be readable
  // whole after each try, without scrolling by hand.
  for (const [width, height] of [
    [740, 360],
    [360, 560],
  ] as const) {
    await page.setViewportSize({ width, height });
    await settled(page);
    await page.getByRole("button", { name: "Send" }).click();
    await expect.poll(() => isWhole(".qm-status")).toBe(true);
  }
});

test("a held key agrees to no danger, a third way may ask the next question, and a question can be taken back", async () => {
  const page = await opened([360, 740]);
  const answers = () => page.evaluate(() => window.stage.answers);
  await page.evaluate(() => window.stage.ask({ danger: true }));
  await page.keyboard.press("Enter");
  // With danger the focus does not start on the agreeing button, so Enter answers false. The
  // ordinary question further down gets true from the same key.
  await expect.poll(answers).toEqual([false]);

  await page.evaluate(() => {
    const { stage } = window;
    stage.ask({ also: { label: "Move it", run: () => stage.ask({ title: "Move the anchor?" }) } });
  });
  await page.getByRole("button", { name: "Move it" }).click();
  const next = page.getByRole("dialog", { name: "Move the anchor?" });
  await next.waitFor();
  // Choosing the third way ends the first question with null, and the one that it asks takes over
  // the focus.
  await expect.poll(answers).toEqual([false, null]);
  expect(await next.evaluate((card) => card.contains(document.activeElement))).toBe(true);
  await page.keyboard.press("Enter");
  await expect.poll(answers).toEqual([false, null, true]);

  await page.evaluate(() => {
    // One signal is used twice: the first question is open when it is aborted, the second is asked
    // when it already is. Both give null and leave no dialog behind.
    const asked = new AbortController();
    window.stage.ask({ signal: asked.signal });
    asked.abort();
    window.stage.ask({ signal: asked.signal });
  });
  await expect.poll(answers).toEqual([false, null, true, null, null]);
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("Silence counts at once, and pressed once more it does not answer the weather warning that took its place", async () => {
  const page = await opened([740, 360]);
  await page.evaluate(() => {
    window.stage.watchAlarms();
    window.stage.sound("grounding");
  });
  await settled(page);
  // The place of the button is taken once, before the warning changes. Later presses go to the
  // same spot, as those of somebody who keeps tapping without looking.
  const { x, y, width, height } = (await page.getByRole("button", { name: "Silence" }).boundingBox()) ?? NO_BOX;
  const told = () => page.evaluate(() => window.stage.commands.map(({ type }) => type));
  const press = () => page.mouse.click(x + width / 2, y + height / 2);
  await press();
  await page.evaluate(() => window.stage.sound("weather"));
  for (let again = 0; again < 2; again += 1) await press();
  const tightest = await page.evaluate(() => {
    // The tightest arrangement is forced, to make sure that the button stays at least 48 px high
    // in it.
    document.querySelector(".qm-shell")?.classList.add("fit-u");
    return document.querySelector(".qm-plain-alarm > .qm-button")?.getBoundingClientRect().height;
  });
  expect(tightest).toBeGreaterThanOrEqual(48);
  // The old button may still take one of them.
  expect(new Set(await told())).toEqual(new Set(["anchor.silence"]));
  // Whoever goes on pressing is heard all the same.
  const quiet = (await page.getByRole("button", { name: "Silence 1 hr" }).boundingBox()) ?? NO_BOX;
  // Eight presses at intervals of 120 ms are shorter apart than a pair. The guard against quick
  // presses must therefore not start anew with each, or the warning would stay unanswered.
  for (let again = 0; again < 8; again += 1) {
    await page.mouse.click(quiet.x + quiet.width / 2, quiet.y + quiet.height / 2);
    await page.waitForTimeout(120);
  }
  expect((await told()).at(-1)).toBe("weather.action");
});

test("a squall that comes nearer is told once", async () => {
  const page = await opened([390, 844]);
  await page.evaluate(() => {
    window.stage.watchAlarms();
    window.stage.squallNears();
  });
  // The stage reports the squall as it nears, and the exact list shows that one line stands there
  // and no older one beside it.
  expect(await page.locator(".qm-sline").allInnerTexts()).toEqual(["Squall line 9 km W"]);
});

test("a full disk is told before all else, and that a reload ends the anchor watch only where an anchor is down", async () => {
  const page = await opened([740, 360]);
  await page.evaluate(() => {
    window.stage.watchAlarms();
    window.stage.failed("The chart is not there.");
  });
  const told = async (anchor: boolean) => {
    // The error about the chart stays from before, so reading the first line also checks that the
    // full disk is placed over it.
    await page.evaluate((isDown) => window.stage.fullDisk(isDown), anchor);
    return page.locator(".qm-sline").first().innerText();
  };
  expect([await told(true), await told(false)]).toEqual([
    "This device’s storage is full: a reload ends the anchor watch",
    "The background process could not save its state. The watch goes on. Free some storage.",
  ]);
});
