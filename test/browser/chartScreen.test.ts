// The whole application over the sample waters: what its chart and readouts say of the boat, and of the water about her.
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { DepthChartLayer } from "../../page/chart/depth/depthChartLayer.ts";
import type { ChartMap } from "../../page/chart/map/chartMap.ts";
import { LocalApplication } from "../../scripts/localApplication.ts";
import type { LatLon } from "../../src/geo.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { SLOW_MS } from "./builtPage.ts";
import { testedBrowser } from "./servedApplication.ts";

const folder = madeFolder();
let application: LocalApplication;
let browser: Browser;
let page: Page;

/** Beside the sample boat. */
const AT_THE_BOAT = { latitude: 46.8301, longitude: -29.9927, accuracy: 5 };

// All tests share this one page and run in order, so each has to leave the chart, the menus and
// the boat in a state that the next can start from. The application comes first because the page
// needs its address.
beforeAll(async () => {
  application = await LocalApplication.start({ folder });
  browser = await testedBrowser();
  const context = await browser.newContext({ permissions: ["geolocation"], geolocation: AT_THE_BOAT });
  context.setDefaultTimeout(2 * SLOW_MS);
  page = await context.newPage();
  await page.goto(application.signedInAddress);
}, 4 * SLOW_MS);

afterAll(async () => {
  // If the start failed halfway, one of these was never set. The question marks keep the clean-up
  // from failing too.
  await browser?.close();
  await application?.close();
});

/** What the map draws of a layer now, a piece for each tile. */
const drawn = (layer: string) =>
  page.evaluate((id) => {
    // This function runs inside the page and can't see the test's variables, so the layer's name
    // is handed over as an argument. The page's object is unknown to the type checker, hence the
    // type stated here.
    const { map } = Reflect.get(window, "__quillomarn") as {
      map: { getLayer(id: string): unknown; queryRenderedFeatures(o: object): { properties: object }[] };
    };
    // A layer that isn't there yet gives an empty list, so that a poll can wait for it.
    return map.getLayer(id) ? map.queryRenderedFeatures({ layers: [id] }).map(({ properties }) => properties) : [];
  }, layer);

/** Whether the first circle of a source lies on the screen, and not under the bar. */
const isCircleInSight = (source: string) =>
  page.evaluate(async (id) => {
    type At = [lon: number, lat: number];
    const { map } = Reflect.get(window, "__quillomarn") as {
      map: {
        getSource(id: string): { getData(): Promise<{ features: { geometry: { coordinates: At[][] } }[] }> };
        project(at: At): { x: number; y: number };
      };
    };
    const { features } = await map.getSource(id).getData();
    // Without a circle in the source the result is undefined, while false means that there is a
    // circle and some point of it is out of sight. The test of the swinging boat relies on that
    // difference.
    const ring = features[0]?.geometry.coordinates[0];
    const bar = document.querySelector(".qm-taskbar")?.getBoundingClientRect();
    return ring?.every((at) => {
      const { x, y } = map.project(at);
      // Without a bar on the page no point counts as covered.
      const isUnderBar = bar && x >= bar.left && x <= bar.right && y >= bar.top && y <= bar.bottom;
      return x >= 0 && x <= innerWidth && y >= 0 && y <= innerHeight && !isUnderBar;
    });
  }, source);

/** Then it follows the boat no more. */
async function dragChart(): Promise<void> {
  await page.mouse.move(600, 400);
  await page.mouse.down();
  // Moves in four steps of 10 pixels each way, so that the chart gets a run of movements and not a
  // single leap.
  await page.mouse.move(640, 440, { steps: 4 });
  await page.mouse.up();
}

/** Where a charted mark lies on the screen, and which marks are drawn there. */
const markAt = ({ lon, lat }: LatLon) =>
  page.evaluate(
    (at) => {
      const { map } = Reflect.get(window, "__quillomarn") as {
        map: {
          project(at: number[]): { x: number; y: number };
          queryRenderedFeatures(at: number[], options: object): { properties: { id?: unknown } }[];
        };
      };
      const { x, y } = map.project(at);
      // Asks both mark layers at one point, so a buoy drawn from each of the two charts would give
      // two ids here.
      const drawn = map.queryRenderedFeatures([x, y], { layers: ["feat-pt", "feat-osm-pt"] });
      return { x, y, ids: drawn.map(({ properties }) => properties.id) };
    },
    [lon, lat],
  );

/** The bay is 8 m deep at chart datum, and the tide adds up to 4.5 m. */
const DEPTH = String.raw`\b(8|9|1[0-2])\.\d\s*m`;
/** Its source in words. */
const CHARTED = "(from survey|derived from chart)";

test(
  "the readouts tell the depth under the boat, by her sounder and by the chart",
  async () => {
    const depth = page.locator(".qm-hud-depth");
    // The readout starts with the sounder's depth. A press changes it to the chart's, and the
    // second press below changes it back for the tests that follow.
    await depth.filter({ hasText: /\d\.\d\s*m\s*sounder/ }).waitFor();
    await depth.click();
    await depth.filter({ hasText: new RegExp(String.raw`${DEPTH}\s*${CHARTED}`) }).waitFor();
    await depth.click();
  },
  3 * SLOW_MS,
);

test(
  "a tap tells how deep the water is, and why the boat could not lie there",
  async () => {
    /** On a busy machine the finger seems to stay down, and that opens a menu instead: then once more. */
    const tapUntil = (words: RegExp | string, ...at: Parameters<typeof tap>) =>
      expect
        .poll(
          async () => {
            await tap(...at);
            const told = card.filter({ hasText: words });
            // A card that doesn't come is no failure yet: the count below is then 0, and the poll
            // taps again.
            await told.waitFor({ timeout: SLOW_MS / 2 }).catch(() => {});
            return told.count();
          },
          { timeout: 2 * SLOW_MS },
        )
        .toBe(1);
    const tap = async (lon: number, lat: number, zoom = 15) => {
      const { x, y } = await page.evaluate(
        (at) => {
          const { map } = Reflect.get(window, "__quillomarn") as {
            map: { jumpTo(view: object): void; project(at: number[]): { x: number; y: number } };
          };
          // The shift to the east is halved with each zoom level, as the scale doubles: 0.002
          // degrees at zoom 15, about 0.00035 at 17.5. So the place lies equally far left of the
          // middle on the screen at either zoom. jumpTo moves at once, so project already answers
          // for the new view.
          map.jumpTo({ center: [at.lon + 0.002 / 2 ** (at.zoom - 15), at.lat], zoom: at.zoom });
          return map.project([at.lon, at.lat]);
        },
        { lon, lat, zoom },
      );
      await page.mouse.click(x, y);
    };
    const card = page.locator("[data-ui=spot]");
    // Were the chart still following the boat, it could move away from the place between the jump
    // and the click.
    await dragChart();
    await tapUntil(/Let out \d+ m of chain/, -29.996, 46.832);
    expect(await card.innerText()).toMatch(new RegExp(String.raw`Depth now\s*${DEPTH}`));
    // The rock in the mouth of the bay, 13 m beside the place of that name.
    await tapUntil("Dries or too shallow at low water", -30.01017, 46.8265, 17.5);
    await card.getByRole("button", { name: "Close" }).click();
    await card.waitFor({ state: "hidden" });
    // Follows the boat again, as the drag at the start ended that.
    await page.locator("[data-ui=follow] button").click();
  },
  4 * SLOW_MS,
);

test(
  "a buoy that both charts have stands there once, and a tap names it in the card of the spot",
  async () => {
    const { portMark } = OBJECTS;
    await dragChart();
    await page.evaluate(({ lon, lat }) => {
      const { map } = Reflect.get(window, "__quillomarn") as { map: { jumpTo(view: object): void } };
      map.jumpTo({ center: [lon, lat], zoom: 14 });
    }, portMark);
    // The whole list is compared: a second mark of the same buoy from the other chart would fail
    // the test as surely as none.
    const drawn = async () => (await markAt(portMark)).ids;
    await expect.poll(drawn, { timeout: 2 * SLOW_MS }).toEqual(["port-1"]);

    const mark = page.locator(".qm-readout-mark");
    const tap = async () => {
      // The place is looked up anew for each try, since the chart may have moved since the last
      // one.
      const { x, y } = await markAt(portMark);
      await page.mouse.click(x, y);
      await mark.waitFor({ timeout: SLOW_MS / 4 }).catch(() => {});
      return mark.allInnerTexts();
    };
    // On a busy machine the finger seems to stay down, and that opens a menu instead.
    await expect.poll(tap, { timeout: 3 * SLOW_MS }).toHaveLength(1);
    expect(await mark.innerText()).toContain(portMark.name);
    await page.locator(".qm-readout summary").click();
    expect(await page.locator(".qm-feat").innerText()).toContain("Buoy · port-hand");
    await page.locator("[data-ui=spot]").getByRole("button", { name: "Close" }).click();

    await page.getByRole("button", { name: "Menu" }).click();
    await page.getByRole("button", { name: /^Chart / }).click();
    const marks = page.getByLabel("Buoys, beacons and lights");
    // Switching the marks off must empty the same spot. They are switched on again afterwards,
    // because the choice would otherwise hold for the tests that follow.
    await marks.uncheck();
    await expect.poll(drawn, { timeout: 2 * SLOW_MS }).toEqual([]);
    await marks.check();
    await page.getByRole("button", { name: "Close" }).first().click();
    await page.locator("[data-ui=follow] button").click();
  },
  8 * SLOW_MS,
);

test(
  "along the tide of a spot the chart shows another time, and says so until Now",
  async () => {
    const aheadH = () =>
      page.evaluate(() => {
        const { chart } = Reflect.get(window, "__quillomarn") as { chart: { water: { tide: { at: number | null } } } };
        // No time set means that the chart shows the present, which counts as 0 hours ahead.
        // Otherwise the distance is rounded to whole hours: 5 hours and 58 minutes give 6.
        const { at } = chart.water.tide;
        return at === null ? 0 : Math.round((at - Date.now()) / 3_600_000);
      });
    await page.locator(".qm-hud-depth").filter({ hasText: /\d/ }).waitFor();
    await page.mouse.click(700, 300, { button: "right" });
    await page.getByRole("menuitem", { name: /^Tide (here|at the boat)$/ }).click();
    const slider = page.getByRole("slider", { name: "Preview the chart at a time" });
    await slider.waitFor();
    // The arrow keys reach the slider only while it has the focus. Six presses are to bring it six
    // hours ahead, so one press is one hour.
    await slider.focus();
    for (let hour = 0; hour < 6; hour += 1) await page.keyboard.press("ArrowRight");
    await expect.poll(aheadH, { timeout: SLOW_MS }).toBe(6);
    // The chosen moment comes nearer while the test runs, so the line may already say 5 hours
    // where 6 were set.
    const line = page.getByText(/^Tide preview · .+ · in [56] h/);
    await line.waitFor();
    await page.getByRole("button", { name: "Back to the tide now" }).first().click();
    await line.waitFor({ state: "hidden" });
    await expect.poll(aheadH, { timeout: SLOW_MS }).toBe(0);
    await page.getByRole("button", { name: "Close the tide timeline" }).click();
  },
  4 * SLOW_MS,
);

test(
  "an anchor that is placed by hand comes into sight with its whole circle",
  async () => {
    await page.evaluate(() => {
      const { map } = Reflect.get(window, "__quillomarn") as { map: { jumpTo(view: object): void } };
      // From this close little of the water is in view, so the chart itself has to see to it that
      // the whole circle fits.
      map.jumpTo({ zoom: 18.5 });
    });
    await page.getByRole("button", { name: "Anchor", exact: true }).first().click();
    await page.getByRole("menuitem", { name: /already down/ }).click();
    // The button sets the anchor once it has asked for both moments.
    await page.getByRole("button", { name: "Next", exact: true }).dblclick();
    // The double press must not run through both questions and set the anchor: the second question
    // still has to be open.
    await page.getByText("When were you fully backed down?").waitFor();
    await page.getByRole("button", { name: "Back", exact: true }).click();
    await page.getByRole("button", { name: "Place it on the chart instead" }).click();
    await expect.poll(() => isCircleInSight("move-src"), { timeout: SLOW_MS }).toBe(true);
    // Nothing is set, so the next test again finds the button that begins anchoring.
    await page.getByRole("button", { name: "Cancel" }).click();
  },
  4 * SLOW_MS,
);

test(
  "where the boat would swing is shown only while somebody tells where she is",
  async () => {
    const isShown = () => isCircleInSight("probe-src");
    await page.getByRole("button", { name: "Anchor", exact: true }).first().click();
    await page.getByRole("menuitem", { name: /Drop, back down, set/ }).click();
    await expect.poll(isShown, { timeout: SLOW_MS }).toBe(true);
    // The boat's own position and the browser's both have to stop, for either of them alone still
    // tells where she is.
    application.boat.command("silent");
    await page.context().setGeolocation(null);
    // Undefined means that the source holds no circle at all. False would be a circle that is
    // merely out of sight, and wouldn't do.
    await expect.poll(isShown, { timeout: 2 * SLOW_MS }).toBeUndefined();
    await page.getByText("No position from Boat GPS").waitFor();
    application.boat.command("talk");
    await page.context().setGeolocation(AT_THE_BOAT);
    await expect.poll(isShown, { timeout: SLOW_MS }).toBe(true);
    // Leaves the anchoring steps before the anchor is dropped, with both positions back.
    await page.getByRole("button", { name: "Back", exact: true }).click();
  },
  5 * SLOW_MS,
);

test(
  "the chart tells that there is room to anchor, and shows the circle of the anchor that is set",
  async () => {
    const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
    await press("Anchor");
    await page.getByRole("menuitem", { name: /Drop, back down, set/ }).click();
    await page.getByText("Room to anchor here").waitFor();
    // Latitude and accuracy stay as they are; the later longitude replaces the one from the
    // spread. From the drop to the set she moves 0.00051 degrees west to east, which is about 39 m
    // at this latitude.
    const move = (longitude: number) => page.context().setGeolocation({ ...AT_THE_BOAT, longitude });
    // A position of now: an old one is refused.
    await move(-29.99271);
    await press("Drop");
    await move(-29.9922);
    await press("Set");
    const circle = { kind: "alarm", isOutside: false, dragging: false, off: false };
    // The map gives a piece for each tile that the circle crosses, so the list may hold the same
    // properties several times; one match is enough. The anchor stays set, and the next two tests
    // need it.
    await expect.poll(() => drawn("ops-alarm"), { timeout: SLOW_MS }).toContainEqual(circle);
    await expect.poll(() => drawn("anchor-pin"), { timeout: SLOW_MS }).toContainEqual({ alarm: false });
  },
  4 * SLOW_MS,
);

test(
  "the circle stays clear of the bar that comes back when a menu page closes",
  async () => {
    await page.getByRole("button", { name: "Menu" }).click();
    await page.getByRole("button", { name: "Close" }).first().click();
    // Looks at the circle of the anchor from the test before. It has to be whole on the screen and
    // clear of the bar, which is back once the page is closed.
    await expect.poll(() => isCircleInSight("ops-src"), { timeout: SLOW_MS }).toBe(true);
  },
  4 * SLOW_MS,
);

test("the camera that was freed to show the anchor's circle follows the boat again once she leaves", async () => {
  const follow = page.getByRole("button", { name: /middle of the chart/ });
  const button = (name: string) => page.getByRole("button", { name, exact: true }).first();
  // Setting the anchor two tests earlier freed the camera. Without that start, the check at the
  // end would prove nothing.
  expect(await follow.getAttribute("aria-pressed")).toBe("false");
  await button("Anchor").click();
  await button("Raise").waitFor();
  // Each round presses whichever of the two buttons is there and then looks whether the circle is
  // gone. isVisible doesn't wait, so a missing button is skipped, and a press that fails because
  // its button vanished is left to the next round.
  const raised = async () => {
    // The question ends after four seconds, which a busy machine may need for a press: then it is asked again.
    for (const name of ["Raise", "Confirm"]) {
      if (await button(name).isVisible())
        await button(name)
          .click({ timeout: 10_000 })
          .catch(() => {});
    }
    return drawn("ops-alarm");
  };
  await expect.poll(raised, { timeout: SLOW_MS, interval: 500 }).toEqual([]);
  expect(await follow.getAttribute("aria-pressed")).toBe("true");
});

test(
  "a depth measured at the boat corrects the chart, once",
  async () => {
    await page.getByRole("button", { name: "Menu" }).click();
    await page.getByRole("button", { name: /^Boat/ }).last().click();
    const measured = page.getByLabel("Measured depth at the boat");
    const depth = page.locator(".qm-hud-depth");
    await depth.click();
    await depth.filter({ hasText: new RegExp(CHARTED) }).waitFor();
    // The same depth is entered twice on purpose. If a second correction were added to the first,
    // a chart depth of 9 m would become 15 m and then 21 m; it has to stay at 15 m.
    for (let press = 0; press < 2; press += 1) {
      await measured.fill("15");
      await page.getByRole("button", { name: "Correct the chart" }).click();
    }
    // The correction is kept in whole centimetres, and depths are shown to the shoal side.
    await depth.filter({ hasText: new RegExp(String.raw`(14\.9|15\.0)\s*m\s*${CHARTED}`) }).waitFor();
  },
  4 * SLOW_MS,
);

test("the chart comes closer and goes away by its buttons, and still follows the boat", async () => {
  const zoom = () =>
    page.evaluate(() => (Reflect.get(window, "__quillomarn") as { map: { getZoom(): number } }).map.getZoom());
  const follow = page.getByRole("button", { name: /middle of the chart/ });
  // Pressed only when it is off, so that a camera that already follows is left as it is.
  if ((await follow.getAttribute("aria-pressed")) === "false") await follow.click();
  const before = await zoom();
  await page.getByRole("button", { name: "Zoom in" }).click();
  // One press is one zoom level. The second argument asks for one decimal, so from 14 the result
  // must lie within 0.05 of 15, which only an ended movement reaches.
  await expect.poll(zoom, { timeout: SLOW_MS }).toBeCloseTo(before + 1, 1);
  await page.getByRole("button", { name: "Zoom out" }).click();
  await expect.poll(zoom, { timeout: SLOW_MS }).toBeCloseTo(before, 1);
  expect(await follow.getAttribute("aria-pressed")).toBe("true");
});

test("whom the chart thanks is told on a press, until something else is touched", async () => {
  const thanks = page.getByText("Imagined survey");
  await page.getByRole("button", { name: "Map credits" }).click();
  await thanks.waitFor();
  // Only the press itself is sent, not a whole click, so the credits close while the depth readout
  // doesn't change what it shows.
  await page.locator(".qm-hud-depth").dispatchEvent("pointerdown");
  await thanks.waitFor({ state: "hidden", timeout: 4000 });
});

test(
  "a measured depth is asked for in the unit that it is read in",
  async () => {
    const press = (name: RegExp) => page.getByRole("button", { name }).first().click();
    await press(/^Menu$/);
    // Metres come last, so the page is left in the unit that the other tests read. Each round ends
    // in the menu, where the next one begins.
    for (const unit of ["ft", "m"]) {
      await press(/^Units/);
      await page.getByRole("radio", { name: unit, exact: true }).click();
      await press(/^Back to Menu/);
      await press(/^Boat /);
      await page.getByLabel(`Measured depth at the boat (${unit})`).waitFor();
      await press(/^Back to Menu/);
    }
  },
  4 * SLOW_MS,
);

test(
  "opened again where it was left, the chart draws no depths before it has their tide",
  async () => {
    const tide = () =>
      (Reflect.get(window, "__quillomarn") as { chart?: ChartMap } | undefined)?.chart?.water.tide.state;
    // The page is reloaded only once the tide is known, so that the chart has been in full use
    // before it is opened again.
    await expect.poll(() => page.evaluate(tide), { timeout: SLOW_MS }).toBe("known");
    await page.reload();
    // Waits for the first moment at which the depth layer has a style and takes that one. A style
    // with the tide still unknown would be caught here, where a later look could miss it. The
    // question marks let the wait begin before the page has made its objects.
    const first = await page.waitForFunction(
      () =>
        (Reflect.get(window, "__quillomarn") as { depthChart?: DepthChartLayer } | undefined)?.depthChart?.chartStyle,
    );
    expect(await first.jsonValue()).toMatchObject({ tide: { state: "known" }, datum: { datum: "LAT" } });
  },
  2 * SLOW_MS,
);

test(
  "a ship that comes too close is named, and a press on her name shows why she needs room",
  async () => {
    // Only a boat that makes way can keep clear.
    application.boat.command("sail 70 1.2");
    application.boat.command("ship 24");
    // The line may say that the ship comes or that she passes, and either will do. The wait is
    // long because the two vessels first have to draw near.
    const line = page.getByRole("button", { name: /^BOLD AURORA \(cargo ship\) (comes|passes)/ });
    await line.waitFor({ timeout: 4 * SLOW_MS });
    await line.click();
    const card = page.getByRole("region", { name: "BOLD AURORA" });
    await card.getByText("A cargo ship needs room to turn").waitFor();
    expect(await card.innerText()).toMatch(/Closest\s*\d+ m/);
  },
  5 * SLOW_MS,
);

test(
  "the frame has its figures again after the graphics processor was lost",
  async () => {
    /** Between the outer line and the bars. */
    const ink = () =>
      page.evaluate(() => {
        const strip = document.querySelector<HTMLCanvasElement>(".qm-neatline.top");
        // Reads 7 rows of pixels, from row 5 to row 11, over the full width. Without the strip the
        // list is empty and the count 0.
        const { data } = strip?.getContext("2d")?.getImageData(0, 5, strip.width, 7) ?? { data: [] };
        // Each pixel takes four values, and only its red one is tested for darkness. The fourth,
        // its opacity, must not be 0, since an empty pixel reads as black and would be counted as
        // ink.
        return data.filter((value, i) => i % 4 === 0 && value < 128 && data[i + 3] !== 0).length;
      });
    await expect.poll(ink, { timeout: SLOW_MS }).toBeGreaterThan(50);
    // The crash may take the answer to this command with it, so a failure to answer is ignored.
    await (await browser.newBrowserCDPSession()).send("Browser.crashGpuProcess").catch(() => {});
    await page.waitForTimeout(2000);
    // Back to the same view: of another one the figures may be few, and are drawn for the first time.
    for (const name of ["Zoom in", "Zoom out"]) {
      await page.getByRole("button", { name }).click();
      // The second press waits until the first zoom has ended, so that in and out cancel each
      // other and the view is the old one.
      await page.waitForFunction(() => !Reflect.get(window, "__quillomarn").map.isMoving());
    }
    await expect.poll(ink, { timeout: SLOW_MS }).toBeGreaterThan(50);
  },
  3 * SLOW_MS,
);
