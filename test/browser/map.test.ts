// The chart's map in a real browser: its adjusted steps, its gestures, and how it comes back from a lost context.
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { STANDARD } from "../../src/chart/style/palettes.ts";
import { BuiltPage, UNHURRIED } from "./builtPage.ts";
import type {} from "./mapPage/main.ts";

/**
 * Every test uses this one page, so what a test leaves there meets the next one: sources,
 * listeners, the heat picture. Some tests lean on that and have to run in the order of the file.
 */
const built = new BuiltPage([UNHURRIED]);
let page: Page;

beforeAll(async () => {
  await built.start("mapPage");
  page = await (await built.visitor()).newPage();
  await page.goto(built.served.address);
  // The page sets chartStage when its map is idle for the first time, so no test begins before a
  // finished chart.
  await page.waitForFunction(() => window.chartStage);
});
afterAll(() => built.stop());
beforeEach(async () => {
  // One test changes the size of the window. At 800 by 600 the boat, which is the centre below,
  // lies at (400, 300), and the pixels that the tests read are counted from there.
  await page.setViewportSize({ width: 800, height: 600 });
  await page.evaluate(async () => {
    const { map, boat } = window.chartStage;
    map.stop();
    map.jumpTo({ center: boat, zoom: 14 });
    // The listener is in place before a frame is asked for. The repaint matters when the jump
    // changes nothing: without a new frame no idle would follow, and the test would hang here.
    await new Promise((resolve) => {
      map.once("idle", resolve);
      map.triggerRepaint();
    });
  });
});

/**
 * Red, green, blue and alpha, as the page reads them out of the drawn frame.
 */
const WATER = [214, 228, 233, 255];
const HULL = [20, 34, 43, 255];
const colourAt = (x: number, y: number) =>
  page.evaluate(([x = 0, y = 0]) => window.chartStage.colourAt(x, y), [x, y] as const);

test("every adjustment of the renderer is in force, and the own ship lies in the middle", async () => {
  expect(await page.locator(".qm-chart").getAttribute("data-adjusted")).toBe(
    "labels frames eases overtaken outdated matrices paced crowded",
  );
  // Five pixels below the middle, which is still within the hull of a boat that heads north.
  expect(await colourAt(400, 305)).toEqual(HULL);
  expect(await colourAt(200, 100)).toEqual(WATER);
});

test("the minutes at her course are written in the letters of the look", async () => {
  // A locator looks its element up anew at each use, so it still finds the label after a change of
  // the look has replaced what is in it.
  const minutes = page.locator(".qm-cog-label:not([hidden])").first();
  // With a second argument toggle sets the class or takes it away, whatever was there before.
  const look = (isEngraved: boolean) =>
    page.evaluate((on) => document.documentElement.classList.toggle("qm-traditional", on), isEngraved);
  await look(true);
  await page.evaluate(() => {
    const { ship, boat } = window.chartStage;
    ship.setVessel({ ...boat, headingDeg: 0, cogDeg: 90, sogMps: 3, awaDeg: null });
  });
  await minutes.locator("canvas").waitFor();
  // Rose and title keep off the way of who makes some, and do not jump about for who sways at anchor.
  const ways = await page.evaluate(() => {
    const { chart, ship, boat } = window.chartStage;
    // The boat heads north but moves east, first at 3 m/s and then at 0.3 m/s. Only the first
    // speed gives a line to keep off, hence one and none.
    return [3, 0.3].map((sogMps) => {
      ship.setVessel({ ...boat, headingDeg: 0, cogDeg: 90, sogMps, awaDeg: null });
      // Read in the same turn as the vessel is set, so the course lines must follow her without
      // waiting for a frame.
      return chart.courseLines().length;
    });
  });
  expect(ways).toEqual([1, 0]);
  await look(false);
  await expect.poll(() => minutes.textContent()).toMatch(/^\d+ min$/);
  // Back to the boat at rest with which the page began, for the next tests share her.
  await page.evaluate(() => {
    const { ship, boat } = window.chartStage;
    ship.setVessel({ ...boat, headingDeg: 0, cogDeg: null, sogMps: 0, awaDeg: null });
  });
});

test("labels stay while the chart is panned a little, and are placed anew when it rests", async () => {
  const placements = await page.evaluate(async () => {
    const { map } = window.chartStage;
    // The renderer puts a new object here when it places the labels, so the same object means that
    // nothing was placed in between.
    const placement = () => Reflect.get(map.style, "placement");
    // Labels that still fade in are placed at every frame.
    let before: unknown;
    // Goes on until a redraw 100 ms later leaves the placement as it was. Without this a fading
    // label would look like a placing caused by the pan.
    do {
      before = placement();
      await new Promise((resolve) => setTimeout(resolve, 100));
      map.redraw();
    } while (placement() !== before);
    // Slowly, for a busy machine draws few frames.
    map.panBy([300, 0], { duration: 20_000 });
    const start = map.getCenter();
    // The start was at x = 400. Once it has gone 2 pixels the pan is surely under way, and the
    // comparison below says something about a moving chart.
    while (Math.abs(map.project(start).x - 400) < 2) await new Promise((resolve) => map.once("move", resolve));
    map.redraw();
    // Taken before the query, because the query itself has the labels placed anew: that is why
    // "asked" is expected to be false.
    const during = placement() === before;
    const names = map.queryRenderedFeatures({ layers: ["names-r0"] }).map(({ properties }) => properties.name);
    const asked = placement() === before;
    map.stop();
    map.redraw();
    // The first redraw after the stop may place the labels. The second must leave them alone, or a
    // resting chart would place them at every frame.
    const after = placement();
    map.redraw();
    return { during, asked, names: names.sort(), rests: placement() === after };
  });
  expect(placements).toEqual({ during: true, asked: false, names: ["Hollin", "Skerrow"], rests: true });
});

test("icons that always show need no placing of the labels, and are found where they are drawn", async () => {
  const seen = await page.evaluate(async () => {
    const { chart, map } = window.chartStage;
    const placement = () => Reflect.get(map.style, "placement");
    const rested = () => new Promise((resolve) => void map.once("idle", resolve));
    // Four bytes to a pixel: the first and the last are full and the two between are 0, which
    // makes 16 by 16 pixels of opaque red.
    const data = new Uint8Array(4 * 16 * 16).map((_, i) => (i % 4 === 0 || i % 4 === 3 ? 255 : 0));
    map.addImage("red", { width: 16, height: 16, data });
    chart.addSource("post-src");
    const always = { "icon-allow-overlap": true, "icon-ignore-placement": true };
    const layout = { ...always, "icon-image": "red", "symbol-sort-key": 1 };
    chart.addLayer({ id: "posts", type: "symbol", source: "post-src", layout });
    await rested();
    // Taken after the new layer has come to rest, so that only the data put below could cause
    // another placing.
    const before = placement();
    // The place under (200, 100), so that the middle of the icon covers the very pixel that is
    // queried and read.
    const { lng, lat } = map.unproject([200, 100]);
    chart.put("post-src", { type: "Feature", geometry: { type: "Point", coordinates: [lng, lat] }, properties: {} });
    await rested();
    const isPlaced = placement() !== before;
    return { isPlaced, found: map.queryRenderedFeatures([200, 100], { layers: ["posts"] }).length };
  });
  expect(seen).toEqual({ isPlaced: false, found: 1 });
  expect(await colourAt(200, 100)).toEqual([255, 0, 0, 255]);
  // Later tests expect plain water at this pixel.
  await page.evaluate(() => window.chartStage.map.removeLayer("posts"));
});

test("a chart that is panned is drawn out of its copy, with the same pixels as one that is drawn anew", async () => {
  const seen = await page.evaluate(async () => {
    const { chart, map, pixels } = window.chartStage;
    const { kept } = chart;
    const isMoving = map.isMoving.bind(map);
    // As under a finger that has not left the chart.
    map.isMoving = () => true;
    // Moves the chart, draws it once with the copy and once without at the same place, and counts
    // the colour values that differ by more than 2. The copy is on again when it returns.
    const wrongAfter = async (x: number, y: number): Promise<number> => {
      map.panBy([x, y], { duration: 0 });
      const out = await pixels();
      kept.isOn = false;
      const anew = await pixels();
      kept.isOn = true;
      return out.filter((value, i) => Math.abs(value - (anew[i] ?? 0)) > 2).length;
    };
    // Frames before the counting, so that the first pan already finds a copy to draw from.
    await pixels();
    await pixels();
    // Spread into a new object, for the chart goes on counting in the old one and the differences
    // below would all be 0.
    const before = { ...kept.frames };
    const wrong = [await wrongAfter(7, 0), await wrongAfter(0, -5), await wrongAfter(-13, 9), await wrongAfter(31, 20)];
    // Four pans give four moved frames and no whole one. The frames drawn with the copy switched
    // off are in neither count.
    const frames = [kept.frames.whole - before.whole, kept.frames.moved - before.moved];
    // Between two pixels it stands on whole ones for the frame alone.
    map.panBy([0.4, 0.3], { duration: 0 });
    // Taken after the pan and compared after the frame: the centre must keep its fraction of a
    // pixel, or a slow pan would lose its small steps.
    const at = String(map.getCenter());
    await pixels();
    const isThere = String(map.getCenter()) === at;
    // A turned chart needs another copy, which the two frames after this allow for before the
    // fifth comparison.
    map.setBearing(30);
    await pixels();
    await pixels();
    wrong.push(await wrongAfter(10, 0));
    map.setBearing(0);
    // The renderer is not idle while isMoving says true, so without this the wait before the next
    // test would never end.
    map.isMoving = isMoving;
    return { wrong, frames, isThere };
  });
  expect(seen).toEqual({ wrong: [0, 0, 0, 0, 0], frames: [0, 4], isThere: true });
});

test("a chart behind a boat under way is drawn out of its copy too, and anew when she has stopped", async () => {
  const seen = await page.evaluate(async () => {
    const { chart, map, pixels, screen } = window.chartStage;
    // Here the live object is wanted: the loops below watch its counts change.
    const { frames } = chart.kept;
    const placement = () => Reflect.get(map.style, "placement");
    const { kept } = frames;
    // Draws until one more copy has been kept, so that the first step of the boat has a fresh one
    // to start from.
    while (frames.kept === kept) await pixels();
    const [before, labels] = [frames.whole, placement()];
    // Eight steps of 0.4 and 0.3 pixels move the chart by 3.2 and 2.4 pixels in all, each less
    // than a pixel, as behind a slow boat.
    for (let step = 0; step < 8; step += 1) {
      map.panBy([0.4, 0.3], { duration: 0 }, { follow: true });
      await pixels();
    }
    const during = [frames.whole - before, placement() === labels];
    // Listens from frame to frame without asking for one: the whole chart after the last step has
    // to come by itself. The screen is read within the render event, while the frame is still
    // there.
    const last = await new Promise<Uint8Array>((resolve) => {
      const look = () => {
        if (frames.whole > before) resolve(screen());
        else map.once("render", look);
      };
      look();
    });
    chart.kept.isOn = false;
    const anew = await pixels();
    chart.kept.isOn = true;
    // No tolerance here, for both pictures are drawn whole at the same place and must agree in
    // every byte.
    return { during, isWhole: anew.every((value, i) => value === last[i]), isPlaced: placement() !== labels };
  });
  expect(seen).toEqual({ during: [0, true], isWhole: true, isPlaced: true });
});

test("a copy that fails is given up, and the chart is drawn anew at once", async () => {
  const seen = await page.evaluate(async () => {
    const { chart, map, pixels } = window.chartStage;
    const { kept } = chart;
    const whole = await pixels();
    const before = kept.frames.kept;
    // Waits for a copy to be kept, so that the failure below meets a chart that would otherwise
    // draw from it.
    while (kept.frames.kept === before) await pixels();
    const log = console.error;
    const logged: unknown[] = [];
    console.error = (...words) => logged.push(words[0]);
    // Lies on the object itself and covers the method of its class. Deleting it further down
    // brings that method back.
    Reflect.set(kept, "draw", () => {
      throw new Error("no copy");
    });
    await pixels();
    // Nobody but the copy itself asks for this frame.
    const last = await new Promise<Uint8Array>((resolve) => {
      map.once("render", () => resolve(window.chartStage.screen()));
      // If no frame comes, an empty picture ends the wait, and isWhole becomes false instead of
      // the test hanging.
      setTimeout(() => resolve(new Uint8Array()), 5000);
    });
    console.error = log;
    Reflect.deleteProperty(kept, "draw");
    // Read before it is switched on again, since the test is about the chart having switched it
    // off.
    const { isOn } = kept;
    kept.isOn = true;
    return { isOn, logged, isWhole: whole.every((value, i) => value === last[i]) };
  });
  expect(seen).toEqual({ isOn: false, logged: ["kept chart: switched off"], isWhole: true });
});

test("a camera movement ends at its place though the window changes its size", async () => {
  // Does not wait for the end: the window has to change while these 800 ms still run.
  await page.evaluate(() => window.chartStage.map.easeTo({ center: [-29.8, 46.76], zoom: 12, duration: 800 }));
  await page.setViewportSize({ width: 500, height: 700 });
  await page.waitForFunction(() => !window.chartStage.map.isMoving());
  const { lng, lat, zoom } = await page.evaluate(() => {
    const { map } = window.chartStage;
    return { ...map.getCenter(), zoom: map.getZoom() };
  });
  // Five digits allow a difference of less than 0.000005 degrees, about half a metre of latitude.
  expect(lng).toBeCloseTo(-29.8, 5);
  expect(lat).toBeCloseTo(46.76, 5);
  expect(zoom).toBe(12);
});

test("the whole chart comes back after a lost context, the own ship too", async () => {
  await page.evaluate(async () => {
    const { map, loseContext } = window.chartStage;
    await loseContext();
    await new Promise((resolve) => map.once("idle", resolve));
  });
  const error = await page.evaluate(async () => {
    const { map } = window.chartStage;
    const { gl } = map.painter.context;
    // Each call gives one error and clears it. Those from the loss itself are emptied out first,
    // so that the error read at the end can only come from the frame drawn after this.
    while (gl.getError() !== gl.NO_ERROR);
    map.triggerRepaint();
    await new Promise((resolve) => map.once("idle", resolve));
    return gl.getError();
  });
  expect(error, "nothing is drawn out of the lost memory").toBe(0);
  expect(await colourAt(400, 305)).toEqual(HULL);
  expect(await colourAt(200, 100)).toEqual(WATER);
  const names = await page.evaluate(() => window.chartStage.map.queryRenderedFeatures({ layers: ["names-r0"] }).length);
  expect(names).toBe(2);
});

test("the heat map shows its newest picture and keeps no memory of the others", async () => {
  const kept = await page.evaluate(async () => {
    const { chart, map, colourAt } = window.chartStage;
    const canvas = new OffscreenCanvas(4, 4);
    const context = canvas.getContext("2d");
    if (!context) throw new Error("no canvas");
    const gl = map.painter.context.gl;
    let textures = 0;
    const { createTexture, deleteTexture } = gl;
    // From here on the count is of textures made less textures deleted. The original is called
    // with gl as its receiver, which WebGL methods need.
    gl.createTexture = () => {
      textures += 1;
      return createTexture.call(gl);
    };
    gl.deleteTexture = (texture) => {
      textures -= 1;
      deleteTexture.call(gl, texture);
    };
    chart.setLayerVisible("heat", true);
    const kept = [];
    for (const colour of ["#00ff00", "#0000ff", "#ff0000"]) {
      context.fillStyle = colour;
      context.fillRect(0, 0, 4, 4);
      const image = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
      const before = String(await colourAt(200, 100));
      chart.heat.updateHeat([-30.1, 46.7, -29.9, 46.9], image);
      // Each reading draws a frame, so this waits until the new picture shows. The count must not
      // be taken earlier, while the old texture may still be in use.
      while (String(await colourAt(200, 100)) === before);
      // The same count after each of the three pictures means that each new texture was paid for
      // by a deleted one.
      kept.push(textures);
    }
    Object.assign(gl, { createTexture, deleteTexture });
    return kept;
  });
  expect(new Set(kept).size).toBe(1);
  const [red = 0, green = 0, blue = 0] = await colourAt(200, 100);
  // Plain water would give 214 - 233 = -19, so a difference above 60 cannot come from the ground
  // alone.
  expect(red - Math.max(green, blue)).toBeGreaterThan(60); // The last picture was red.
});

// Relies on the test before, which left the heat map visible with its red picture.
test.each(["day", "night"] as const)(
  "by %s the heat map looks no better on shallow water, and hides no ink",
  async (theme) => {
    const { deep, shallow, sounding } = STANDARD[theme];
    const seen = await page.evaluate(
      async ([shown, grounds]) => {
        const { chart, map, colourAt } = window.chartStage;
        chart.setTheme(shown);
        const colours = [];
        for (const ground of grounds) {
          // An array in a template is joined with commas, which gives the three numbers that rgb()
          // takes.
          map.setPaintProperty("bg", "background-color", `rgb(${ground})`);
          // A ground takes its colour by and by.
          await new Promise((resolve) => void map.once("idle", resolve));
          colours.push(await colourAt(200, 100));
        }
        // The page goes back to the day, and the next test expects the plain water of that theme.
        chart.setTheme("day");
        return colours;
      },
      [theme, [deep, shallow, sounding]] as const,
    );
    const [onDeep = [], onShallow = [], ink = []] = seen;
    // The largest difference in any one channel: [10, 20, 30] and [12, 20, 25] are 5 apart.
    const apart = (a: readonly number[], b: readonly number[]) =>
      Math.max(...a.map((value, i) => Math.abs(value - (b[i] ?? 0))));
    expect(apart(onDeep, [...deep, 255])).toBeGreaterThan(40);
    expect(apart(onDeep, onShallow)).toBeLessThanOrEqual(2);
    // The colour of the soundings serves as a ground here. Under the heat it must still stand out
    // from deep water by more than 100, or the numbers on the chart could not be read.
    expect(apart(ink, onDeep)).toBeGreaterThan(100);
  },
);

test("a heat map that is switched off is gone", async () => {
  await page.evaluate(() => window.chartStage.chart.setLayerVisible("heat", false));
  expect(await colourAt(200, 100)).toEqual(WATER);
});

test("no request for a tile is left open, though its data changed while it loaded", async () => {
  await page.evaluate(async () => {
    const { map, chart, boat } = window.chartStage;
    const idle = () => new Promise((resolve) => map.once("idle", resolve));
    for (let turn = 0; turn < 10; turn += 1) {
      // One letter further at each turn, from U+0400 to U+0409, so that no turn repeats the name
      // of an earlier one.
      const name = `Bank ${String.fromCharCode(0x400 + turn)}`;
      const geometry = { type: "Point" as const, coordinates: [boat.lon, boat.lat] };
      const features = [{ type: "Feature" as const, geometry, properties: { name } }];
      // Even turns lie near zoom 9 and odd ones near 13: turn 3 gives 9 + 4 + 0.03 = 13.03. Each
      // turn therefore needs tiles of another level than the one before.
      map.jumpTo({ zoom: 9 + (turn % 2) * 4 + turn / 100 });
      map.redraw();
      chart.put("names-a", { type: "FeatureCollection", features });
      await new Promise((resolve) => setTimeout(resolve, 5));
      chart.put("names-a", { type: "FeatureCollection", features: [] });
      // The name of the last turn stays in this source, so tests that look for Hollin and Skerrow
      // have to come earlier.
      chart.put("names-a", { type: "FeatureCollection", features });
      await idle();
    }
  });
  const open = () =>
    page.evaluate(() => {
      // Each actor keeps its unanswered requests to a worker here under their ids. A key that
      // remains is a request that nobody answered.
      const { actors } = Reflect.get(window.chartStage.map.style, "dispatcher") as {
        actors: { resolveRejects: object }[];
      };
      return actors.flatMap(({ resolveRejects }) => Object.keys(resolveRejects));
    });
  // Tiles that are let go at the end are still told of.
  await expect.poll(open).toEqual([]);
});

test("a burst of the wheel zooms by half a step about the pointer", async () => {
  const zoomed = await page.evaluate(() => {
    const { map } = window.chartStage;
    const before = map.unproject([600, 200]);
    const turn = (deltaX: number, deltaY: number) =>
      map
        .getCanvas()
        .dispatchEvent(
          new WheelEvent("wheel", { deltaX, deltaY, clientX: 600, clientY: 200, bubbles: true, cancelable: true }),
        );
    // A sideways turn must leave the zoom at 14. It is read before the other events, which would
    // hide a change.
    turn(50, 0);
    const sideways = map.getZoom();
    // Ten events of -20 make -200 together, and the zoom is read at once, without waiting for a
    // frame.
    for (let i = 0; i < 10; i++) turn(0, -20);
    const after = map.unproject([600, 200]);
    return { sideways, zoom: map.getZoom(), moved: Math.hypot(after.lng - before.lng, after.lat - before.lat) };
  });
  expect(zoomed).toMatchObject({ sideways: 14, zoom: 14.5 });
  // In degrees: the place under the pointer has to stay there, with room for rounding only.
  expect(zoomed.moved).toBeLessThan(1e-9);
});

test("a held finger is a long press unless it moves, a right click asks for the menu", async () => {
  const heard = await page.evaluate(async () => {
    const { chart, map } = window.chartStage;
    const heard: string[] = [];
    chart.press.longPresses.add(({ client: { x, y } }) => heard.push(`long ${x},${y}`));
    chart.press.menus.add(({ client: { x, y } }) => heard.push(`menu ${x},${y}`));
    const canvas = map.getCanvas();
    const pointer = (type: string, clientX: number, pointerType = "touch") =>
      canvas.dispatchEvent(
        new PointerEvent(type, {
          clientX,
          clientY: 100,
          pointerType,
          isPrimary: true,
          bubbles: true,
          cancelable: true,
        }),
      );
    const wait = () => new Promise((resolve) => setTimeout(resolve, 700));
    const menu = (clientX: number, clientY: number) =>
      canvas.dispatchEvent(new MouseEvent("contextmenu", { clientX, clientY, bubbles: true, cancelable: true }));
    // Moves by 9 pixels and still counts as held. It is reported where it went down, at 100 and
    // not at 109.
    pointer("pointerdown", 100);
    pointer("pointermove", 109);
    await wait();
    // A touch screen may send this event after a long press. No menu is expected for it, as the
    // press has been told already.
    menu(100, 100);
    // The first call takes the mark of the long press away, so the second one finds none. A click
    // that comes later is thus not swallowed.
    heard.push(`click ${chart.press.consumeLongPressClick()} ${chart.press.consumeLongPressClick()}`);
    pointer("pointerup", 100);
    pointer("pointerdown", 200);
    // 11 pixels from where it went down, which is too far for a long press.
    pointer("pointermove", 211);
    await wait();
    pointer("pointerup", 211);
    pointer("pointerdown", 300, "mouse");
    await wait();
    pointer("pointerup", 300, "mouse");
    menu(300, 100);
    // An event at the corner of the window is told as the middle of the chart, (400, 300).
    menu(0, 0);
    return heard;
  });
  expect(heard).toEqual(["long 100,100", "click true false", "menu 300,100", "menu 400,300"]);
});

test("a double tap zooms and runs no action of a single one", async () => {
  await page.evaluate(() => {
    const { chart, map } = window.chartStage;
    // Kept on the window because the clicks come from outside, after this call has returned.
    Reflect.set(window, "taps", []);
    map.on("click", ({ originalEvent, point }) =>
      chart.taps.after(originalEvent, () => Reflect.get(window, "taps").push(point.x)),
    );
  });
  await page.mouse.click(300, 200);
  await page.mouse.click(500, 200);
  const taps = () => page.evaluate(() => Reflect.get(window, "taps"));
  // The second click is 200 pixels away and cannot make a double tap with the first. So the first
  // action runs at once, while the second still waits.
  expect(await taps()).toEqual([300]);
  await page.waitForFunction(() => Reflect.get(window, "taps").length === 2);
  await page.mouse.dblclick(400, 100);
  await page.waitForFunction(() => window.chartStage.map.getZoom() > 14.9);
  expect(await taps()).toEqual([300, 500]);
});

test("what was tapped on the chart does not open over what is pressed beside it a moment later", async () => {
  const heard = await page.evaluate(async () => {
    const { chart, map } = window.chartStage;
    const taps: string[] = [];
    // At x = 700, far from the tap at 300, so that it cannot pass for the second half of a double
    // tap.
    const press = (on: Element) => on.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true, clientX: 700 }));
    const tapAndPress = (name: string, on: Element) => {
      chart.taps.after({ clientX: 300, clientY: 200 }, () => taps.push(name));
      press(on);
    };
    press(map.getCanvas());
    tapAndPress("then beside", document.body);
    // Long enough for the first action to have run if the press beside the chart had not dropped
    // it.
    await new Promise((done) => setTimeout(done, 400));
    // Nothing is waited for after this: a press on the chart itself must run the waiting action at
    // once.
    tapAndPress("then on the chart", map.getCanvas());
    return taps;
  });
  expect(heard).toEqual(["then on the chart"]);
});

test("a tap on the anchor is the anchor's, unless the boat lies over it or somebody works on the map", async () => {
  // Empties the list and returns what was in it, so each tap sees its own takers only. The array
  // must stay the same one, for the takers go on writing to it.
  const heard = () => page.evaluate(() => Reflect.get(window, "takers").splice(0));
  await page.evaluate(() => {
    const { chart, anchor } = window.chartStage;
    const takers: string[] = [];
    Object.assign(window, { takers, isWorking: false });
    const hear = (name: string) => () => void takers.push(name);
    // A taker returns what is to be run, or null to leave the tap to another. This one never
    // declines and so gets what the others leave.
    chart.tapOrder.add("spot", () => hear("spot"));
    chart.tapOrder.add("anchor", ({ point }) => (anchor.isAt(point) ? hear("anchor") : null));
    chart.tapOrder.add("work", () => (Reflect.get(window, "isWorking") ? hear("work") : null));
  });
  /** So many pixels beside an anchor that lies so far north of the boat. */
  const tap = async (northDeg: number, besidePx: number) => {
    const { x, y } = await page.evaluate((north) => {
      const { map, anchor, boat } = window.chartStage;
      map.jumpTo({ center: boat, zoom: 15 });
      const at = { lon: boat.lon, lat: boat.lat + north };
      // At this zoom 40 m are about 24 pixels, so a tap 40 pixels beside the anchor also lies
      // outside its circle.
      const circle = { centre: at, radiusM: 40, anchorRadiusM: 40, track: [] };
      anchor.setAnchorViz({ anchor: at, ...circle, isOutside: false, dragging: false, alarmOn: true });
      return map.project(at);
    }, northDeg);
    await page.mouse.click(x + besidePx, y);
    // Until then it could become a double tap.
    await page.waitForTimeout(400);
    return heard();
  };
  // The third anchor lies right under the boat, and there the tap goes to the spot.
  expect([await tap(0.003, 0), await tap(0.003, 40), await tap(0, 0)]).toEqual([["anchor"], ["spot"], ["spot"]]);
  await page.evaluate(() => Reflect.set(window, "isWorking", true));
  expect([await tap(0.003, 0), await tap(0.003, 40)]).toEqual([["work"], ["work"]]);
});
