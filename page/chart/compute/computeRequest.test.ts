/*
 * Runs ComputeRequests on a simulated clock, with a made-up chart and a real ViewTide, and judges
 * it by the requests posted and the tide's state. How long tideModelAt takes, or whether it fails,
 * steers each case: a tide at hand gives one request, a slow one can give two. No result is handed
 * back, so what is tested ends at the asking.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ComputeRequest } from "../../../src/compute/computeMessages.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import { tideRetryMs } from "../../model/tide/newTideLookup.ts";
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

const model = { kind: "harmonic", cons: [], z0: 2, datum: "LAT", origin: null, obtainedAt: null } as const;

/** Of a view that lies still, and what was asked for it. */
function scene(parts: object = {}, zoom = 14) {
  // Read afresh at every call by getCenter and viewBbox: a test moves the view by assigning
  // centre.lng.
  const centre = { lng: 2.01, lat: 46.005 };
  const map = {
    isMoving: vi.fn(() => false),
    getZoom: () => zoom,
    getCenter: () => ({ wrap: () => centre }),
    getCanvas: () => ({ clientWidth: 1200, clientHeight: 800 }),
  };
  const post = vi.fn<(asked: ComputeRequest) => void>();
  const tide = new ViewTide({ lon: centre.lng, lat: centre.lat });
  const viewBbox = () => [centre.lng - 0.01, 46, centre.lng + 0.01, 46.01];
  const requests = new ComputeRequests({
    port: { post },
    chart: { ready: true, map, viewBbox, metresPerPx: () => 1.4 },
    tide,
    preview: () => null,
    tideModelAt: async () => null,
    tideMs: (wallMs: number) => wallMs,
    tideRetryMs,
    params: () => DEFAULT_PARAMS,
    wantsHeat: () => true,
    isFollowing: () => true,
    isBoatAwaited: () => false,
    ...parts,
  } as never);
  return { centre, map, post, requests, tide };
}

it("asks for changed settings once a camera that follows the boat has come to rest", async () => {
  const { map, post, requests } = scene({}, 11);
  // The tide resolves before the zero timer that isAtHand races it against, so this can be awaited
  // without moving the clock.
  await requests.requestCompute();
  requests.viewMoved();
  await vi.runAllTimersAsync();
  expect(post).toHaveBeenCalledTimes(1);

  map.isMoving.mockReturnValue(true);
  // While the chart moves, this posts nothing but leaves the request owed. The view is still
  // covered by what was asked for, so without that debt the viewMoved below would ask for nothing
  // and the new settings would be lost.
  requests.schedule(0);
  await vi.runAllTimersAsync();
  map.isMoving.mockReturnValue(false);
  requests.viewMoved();
  await vi.runAllTimersAsync();
  expect(post).toHaveBeenCalledTimes(2);
});

it("reads the tide of a view that the chart is about to leave for the boat, and asks for no anchorages there", async () => {
  let isBoatAwaited = true;
  const tideModelAt = vi.fn(async () => null);
  const { post, requests, tide } = scene({ tideModelAt, isBoatAwaited: () => isBoatAwaited });
  // The first request reads the tide though the boat is awaited; the repeats, one a second, return
  // early. Hence one lookup and no post after 5 s, and a post within a second once the wait is
  // over.
  requests.schedule(0);
  await vi.advanceTimersByTimeAsync(5000);
  expect([tide.state.state, tideModelAt.mock.calls.length, post.mock.calls.length]).toEqual(["none", 1, 0]);
  isBoatAwaited = false;
  await vi.advanceTimersByTimeAsync(1000);
  expect(post).toHaveBeenCalledTimes(1);
});

it.each([14, 8])("goes on with the tide known near by while it is looked up again, at zoom %i", async (zoom) => {
  const tideModelAt = () => new Promise((resolve) => setTimeout(resolve, 500, model));
  const { centre, post, requests } = scene({ tideModelAt, isFollowing: () => false }, zoom);
  // Each lookup takes 500 ms. View 2.01 posts unknown, then known. View 2.011 posts the known tide
  // at once and nothing more, as the same model comes back. View 3 is out of its reach and starts
  // over with unknown.
  for (const lng of [2.01, 2.011, 3]) {
    centre.lng = lng;
    void requests.requestCompute();
    await vi.advanceTimersByTimeAsync(600);
  }
  const tides = post.mock.calls.map(([{ tide }]) => tide.state);
  // Once for the second view: the same tide was found.
  expect(tides).toEqual(["unknown", "known", "known", "unknown", "known"]);
});

it("waits for a tide that is being read, however often it is asked meanwhile, and reads another far off", async () => {
  const read: string[] = [];
  const tideModelAt = (lon: number, _lat: number, signal: AbortSignal) => {
    signal.addEventListener("abort", () => read.push(`not ${lon}`));
    read.push(`${lon}`);
    return new Promise((resolve) => setTimeout(resolve, 1000, model));
  };
  const { centre, requests, tide } = scene({ tideModelAt });
  // The read for 2.01 begins at 300 ms, stopping the one for 3, and ends at 1300 ms. The looks at
  // 600, 900 and 1200 ms share it; had each begun its own, none would be done when the loop ends
  // at 1500 ms.
  for (const lng of [3, 2.01, 2.011, 2.012, 2.013]) {
    centre.lng = lng;
    void requests.requestCompute();
    await vi.advanceTimersByTimeAsync(300);
  }
  expect([read, tide.state.state]).toEqual([["3", "not 3", "2.01"], "known"]);
});

it("looks at a view whose tide cannot be read lengthen the wait once: it is back soon after", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const endMs = Date.now() + 30_000;
  const tideModelAt = async () => {
    if (Date.now() < endMs) throw new Error("HTTP 503");
    return model;
  };
  const { requests, tide } = scene({ tideModelAt });
  // Looks at 0 to 12 s all fail, but those before the due time leave the wait as it is. The tide
  // can be read from 30 s on and the test ends at 36 s, so a try must fall due in between.
  for (let look = 0; look < 7; look += 1) {
    requests.schedule(0);
    await vi.advanceTimersByTimeAsync(2000);
  }
  expect(tide.state).toEqual({ state: "unknown", why: "failed" });
  await vi.advanceTimersByTimeAsync(22_000);
  expect(tide.state.state).toBe("known");
});

it("goes on with the tide known here when it cannot be read again", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // The second lookup fails within reach of the first place, so the known model stays; the third
  // fails far off, where that model says nothing.
  const tideModelAt = vi.fn().mockResolvedValueOnce(model).mockRejectedValue(new Error("HTTP 503"));
  const { centre, requests, tide } = scene({ tideModelAt });
  const states: string[] = [];
  for (const lng of [2.01, 2.011, 3]) {
    centre.lng = lng;
    await requests.requestCompute();
    states.push(tide.state.state);
  }
  expect(states).toEqual(["known", "known", "unknown"]);
});
