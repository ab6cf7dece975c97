// The heat map's pixels: a colour for every cell where the boat can lie for certain, nothing for all others.

import type { MapGrid } from "../../geo.ts";
import { hullLoaM, keelDraftM } from "../../settings/boatParams.ts";
import type { Steps } from "../workSteps.ts";
import type { AnchoringParams } from "./anchoringGeometry.ts";
import { anchorVerdict } from "./cellVerdict.ts";
import type { DistanceRecord, HeatGrid } from "./heatGrid.ts";

/** Red, green and blue. */
const ROOM_COLOUR = [38, 166, 91] as const;
/** The heat map says nothing of deeper water. */
export const HEAT_DEEPEST_M = 15;

const CELLS_PER_PAUSE = 32_768;

/**
 * Red, green, blue and alpha of each cell. Without `sigma` no depth is certain, and beyond the grid nothing is known to be
 * clear.
 */
export function* confidentRoomPixels(
  { width, height, cellSize }: MapGrid,
  { depthCD, known, tide }: Pick<HeatGrid, "depthCD" | "known" | "tide">,
  { distM, slope }: DistanceRecord,
  params: AnchoringParams,
  sigma: Float32Array | null,
): Steps<Uint8ClampedArray<ArrayBuffer>> {
  const pixels = new Uint8ClampedArray(4 * width * height);
  if (!sigma) return pixels;
  const words = new Uint32Array(pixels.buffer);
  const [colour = 0] = new Uint32Array(Uint8Array.of(...ROOM_COLOUR, 255).buffer);
  const slice = Math.max(1, Math.floor(CELLS_PER_PAUSE / width)) * width;
  const leastRoomM = hullLoaM(params) + params.dangerClearance;
  const leastDepthM = keelDraftM(params) + params.safetyMargin - tide.low;
  for (let at = 0; at < words.length; at += 1) {
    if (at > 0 && at % slice === 0) yield;
    const dist = distM[at] as number;
    const depth = depthCD[at] as number;
    const error = sigma[at] as number;
    // Most cells fail at these. A depth or an error that is not a number fails too.
    if (dist < leastRoomM || !(depth - error >= leastDepthM && depth <= HEAT_DEEPEST_M) || known[at] !== 1) continue;
    const col = at % width;
    const row = (at - col) / width;
    const edge = cellSize * Math.min(col, width - 1 - col, row, height - 1 - row);
    // The deeper the water, the more rode and room it takes: what holds at the greatest depth holds at the least.
    const deepest = depth + error;
    const room = Math.min(dist, edge);
    const code = anchorVerdict(deepest + tide.high, deepest + tide.low, true, room, slope[at] as number, params);
    if (code >= 0) words[at] = colour;
  }
  return pixels;
}
