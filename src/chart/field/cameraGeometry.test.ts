/*
 * Checks the whole numbers that place a camera's pixels twice: once against values worked out by
 * hand, once against bounds found separately in degrees.
 */
import { expect, test } from "vitest";
import { madeCamera } from "../../../test/made/madeFrame.ts";
import { latOfMercY, lonOfMercX } from "../../geo.ts";
import { sampleBox } from "../frame/frameGeometry.ts";
import { cameraGeometry, viewBounds } from "./cameraGeometry.ts";

test("a pixel of a frame at the map's own scale is one texel", () => {
  const cam = madeCamera({ lon: 0, lat: 0, width: 300, height: 201, zoom: 12 });
  const origin = 2 ** 13 * 128 - 1000;
  // `hold` is half the length of a pixel's two steps taken together, rounded up and one more:
  // sqrt(2 * 4096 * 4096) / 2 = 2896.3 gives 2897 + 1.
  expect(cameraGeometry(cam, 13, origin, origin, 7, 12)).toEqual({
    width: 314,
    height: 215,
    ext: 7,
    margin: 12,
    z: 13,
    hold: 2898,
    cx: 1000 * 4096,
    cy: 1000 * 4096,
    a: 4096,
    b: 0,
    c: 0,
    d: 4096,
  });
});

test.each([
  [13, 0, 1],
  [11.3, 37, 2],
  [15.8, -120, 3],
  [14, 180, 1],
])("the view's bounds are those of its pixels (zoom %d, turned by %d)", (zoom, bearing, dpr) => {
  const cam = madeCamera({ zoom, bearing, dpr, width: 900, height: 600 });
  const z = Math.ceil(zoom) + 1;
  const world = 256 * 2 ** z;
  const [vx, vy] = [Math.floor(world * 0.4), Math.floor(world * 0.35)];
  // The box comes in quanta from the frame's origin, 4096 to a pixel of zoom `z`; `lon` and `lat`
  // add the origin back, so its choice does not matter.
  const [x0, x1, y0, y1] = sampleBox(cameraGeometry(cam, z, vx, vy), 0, 899, 0, 599);
  const lon = (x: number) => lonOfMercX((vx + x / 4096) / world);
  const lat = (y: number) => latOfMercY((vy + y / 4096) / world);
  // The outermost pixels' middles lie up to a pixel within; rounded steps add up to little.
  const pixel = (360 / (512 * 2 ** zoom) / dpr) * 1.5;
  const bounds = viewBounds(cam);
  // y grows southwards, so the larger `y1` gives the southern edge.
  [lon(x0), lat(y1), lon(x1), lat(y0)].forEach((edge, k) => {
    expect(Math.abs(edge - (bounds[k] ?? 0))).toBeLessThan(pixel);
  });
});
