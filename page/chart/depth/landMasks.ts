// Lends the land masks of the depth chart's pictures to another layer's program, placed under the present camera.
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import type { UniformLookup } from "../gpu/glProgram.ts";
import type { IntTexture } from "../gpu/intTexture.ts";
import type { ChartImage } from "./chartImages.ts";
import { imageHeight, imageRows, imageWidth } from "./imagePlacement.ts";

/** What `uLand0On` and `uLand1On` say. */
const NO_IMAGE = 0;
const MASKED = 1;
const UNMASKED = 2;

/**
 * The view's picture takes the first texture unit, the surroundings the next. Each has under "uLand0" or "uLand1" its
 * sampler, and with the endings "On", "Size", "R0" and "R1" whether it is there, its size and its place.
 */
export function bindLand(
  gl: WebGL2RenderingContext,
  at: UniformLookup,
  firstUnit: number,
  images: readonly [view: ChartImage | null, surround: ChartImage | null],
  noLand: IntTexture | null,
  screen: ChartCamera,
): void {
  for (const [slot, image] of images.entries()) {
    const name = `uLand${slot}`;
    gl.activeTexture(gl.TEXTURE0 + firstUnit + slot);
    gl.bindTexture(gl.TEXTURE_2D, (image?.land ?? noLand)?.texture ?? null);
    gl.uniform1i(at(name), firstUnit + slot);
    gl.uniform1i(at(`${name}On`), image ? (image.land ? MASKED : UNMASKED) : NO_IMAGE);
    if (!image) continue;
    const rows = imageRows(image, screen);
    gl.uniform2f(at(`${name}Size`), imageWidth(image), imageHeight(image));
    gl.uniform3f(at(`${name}R0`), ...rows[0]);
    gl.uniform3f(at(`${name}R1`), ...rows[1]);
  }
  gl.uniform1f(at("uLandScreenH"), gl.drawingBufferHeight);
}
