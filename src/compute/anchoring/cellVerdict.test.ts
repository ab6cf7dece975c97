/*
 * Checks the verdict on a single place and the heat map that is painted from the same rules, with
 * one boat and one tide throughout. The table passes depths at high and low water straight to
 * anchorVerdict, while the later tests pass a depth below the datum and let the code add the tide.
 * The heat map test runs confidentRoomPixels over random water and expects it to agree with
 * confidentClass in each cell.
 */
import { describe, expect, test } from "vitest";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { DEFAULT_PARAMS } from "../../settings/boatParams.ts";
import { finish } from "../workSteps.ts";
import { anchoringGeometry, rodeNeeded } from "./anchoringGeometry.ts";
import { anchorVerdict, confidentClass, evaluateCell, keelWithinSigma } from "./cellVerdict.ts";
import { confidentRoomPixels, HEAT_DEEPEST_M } from "./confidentRoom.ts";

const BOAT = { ...DEFAULT_PARAMS, loa: 12, draft: 1.8, rollerHeight: 1, scope: 5, maxRode: 75, dangerClearance: 10 };
/**
 * With low at 0, the depth at low water equals the depth below the datum.
 */
const TIDE = { low: 0, high: 2, now: 1.2, rate: 0, z0: 1, datum: "LAT" };

// After the name come the depths at high and low water, whether the depth is known, the distance,
// the slope, changed settings and the code. The first two rows lie on either side of the swing
// radius of 51.73 m. A distance of 1e6 shows that the chain is judged before the room, and the dry
// row that land is told before shallow water.
test.each([
  ["room for the whole circle", 5, 3, true, 52, 0, {}, 5],
  ["a metre too little", 5, 3, true, 51, 0, {}, -4],
  ["too little chain, whatever the room", 5, 3, true, 1e6, 0, { maxRode: 25 }, -5],
  ["a slope that no chain holds on", 5, 3, true, 1e6, 0.21, { maxRode: 1e9 }, -5],
  ["just deep enough", 4.3, 2.3, true, 200, 0, {}, 5],
  ["just too shallow", 4.3, 2.29, true, 200, 0, {}, -3],
  ["dry at high water", 0, -2, true, 200, 0, {}, -2],
  ["no depth", 5, 3, false, 200, 0, {}, -1],
])("%s", (_, high, low, known, distM, slope, changed, code) => {
  expect(anchorVerdict(high, low, known, distM, slope, { ...BOAT, ...changed })).toBe(code);
});

test("the chain is paid out for high water, and the boat swings widest at low water", () => {
  // Five times the 5 m of water and the 1 m of roller height. At low water the height is only 4 m,
  // so the 30 m of chain reaches √(900 - 16) = 29.73 m; 12 m of boat and 10 m of clearance make
  // 51.73.
  expect(rodeNeeded(5, 0, BOAT)).toBe(30);
  const { rode, flatScope, effScope, swingRadius } = anchoringGeometry(5, 3, 0, BOAT);
  expect({ rode, flatScope, effScope: effScope.toFixed(6), swingRadius: swingRadius.toFixed(2) }).toEqual({
    rode: 30,
    flatScope: 5,
    effScope: "5.000000",
    swingRadius: "51.73",
  });
  // Downhill the chain pulls more upwards, so more of it is needed for the same hold.
  expect(rodeNeeded(5, 0.1, BOAT)).toBeGreaterThan(59);
  expect(anchoringGeometry(5, 3, 0.1, BOAT).effScope).toBeCloseTo(5);
});

test("an evaluation tells what a refused cell lacks", () => {
  const shallow = evaluateCell(1.5, TIDE, true, 300, 0, BOAT);
  expect(shallow).toMatchObject({
    feasible: false,
    water: true,
    reason: "Dries or too shallow at low water",
    currentDepth: 2.7,
    highDepth: 3.5,
    lowDepth: 1.5,
  });
  // The boat needs 1.8 m of draft and 0.5 m of margin, 2.3 m in all, and has 1.5 m.
  expect(shallow.shortfall).toBeCloseTo(0.8);
  expect(shallow.underKeel).toBeCloseTo(-0.3);
  expect(evaluateCell(3, TIDE, true, 300, 0, BOAT)).toMatchObject({ feasible: true, reason: "Room to swing clear" });
  // The depth is NaN, yet lowDepth must be 0, since unknown places report zeros there.
  expect(evaluateCell(Number.NaN, TIDE, false, 300, 0, BOAT)).toMatchObject({
    water: false,
    reason: "No depth data here",
    swingRadius: 0,
    lowDepth: 0,
  });
});

describe("a certain verdict", () => {
  const classOf = (depth: number, distM: number, sigma: number | undefined, deepest?: number) =>
    confidentClass(depth, true, TIDE.low, TIDE.high, distM, 0, BOAT, sigma, deepest);

  test("holds for the depth less and more its error", () => {
    expect(classOf(6, 300, 0.5)).toBe(1);
    // From 2 m to 3 m the verdict changes at 2.3 m, so neither side is certain. The 1 m below is
    // too shallow at both 0.5 m and 1.5 m, which makes the refusal certain.
    expect(classOf(2.5, 300, 0.5)).toBeNull();
    expect(classOf(1, 300, 0.5)).toBe(-3);
    expect(classOf(6, 300, undefined)).toBeNull();
    expect(classOf(6, 300, Number.NaN)).toBeNull();
  });

  test("is given in deep water too, where no limit is set", () => {
    expect(classOf(60, 300, 0.5)).toBe(-5);
    expect(classOf(60, 300, 0.5, HEAT_DEEPEST_M)).toBeNull();
  });

  test("colours exactly its cells of the heat map", () => {
    // The fixed seed gives the same water on each run.
    const random = new SeededRandom(3).next;
    const [width, height] = [200, 200];
    const each = (value: () => number) => Float32Array.from({ length: width * height }, value);
    // Depths run from -1 m to 17 m, so some pass the heat map's limit of 15 m.
    const depthCD = each(() => (random() < 0.05 ? Number.NaN : random() * 18 - 1));
    const known = Uint8Array.from(depthCD, (depth) => (Number.isNaN(depth) || random() < 0.05 ? 0 : 1));
    const sigma = each(() => (random() < 0.05 ? Number.NaN : random() * 2));
    const record = { distM: each(() => random() * 250), slope: each(() => (random() < 0.5 ? 0 : random() * 0.15)) };
    const grid = { bbox: [0, 0, 1, 1], width, height, cellSize: 4 } as const;
    const pixels = finish(confidentRoomPixels(grid, { depthCD, known, tide: TIDE }, record, BOAT, sigma));
    // The pixels count the grid's edge as an obstacle but confidentClass knows no grid, so the
    // test has to limit the distance itself.
    const edgeM = (at: number) => {
      const [col, row] = [at % width, Math.floor(at / width)];
      return 4 * Math.min(col, row, width - 1 - col, height - 1 - row);
    };
    // The fourth byte of a pixel is its alpha, 255 where a colour was written and 0 elsewhere.
    const painted = [...known.keys()].filter((at) => pixels[4 * at + 3] === 255);
    const certain = [...known.keys()].filter(
      (at) =>
        confidentClass(
          depthCD[at] ?? Number.NaN,
          known[at] === 1,
          TIDE.low,
          TIDE.high,
          Math.min(record.distM[at] ?? 0, edgeM(at)),
          record.slope[at] ?? 0,
          BOAT,
          sigma[at],
          HEAT_DEEPEST_M,
        ) === 1,
    );
    // Without this, two empty lists would pass as equal.
    expect(certain.length).toBeGreaterThan(1000);
    // The pixels test the least depth against the draft and give only the greatest a full verdict.
    // Equal lists show that this shortcut finds the same cells as judging both.
    expect(painted).toEqual(certain);
    expect(
      finish(confidentRoomPixels(grid, { depthCD, known, tide: TIDE }, record, BOAT, null)).every((c) => c === 0),
    ).toBe(true);
  });
});

test("a keel that floats, but may not within the depth's error, is told only where the error is large", () => {
  expect(keelWithinSigma(2, 0.6, 1.8)).toBe(true);
  // The limit of 0.5 m is itself not a large error. Below, 1.7 m does not float the keel to begin
  // with, and 3 m less 0.6 m still does.
  expect(keelWithinSigma(2, 0.5, 1.8)).toBe(false);
  expect(keelWithinSigma(1.7, 0.6, 1.8)).toBe(false);
  expect(keelWithinSigma(3, 0.6, 1.8)).toBe(false);
});
