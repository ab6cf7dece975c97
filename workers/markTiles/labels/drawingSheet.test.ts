import { expect, test, vi } from "vitest";
import { DrawingSheet } from "./drawingSheet.ts";

/** As much of a canvas as a picture in one colour needs. */
class MadeCanvas {
  static made = 0;
  private readonly inked = new Set<string>();
  readonly width: number;
  readonly height: number;

  constructor(width: number, height: number) {
    MadeCanvas.made += 1;
    this.width = width;
    this.height = height;
  }

  getContext() {
    const { inked } = this;
    const each = (x0: number, y0: number, width: number, height: number, what: (at: string) => void) => {
      for (let y = y0; y < y0 + height; y += 1) for (let x = x0; x < x0 + width; x += 1) what(`${x},${y}`);
    };
    return {
      canvas: this,
      fillRect: (...box: [number, number, number, number]) => each(...box, (at) => inked.add(at)),
      clearRect: (...box: [number, number, number, number]) => each(...box, (at) => inked.delete(at)),
      getImageData: (...box: [number, number, number, number]) => {
        const data: number[] = [];
        // Only the fourth value, the opacity, tells ink from blank, so the sum of the data divided
        // by 255 counts the inked pixels.
        each(...box, (at) => data.push(0, 0, 0, inked.has(at) ? 255 : 0));
        return { data };
      },
    };
  }
}

test("pictures are drawn on one canvas, and nothing of one is left in the next", () => {
  vi.stubGlobal("OffscreenCanvas", MadeCanvas);
  const sheet = new DrawingSheet();
  const ink = (width: number, height: number, share: number) => {
    sheet.blank(width, height).fillRect(0, 0, width * share, height);
    const { data, ...size } = sheet.pixels();
    expect(size).toEqual({ width, height });
    return data.reduce((sum, value) => sum + value, 0) / 255 / (width * height);
  };
  // The third picture draws nothing: its 0 shows that the sheet was cleared, since both pictures
  // before it had inked that corner.
  expect([ink(60, 10, 1), ink(40, 12, 0.5), ink(2, 2, 0)]).toEqual([1, 0.5, 0]);
  expect(MadeCanvas.made).toBe(1);
  // One that needs more room gets it.
  expect([ink(1400, 4, 1), ink(10, 10, 0.5), MadeCanvas.made]).toEqual([1, 0.5, 2]);
});
