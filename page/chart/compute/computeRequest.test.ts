import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ComputeRequest } from "../../../src/compute/computeMessages.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import { ViewTide } from "../../model/tide/viewTide.ts";
import { ComputeRequests } from "./computeRequest.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("innerWidth", 1200);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("asks for changed settings once a camera that follows the boat has come to rest", async () => {
  const post = vi.fn();
  let isMoving = false;
  const map = {
    isMoving: () => isMoving,
    getZoom: () => 11,
    getCenter: () => ({ wrap: () => ({ lng: 2.01, lat: 46.005 }) }),
    getCanvas: () => ({ clientWidth: 1200, clientHeight: 800 }),
  };
  const parts = {
    port: { post },
    chart: { ready: true, map, viewBbox: () => [2, 46, 2.02, 46.01], metresPerPx: () => 1.4 },
    tide: new ViewTide(),
    preview: () => null,
    tideModelAt: async () => null,
    tideMs: (wallMs: number) => wallMs,
    params: () => ({ loa: null, maxRode: 75, dangerClearance: 20 }),
    wantsHeat: () => true,
    isFollowing: () => true,
    isBoatAwaited: () => false,
  };
  const requests = new ComputeRequests(parts as never);
  await requests.requestCompute();
  requests.viewMoved();
  await vi.runAllTimersAsync();
  expect(post).toHaveBeenCalledTimes(1);

  isMoving = true;
  requests.schedule(0);
  await vi.runAllTimersAsync();
  isMoving = false;
  requests.viewMoved();
  await vi.runAllTimersAsync();
  expect(post).toHaveBeenCalledTimes(2);
});

it("reads the tide of a view that the chart is about to leave for the boat, and asks for no anchorages there", async () => {
  const post = vi.fn();
  const tide = new ViewTide();
  let isBoatAwaited = true;
  const tideModelAt = vi.fn(async () => null);
  const map = {
    isMoving: () => false,
    getZoom: () => 14,
    getCenter: () => ({ wrap: () => ({ lng: 2.01, lat: 46.005 }) }),
    getCanvas: () => ({ clientWidth: 1200, clientHeight: 800 }),
  };
  const requests = new ComputeRequests({
    port: { post },
    chart: { ready: true, map, viewBbox: () => [2, 46, 2.02, 46.01], metresPerPx: () => 1.4 },
    tide,
    preview: () => null,
    tideModelAt,
    tideMs: (wallMs: number) => wallMs,
    params: () => DEFAULT_PARAMS,
    wantsHeat: () => true,
    isFollowing: () => true,
    isBoatAwaited: () => isBoatAwaited,
  } as never);
  requests.schedule(0);
  await vi.advanceTimersByTimeAsync(5000);
  expect([tide.state.state, tideModelAt.mock.calls.length, post.mock.calls.length]).toEqual(["none", 1, 0]);
  isBoatAwaited = false;
  await vi.advanceTimersByTimeAsync(1000);
  expect(post).toHaveBeenCalledTimes(1);
});

it.each([14, 8])("goes on with the tide known near by while it is looked up again, at zoom %i", async (zoom) => {
  const model = { kind: "harmonic", cons: [], z0: 2, datum: "LAT", label: "", obtainedAt: null };
  const centre = { lng: 2.01, lat: 46.005 };
  const map = {
    isMoving: () => false,
    getZoom: () => zoom,
    getCenter: () => ({ wrap: () => centre }),
    getCanvas: () => ({ clientWidth: 1200, clientHeight: 800 }),
  };
  const viewBbox = () => [centre.lng - 0.01, 46, centre.lng + 0.01, 46.01];
  const tides: string[] = [];
  const parts = {
    port: { post: ({ tide }: ComputeRequest) => tides.push(tide.state) },
    chart: { ready: true, map, viewBbox, metresPerPx: () => 1.4 },
    tide: new ViewTide(),
    preview: () => null,
    tideMs: (wallMs: number) => wallMs,
    tideModelAt: () => new Promise((resolve) => setTimeout(resolve, 500, model)),
    params: () => DEFAULT_PARAMS,
    wantsHeat: () => true,
    isFollowing: () => false,
    isBoatAwaited: () => false,
  };
  const requests = new ComputeRequests(parts as never);
  for (const lng of [2.01, 2.011, 3]) {
    centre.lng = lng;
    void requests.requestCompute();
    await vi.advanceTimersByTimeAsync(600);
  }
  expect(tides).toEqual(["unknown", "known", "known", "known", "unknown", "known"]);
});
