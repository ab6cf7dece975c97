/*
 * Takes the drop-calling tool through whole approaches to a quay, with a simulated boat under a
 * faked clock. The panel is a stub that gives the tests its callbacks and the last facts it was
 * shown, while the host records imagery, depth requests and spoken words. A test sets the boat
 * moving, lets pass() lay down GPS fixes as time runs, then starts the tool and taps the quay. A
 * fix has to be there before start(), which picks the position source from what is heard at that
 * moment.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SpeechCheck } from "../../../src/anchoring/sternTo/sternToReadiness.ts";
import { distanceM, type LatLon, localDestination } from "../../../src/geo.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { SimulatedBoat } from "../../../standin/boat/simulatedBoat.ts";
import { MadeAnchoringPage, SPOT } from "../../../test/made/madeAnchoringPage.ts";
import type { SternToCallbacks, SternToFacts } from "./sternToPanel.ts";
import { type SternToHost, SternToTool } from "./sternToTool.ts";

vi.mock("../../../storage/alarmLog/alarmLog.ts", () => ({ logAlarmRow: () => {} }));
vi.mock("../../run/backStack.ts", () => ({
  BackStep: class {
    set(): void {}
  },
}));
/**
 * Vitest moves mock factories above the imports, and this object, which one of them closes over,
 * goes with them. A new panel replaces `press`; `shown` keeps its last facts until the next
 * show().
 */
const panel = vi.hoisted(() => ({ press: {} as SternToCallbacks, shown: null as SternToFacts | null }));
vi.mock("./sternToPanel.ts", () => ({
  SternToPanel: class {
    readonly root = { focus: () => {} };
    constructor(callbacks: SternToCallbacks) {
      panel.press = callbacks;
    }
    show(facts: SternToFacts): void {
      panel.shown = facts;
    }
    setSource(): void {}
  },
}));

/** A quay that runs north, with its water to the west. */
const QUAY = [localDestination(SPOT.lat, SPOT.lon, 20, 0), localDestination(SPOT.lat, SPOT.lon, 20, 180)] as const;
const FROM_BOW_M = 5;
const SPEED = 0.8;

let page: MadeAnchoringPage;
let boat: SimulatedBoat;
let tool: SternToTool;
let said: { readonly words: string; readonly at: number; readonly bow: LatLon }[];
let chart: { imagery: string; isHidden: boolean; probes: number };
/** What the chart says of the anchor's place. */
let chartedM: number | null;
let speech: SpeechCheck;

beforeEach(() => {
  useEnglish(Object.values(NAMESPACES));
  // The clock is faked before boat and tool are made, so that track, fixes and ticks count from
  // the same instant.
  vi.useFakeTimers();
  Object.assign(globalThis, { innerWidth: 800, innerHeight: 600 });
  page = new MadeAnchoringPage();
  // This device has no GPS: the boat's is judged.
  page.ownAgeMs = 60_000;
  boat = new SimulatedBoat(Date.now());
  said = [];
  chart = { imagery: "land", isHidden: false, probes: 0 };
  chartedM = 6;
  speech = { state: "ready", why: "" };
  const host: SternToHost = {
    placedLine: () => null,
    imagery: () => "land",
    setImagery: (choice) => (chart.imagery = choice),
    hideStructures: (on) => (chart.isHidden = on),
    viz: () => {},
    lineTool: () => {},
    endLineTool: () => {},
    // Answers at once, inside the request: the tick that the answer sets off runs nested in the
    // one that asked.
    probeDepth: (_, hear) => {
      chart.probes += 1;
      hear(chartedM);
    },
    sounderM: () => 6,
    chartDepthM: () => 6,
    headingDeg: () => boat.at(Date.now()).headingDeg,
    speak: (words) => said.push({ words, at: Date.now(), bow: bow() }),
    speechCheck: async () => speech,
    keepAwake: () => {},
    help: () => {},
  };
  tool = new SternToTool(page.flow, host);
});
afterEach(() => vi.useRealTimers());

const bow = (): LatLon => {
  const { lat, lon, headingDeg } = boat.at(Date.now());
  return localDestination(lat, lon, FROM_BOW_M, headingDeg);
};

/** The boat's GPS speaks each second. */
async function pass(seconds: number): Promise<void> {
  // A step is as long as the tool's tick. The fix is renewed before quarters 0, 4, 8 and so on, so
  // ticks judge one that is 250 to 1000 ms old. The async advance also lets a pending speech check
  // settle.
  for (let quarter = 0; quarter < 4 * seconds; quarter += 1) {
    if (quarter % 4 === 0) {
      const { lat, lon, timeMs } = boat.at(Date.now());
      page.boatGps = { ok: true, fix: { lat, lon, time: timeMs, accuracy: 2, fromBowM: FROM_BOW_M } };
    }
    await vi.advanceTimersByTimeAsync(250);
  }
}

test("a boat that backs up to a quay hears the drop where her anchor must fall, and is watched once she is tied up", async () => {
  boat.backTo(SPOT, 90, 110, SPEED);
  await pass(1);
  tool.start();
  expect([panel.shown?.lead, tool.takesTaps, chart]).toMatchObject([
    "Tap two points on the quay",
    true,
    { imagery: "all", isHidden: true },
  ]);
  for (const at of QUAY) tool.tap(at);
  // A length given by hand ends the proposals from the depth, so the 40 in the sum below holds.
  panel.press.onChainM(40);
  await pass(6);
  expect(panel.shown).toMatchObject({
    lead: null,
    ready: { ready: true },
    call: { value: expect.stringMatching(/^Drop in/) },
  });
  await pass(90);
  expect(said.map(({ words }) => words)).toEqual(["three", "two", "one", "drop"]);
  const [three, , , drop] = said;
  if (!three || !drop) throw new Error("not called");
  expect(drop.at - three.at).toBe(3000);
  // The stern is to stay 2 m off the quay; the boat is 10 m long, and backs on while the anchor sinks.
  const { anchorDropRate, rollerHeight } = page.params;
  // The bow's distance as the word falls, less the way she makes while the anchor sinks: a sinking
  // time of 10 s would take off 0.8 × 10 = 8 m.
  const landedM = distanceM(drop.bow, SPOT) - (SPEED * (6 + rollerHeight)) / anchorDropRate;
  expect(Math.abs(landedM - (2 + 10 + 40))).toBeLessThan(2);

  panel.press.onTied();
  const { anchor, tied, radius } = page.watch.state;
  expect([page.flow.mode, tool.isOpen, chart]).toMatchObject(["anchored", false, { imagery: "land", isHidden: false }]);
  // The watched anchor is the bow's place at the word "drop", not the planned one; closeTo(0, 0)
  // allows less than half a metre.
  expect([anchor !== null, radius, tied && distanceM(tied.anchor, drop.bow)]).toEqual([true, 10, expect.closeTo(0, 0)]);
});

test("a boat that is nearer than the drop already is told to go ahead", async () => {
  // The anchor belongs 2 + 10 + 40 = 52 m off the quay, so an approach of 45 m begins inside that.
  boat.backTo(SPOT, 90, 45, SPEED);
  await pass(1);
  tool.start();
  for (const at of QUAY) tool.tap(at);
  panel.press.onChainM(40);
  await pass(10);
  expect([said, panel.shown?.call?.value]).toEqual([[], "Past the drop"]);
});

test("a phone call that begins on the way takes the voice, which is told until it is over", async () => {
  boat.backTo(SPOT, 90, 200, SPEED);
  await pass(1);
  tool.start();
  for (const at of QUAY) tool.tap(at);
  await pass(6);
  expect(panel.shown?.ready.ready).toBe(true);
  speech = { state: "blocked", why: "Speech waits for the call" };
  // Speech is asked about again after 5 s, so six seconds are enough for the change to show.
  await pass(6);
  expect(panel.shown?.ready).toMatchObject({ ready: false, text: expect.stringContaining(speech.why) });
  speech = { state: "ready", why: "" };
  await pass(6);
  expect(panel.shown?.ready.ready).toBe(true);
});

test("what is missing for the call is told, and nothing is called", async () => {
  boat.sail(90, SPEED);
  chartedM = null;
  await pass(1);
  tool.start();
  for (const at of QUAY) tool.tap(at);
  await pass(5);
  expect(panel.shown?.ready.text).toContain("the bow points at the quay");
  page.boatGps = { ok: false, error: "No position from Boat GPS" };
  await vi.advanceTimersByTimeAsync(1000);
  expect(panel.shown?.ready.text).toContain("check the position source");
  // Some 24 ticks have run by now. A null depth is held for 3 s, which keeps the requests down to
  // a few for a cell.
  expect([said, chart.probes <= 6]).toEqual([[], true]);
  panel.press.onTied();
  expect([page.flow.mode, panel.shown?.refusal]).toEqual(["chart", "No position from Boat GPS"]);
  panel.press.onCancel();
  expect([tool.isOpen, chart.imagery]).toEqual([false, "land"]);
});
