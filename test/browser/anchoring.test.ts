// Anchoring in a real browser, over the real watch core: by mouse, by touch and by the keys alone.
import type { Locator, Page } from "playwright-core";
import { describe, expect, test } from "vitest";
import { overlaps } from "../../page/layout/box.ts";
import type {} from "./anchorPage/main.ts";
import { ReopenedPage } from "./builtPage.ts";

/**
 * `hasTouch` is needed because Playwright refuses `tap()` in a context without touch. The mouse
 * and keyboard tests run in the same kind of page.
 */
const built = new ReopenedPage("anchorPage", { hasTouch: true });

/**
 * The page sets `window.anchoring` itself, so `goto` alone would not prove that it is there.
 * Waiting for it and then for the layout lets a test press or measure at once.
 */
async function opened(width: number, height: number): Promise<Page> {
  const page = await built.open(width, height);
  await page.waitForFunction(() => window.anchoring);
  await settled(page);
  return page;
}

/**
 * Call this before measuring a place or a size: a box read while the layout is still at work would
 * be compared with one that has come to rest.
 */
const settled = (page: Page) => page.evaluate(() => window.anchoring.layout.settle());
/**
 * The callback of `evaluate` runs in the page and can't see variables of this file, so the three
 * numbers travel as an argument. Callers that leave out `bearing` get 180.
 */
const lie = (page: Page, seconds: number, metres: number, bearing = 180) =>
  page.evaluate(([s, m, b]) => window.anchoring.lie(s, m, b), [seconds, metres, bearing] as const);
/**
 * Boils the state down to what the tests compare: the anchor and the silence become yes or no, and
 * an `alarmOff` that isn't set counts as false, so `toMatchObject` can ask for either value.
 */
const watched = (page: Page) =>
  page.evaluate(() => {
    const { anchor, radius, dragging, silenced, alarmOff = false, circle } = window.anchoring.watch.state;
    return { isDown: anchor !== null, radius, dragging, isSilenced: silenced !== null, alarmOff, circle };
  });

/**
 * `exact` keeps "Set" apart from "Set it there". Menu items are matched loosely, by a part of
 * their name. `first()` matters because Playwright throws when an action finds two matches, as
 * when a button and a menu item share a word.
 */
const button = (page: Page, name: string): Locator =>
  page.getByRole("button", { name, exact: true }).or(page.getByRole("menuitem", { name })).first();

type Press = (page: Page, name: string) => Promise<void>;

/** Tab until the button has the focus, as somebody without a pointer does. */
async function byKeys(page: Page, name: string): Promise<void> {
  const wanted = button(page, name);
  await wanted.waitFor();
  // The focus is checked before each Tab, so a button that already has it is pressed without going
  // round the page. The bound of 60 turns an unreachable button into an error that names it,
  // instead of an endless loop.
  for (let i = 0; i < 60; i += 1) {
    if (await wanted.evaluate((element) => element === document.activeElement)) {
      // A trial click does all the checks of a click, visible, at rest, enabled and not covered,
      // but presses nothing. Enter has no such checks, so without this it could go to a button
      // that isn't ready.
      await wanted.click({ trial: true });
      await page.keyboard.press("Enter");
      return;
    }
    await page.keyboard.press("Tab");
  }
  throw new Error(`the focus never came to ${name}`);
}

/**
 * Each way brings its own page size along with its press, so one story covers three layouts. The
 * name comes first because `%s` in the title takes the first value.
 */
const WAYS: readonly (readonly [name: string, width: number, height: number, press: Press])[] = [
  ["mouse on a wide page", 1440, 900, (page, name) => button(page, name).click()],
  ["touch on a phone", 360, 740, (page, name) => button(page, name).tap()],
  ["keys alone", 768, 1024, byKeys],
];

test.each(WAYS)("from here to a quiet night and away again: %s", async (_, width, height, press) => {
  const page = await opened(width, height);
  await press(page, "Anchor");
  await press(page, "Anchor Drop, back down, set");
  await press(page, "Drop");
  await page.evaluate(() => window.anchoring.backDown(30));
  await press(page, "Set");
  expect(await watched(page)).toMatchObject({ isDown: true, radius: 41 });

  // From 41 m the next larger step is 45 m, not 46 m. The new radius is polled for, as the watch
  // may answer after the press has returned.
  await press(page, "Larger circle");
  await expect.poll(() => watched(page)).toMatchObject({ radius: 45 });
  // Switching the alarm off is asked about first: after "Off" it is still on, and "Confirm" turns
  // it off. "On" takes effect without a question.
  await press(page, "Off");
  expect(await watched(page)).toMatchObject({ alarmOff: false });
  await press(page, "Confirm");
  expect(await watched(page)).toMatchObject({ alarmOff: true });
  await press(page, "On");
  expect(await watched(page)).toMatchObject({ alarmOff: false });
  await press(page, "Close");
  // Lying at 30 m reads as 28 m from the anchor, and 70 m below reads as 68 m. The first is inside
  // the 45 m circle and stays quiet, the second is outside and brings the alert.
  await lie(page, 2, 30);
  await expect.poll(() => page.locator(".qm-watch-line").innerText()).toMatch(/^28 m\s+from anchor · circle 45 m$/);

  await lie(page, 30, 70);
  await page.getByRole("alert").getByText("68 m from anchor · circle 45 m").waitFor();
  await press(page, "Silence");
  await page.getByText("Drag alarm silenced · 68 m from anchor").waitFor();
  // Raising is a question too. The anchor is still down after this press and comes up with
  // "Confirm".
  await press(page, "Raise");
  expect(await watched(page)).toMatchObject({ isDown: true });
  await press(page, "Confirm");
  expect(await watched(page)).toMatchObject({ isDown: false });
});

test("nothing says that the alarm is on before the watch has the anchor", async () => {
  const page = await opened(1440, 900);
  await button(page, "Anchor").click();
  await button(page, "Anchor Drop, back down, set").click();
  await button(page, "Drop").click();
  // The watch is held before "Set" is pressed, so its answer can't slip in before the page is
  // looked at.
  await page.evaluate(() => {
    window.anchoring.backDown(30);
    window.anchoring.holdWatch(true);
  });
  await button(page, "Set").click();
  // This wait has to come before the count. `count()` doesn't wait, so a zero taken straight after
  // the click could merely mean that the page hadn't reacted yet.
  await page.getByText("Setting the anchor…").waitFor();
  expect(await button(page, "On").count()).toBe(0);
  await page.evaluate(() => window.anchoring.holdWatch(false));
  await button(page, "On").waitFor();
  expect(await page.getByText("Setting the anchor…").count()).toBe(0);
});

describe("a hand that hurries", () => {
  // Takes the short way to the moment before "Set": two cycles of the flow stand in for the
  // presses on the menu and on "Drop", then she backs down 30 m.
  const backedDown = async (): Promise<Page> => {
    const page = await opened(360, 740);
    await page.evaluate(() => {
      const { flow, backDown } = window.anchoring;
      flow.cycle();
      flow.cycle();
      backDown(30);
    });
    // Waits until "Set" can be pressed, without pressing it. The tests below do that themselves,
    // some by bare coordinates that would wait for nothing.
    await button(page, "Set").click({ trial: true });
    return page;
  };

  test("Set is pressed three times while the page is busy: the watch stays set", async () => {
    const page = await backedDown();
    // The box is read before the page is made busy, because reading it needs an answer from the
    // page.
    const { x, y, width, height } = (await button(page, "Set").boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
    // Not awaited: the empty loop blocks the page's main thread for 1200 ms while the taps are
    // sent from here.
    const busy = page.evaluate(() => {
      for (const end = performance.now() + 1200; performance.now() < end; );
    });
    const taps: Promise<void>[] = [];
    for (let i = 0; i < 3; i += 1) {
      // The taps go out about 200, 400 and 600 ms after the start, all within the 1200 ms. They
      // pile up and arrive together, so the later ones meet whatever the first has put in that
      // spot.
      await new Promise((resolve) => setTimeout(resolve, 200));
      // Collected rather than awaited, since waiting for a tap on a blocked page could hold back
      // the next one until the page is free again.
      taps.push(page.touchscreen.tap(x + width / 2, y + height / 2));
    }
    await Promise.all([busy, ...taps]);
    await button(page, "Raise").waitFor();
    expect(await watched(page)).toMatchObject({ isDown: true });
  });

  test.each([
    [740, 360],
    [1280, 720],
    [390, 844],
  ])("Silence is pressed three times, 0.8 s apart, at %i × %i: the watch stays set", async (width, height) => {
    const page = await opened(width, height);
    await page.evaluate(() => {
      // A circle of 40 m and 30 s at 70 m bring up the alarm with its "Silence" button, without
      // going through the steps of dropping.
      window.anchoring.watch.drop({ lat: 50.15, lon: -5.05 }, 40, { kind: "self" });
      window.anchoring.lie(30, 70);
    });
    await settled(page);
    // The edges of a `DOMRect` are getters on its prototype and would be lost on the way out of
    // the page. `toJSON()` copies them into a plain object.
    const boxOf = (name: string): Promise<DOMRect> =>
      button(page, name).evaluate((element) => element.getBoundingClientRect().toJSON());
    const silence = await boxOf("Silence");
    for (let press = 0; press < 3; press += 1) {
      // The spot is taken once, before the first tap, a quarter of the way in from the top left
      // corner. The second and third tap therefore hit whatever stands there after the alarm has
      // been silenced.
      await page.touchscreen.tap(silence.x + silence.width / 4, silence.y + silence.height / 4);
      await page.waitForTimeout(800);
    }
    expect(await watched(page)).toMatchObject({ isDown: true, isSilenced: true });
    const raise = await boxOf("Raise");
    await button(page, "Raise").tap();
    const confirm = await boxOf("Confirm");
    // No two of these buttons may share any ground, so a finger that repeats its press on one
    // can't answer the next. Filtering the pairs makes a failure print the boxes that overlap.
    const pairs = [
      [silence, raise],
      [silence, confirm],
      [raise, confirm],
    ] as const;
    expect(pairs.filter(([one, other]) => overlaps(one, other))).toEqual([]);
  });

  test("Enter is held on Set: nobody asks to raise the anchor", async () => {
    const page = await backedDown();
    await button(page, "Set").focus();
    await page.keyboard.down("Enter");
    // Waits until "Raise" has come and can be pressed. Earlier, the repeated key would still meet
    // "Set" and the test would prove nothing.
    await button(page, "Raise").click({ trial: true });
    // A second `down` without an `up` between them is sent as a key repeat, as from a finger that
    // stays on the key.
    await page.keyboard.down("Enter");
    await settled(page);
    expect(await button(page, "Confirm").count()).toBe(0);
    await page.keyboard.up("Enter");
  });

  test("a swipe that begins on a slider scrolls, and the circle stays", async () => {
    const page = await opened(740, 300);
    await page.evaluate(() => {
      window.anchoring.watch.drop({ lat: 50.15, lon: -5.05 }, 40, { kind: "self" });
      window.anchoring.flow.toggleTask();
    });
    const slider = page.getByRole("slider", { name: "Alarm circle" });
    await slider.waitFor();
    await settled(page);
    const { x, y, width, height } = (await slider.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
    // Playwright's touchscreen offers a tap but no swipe, so the touches are sent through the
    // DevTools protocol, which ties this test to Chromium.
    const session = await page.context().newCDPSession(page);
    // `up` counts pixels upwards from the middle of the slider, hence the minus. The protocol
    // wants an empty list of points for `touchEnd`, so the distance given with it goes unused.
    const touch = (type: "touchStart" | "touchMove" | "touchEnd", up: number) =>
      session.send("Input.dispatchTouchEvent", {
        type,
        touchPoints: type === "touchEnd" ? [] : [{ x: x + width * 0.9, y: y + height / 2 - up }],
      });
    await page.evaluate(() => {
      // The browser fires `pointercancel` when it takes a touch over for scrolling. The mark on
      // the body keeps that for the wait below.
      window.addEventListener("pointercancel", () => document.body.setAttribute("data-cancelled", ""));
    });
    await touch("touchStart", 0);
    for (const up of [5, 20, 40, 60]) await touch("touchMove", up);
    await touch("touchEnd", 60);
    // Proves that the swipe did become a scroll. Without it, the unchanged radius would also pass
    // if the touches had gone nowhere.
    await page.locator("body[data-cancelled]").waitFor();
    await settled(page);
    expect(await watched(page)).toMatchObject({ radius: 40 });
    expect(await slider.getAttribute("aria-valuetext")).toBe("40 m");
  });
});

test("a radius that is asked for stays on the slider until the watch answers it, or never does", async () => {
  const page = await opened(360, 740);
  const [shown, asked] = await page.evaluate(async () => {
    const asked: number[] = [];
    const control = new window.anchoring.RadiusControl((radius) => asked.push(radius));
    document.body.append(control.root);
    const shown: string[] = [];
    // Two frames are awaited because the callback of the first runs before that frame is painted.
    // By the second, what was drawn in the first can be read.
    const look = async () => {
      await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
      shown.push(control.root.querySelector("output")?.value ?? "");
    };
    const larger = () => control.root.querySelectorAll("button")[1]?.click();
    // Plays the watch's part: it reports this radius as the one in force.
    const is = (radius: number) => {
      control.setCurrent(radius);
      control.apply(radius);
    };
    await look();
    // No radius is known yet, so this press asks for nothing: four presses in all, three radii
    // asked for.
    larger();
    is(40);
    // The second of these two presses counts on from the first, though the watch still says 40: 45
    // is asked for, then 50.
    larger();
    larger();
    // 25 isn't the answer to 50, so the slider goes on showing "50 m". Once `is(50)` has answered,
    // the next 25 is taken as news and shown.
    is(25);
    await look();
    is(50);
    is(25);
    await look();
    larger();
    await look();
    // Nobody answers the 26 that was asked for last. After a little over 3 s the slider gives it
    // up and shows 25 again.
    await new Promise((resolve) => setTimeout(resolve, 3100));
    await look();
    return [shown, asked];
  });
  expect([shown, asked]).toEqual([
    ["5 m", "50 m", "25 m", "26 m", "25 m"],
    [45, 50, 26],
  ]);
});

describe("nothing moves under the finger", () => {
  const placeOf = (locator: Locator) => locator.boundingBox();

  test("while she backs down, and while she swings", async () => {
    const page = await opened(360, 740);
    await page.evaluate(() => {
      window.anchoring.flow.cycle();
      window.anchoring.flow.cycle();
    });
    await settled(page);
    const set = await placeOf(button(page, "Set"));
    // Going from 9 to 10 adds a digit, which is where a line of text would push its neighbours.
    // The box of "Set" must stay the same in place and size.
    for (const metres of [1, 9, 10, 30]) {
      await lie(page, 1, metres);
      await settled(page);
      expect(await placeOf(button(page, "Set"))).toEqual(set);
    }
    await page.evaluate(() => {
      window.anchoring.flow.cycle();
      window.anchoring.flow.toggleTask();
    });
    await settled(page);
    const words = page.locator(".qm-watch-line > span");
    const line = await placeOf(words);
    for (const metres of [9, 10, 38]) {
      await lie(page, 1, metres);
      await settled(page);
      // The place alone is compared here: the words may grow wider with the number but must begin
      // at the same point.
      expect(await placeOf(words)).toMatchObject({ x: line?.x, y: line?.y });
    }
  });

  test("a question takes the place of its button, and Back takes it away", async () => {
    const page = await opened(360, 740);
    await page.evaluate(() => {
      window.anchoring.watch.drop({ lat: 50.15, lon: -5.05 }, 40, { kind: "self" });
      window.anchoring.lie(2, 10);
    });
    await button(page, "Anchor").tap();
    await settled(page);
    const raise = await placeOf(button(page, "Raise"));
    await button(page, "Raise").tap();
    // With her quiet inside the circle, "Confirm" stands exactly where "Raise" stood. This differs
    // from the sounding alarm above, where those two may not even overlap.
    expect(await placeOf(button(page, "Confirm"))).toEqual(raise);
    await page.keyboard.press("Escape");
    await button(page, "Raise").waitFor();
    expect(await watched(page)).toMatchObject({ isDown: true });
  });
});

/** What a finger can't hit: smaller than a fingertip, off the screen, or under something else. */
const missed = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>(".qm-shell :is(button, input, [role=menuitem])")].flatMap((element) => {
      // Controls that take no room or are hidden aren't on offer at this step, so they don't count
      // as missed.
      if (element.offsetWidth === 0 || getComputedStyle(element).visibility === "hidden") return [];
      // `nearest` scrolls no further than needed. A control that can be scrolled into view
      // therefore counts as reachable.
      element.scrollIntoView({ block: "nearest" });
      const { left, top, right, bottom, width, height } = element.getBoundingClientRect();
      // The topmost element at the control's centre must be the control or something inside it,
      // such as its icon. If another element covers it, or the centre is off the screen and gives
      // null, `contains` is false.
      const over = document.elementFromPoint((left + right) / 2, (top + bottom) / 2);
      const isInside = left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight && element.contains(over);
      // Both sides need at least 44 px, except for links in the text, which are spared the size
      // but not the rest. A "Set" of 40 by 44 would be reported as "Set 40x44".
      const isLarge = element.matches(".qm-link") || (width >= 44 && height >= 44);
      return isInside && isLarge ? [] : [`${element.textContent?.trim()} ${Math.round(width)}x${Math.round(height)}`];
    }),
  );

test.each([
  [360, 640],
  [740, 360],
  [1440, 900],
])("at %d by %d every control of every step can be hit", async (width, height) => {
  const page = await opened(width, height);
  // Each step goes on from where the one before it left the page, so their order matters. They are
  // sent to the page as source text and may use nothing but what the page itself has.
  const steps: readonly (() => void)[] = [
    () => document.querySelector<HTMLElement>(".qm-bar-anchor")?.click(),
    () => window.anchoring.flow.cycle(),
    () => window.anchoring.flow.cycle(),
    () => {
      window.anchoring.backDown(30);
      window.anchoring.flow.cycle();
    },
    () => window.anchoring.placing.move.enter(),
    () => {
      window.anchoring.placing.move.leave();
      window.anchoring.lie(30, 80);
    },
    () => window.anchoring.watch.silence(),
    () => {
      window.anchoring.watch.raise();
      window.anchoring.lie(1, 0);
      window.anchoring.placing.placeOnChart();
    },
    () => document.querySelectorAll<HTMLElement>(".qm-place-ways button")[0]?.click(),
    () => {
      window.anchoring.placing.placeOnChart();
      document.querySelectorAll<HTMLElement>(".qm-place-ways button")[1]?.click();
    },
  ];
  for (const [i, step] of steps.entries()) {
    await page.evaluate(step);
    await settled(page);
    // The number of the step stands on both sides, so a failure tells which step it was along with
    // the controls that were missed.
    expect([i, ...(await missed(page))]).toEqual([i]);
  }
});

test("on a low screen the menu of the anchor stands clear of the readouts and scrolls", async () => {
  const page = await opened(740, 320);
  await button(page, "Anchor").tap();
  await settled(page);
  const menu = await page.getByRole("menu").boundingBox();
  const hud = await page.locator(".qm-hud").boundingBox();
  // A missing box makes the whole expression null, which isn't `true`, so a menu or readout that
  // doesn't show fails here as well.
  expect(menu && hud && menu.y >= hud.y + hud.height).toBe(true);
  expect(await missed(page)).toEqual([]);
});

test("after a raise the menu of the anchor has as much room as before", async () => {
  const page = await opened(740, 360);
  // Opens the menu, measures it and closes it again, so that both measurements start from a closed
  // menu.
  const menuHeight = async () => {
    await button(page, "Anchor").tap();
    await settled(page);
    const menu = await page.getByRole("menu").boundingBox();
    await page.keyboard.press("Escape");
    return menu?.height;
  };
  const before = await menuHeight();
  await page.evaluate(() => window.anchoring.console.show({ raised: { by: null } }));
  const line = page.getByText("Anchor raised");
  await line.waitFor();
  expect(await menuHeight()).toBe(before);
  // The message still shows after the second measurement, so the equal height wasn't won by its
  // going away.
  await line.waitFor();
});

describe("an anchor placed by hand", () => {
  const placed = (page: Page) => page.evaluate(() => window.anchoring.placing.proposal.state);

  test("on the chart: its circle follows the chain that the depth takes, and a boat outside it is asked about", async () => {
    const page = await opened(768, 1024);
    await button(page, "Anchor").click();
    await button(page, "Anchor’s already down").click();
    await page.getByText("Circle drawn for 75 m of chain, all you carry").waitFor();
    // Until the chart has spoken, the circle is drawn for all 75 m of chain. With these values the
    // words change to 30 m and the radius becomes 43 m, 5 m more than the stern radius of 38.
    await page.evaluate(() => window.anchoring.chartSays({ sternRadius: 38, rodeDeployed: 30 }));
    await page.getByText("Circle drawn for 30 m of chain").waitFor();
    expect(await placed(page)).toMatchObject({ radius: 43 });
    // The handle of the circle, and the anchor itself.
    await page.evaluate(() => {
      // The chart shows 2 px to the metre here. Dragging the handle to 60 px from the boat gives a
      // radius of 30 m, and dragging the anchor 200 px away puts it 100 m off, so the boat lies
      // outside.
      const { placing, chart } = window.anchoring;
      const { x, y } = chart.project(chart.boat);
      placing.radiusDragged(chart.placeAt(x + 60, y));
      placing.anchorDragged(chart.placeAt(x + 200, y), true);
    });
    // `closeTo` with 0 digits allows less than half a metre of difference, as the radius comes
    // from a point on the chart.
    expect(await placed(page)).toMatchObject({ radius: expect.closeTo(30, 0), userRadius: true });
    await page.getByText("⚠ Your boat is outside this circle — the alarm would sound").waitFor();
    await button(page, "Set").click();
    await page.getByText("Your boat is 100 m from this spot, outside the 30 m circle.").waitFor();
    expect(await watched(page)).toMatchObject({ isDown: false });
    // "Back" leaves the proposal as it was, so "Set" can be pressed again and asks the same
    // question.
    await button(page, "Back").click();
    await button(page, "Set").click();
    await button(page, "Set it there").click();
    expect(await watched(page)).toMatchObject({ isDown: true, radius: 30 });
  });

  test("by keys alone, from the menu to the anchor", async () => {
    const page = await opened(768, 1024);
    await button(page, "Anchor").focus();
    // Nothing is focused by hand after this: Enter has to open the menu with the focus inside it,
    // or the arrow key would have nothing to move.
    await page.keyboard.press("Enter");
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Enter");
    // The chip of the position source, Cancel and Set come in this order. It is drawn a moment after them.
    await button(page, "Change").waitFor();
    for (let i = 0; i < 3; i += 1) await page.keyboard.press("Tab");
    await page.keyboard.press("Enter");
    expect(await watched(page)).toMatchObject({ isDown: true });
  });

  test("by bearing and distance, typed on a phone", async () => {
    const page = await opened(360, 740);
    await page.evaluate(() => window.anchoring.placing.placeOnChart());
    await button(page, "Bearing and distance").tap();
    await page.getByText("Enter the bearing to the anchor, 0 to 359°.").waitFor();
    // 360 is just past the last bearing allowed, 359. Even with a distance typed in, "Place
    // anchor" must stay disabled.
    await page.getByLabel("Bearing to the anchor in degrees").fill("360");
    // The distance is typed into whatever Tab reaches, so this also holds the order of the two
    // fields.
    await page.keyboard.press("Tab");
    await page.keyboard.type("25");
    expect(await button(page, "Place anchor").isDisabled()).toBe(true);
    await page.getByLabel("Bearing to the anchor in degrees").fill("90");
    await page.getByRole("radio", { name: "True" }).tap();
    await button(page, "Place anchor").tap();
    await page.getByText("90° T · 25 m from this device · drag to adjust").waitFor();
    const candidate = (await placed(page))?.candidate;
    const away = await page.evaluate((to) => {
      const { x, y } = window.anchoring.chart.project(to ?? { lat: 0, lon: 0 });
      const boat = window.anchoring.chart.project(window.anchoring.chart.boat);
      return [Math.round(x - boat.x), Math.round(y - boat.y)];
    }, candidate);
    // 25 m at 2 px to the metre are 50 px. A true bearing of 90° points straight to the right, so
    // nothing is left over up or down.
    expect(away).toEqual([50, 0]);
  });

  test("from three marks round the swing, none of them without an accuracy", async () => {
    const page = await opened(360, 740);
    await page.evaluate(() => window.anchoring.placing.placeOnChart());
    await button(page, "From 3 points").tap();
    // Without an accuracy the mark is refused with a message and isn't counted: three more are
    // needed below.
    await page.evaluate(() => window.anchoring.setAccuracy(null));
    await button(page, "Mark").tap();
    await page.getByText("This device’s GPS fix has no usable accuracy").waitFor();
    await page.evaluate(() => window.anchoring.setAccuracy(3));
    // The marks lie 120° apart on a ring of 40 m, so their centre is the spot she swings about.
    for (const bearing of [0, 120, 240]) {
      await lie(page, 1, 40, bearing);
      await button(page, "Mark").tap();
    }
    await page.getByText("Anchor found: Place anchor puts it on the chart").waitFor();
    // Taking back one of three leaves two. The next "Mark" replaces it from the same place, as she
    // hasn't moved since.
    await button(page, "Undo").tap();
    await page.getByText("2 points").waitFor();
    await button(page, "Mark").tap();
    await button(page, "Place anchor").tap();
    await page.getByText("Centre of your 3 points · drag to adjust").waitFor();
    expect(await placed(page)).toMatchObject({
      // The marks lie 40 m off: she swings on, and the alarm must not sound there.
      radius: 53,
      candidate: { lat: expect.closeTo(50.15, 5) },
    });
  });

  test("a circle is moved off its anchor and put back", async () => {
    const page = await opened(360, 740);
    await page.evaluate(() => {
      window.anchoring.watch.drop({ lat: 50.15, lon: -5.05 }, 40, { kind: "self" });
      window.anchoring.lie(2, 20);
      window.anchoring.placing.move.enter();
    });
    // As long as nothing has been moved there is nothing to confirm, so "Done" can't be pressed.
    expect(await button(page, "Done").isDisabled()).toBe(true);
    // Drags the middle of the circle onto the boat, 20 m from the anchor. From then on the circle
    // no longer follows the anchor.
    await page.evaluate(() => window.anchoring.placing.anchorDragged(window.anchoring.chart.boat, true));
    await button(page, "Done").tap();
    expect((await watched(page)).circle).toMatchObject({ followsAnchor: false });
    await page.evaluate(() => window.anchoring.placing.move.enter());
    // "Reset" brings the circle back to the anchor within the move, and "Done" is still needed to
    // hand that to the watch.
    await button(page, "Reset").tap();
    await button(page, "Done").tap();
    expect((await watched(page)).circle).toMatchObject({ followsAnchor: true });
  });
});

test("the chain out is corrected on a fresh anchor; where the boat would lie outside, it is asked first", async () => {
  const page = await opened(1440, 900);
  await page.evaluate(() => {
    const { flow, backDown } = window.anchoring;
    flow.cycle();
    flow.cycle();
    backDown(40);
    flow.cycle();
  });
  const chain = () => page.evaluate(() => window.anchoring.watch.state.chain);
  await button(page, "More chain out").click();
  expect(await chain()).toMatchObject({ given: true, m: 35 });
  await page.evaluate(() => window.anchoring.flow.enterReview(false));
  // At 60 m from where she dropped, a shorter chain soon means a circle that she lies outside of.
  // That is what makes the page ask.
  await lie(page, 1, 60);
  for (let i = 0; i < 3; i += 1) await button(page, "Less chain out").click();
  await page.getByText("outside a").waitFor();
  const before = await chain();
  // Looked up inside the alert, so that the press answers this very question.
  await page.getByRole("alert").getByRole("button", { name: "Confirm" }).click();
  expect((await chain())?.m).toBeLessThan(before?.m ?? 0);
});
