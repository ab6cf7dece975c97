// What depths are drawn with until the tide of their waters is there: as the page opens, and after a jump to others.
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TideRequest } from "../../../src/compute/computeMessages.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import { DEFAULT_PREFS } from "../../../src/settings/pagePrefs.ts";
import type { ChartWater } from "../../chart/map/chartStyle.ts";
import { ShownTime } from "../../model/shownTime.ts";
import { joinComputeWorker } from "./joinComputeWorker.ts";

/**
 * Runs joinComputeWorker on a fake clock with a stub chart and worker, and checks in which order
 * the chart was told to wait or given a water level. The stub tide's level is its rounded
 * longitude, so a number in the log names the waters whose tide was used, and 0 means drawn
 * without one. Tests steer it by how late the worker answers, by when the chart is ready, and by
 * moving the shared centre.
 */
const reading = { ms: 0 };

/** The water stands as high as the degrees of longitude. */
const tideAt = (lon: number) => {
  // Without constituents the level stays at z0 whatever the time: longitude 2.03 gives 2, and 7
  // gives 7.
  return { kind: "harmonic", cons: [], z0: Math.round(lon), datum: "LAT", origin: null, obtainedAt: null };
};

/** Reads tides alone. */
function madeWorker() {
  let tell: (answer: object) => void = () => {};
  return {
    post: ({ type, id, lon }: TideRequest) => {
      // The delay is taken when the request is posted, so a later change of reading.ms affects
      // only later requests. Other messages get no answer.
      if (type === "tide") setTimeout(() => tell({ type, id, model: tideAt(lon) }), reading.ms);
    },
    onMessage: (hear: typeof tell) => {
      tell = hear;
    },
    onRestart: () => {},
    onLost: () => {},
  };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("innerWidth", 1200);
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => {} });
  // A frame becomes a timer of 16 ms, so advancing the fake clock runs frame jobs too.
  vi.stubGlobal("requestAnimationFrame", (run: () => void) => setTimeout(run, 16));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A chart over waters, and what its depths were drawn with. */
function scene(ready: boolean) {
  const centre = { lng: 2, lat: 46 };
  const drawn: unknown[] = [];
  const moves = new Map<string, () => void>();
  const readyJobs: (() => void)[] = [];
  const map = {
    on: (name: string, hear: () => void) => moves.set(name, hear),
    ...{ isMoving: () => false, getZoom: () => 14, getCanvas: () => ({ clientWidth: 1200, clientHeight: 800 }) },
    // Hands out a copy, so a centre read earlier doesn't move along when a test shifts the chart.
    getCenter: () => ({ wrap: () => ({ ...centre }) }),
  };
  const chart = {
    ...{ map, ready, viewBbox: () => [centre.lng - 0.02, 45.99, centre.lng + 0.02, 46.01] },
    ...{ metresPerPx: () => 1.4, setLayerVisible: () => {} },
    onReady: (run: () => void) => (chart.ready ? run() : readyJobs.push(run)),
    settled: { addFirst: () => {} },
    awaitWater: () => drawn.push("wait"),
    setChartWater: ({ cd }: ChartWater) => drawn.push(cd.m),
  };
  joinComputeWorker({
    ...{ chart, boat: { place: null }, shownTime: new ShownTime(), status: { show: () => {} } },
    worker: madeWorker(),
    core: { watchState: null, onWatchState: () => {}, input: () => {} },
    settings: { params: DEFAULT_PARAMS, prefs: DEFAULT_PREFS, onChange: () => {} },
    ...{ isFollowing: () => false, openInstruments: () => {}, heard: () => {} },
  } as never);
  const becomeReady = () => {
    // Set before the jobs run, so that they find a chart that is ready.
    chart.ready = true;
    for (const job of readyJobs) job();
  };
  return { centre, drawn, moves, becomeReady };
}

/**
 * Drops only repeats that follow each other: wait, wait, 2, 2 becomes wait, 2, while a value that
 * returns later stays in the list.
 */
const changes = (drawn: readonly unknown[]) => drawn.filter((one, i) => one !== drawn[i - 1]);

// The chart is ready at 3000 ms. A tide at 3300 is within the half second of waiting; one at 3900
// is 900 ms late, so a 0 is drawn before the 2.
test.each([
  ["has been read while the chart was made ready", 2500, ["wait", 2]],
  ["comes soon after", 3300, ["wait", 2]],
  ["comes late: half a second after it is ready they are drawn without", 3900, ["wait", 0, 2]],
])("the first depths have a tide that %s", async (_, readMs, expected) => {
  reading.ms = readMs;
  const { drawn, becomeReady } = scene(false);
  await vi.advanceTimersByTimeAsync(3000);
  becomeReady();
  await vi.advanceTimersByTimeAsync(2000);
  // The joined code keeps an interval running, which has to end with the test.
  vi.clearAllTimers();
  expect(changes(drawn)).toEqual(expected);
});

test.each([
  ["was read meanwhile", null],
  ["was kept", JSON.stringify({ place: [2, 46], model: tideAt(2) })],
])(
  "where the chart is moved before it is ready, its depths wait for their own tide, though the first waters' %s",
  async (_, kept) => {
    // Has to be in place before scene, because the kept tide is looked up while joining.
    vi.stubGlobal("localStorage", { getItem: () => kept, setItem: () => {} });
    reading.ms = 300;
    const { centre, drawn, becomeReady } = scene(false);
    await vi.advanceTimersByTimeAsync(1000);
    // By now the tide for longitude 2 is known, so a 2 in the list would mean that the new waters
    // were drawn with the old tide.
    centre.lng = 7;
    becomeReady();
    await vi.advanceTimersByTimeAsync(2000);
    vi.clearAllTimers();
    expect(changes(drawn)).toEqual(["wait", 7]);
  },
);

test.each([
  ["wait for their tide", 7, 300, ["wait", 7]],
  ["wait half a second at most", 7, 900, ["wait", 0, 7]],
  ["are drawn at once where the known tide tells of them", 2.03, 300, [2]],
])("after a jump depths %s", async (_, lng, readMs, expected) => {
  reading.ms = 0;
  const { centre, drawn, moves } = scene(true);
  await vi.advanceTimersByTimeAsync(2000);
  expect(drawn.at(-1)).toBe(2);

  // Forgets what was drawn before the jump, so that only its own effects are compared.
  drawn.length = 0;
  reading.ms = readMs;
  centre.lng = lng;
  for (const name of ["move", "moveend"]) moves.get(name)?.();
  await vi.advanceTimersByTimeAsync(2000);
  vi.clearAllTimers();
  expect(changes(drawn)).toEqual(expected);
});
