// The first depths that a page asks for.
import { expect, test, vi } from "vitest";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import { DEFAULT_PREFS } from "../../../src/settings/pagePrefs.ts";
import { ShownTime } from "../../model/shownTime.ts";
import { joinComputeWorker } from "../surroundings/joinComputeWorker.ts";
import { joinChartLook } from "./joinChartLook.ts";

// Both joins get a chart whose `onReady` never calls back, so `told` holds only what they hand
// over at once, while joining.
test("a chart that is not ready yet knows its look and water: the first depths are painted once, as the user set them", () => {
  // Timers that joining may start do not fire while the clock is fake. The real clock is back
  // before the result is compared.
  vi.useFakeTimers();
  const heard = { onChange: () => {}, onMessage: () => {}, onWatchState: () => {} };
  const worker = { ...heard, onLost: () => {}, onRestart: () => {} };
  const told: Record<string, unknown> = {};
  const map = { on: () => {}, getCenter: () => ({ wrap: () => ({ lng: 0, lat: 0 }) }) };
  const chart = {
    ...{ map, onReady: () => {}, setLook: () => {}, setBasemap: () => {} },
    ...{ imageryFails: new Set(), settled: { addFirst: () => {} } },
    // This and `awaitWater` write into one object under different keys: a `landShade` of 70
    // arrives as `shade` and a `shallowDepth` of 3 as `shallowM`.
    setLandShade: (shade: number) => Object.assign(told, { shade }),
    awaitWater: ({ shallowM }: { readonly shallowM: number }) => Object.assign(told, { shallowM }),
  };
  const settings = { ...heard, params: DEFAULT_PARAMS, prefs: { ...DEFAULT_PREFS, landShade: 70, shallowDepth: 3 } };
  const parts = { chart, settings, theme: heard, core: heard, worker, shownTime: new ShownTime() };
  // The cast lets a partial object through the type check, so a member that a join newly reads is
  // missed only at run time.
  joinChartLook(parts as never);
  joinComputeWorker(parts as never);
  vi.useRealTimers();
  expect(told).toEqual({ shade: 70, shallowM: 3 });
});
