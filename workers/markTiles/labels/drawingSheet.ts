// The one canvas on which all pictures for the map are drawn, one after the other.
import type { RgbaImage } from "../../../src/chart/markTiles/markTileMessage.ts";

/** Room for most names at the finest. */
const FIRST = { width: 1280, height: 160 } as const;

/**
 * The first stroke on a new canvas, or on one of another size, waits until the graphics processor has time: beside a
 * chart that moves that can be a second for each name.
 */
export class DrawingSheet {
  private context: OffscreenCanvasRenderingContext2D | null = null;
  private width = 0;
  private height = 0;

  /** Clean, and at least so large: the picture stands in its corner. */
  readonly blank = (width: number, height: number): OffscreenCanvasRenderingContext2D => {
    const { width: wide, height: high } = this.context?.canvas ?? FIRST;
    if (!this.context || wide < width || high < height) {
      const canvas = new OffscreenCanvas(Math.max(wide, width), Math.max(high, height));
      this.context = canvas.getContext("2d", { willReadFrequently: true });
      if (!this.context) throw new Error("no canvas to draw letters in");
    } else this.context.clearRect(0, 0, wide, high);
    this.width = width;
    this.height = height;
    return this.context;
  };

  /** Has the first stroke behind it before names are asked for. */
  warmUp(): void {
    this.blank(1, 1).fillRect(0, 0, 1, 1);
    this.pixels();
  }

  /** Of the picture that was drawn last. */
  pixels(): RgbaImage {
    const { context, width, height } = this;
    if (!context) throw new Error("nothing was drawn");
    const { data } = context.getImageData(0, 0, width, height);
    return { width, height, data: new Uint8ClampedArray(data) };
  }
}
