/*
 * Times the steps of building a coast, most of them next to a plainer way of doing similar work.
 * Smoothing and patch finding each run against a direct version written out here, on one made-up
 * coast that all share. The last group sets a panned chart, where earlier squares can be used
 * again, against working out the distances for the whole raster.
 */
import { bench, describe } from "vitest";
import type { BlockClient } from "../../storage/blocks/blockClient.ts";
import { coastClassTiles } from "./coastTileMemo.ts";
import { openLand } from "./depthBuildPorts.ts";
import { distancesToLand, eachFreeWater, smoothed } from "./freeWaterField.ts";
import { landPatches } from "./landPatches.ts";
import { LAND_CLASS, WATER_CLASS } from "./landRaster.ts";

/** A large screen with some surroundings, a third of it land, with islands. */
const [W, H] = [2200, 1400];
const coast = new Uint8Array(W * H).map((_, at) => {
  const [i, j] = [at % W, Math.floor(at / W)];
  return Math.sin(i / 60) + Math.sin(j / 45) + Math.sin((i + j) / 13) / 2 > 0.3 ? LAND_CLASS : WATER_CLASS;
});

describe("smoothing a coast", () => {
  bench("along the rows, then down the columns", () => {
    smoothed(coast, W, H);
  });
  bench("forty-nine texels for each", () => {
    const weights = [1, 3, 6, 7, 6, 3, 1];
    const out = coast.slice();
    for (let j = 3; j < H - 3; j += 1) {
      for (let i = 3; i < W - 3; i += 1) {
        let land = 0;
        for (let y = 0; y < 7; y += 1) {
          for (let x = 0; x < 7; x += 1) {
            if (coast[(j + y - 3) * W + i + x - 3] === LAND_CLASS) {
              land += (weights[y] as number) * (weights[x] as number);
            }
          }
        }
        // The weights add up to 27, so a full window weighs 27 × 27 = 729. That is odd, and no
        // texel can be tied.
        out[j * W + i] = 2 * land > 729 ? LAND_CLASS : WATER_CLASS;
      }
    }
  });
});

describe("patches of land", () => {
  bench("joined runs", () => {
    landPatches(coast, W, H);
  });
  bench("a flood from each", () => {
    const seen = new Uint8Array(W * H);
    const queue = new Int32Array(W * H);
    for (let start = 0; start < coast.length; start += 1) {
      if (coast[start] !== LAND_CLASS || seen[start] === 1) continue;
      let end = 1;
      queue[0] = start;
      // Marked when queued, not when visited, so no texel is queued twice and the queue cannot
      // outgrow the raster.
      seen[start] = 1;
      for (let from = 0; from < end; from += 1) {
        const at = queue[from] as number;
        const i = at % W;
        // Left and right need a guard, or they would run on into the next row. Above and below may
        // leave the array, where the undefined they read is not land.
        for (const next of [i > 0 ? at - 1 : -1, i < W - 1 ? at + 1 : -1, at - W, at + W]) {
          if (coast[next] !== LAND_CLASS || seen[next] === 1) continue;
          seen[next] = 1;
          queue[end] = next;
          end += 1;
        }
      }
    }
  });
});

describe("free water of a chart after a pan", () => {
  const unheard = { add: () => () => undefined };
  const land = openLand({ adopted: unheard, known: [] } as unknown as BlockClient);
  const box = { zs: 13, x0: 873_000, y0: 737_000, w: W, h: H };
  let panned = 0;
  // Run once before the timing, so that the first pan already finds its squares worked out.
  coastClassTiles(land, 13, box);
  eachFreeWater(land, 13, box, undefined, 1, true, () => undefined);
  bench("what was worked out before is kept", () => {
    // Each round moves on by 20 texels, so new columns keep coming into sight.
    panned += 20;
    eachFreeWater(land, 13, { ...box, x0: box.x0 + panned }, undefined, 1, true, () => undefined);
  });
  bench("all anew", () => {
    distancesToLand(coast, W, H, 1, true);
  });
});
