/*
 * Steps a hazard watch by hand and checks the requests and log rows it hands out, its view and the
 * time at which it wants to be woken. The charted hazards go in through `window`, the fix and the
 * clock through `step`. The tests share module variables: each step moves the clock on and starts
 * with empty lists, so they hold the output of the last step alone. The fix and the anchor state
 * are changed by assigning them before a step.
 */
import { beforeEach, expect, it, onTestFinished } from "vitest";
import type { ChartedHazard } from "../../data/features/chartedHazards.ts";
import { offsetMetres } from "../../geo.ts";
import { CORE } from "../../i18n/coreTables.ts";
import { setLang } from "../../i18n/index.ts";
import type { HazardBasis } from "../depth/depthFeed.ts";
import type { CoreLogRow, CoreRequest } from "../request.ts";
import { HazardWatch } from "./hazardWatch.ts";

const HERE = { lat: 51.25, lon: 3.5 };
const rock = (id: string, east: number): ChartedHazard => ({
  id,
  ...offsetMetres(HERE, east, 0),
  kind: "rock",
  cat: "awash",
  src: "official",
});
/**
 * Both lie within reach of a boat that stays put, so they latch in the same step and one has to
 * wait for the other.
 */
const HAZARDS = [rock("near", 5), rock("far", -9)];
const BOAT = { draft: 1.8, alarmUkc: 0.5, groundAlarmSec: 5, tideNowM: null, tideDatum: null };

let watch: HazardWatch;
let requests: CoreRequest[];
let logs: CoreLogRow[];
let m: number;
let fix: HazardBasis["fix"];
let anchored: boolean;

const step = (afterMs: number) => {
  m += afterMs;
  requests = [];
  logs = [];
  const motion = { speedMps: null, headingDeg: null, anchored, underway: false };
  // The fix object serves as its own key, so a test that wants a new fix assigns a fresh object,
  // even at the same place.
  watch.step({ t: m, m }, { fix, fixKey: fix, motion, boat: BOAT }, { hullM: 12 }, requests, logs);
  return [requests.map(({ id }) => id), logs.map(({ action, reason, hazardId }) => `${action} ${reason} ${hazardId}`)];
};

beforeEach(() => {
  watch = new HazardWatch();
  m = 10_000;
  anchored = false;
  fix = { ...HERE, accuracy: 5 };
  watch.window({ hazards: HAZARDS, complete: true, enabled: true });
});

it("tells of one hazard now and of the next on a wake, and names the last one told", () => {
  expect(watch.view()).toEqual({ shown: null, told: null, unchecked: false });
  // Asked again with nothing changed in between, the view is null.
  expect(watch.view()).toBeNull();
  expect(step(0)).toEqual([["near"], ["latch inside near", "latch inside far", "notice inside near"]]);
  expect(requests).toMatchObject([{ kind: "notice", tone: "hazard", words: "Hazard.", m: 10_000, refuseMuted: true }]);
  expect(logs[0]).toMatchObject({ kind: "hazard-notice", hazardKind: "rock", cat: "awash", depthM: null });
  expect(watch.view()).toMatchObject({
    told: "near",
    shown: { label: "Rock awash", mode: "inside", relativeDeg: null },
  });
  // The first notice went out at 10,000 and the cool-down is 4,000. The two steps below add up to
  // exactly that.
  expect(watch.due({ t: m, m })).toBe(14_000);
  expect(step(1000)).toEqual([[], []]);
  expect(step(3000)).toEqual([["far"], ["notice inside far"]]);
  expect(watch.view()).toMatchObject({ told: "far" });
  expect(watch.due({ t: m, m })).toBeNull();
});

it("keeps what was told when the charts are read anew, and says what it cannot know", () => {
  step(0);
  step(4000);
  // The copy is a new list with the same ids, as after a fresh reading; neither hazard may be told
  // a second time.
  watch.window({ hazards: [...HAZARDS], complete: false, enabled: true });
  fix = { ...HERE, accuracy: 5 };
  expect(step(1000)).toEqual([[], []]);
  expect(watch.view()).toMatchObject({ unchecked: true, told: "far" });
});

it("starts afresh after the live fix was gone, and is silent without it", () => {
  step(0);
  fix = null;
  watch.window({ hazards: HAZARDS, complete: false, enabled: false });
  // The entries are evaluated from left to right, so `due` and `armed` are read after the step
  // without a fix.
  expect([step(5000), watch.due({ t: m, m }), watch.armed]).toEqual([[[], []], null, false]);
  expect(watch.view()).toEqual({ shown: null, told: null, unchecked: false });
  fix = { ...HERE, accuracy: 5 };
  watch.window({ hazards: HAZARDS, complete: true, enabled: true });
  // That `near` is told again shows that the earlier latch did not outlast the gap.
  expect(step(1000)[0]).toEqual(["near"]);
});

it("hides the banner at anchor", () => {
  step(0);
  step(4000);
  anchored = true;
  fix = { ...HERE, accuracy: 5 };
  step(1000);
  // Only the banner goes; the last hazard told is still named.
  expect(watch.view()).toMatchObject({ shown: null, told: "far" });
});

it("says in Norwegian first what lies ahead: the weather warning begins with the same word", () => {
  // The language outlives a test, so its reset is registered before the change and runs even when
  // an expectation fails.
  onTestFinished(() => setLang("en"));
  setLang("nb", CORE.nb);
  step(0);
  expect(requests).toMatchObject([{ words: "Skvalpeskjær. Fare.", lang: "nb" }]);
});
