/*
 * Checks the page's side of the talk with the compute worker, and the cells it asks about, with no
 * worker running. Posted messages land in a list and nothing answers by itself: a test plays the
 * worker by calling kept or take with an id. Ids rise from 1 in each new sender or set of probes,
 * so the order of asking gives the numbers.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { emptyProbeResult } from "../../../src/compute/anchoring/depthProbe.ts";
import type { ComputeWorkerMessage } from "../../../src/compute/computeMessages.ts";
import { metresPerDegLat } from "../../../src/geo.ts";
import { BoatFixSender } from "./boatFixSender.ts";
import { computeGridFor, marginFor } from "./computeGrid.ts";
import { chartDepthProbe, DepthProbes } from "./depthProbes.ts";
import { WorkerPingWatch } from "./workerPingWatch.ts";

beforeEach(() => {
  vi.useFakeTimers();
  // A stalled fix reads document.visibilityState for its diary row; outside a browser the timer's
  // callback would throw without this global.
  vi.stubGlobal("document", { visibilityState: "visible" });
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function port() {
  const posted: ComputeWorkerMessage<MessagePort>[] = [];
  return { posted, post: (message: ComputeWorkerMessage<MessagePort>) => void posted.push(message) };
}

const PLACE = { lon: 2, lat: 46 };
const answerOf = (id: number, currentDepth: number) => ({
  ...emptyProbeResult({ id, ...PLACE }, "", "known", true),
  known: true,
  water: true,
  currentDepth,
});

describe("the boat's fixes", () => {
  const fixAt = (lon: number) => ({ lon, lat: 46, fp: { params: {}, tide: {}, tideStatus: "none" } as never });
  const sentTo = (worker: ReturnType<typeof port>) =>
    worker.posted.map((message) => ("lon" in message ? message.lon : null));

  it("go out one at a time, then the newest", () => {
    const worker = port();
    const sender = new BoatFixSender(worker);
    // Fix 1 goes out at once; 2, 3 and 4 overwrite one another in the single queued slot, so 4 is
    // what follows once id 1 is kept.
    for (const lon of [1, 2, 3, 4]) sender.sendBoatFix(fixAt(lon));
    expect(sentTo(worker)).toEqual([1]);
    sender.kept(7);
    expect(sentTo(worker)).toEqual([1]);
    sender.kept(1);
    expect(sentTo(worker)).toEqual([1, 4]);
    sender.kept(2);
    vi.advanceTimersByTime(60_000);
    expect(sentTo(worker)).toEqual([1, 4]);
  });

  it("go out again when the worker does not keep them, or was started anew", () => {
    const worker = port();
    const sender = new BoatFixSender(worker);
    sender.sendBoatFix(fixAt(1));
    // Exactly the stall time: the same fix goes out under id 2 and is under way again. Fix 2 must
    // therefore queue, and at the restart the queued fix wins over the lost one.
    vi.advanceTimersByTime(10_000);
    expect(sentTo(worker)).toEqual([1, 1]);
    sender.sendBoatFix(fixAt(2));
    sender.workerRestarted();
    expect(sentTo(worker)).toEqual([1, 1, 2]);
  });
});

describe("depth probes", () => {
  it.each([
    [3.2, 3.2],
    [0, null],
    [Number.NaN, null],
  ])("a depth of %s at a drop is %s", (depth, told) => {
    const probes = new DepthProbes(port());
    const heard = vi.fn();
    chartDepthProbe(probes, "drop", PLACE, null, heard);
    probes.take(answerOf(1, depth));
    // The first answer cleared the listener, so a second one with the same id goes unheard.
    probes.take(answerOf(1, 9));
    expect(heard.mock.calls).toEqual([[told]]);
  });

  it("a newer one takes the place of an earlier one for the same purpose", () => {
    const probes = new DepthProbes(port());
    const [early, late, other] = [vi.fn(), vi.fn(), vi.fn()];
    probes.ask("tap", PLACE, early, vi.fn());
    probes.ask("anchor", PLACE, other, vi.fn());
    probes.ask("tap", PLACE, late, vi.fn());
    // The second tap took id 3 and replaced the entry of id 1, so answer 1 finds no probe.
    for (const id of [1, 2, 3]) probes.take(answerOf(id, 4));
    expect([early, other, late].map((hear) => hear.mock.calls.length)).toEqual([0, 1, 1]);
  });

  it("are asked again when the worker was started anew, or what they lacked has come", () => {
    const probes = new DepthProbes(port());
    const [open, lacking, answered] = [vi.fn(), vi.fn(), vi.fn()];
    probes.ask("tap", PLACE, vi.fn(), open);
    probes.ask("hud", { ...PLACE, boat: "hud" }, vi.fn(), lacking);
    probes.ask("drop", PLACE, vi.fn(), answered);
    probes.take(emptyProbeResult({ id: 2, ...PLACE }, "", "known"));
    probes.take(answerOf(3, 4));
    // These callbacks count and ask nothing anew, so the probes keep their state: the hud probe
    // stays lacking and is called by the tiles, by its window and by the restart, three times in
    // all. The open one is called by the restart alone.
    probes.tilesReachable();
    expect([open, lacking, answered].map((again) => again.mock.calls.length)).toEqual([0, 1, 0]);
    probes.windowChanged("hud");
    probes.workerRestarted();
    expect([open, lacking, answered].map((again) => again.mock.calls.length)).toEqual([1, 3, 0]);
  });
});

describe("a worker's pings", () => {
  function watched() {
    const pings: number[] = [];
    const stuck = vi.fn();
    return { pings, stuck, watch: new WorkerPingWatch((seq) => pings.push(seq), stuck) };
  }

  it("tell of a worker that is silent, whatever it answered before", () => {
    const { pings, stuck, watch } = watched();
    watch.tick(0);
    watch.answered(1);
    for (const now of [5000, 10_000]) watch.tick(now);
    watch.answered(2);
    // Nothing is answered after id 2. Two more ticks may pass; the third in a row must report the
    // worker.
    for (const now of [15_000, 20_000]) watch.tick(now);
    expect(stuck).not.toHaveBeenCalled();
    watch.tick(25_000);
    expect(stuck).toHaveBeenCalledOnce();
    expect(pings).toEqual([1, 2, 3, 4, 5]);
  });

  it("do not count while the page slept", () => {
    const { stuck, watch } = watched();
    // Nineteen ticks without an answer, but 11 s apart instead of 5 s: gaps this long must not be
    // held against the worker.
    for (let now = 0; now < 200_000; now += 11_000) watch.tick(now);
    expect(stuck).not.toHaveBeenCalled();
  });
});

describe("the cells of a view", () => {
  const view = [2, 46, 2.02, 46.01] as const;
  const size = { windowPx: 1200, shorterPx: 800, metresPerPx: 1.4, marginM: 150 };

  it("reach as far beyond it as a boat at its edge may swing", () => {
    expect(marginFor({ loa: null, maxRode: 75, dangerClearance: 20 })).toBe(150);
    expect(marginFor({ loa: 30, maxRode: 250, dangerClearance: 50 })).toBe(330);
  });

  it("keep their size when the camera follows the boat", () => {
    const free = computeGridFor(view, { ...size, isFollowing: false });
    const wide = computeGridFor(view, { ...size, isFollowing: true });
    expect(free.width).toBe(512);
    expect(wide.cellSize / free.cellSize).toBeCloseTo(1, 2);
    // Each edge moves out by a quarter of the shorter side, 0.25 × 800 px × 1.4 m = 280 m, and the
    // cell count grows in proportion.
    expect((wide.bbox[3] - free.bbox[3]) * metresPerDegLat(46)).toBeCloseTo(0.25 * 800 * 1.4, 0);
  });

  it("are the same ones when the camera is set to the same view again", () => {
    for (const isFollowing of [false, true]) {
      const [west, south, east, north] = view;
      // Edges are rounded to 1e-9 degrees, so shifts of some 1e-13 vanish; unrounded, the boxes
      // would differ.
      const again = [west - 7e-13, south + 3e-13, east + 7e-13, north - 3e-13] as const;
      expect(computeGridFor(again, { ...size, isFollowing })).toEqual(computeGridFor(view, { ...size, isFollowing }));
    }
  });

  it("are never smaller than two metres", () => {
    const near = [2, 46, 2.001, 46.001] as const;
    // About 111 m of height plus 150 m on either side is some 411 m; over 512 cells that makes 0.8
    // m, which is raised to 2.
    expect(computeGridFor(near, { ...size, isFollowing: false }).cellSize).toBe(2);
  });
});
