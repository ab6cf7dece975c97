// Looking ahead changes pictures and words alone: what the core is told, what is judged at the boat, and the depth that an
// anchor is dropped in stay the same.
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ComputeWorkerMessage } from "../../../src/compute/computeMessages.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import { DEFAULT_PREFS } from "../../../src/settings/pagePrefs.ts";
import type { TideModel, TideState } from "../../../src/tide/tideModel.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { chartDepthProbe } from "../../chart/compute/depthProbes.ts";
import { ShownTime } from "../../model/shownTime.ts";
import { joinComputeWorker } from "./joinComputeWorker.ts";

/**
 * Noon UTC on 1 June 2026, as months count from zero. Both nights begin at this moment, so the
 * times inside their judged messages can be compared exactly.
 */
const START = Date.UTC(2026, 5, 1, 12);
const HOUR_MS = 3_600_000;

/**
 * The models differ in the height of their one constituent alone, so a depth worked out with the
 * wrong one comes out as another number.
 */
const modelOf = (H: number): TideModel => ({
  ...{ kind: "harmonic", z0: 2, datum: "LAT", origin: null, obtainedAt: null },
  cons: [{ name: "M2", H, g: 0, nodal: "year" }],
});
/**
 * Deliberately unlike the 1.2 that the made worker answers with: a looked-ahead tide that leaked
 * into a judged depth would change it.
 */
const OF_PLACE = modelOf(1.8);

beforeEach(() => {
  vi.useFakeTimers({ now: START });
  vi.stubGlobal("innerWidth", 1200);
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => {} });
  vi.stubGlobal("document", { visibilityState: "visible" });
  // Frames run on the faked timers, so advancing the clock also runs whatever waits for a frame.
  vi.stubGlobal("requestAnimationFrame", (run: () => void) => setTimeout(run, 16));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Answers like the worker: with the tide that comes with a question, or that of the view. */
function madeWorker(judged: unknown[]) {
  // Replaced by `onMessage`. The delayed answers look it up when they fire, not when they are
  // posted.
  let hear: (answer: unknown) => void = () => {};
  let view: TideState = { state: "none" };
  const levelOf = (tide: TideState) => (tide.state === "known" ? tide.now : 0);
  return {
    post: (message: ComputeWorkerMessage<MessagePort>) => {
      // The tide of the last "compute" message stands for the view, and answers each later probe
      // that brings none of its own.
      if (message.type === "compute") view = message.tide;
      if (message.type === "boat-fix") {
        judged.push(message);
        setTimeout(() => hear({ type: "boat-fix-kept", id: message.id }), 5);
      }
      if (message.type === "tide") setTimeout(() => hear({ type: "tide", id: message.id, model: modelOf(1.2) }));
      if (message.type !== "probe") return;
      // A known tide of 1.5 gives 11.5 and an unknown one gives 10, so the depth betrays which
      // tide a probe was answered with.
      const currentDepth = 10 + levelOf(message.tide ?? view);
      const answer = { ...message, type: "probeResult", inGrid: true, known: true, water: true, currentDepth };
      setTimeout(() => hear(answer), 5);
    },
    onMessage: (heard: typeof hear) => {
      hear = heard;
    },
    onRestart: () => {},
    onLost: () => {},
  };
}

async function night(seed: number, looksAhead: boolean) {
  const judged: unknown[] = [];
  const shown: unknown[] = [];
  // Looking ahead draws from a generator of its own. If it drew from `random`, the boat's steps
  // would shift and the two nights could not be compared.
  const [random, ahead] = [new SeededRandom(seed), new SeededRandom(seed + 1000)];
  const core = {
    watchState: null,
    onWatchState: () => {},
    // Cloned at once, so that a later change to the same object cannot rewrite what was judged.
    input: (input: unknown) => judged.push(structuredClone(input)),
    command: (command: unknown) => judged.push(structuredClone(command)),
  };
  // Shared and changed by the steps below; `getCenter` and `viewBbox` read it anew at each call.
  const centre = { lng: -30, lat: 46.8 };
  const map = {
    on: () => {},
    isMoving: () => false,
    getZoom: () => 14,
    getCenter: () => ({ wrap: () => centre }),
    getCanvas: () => ({ clientWidth: 1200, clientHeight: 800 }),
  };
  const chart = {
    ...{ map, ready: true, viewBbox: () => [centre.lng - 0.01, 46.79, centre.lng + 0.01, 46.81] },
    ...{ onReady: (run: () => void) => run(), metresPerPx: () => 1.4, setLayerVisible: () => {} },
    settled: { addFirst: () => {} },
    awaitWater: () => {},
    setChartWater: (water: { readonly shiftM: number }) => shown.push(water.shiftM),
  };
  const shownTime = new ShownTime();
  const boat = { place: { lat: 46.8, lon: -30 } };
  const compute = joinComputeWorker({
    ...{ worker: madeWorker(judged), core, chart, boat, shownTime },
    settings: { params: DEFAULT_PARAMS, prefs: DEFAULT_PREFS, onChange: () => {} },
    status: { show: () => {} },
    ...{ isFollowing: () => false, openInstruments: () => {}, heard: () => {} },
  } as never);
  for (let step = 0; step < 60; step += 1) {
    if (looksAhead) {
      // From 3 hours back to 48 hours ahead: a draw of 0.5 gives 0.5 * 51 - 3 = 22.5 hours ahead.
      const at = Date.now() + (ahead.next() * 51 - 3) * HOUR_MS;
      shownTime.show(ahead.next() < 0.2 ? null : { at, tide: ahead.next() < 0.5 ? OF_PLACE : null });
    }
    // Below 0.4 the boat gets a position, below 0.7 an anchor's depth is asked for, and otherwise
    // the chart moves and computes again.
    const what = random.next();
    if (what < 0.4) {
      boat.place = { lat: 46.8 + random.next() * 0.001, lon: -30 };
      const now = Date.now();
      compute.ownFix.probeOwnFix({ ...boat.place, time: now, accuracy: 5, receivedAt: now });
    } else if (what < 0.7) {
      chartDepthProbe(compute.probes, "drop", boat.place, null, (depthM) => judged.push(depthM));
    } else {
      centre.lng = -30 + random.next();
      compute.requests.schedule(0);
    }
    // At least a second passes, while the made worker answers within 5 ms, so its answer to a
    // step's question arrives before the next step.
    await vi.advanceTimersByTimeAsync(1000 + random.next() * 600_000);
  }
  // Both nights run on one faked clock; a timer left over from the first would still fire during
  // the second.
  vi.clearAllTimers();
  return { judged, shown };
}

it.each([1, 2, 3])("changes nothing that is judged, seed %i", async (seed) => {
  const present = await night(seed, false);
  // The first night moved the clock on. Without this, the second one's positions would carry other
  // times and differ for that reason alone.
  vi.setSystemTime(START);
  const ahead = await night(seed, true);
  // Two empty lists would be equal too, so the comparison counts only when enough was judged.
  expect(present.judged.length).toBeGreaterThan(20);
  expect(ahead.judged).toEqual(present.judged);
  // The looking ahead must have shown something different, or the equality above would prove
  // nothing.
  expect(ahead.shown).not.toEqual(present.shown);
});
