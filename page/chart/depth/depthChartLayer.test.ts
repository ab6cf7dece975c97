/*
 * Feeds four pictures to a layer that was not added to a map, so none is uploaded, and checks
 * which buffers are given back.
 */
import { expect, test } from "vitest";
import { DepthChartLayer } from "./depthChartLayer.ts";
import type { PictureAnswer } from "./workerPicture.ts";

test("pictures that come while the page is not drawn do not pile up", () => {
  const freed: ArrayBuffer[] = [];
  const layer = new DepthChartLayer((buffers) => freed.push(...buffers), "cpu");
  const size = { width: 1, height: 1, cssWidth: 1, cssHeight: 1, dpr: 1 };
  const pictures = Array.from({ length: 4 }, () => ({
    ...{ want: "image", version: "v", cam: { lon: 0, lat: 0, zoom: 14, bearing: 0, ...size }, ext: 0 },
    ...{ rgba: new Uint8ClampedArray(4), mosaics: [new Int32Array(1)], sourceMosaics: [] },
  }));
  for (const picture of pictures) layer.showImage(picture as unknown as PictureAnswer);
  // An arriving picture first frees what is no longer held: the third frees the first and the
  // fourth the second. The third, though replaced by then, would go only at the next clearing.
  expect(freed).toEqual(pictures.slice(0, 2).flatMap(({ rgba, mosaics }) => [rgba.buffer, mosaics[0]?.buffer]));
});
