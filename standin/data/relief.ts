// The relief of the islands, as pictures whose colours are heights.
import { TILE } from "../../src/data/tiles/tileGrid.ts";
import { heightAt } from "./area.ts";
import { sampleTile } from "./depthTiles.ts";
import { writePng } from "./encoders/png.ts";

export const RELIEF_ROOT = "relief/terrarium";
const MAX_ZOOM = 14;
/** Metres that black stands for. */
const LOWEST_M = -32768;

/** Nothing for a tile without land. */
export function reliefTile(z: number, x: number, y: number): Uint8Array | undefined {
  if (z > MAX_ZOOM || x >= 2 ** z || y >= 2 ** z) return undefined;
  const heights = sampleTile(heightAt, [z, x, y]);
  if (!heights.some((height) => height > 0)) return undefined;
  const rgb = new Uint8Array(3 * heights.length);
  for (const [i, height] of heights.entries()) {
    const value = height / 100 - LOWEST_M;
    rgb.set([value >> 8, value & 255, (value % 1) * 256], 3 * i);
  }
  return writePng(TILE, TILE, rgb);
}
