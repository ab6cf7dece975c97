// The heat map as a PNG.
import type { AnchoringParams } from "../../src/compute/anchoring/anchoringGeometry.ts";
import { confidentRoomPixels } from "../../src/compute/anchoring/confidentRoom.ts";
import type { HeatGrid } from "../../src/compute/anchoring/heatGrid.ts";
import { finishWithPauses, type Pause } from "../../src/compute/workSteps.ts";
import type { MapGrid } from "../../src/geo.ts";

/**
 * The encoder is handed to confidentRoomRaster as a parameter, so a caller without OffscreenCanvas
 * can pass its own. The pixels are four bytes each, row by row.
 */
export type EncodeImage = (
  pixels: Uint8ClampedArray<ArrayBuffer>,
  width: number,
  height: number,
) => Promise<Uint8Array<ArrayBuffer>>;

export const encodePng: EncodeImage = async (pixels, width, height) => {
  const canvas = new OffscreenCanvas(width, height);
  // It is written and read back once: the way through the graphics processor would be a detour.
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("no 2d context for the chart raster");
  // ImageData throws unless the array holds exactly 4 * width * height bytes.
  context.putImageData(new ImageData(pixels, width, height), 0, 0);
  const blob = await canvas.convertToBlob({ type: "image/png" });
  return new Uint8Array(await blob.arrayBuffer());
};

/**
 * Distances come first, since the pixels are made from them, and the encoder gets the finished
 * pixels last. The same pause runs through both long steps and between them, so other work can get
 * its turn.
 */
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
  // The encoder takes no pause of its own, so this is the last one before it starts.
  await pause();
  return encode(pixels, grid.width, grid.height);
}
