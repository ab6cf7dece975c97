// The heat map as a PNG.
import type { AnchoringParams } from "../../src/compute/anchoring/anchoringGeometry.ts";
import { confidentRoomPixels } from "../../src/compute/anchoring/confidentRoom.ts";
import type { HeatGrid } from "../../src/compute/anchoring/heatGrid.ts";
import { finishWithPauses, type Pause } from "../../src/compute/steps.ts";
import type { MapGrid } from "../../src/geo.ts";
import { pngOf, pngRows } from "../../src/png.ts";

export type EncodeImage = (
  pixels: Uint8ClampedArray<ArrayBuffer>,
  width: number,
  height: number,
) => Promise<Uint8Array<ArrayBuffer>>;

/**
 * Without a canvas: the first one of a worker waits until the page's thread and the graphics processor have time, which at
 * the start takes a second or two, and every other question to this worker waits with it.
 */
export const encodePng: EncodeImage = async (pixels, width, height) => {
  const rows = new Response(pngRows(pixels, 4 * width)).body?.pipeThrough(new CompressionStream("deflate"));
  return pngOf(width, height, 4, new Uint8Array(await new Response(rows).arrayBuffer()));
};

export async function confidentRoomRaster(
  grid: MapGrid,
  heat: HeatGrid,
  params: AnchoringParams,
  sigma: Float32Array | null,
  pause: Pause,
  encode: EncodeImage,
): Promise<Uint8Array<ArrayBuffer>> {
  await pause();
  const record = await heat.distAsync(pause);
  const pixels = await finishWithPauses(confidentRoomPixels(grid, heat, record, params, sigma), pause);
  await pause();
  return encode(pixels, grid.width, grid.height);
}
