/*
 * Plays anchorages through on a made page: each test presses the main button, moves the boat with
 * `lie` or `backDown`, and reads what the flow, the task panel, the console and the watch make of
 * it. Presses lead from "chart" over "anchoring" and "setting" to "anchored", and one more raises
 * the anchor, so the number of presses sets the stage for each case. Fixes, time and screen size
 * are fields of the page or faked globals, changed between presses. Their order matters: a fix is
 * judged at the press that needs it, and commands from elsewhere are checked after the next
 * position.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { distanceM, localDestination } from "../../../src/geo.ts";
import { deAnchorConsole } from "../../../src/i18n/de/anchorConsole.ts";
import { setLang } from "../../../src/i18n/index.ts";
import { BOAT, MadeAnchoringPage, SPOT } from "../../../test/made/madeAnchoringPage.ts";
import { bearingAnchor } from "./anchorBearing.ts";
import type { RaisedAnchor } from "./anchoringFlow.ts";
import type { PlacingScreen } from "./anchoringState.ts";
import { chainOutOf } from "./chainOutControl.ts";

// Vitest lifts these mocks above the imports, so the flow already loads with the replacements.
vi.mock("../../../storage/alarmLog/alarmLog.ts", () => ({ logAlarmRow: () => {} }));
// The review calls nothing but `set` on its back step. The callback it hands over is dropped here,
// so no review in these tests ends by going back.
vi.mock("../../run/backStack.ts", () => ({
  BackStep: class {
    set(): void {}
  },
}));

let page: MadeAnchoringPage;
// The fake clock has to run before the page is made, because fixes carry times and the review
// starts an idle timer. The window size is set anew as well, since the test of the turned phone
// changes it.
beforeEach(() => {
  vi.useFakeTimers();
  Object.assign(globalThis, { innerWidth: 800, innerHeight: 600 });
  page = new MadeAnchoringPage();
});
afterEach(() => vi.useRealTimers());

describe("from the first press to the raised anchor", () => {
  test("the core gets the anchor where the bow was when it landed, with its circle and chain", () => {
    const { flow, tasks, watch } = page;
    page.lie(3, 0);
    page.press();
    expect([flow.mode, tasks.current, tasks.title]).toEqual(["anchoring", "anchor-flow", "Drop"]);
    // The chart draws where she would swing; a second circle would lie over its verdict.
    expect(page.shown.circle).toBeFalsy();
    page.press();
    expect([flow.mode, tasks.title, page.sounds]).toEqual(["setting", "Set", ["confirm"]]);
    // The device is 30 m from the spot and the bow 5 m nearer, hence 25 m backed. `closeTo` with 0
    // digits accepts less than half a metre of difference.
    page.backDown(30);
    expect(page.shown).toMatchObject({ backedM: expect.closeTo(25, 0), refused: null });
    page.press();
    expect([flow.mode, flow.review, watch.arming, tasks.title]).toEqual(["anchored", true, null, "Anchor"]);
    const { anchor, radius, chain } = watch.state;
    if (!anchor) throw new Error("no anchor");
    // She backed on for the five seconds in which it sank; the device stands 5 m aft of the bow.
    expect(distanceM(anchor, SPOT)).toBeLessThan(1);
    expect({ radius, chain }).toMatchObject({
      radius: 40,
      chain: { given: false, depthM: 4, m: expect.closeTo(25.5, 0) },
    });
    // The circle is 40 m: at 30 m she lies within it, at 60 m she is outside and counts as
    // dragging.
    page.lie(3, 30);
    expect(watch.state).toMatchObject({ dragging: false, distance: expect.closeTo(30, 0) });
    page.lie(20, 60);
    expect(watch.state.dragging).toBe(true);
    page.press();
    expect([flow.mode, flow.review, tasks.current, watch.armed]).toEqual(["chart", false, null, false]);
  });

  test.each([
    ["with a position", 0, 3],
    ["with none any more", 30_000, 3],
    ["with one that may be off by 80 m", 0, 80],
  ])("a Set right after the Drop is watched at once and leaves room to back down, %s", (_, ageMs, accuracyM) => {
    page.press();
    page.press();
    // The fix goes bad only after the Drop has taken the anchor's place, so Set still arms the
    // watch. The same 80 m before the Drop is refused, as the next test shows.
    Object.assign(page, { ownAgeMs: ageMs, ownAccuracyM: accuracyM });
    page.press();
    expect([page.flow.mode, page.sounds.at(-1)]).toEqual(["anchored", "confirm"]);
    Object.assign(page, { ownAgeMs: 0, ownAccuracyM: 3 });
    page.backDown(25);
    page.lie(30, 25);
    const { anchor, dragging, chain } = page.watch.state;
    expect([anchor && distanceM(anchor, SPOT), dragging, chain?.given]).toEqual([expect.closeTo(0, 1), false, false]);
  });

  test("no anchor is placed by a position that may be off by more than the circle", () => {
    page.ownAccuracyM = 80;
    page.press();
    // The first press merely opens the step and needs no good fix; this second one is the Drop,
    // and it leaves the mode at "anchoring".
    page.press();
    expect([page.flow.mode, page.said.at(-1)]).toEqual(["anchoring", expect.stringContaining("off by 80 m")]);
    const byBearing = bearingAnchor(page.flow, 90, "T", 30);
    expect(byBearing).toEqual({ ok: false, error: expect.stringContaining("off by 80 m") });
  });

  test("a Set that no watch takes says so and forgets nothing", () => {
    page.press();
    page.press();
    page.backDown(20);
    // The watch cannot be armed from here for now. The 15 m backed, 20 less the 5 to the bow, must
    // outlive the refusal, so that the same press succeeds once the watch runs.
    page.standing = { state: "other-tab" };
    page.press();
    expect([page.flow.mode, page.flow.armedFrom]).toEqual(["setting", null]);
    expect(page.shown).toMatchObject({ backedM: expect.closeTo(15, 0), refused: expect.stringMatching(/./) });
    page.standing = { state: "running" };
    page.press();
    expect(page.flow.mode).toBe("anchored");
  });
});

test("a correction that is on its way to the watch is not taken for somebody else's", () => {
  const { flow, watch, device } = page;
  page.press();
  page.press();
  page.backDown(30);
  page.press();
  const { armedFrom } = flow;
  const to = localDestination(SPOT.lat, SPOT.lon, 5, 90);
  if (!armedFrom) throw new Error("nothing to correct");
  // The correction, 5 m to the east, is known to the flow while the watch still has the old place.
  // A position that arrives in between must not throw it away, neither before nor after `resetAt`.
  flow.armedFrom = { ...armedFrom, anchor: to };
  page.lie(1, 30);
  expect(flow.armedFrom?.anchor).toEqual(to);
  watch.resetAt(to);
  page.lie(1, 30);
  expect(flow.armedFrom?.anchor).toEqual(to);
  // This move comes from outside the flow and contradicts the correction, so what the flow
  // remembered of its own anchor is dropped.
  device.command("anchor.re-set", SPOT);
  page.lie(1, 30);
  expect(flow.armedFrom).toBeNull();
});

test.each([
  ["an old fix", 30_000, "⚠ This device’s GPS fix is 30 s old — wait for a current fix."],
  ["a current one", 0, null],
])("Drop with %s", (_, ageMs, said) => {
  page.press();
  page.ownAgeMs = ageMs;
  page.press();
  expect([page.flow.mode, page.said[0] ?? null]).toEqual([said ? "anchoring" : "setting", said]);
});

test("a silent boat GPS gives way to this device, with the reason, until it is heard again", () => {
  page.press();
  page.flow.measure.choose(BOAT);
  page.press();
  expect(page.flow.mode).toBe("anchoring");
  // `measures` holds the choices, then the one in use, then the reason why a source is off. It is
  // read afresh on each call because the refused Drop changes it.
  const offered = () => (page.shown.measures as unknown[]).at(1);
  expect(offered()).toEqual({ kind: "self" });
  page.press();
  expect([page.flow.mode, page.flow.dropMeasure]).toEqual(["setting", { kind: "self" }]);
});

test("the boat's GPS measures by itself once its place on board is known", () => {
  const fix = () => ({ ok: true, fix: { ...page.place, time: Date.now(), accuracy: 2 } }) as const;
  page.boatGps = fix();
  page.press();
  page.press();
  expect(page.flow.dropMeasure).toEqual(BOAT);
  // A new page begins at the chart again. Its boat GPS is just as good, but with the antenna's
  // place unknown the device's own GPS is preferred.
  page = new MadeAnchoringPage();
  page.params.gpsAntennaFromBow = null;
  page.boatGps = fix();
  page.press();
  page.press();
  expect(page.flow.dropMeasure).toEqual({ kind: "self" });
});

test.each([
  ["no position", { ownAgeMs: 60_000 }],
  ["one that may be off by 5 km", { ownAccuracyM: 5000 }],
])("on a device that has %s the boat's GPS measures and is judged, wherever her antenna stands", (_, own) => {
  // The antenna's place is unknown here too, yet the boat's GPS is taken, since the device has no
  // usable position to prefer.
  page.params.gpsAntennaFromBow = null;
  Object.assign(page, own);
  page.boatGps = { ok: true, fix: { ...page.place, time: Date.now(), accuracy: 2 } };
  for (let presses = 0; presses < 3; presses += 1) page.press();
  expect([page.flow.mode, page.flow.dropMeasure, page.watch.state.source]).toEqual(["anchored", BOAT, BOAT]);
});

test("a boat's GPS that fell silent is what a device without one tells of", () => {
  page.ownAgeMs = 60_000;
  page.boatGps = { ok: true, fix: { ...page.place, time: Date.now(), accuracy: 2 } };
  page.press();
  const error = "No position from Boat GPS";
  page.boatGps = { ok: false, error };
  page.flow.paramsChanged();
  expect(page.shown.measures).toMatchObject([[{ source: BOAT, off: error }, {}], BOAT, error]);
  // The Drop is refused without a spoken message; the reason already stands in the third entry of
  // `measures`.
  page.press();
  expect([page.flow.mode, page.said, (page.shown.measures as unknown[]).at(2)]).toEqual(["anchoring", [], error]);
});

test("a corrected distance from the bow moves the fresh anchor", () => {
  page.press();
  page.press();
  page.backDown(30);
  page.press();
  // The device stood 5 m from the bow by the old figure and 9 m by the new one, so the anchor
  // moves by the difference, 4 m to the north.
  page.fromBow = { drop: 9, set: 5 };
  page.flow.paramsChanged();
  const { anchor } = page.watch.state;
  // She backed on for the five seconds in which it sank.
  expect(anchor && distanceM(anchor, localDestination(SPOT.lat, SPOT.lon, 4, 0))).toBeLessThan(1);
});

test("a circle that outgrows the chart comes into sight, and so does a boat that drags", async () => {
  const { watch, tasks } = page;
  // Framing waits on promises, so the clock is moved by 1 ms asynchronously to let them finish
  // before the fits are counted.
  const seen = async () => {
    await vi.advanceTimersByTimeAsync(1);
    return page.fits;
  };
  for (let presses = 0; presses < 2; presses += 1) page.press();
  page.backDown(30);
  page.press();
  const first = await seen();
  watch.setRadius(200);
  expect(await seen()).toBe(first);
  watch.setRadius(300);
  expect(await seen()).toBe(first + 1);
  watch.setRadius(40);
  tasks.close();
  const before = await seen();
  // Where the user looked before the alarm doesn't matter.
  page.follow.isTaken = true;
  // Left of the window's edge, so the boat is out of sight.
  page.pixel = { x: -100, y: 300 };
  page.lie(30, 80);
  expect([watch.state.dragging, await seen()]).toEqual([true, before + 1]);
  // Looks elsewhere during it, and later leaves the chart alone.
  page.follow.isTaken = true;
  page.lie(5, 90);
  expect(await seen()).toBe(before + 1);
  page.follow.isTaken = false;
  page.lie(1, 91);
  expect(await seen()).toBe(before + 2);
  // Whoever has silenced the alarm still looks after her.
  watch.silence();
  page.lie(1, 92);
  expect([watch.state.dragging, await seen()]).toEqual([false, before + 3]);
  // Under the edge of a panel already: her GPS is in sight, her hull is not.
  page.pixel = { x: 12, y: 300 };
  page.lie(1, 93);
  expect(await seen()).toBe(before + 4);
  // She drags on, and it sounds anew: wherever the user looks meanwhile.
  page.follow.isTaken = true;
  page.lie(30, 160);
  expect([watch.state.dragging, await seen()]).toEqual([true, before + 5]);
});

test("on a machine so busy that each position comes before the page is at rest, a dragging boat is still framed", async () => {
  for (let presses = 0; presses < 3; presses += 1) page.press();
  page.tasks.close();
  await vi.advanceTimersByTimeAsync(1);
  // Coming to rest takes 1.5 s, longer than the gap between positions. If each position started
  // the wait anew, no framing would ever finish, so over thirty positions more than five fits are
  // expected.
  page.settling = () => new Promise((resolve) => setTimeout(resolve, 1500));
  page.pixel = { x: -100, y: 300 };
  const before = page.fits;
  for (let s = 0; s < 30; s += 1) {
    page.lie(1, 90 + s);
    await vi.advanceTimersByTimeAsync(1);
  }
  expect(page.watch.state.dragging).toBe(true);
  expect(page.fits - before).toBeGreaterThan(5);
});

test("a phone that is turned keeps in sight what was: the watch, unless the user looks elsewhere", async () => {
  // Answers how many fits the turn itself caused. The size must change before the listeners run,
  // and a second call with the same size gives 0.
  const turned = async (width: number, height: number) => {
    const { fits } = page;
    Object.assign(globalThis, { innerWidth: width, innerHeight: height });
    for (const hear of page.fitted) hear();
    await vi.advanceTimersByTimeAsync(1);
    return page.fits - fits;
  };
  await turned(600, 800);
  for (let presses = 0; presses < 3; presses += 1) page.press();
  page.tasks.close();
  page.lie(1, 5);
  await vi.advanceTimersByTimeAsync(1);
  expect([await turned(800, 600), await turned(800, 600)]).toEqual([1, 0]);
  // The user has zoomed, and still sees her: only once she is hidden.
  page.follow.isTaken = true;
  page.lie(1, 5);
  expect(await turned(600, 800)).toBe(0);
  // The position comes in while she is still in sight and the pixel moves afterwards, so it is the
  // turn that hides her. In the next case the pixel is at the edge before the position, so she was
  // hidden already and nothing is framed.
  page.lie(1, 5);
  page.pixel = { x: 5, y: 300 };
  expect(await turned(800, 600)).toBe(1);
  page.follow.isTaken = true;
  page.lie(1, 5);
  expect(await turned(600, 800)).toBe(0);
  // Turned under a page of the menu, once that is closed.
  page.follow.isTaken = false;
  page.isSheetOpen = true;
  expect(await turned(800, 600)).toBe(0);
  // The size is the same as in the turn before, yet one fit follows: the turn made under the open
  // sheet is still owed.
  page.isSheetOpen = false;
  expect(await turned(800, 600)).toBe(1);
});

test("another chain is asked about only where the alarm would sound for it", () => {
  const { watch, flow, tasks } = page;
  for (let presses = 0; presses < 2; presses += 1) page.press();
  page.backDown(30);
  page.press();
  // After the review the anchor stays where it is.
  tasks.close();
  // She lies 30 m off. A circle for 5 m of chain would leave her outside, so the step raises a
  // question and the chain stays as it was. With the radius set to 60 m by hand, the same step is
  // taken at once and leaves the circle alone.
  page.lie(5, 30);
  const chain = chainOutOf(() => flow);
  chain.onStep(5);
  expect([flow.chainAsk !== null, watch.state.chain?.given]).toEqual([true, false]);
  flow.chainAsk = null;
  watch.setRadius(60);
  chain.onStep(5);
  expect([flow.chainAsk, watch.state.radius, watch.state.chain]).toMatchObject([null, 60, { m: 5, given: true }]);
});

test("an anchor that a crew device sets or raises is followed here, without a review", () => {
  page.lie(1, 0);
  page.device.command("anchor.drop", { ...SPOT, radius: 30, source: { kind: "self" } });
  page.lie(1, 0);
  expect([page.flow.mode, page.flow.review]).toEqual(["anchored", false]);
  page.device.command("anchor.raise");
  page.lie(1, 0);
  expect(page.flow.mode).toBe("chart");
});

test.each([
  ["its own GPS", 0, { kind: "self" }],
  ["the boat's GPS where it has none", 60_000, BOAT],
])("an alarm that is switched on for the crew's anchor goes by %s", (_, ownAgeMs, source) => {
  // The command names `self` in both rows. The second row ends with the boat's GPS, so switching
  // the alarm on chooses the source anew.
  page.device.command("anchor.drop", { ...SPOT, radius: 30, source: { kind: "self" }, alarm: false });
  page.lie(1, 0);
  expect(page.watch.alarmOn).toBe(false);
  page.ownAgeMs = ownAgeMs;
  page.boatGps = { ok: true, fix: { ...page.place, time: Date.now(), accuracy: 2 } };
  page.flow.switchAlarm(true);
  page.lie(1, 0);
  expect([page.watch.alarmOn, page.watch.state.source]).toEqual([true, source]);
});

test("a step put aside can go on, and another task gives the panel back", () => {
  const { tasks, flow } = page;
  page.press();
  // Another task takes the panel in the middle of a step, so the step is left as the panel's base
  // and returns when that task closes. Closing the step itself leaves the panel empty, and that
  // puts it aside.
  tasks.open("settings", "Settings");
  tasks.close();
  expect(tasks.current).toBe("anchor-flow");
  tasks.close();
  expect([tasks.current, page.folded, page.shown.canCancel]).toEqual([null, "Drop", true]);
  flow.openTask();
  expect([tasks.current, page.folded, page.shown.canCancel]).toEqual(["anchor-flow", null, true]);
  flow.cancel();
  expect([flow.mode, tasks.current, page.folded, page.shown.canCancel]).toEqual(["chart", null, null, false]);
});

test("the step of an anchoring follows a change of language, in the panel and put aside", () => {
  // The language is shared by the whole module; left in German, it would break later tests that
  // compare English words.
  onTestFinished(() => setLang("en"));
  page.press();
  setLang("de", deAnchorConsole);
  expect(page.tasks.title).toBe("Fallen");
  page.tasks.close();
  setLang("en");
  expect(page.folded).toBe("Drop");
});

test("placing screens close each other, and the next step closes them all", () => {
  const made = (name: PlacingScreen["name"]) => {
    const screen = {
      ...{ name, isOpen: false, title: name },
      close() {
        this.isOpen = false;
      },
    };
    page.flow.addScreen(screen);
    return screen;
  };
  const [set, marks] = [made("set"), made("marks")];
  for (const screen of [set, marks]) {
    // The flow is told before the screen counts as open, so that it closes the others and not this
    // one; `syncScreens` then sees the new state.
    page.flow.openScreen(screen);
    screen.isOpen = true;
    page.flow.syncScreens();
  }
  expect([set.isOpen, marks.isOpen, page.shown.isPlacing]).toEqual([false, true, true]);
  page.press();
  expect([marks.isOpen, page.shown.isPlacing, page.flow.mode]).toEqual([false, false, "anchoring"]);
});

test.each([
  ["brings it back", 10, undefined, "anchored", []],
  [
    "not from too far",
    200,
    undefined,
    "chart",
    ["The boat is too far from the previous anchor to bring it back. Set a new one."],
  ],
  ["not without a record", 10, null, "chart", ["The previous anchor could not be brought back. Set a new one."]],
])("Re-anchor at the last spot: %s", (_, awayM, kept, mode, said) => {
  // `undefined` in a row stands for the real snapshot, caught below when the anchor is raised.
  // `null` is not replaced and plays the lost record.
  let raised: unknown = kept;
  page.watch.onEvent(({ action, snapshot }) => {
    if (action === "raise" && raised === undefined) raised = snapshot;
  });
  page.lie(1, 0);
  page.watch.drop(SPOT, 33, { kind: "self" });
  page.lie(1, 0);
  page.watch.raise();
  page.lie(1, awayM);
  const undo: RaisedAnchor = { snapshot: raised, sync: () => {}, clear: () => {} };
  page.flow.restore(undo);
  page.lie(1, awayM);
  expect([page.flow.mode, page.said]).toEqual([mode, said]);
  // 33 m is the radius of the raised anchor, so the old circle came back with it.
  if (mode === "anchored") expect(page.watch.state.radius).toBe(33);
});
