import { afterEach, beforeEach, expect, it, vi } from "vitest";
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
    // Farther out than any tide counts.
    getZoom: () => 11,
    getCanvas: () => ({ clientWidth: 1200, clientHeight: 800 }),
  };
  const parts = {
    port: { post },
    chart: { ready: true, map, viewBbox: () => [2, 46, 2.02, 46.01], metresPerPx: () => 1.4 },
    tide: { applyTideState: vi.fn(), state: { state: "none" } },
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
