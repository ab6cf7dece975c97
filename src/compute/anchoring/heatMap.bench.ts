// The heat map's passes over a view of 512 x 512 cells, against the obvious way to find distances.
import { bench, describe } from "vitest";
import { DEFAULT_PARAMS } from "../../settings/boatParams.ts";
import { squaredDistance } from "../squaredDistance.ts";
import { finish } from "../workSteps.ts";
import { confidentRoomPixels } from "./confidentRoom.ts";
import { heatGridSteps } from "./heatGrid.ts";

const SIDE = 512;
const grid = { bbox: [-30.02, 46.82, -29.99, 46.84], width: SIDE, height: SIDE, cellSize: 4 } as const;
// Gentle ground between 2 m above and 14 m below the datum.
const elev = Float32Array.from({ length: SIDE * SIDE }, (_, at) => {
  const [x, y] = [(at % SIDE) / SIDE, Math.floor(at / SIDE) / SIDE];
  return -6 - 8 * Math.sin(7 * x) * Math.cos(5 * y);
});
const sigma = new Float32Array(SIDE * SIDE).fill(0.3);
const tide = { low: 0.4, high: 3, now: 1, rate: 0, z0: 1.7, datum: "LAT" };
const inputs = { key: "", grid, elev, params: DEFAULT_PARAMS, tide, hazards: [], noAnchor: [], structures: [] };
/**
 * Built once outside the timed functions, so that the verdicts are measured without the work that
 * leads up to them.
 */
const heat = finish(heatGridSteps(inputs));
const record = heat.dist();
/**
 * A mask of its own for the two distance passes: 1 where less than 2.3 m remain at low water, that
 * is, less than 1.9 m below the datum.
 */
const obstacles = Uint8Array.from(heat.depthCD, (depth) => (depth + tide.low < 2.3 ? 1 : 0));

/** Column by column and row by row, each copied out and back. */
function copiedLines(cells: Uint8Array): Float64Array {
  const output = Float64Array.from(cells, (cell) => (cell === 1 ? 0 : 1e20));
  const line = new Float64Array(SIDE);
  const positions = new Int32Array(SIDE);
  const boundaries = new Float64Array(SIDE + 1);
  // Columns first, then rows over their results, which adds the two squared offsets.
  for (const [step, across] of [
    [SIDE, 1],
    [1, SIDE],
  ] as const) {
    for (let i = 0; i < SIDE; i += 1) {
      for (let q = 0; q < SIDE; q += 1) line[q] = output[i * across + q * step] as number;
      let k = 0;
      positions[0] = 0;
      boundaries[0] = -1e20;
      boundaries[1] = 1e20;
      for (let q = 1; q < SIDE; q += 1) {
        // Where the parabolas standing on p and q cross. With both at height 0, p = 0 and q = 4
        // meet at 16 / 8 = 2.
        const meet = (p: number) => ((line[q] as number) + q * q - (line[p] as number) - p * p) / (2 * (q - p));
        let s = meet(positions[k] as number);
        // A parabola overtaken before its own stretch begins is nowhere lowest and is dropped. The
        // first one stays: heights differ by 1e20 at most, so a crossing lies no lower than about
        // -5e19, above the -1e20 at its start.
        while (s <= (boundaries[k] as number)) {
          k -= 1;
          s = meet(positions[k] as number);
        }
        k += 1;
        positions[k] = q;
        boundaries[k] = s;
        boundaries[k + 1] = 1e20;
      }
      k = 0;
      for (let q = 0; q < SIDE; q += 1) {
        // As q only grows, k never has to go back, and the closing boundary of 1e20 stops it at
        // the last parabola.
        while ((boundaries[k + 1] as number) < q) k += 1;
        const p = positions[k] as number;
        output[i * across + q * step] = (q - p) ** 2 + (line[p] as number);
      }
    }
  }
  return output;
}

describe("heat map of 512 x 512 cells", () => {
  bench("distance to obstacles", () => void squaredDistance(obstacles, SIDE, SIDE, 1, 1e20));
  bench("the same by copied columns", () => void copiedLines(obstacles));
  bench("depths and obstacles", () => void finish(heatGridSteps(inputs)));
  // The grid is built anew in each run because dist() keeps its record, so this time includes that
  // of the depths and obstacles.
  bench("distances and slopes", () => void finish(heatGridSteps(inputs)).dist());
  bench("verdicts", () => void finish(confidentRoomPixels(grid, heat, record, DEFAULT_PARAMS, sigma)));
});
