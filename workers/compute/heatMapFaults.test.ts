// Heat maps of the sample waters while their data fails, is late, or changes.
import { setMaxListeners } from "node:events";
import { expect, test, vi } from "vitest";
import type { ComputeRequest, ComputeWorkerAnswer } from "../../src/compute/computeMessages.ts";
import { type LatLon, metresPerDegLat, metresPerDegLon } from "../../src/geo.ts";
import { DEFAULT_PARAMS } from "../../src/settings/boatParams.ts";
import { AREA_BOUNDS, CHART_DATUM, DATUM_M, OBJECTS } from "../../standin/data/area.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import { openChartData } from "../chartData/chartData.ts";
import { chartHazardReader } from "../hazards/chartHazards.ts";
import { ComputeService } from "./computeService.ts";

// Each read of a map listens to its signal.
setMaxListeners(0);

const TIDE = { state: "known", low: 0.4, high: 3.9, now: 2, rate: 0.2, z0: DATUM_M, datum: CHART_DATUM } as const;
/**
 * 150 cells of 20 m make a map 3000 m wide, which reaches 1500 m from its centre.
 */
const SIDE = 150;
const CELL_M = 20;
/**
 * A check is tried again every 200 ms for up to 30 s, well inside the 60 s that each test may
 * take.
 */
const PATIENCE = { timeout: 30_000, interval: 200 };

/**
 * All tests share these waters, so their order matters: a fault or release set on the service
 * stays until a later line changes it.
 */
const waters = new SampleWaters();

/**
 * Each call joins a new device and builds a service of its own, whose answers gather in `heard` in
 * the order they come. The encoder hands back the raw pixel bytes, so the heat image can be looked
 * at without decoding a PNG.
 */
async function madeWorker() {
  const device = waters.device();
  const { host } = await device.startHost();
  const data = openChartData({ blocks: device.join() });
  const heard: ComputeWorkerAnswer[] = [];
  const encode = async (pixels: Uint8ClampedArray<ArrayBuffer>) => new Uint8Array(pixels.buffer);
  const service = new ComputeService(data, chartHazardReader(data.blocks), (answer) => heard.push(answer), encode);
  let id = 0;
  /** All answers to one request for the waters about a place. */
  const compute = async ({ lon, lat }: LatLon) => {
    id += 1;
    const half = (SIDE * CELL_M) / 2;
    // A degree of longitude shrinks towards the poles, so each side is converted with its own
    // factor at this latitude.
    const [dLon, dLat] = [half / metresPerDegLon(lat), half / metresPerDegLat(lat)];
    const bbox = [lon - dLon, lat - dLat, lon + dLon, lat + dLat] as const;
    const grid = { bbox, width: SIDE, height: SIDE, cellSize: CELL_M };
    const request: ComputeRequest = { type: "compute", id, grid, params: DEFAULT_PARAMS, ...WANTED };
    await service.take(request);
    // The id is read after the wait, so it is that of the newest request. Calls whose results
    // matter must not overlap.
    const of = <Type extends "chart-result" | "heat-result" | "error">(type: Type) =>
      heard.find(
        (answer): answer is Extract<ComputeWorkerAnswer, { type: Type }> => answer.type === type && answer.id === id,
      );
    return { result: of("chart-result"), heat: of("heat-result"), error: of("error") };
  };
  /** As the page asks until the map is there and lacks nothing. */
  const whole = (place: LatLon) =>
    vi.waitFor(async () => {
      // A failed expectation throws, which makes waitFor ask again under a new id. Once the stats
      // are empty the result is final: true if the image has any byte above zero.
      const { result, heat } = await compute(place);
      expect(result?.stats).toEqual({});
      return heat?.heatImage.some((byte) => byte > 0);
    }, PATIENCE);
  const depthAt = async ({ lon, lat }: LatLon) => {
    // Requests for maps count from 1, so id 0 is never one of theirs. The newest probe answer is
    // taken, as earlier ones stay in `heard`.
    await service.take({ type: "probe", id: 0, lon, lat });
    const answer = heard.findLast((message) => message.type === "probeResult");
    return answer?.type === "probeResult" ? answer.depth : undefined;
  };
  return { host, heard, compute, whole, depthAt };
}

/**
 * Declared below madeWorker, but read only when compute runs, by which time the module has been
 * evaluated.
 */
const WANTED = { includeHazards: true, includeHeat: true, tide: TIDE } as const;

test.each(["unavailable", "damaged", "missing"] as const)(
  "depths that are %s are told of, and the map comes once they can be read",
  async (fault) => {
    const { compute, whole } = await madeWorker();
    // The survey's own blocks; those of the world are there.
    Object.assign(waters.service, { fault, faulty: /\/b\/water\/(?!0)/ });
    // One request while the fault holds must end in an error and no heat map; asking again after
    // the fault is lifted must then succeed.
    const { heat, error } = await compute(OBJECTS.westBay);
    expect([heat, error?.message]).toEqual([undefined, expect.stringMatching(/^Some depth data failed to load/)]);
    waters.service.fault = undefined;
    expect(await whole(OBJECTS.westBay)).toBe(true);
  },
  60_000,
);

test("a release that comes while its tiles are late gives the map its own depths", async () => {
  const { host, whole, compute, depthAt } = await madeWorker();
  const ground = OBJECTS.middleGround;
  // The old depths must be loaded and answering before the release changes, else the test would
  // not show that they are replaced.
  await whole(ground);
  expect(await depthAt(ground)).toBeCloseTo(4.5, 1);
  Object.assign(waters.service, { release: "resurveyed", fault: "slow", slowMs: 300 });
  // Not awaited yet: the request for a place slightly further east should still be waiting for its
  // slowed tiles when the host reads the new release.
  const asked = compute({ ...ground, lon: ground.lon + 0.01 });
  await host.read();
  await asked;
  await vi.waitFor(async () => {
    await whole(ground);
    // The same place is now one metre shallower. With one digit, toBeCloseTo accepts less than
    // 0.05 m of difference, so the old 4.5 cannot pass.
    expect(await depthAt(ground)).toBeCloseTo(3.5, 1);
  }, PATIENCE);
}, 60_000);

test("where no hazards are published, none are said to be on their way", async () => {
  const { compute, heard } = await madeWorker();
  // The third bound serves as a longitude: the map is centred on the eastern edge, at the latitude
  // of the west bay.
  const [, , east] = AREA_BOUNDS;
  await vi.waitFor(async () => {
    const { result, heat } = await compute({ ...OBJECTS.westBay, lon: east });
    expect([result?.stats, heat]).toEqual([
      {
        hazardWarning: "⚠ no charted-hazard data published for this area — no anchoring verdicts here.",
        note: "Charted hazards incomplete",
      },
      undefined,
    ]);
  }, PATIENCE);
  // Only the newest word on the hazards counts; earlier ones may have differed.
  expect(heard.findLast(({ type }) => type === "view-hazards")).toEqual({ type: "view-hazards", owed: false });
}, 60_000);
