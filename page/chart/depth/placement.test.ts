/*
 * Checks that what was made for one camera is placed, reused or refused correctly under another.
 * Most cases start from a made camera, move it with `panned` or by changing its zoom or bearing,
 * and compare the outcome with pixel positions worked out by hand. The first cases cover the
 * placement of images and the strips they leave bare; later ones build on this for the
 * surroundings, the mask of missing data and the reading of depths. Offsets for `panned` are
 * device pixels, while the depth readings count in CSS pixels.
 */
import { describe, expect, test } from "vitest";
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import { paintRecord } from "../../../src/chart/style/paintRecord.ts";
import { latOfMercY, lonOfMercX, mercX, mercY, wrapLon } from "../../../src/geo.ts";
import { madeCamera, madeFrame, madeStyle } from "../../../test/made/madeFrame.ts";
import { fieldReader } from "./fieldReader.ts";
import { dataCovers, dataSuits, surroundCamera, surroundServes } from "./frameReach.ts";
import { imageCovers, imageRows, onRow, uncoveredRects } from "./imagePlacement.ts";
import { NoDataMask } from "./noDataMask.ts";

const home = madeCamera({ width: 600, height: 400, dpr: 2 });

/** The camera after the map was moved by so many of its device pixels. */
function panned(cam: ChartCamera, x: number, y: number): ChartCamera {
  // World size in device pixels, hence the factor `dpr`. The offsets run along the map's axes,
  // east and south, whatever the bearing.
  const world = 512 * 2 ** cam.zoom * cam.dpr;
  return { ...cam, lon: wrapLon(lonOfMercX(mercX(cam.lon) + x / world)), lat: latOfMercY(mercY(cam.lat) + y / world) };
}

const imageAt = (cam: ChartCamera, ext: number, screen: ChartCamera, x: number, y: number) =>
  imageRows({ cam, ext }, screen).map((row) => onRow(row, x, y));

// The middle (300, 200) plus the margin of 10 gives (310, 210). For the pan the corner falls at
// (39.6, -2.2), which is rounded to (40, -2), so the middle lands on (340, 198).
test.each([
  ["the same camera", home, [310, 210]],
  ["a pan, in whole pixels", panned(home, 29.6, -12.2), [340, 198]],
  ["a zoom about the middle", { ...home, zoom: home.zoom + 1 }, [310, 210]],
  ["a turn about the middle", { ...home, bearing: 90 }, [310, 210]],
])("the middle of the screen lies in an image by %s", (_name, screen, place) => {
  const [x = 0, y = 0] = imageAt(home, 10, screen, 300, 200);
  expect([x, y]).toEqual(place.map((value) => expect.closeTo(value, 5)));
});

// The point lies 100 pixels right of the middle (300, 200). With the bearing at 90 that becomes
// 100 pixels down in the image: (300, 300).
test("turned by a quarter the screen's right is the image's south", () => {
  const [x = 0, y = 0] = imageAt(home, 0, { ...home, bearing: 90 }, 400, 200);
  expect([x, y]).toEqual([expect.closeTo(300, 5), expect.closeTo(300, 5)]);
});

// The longitudes differ by almost a whole turn here, so without the wrap in `imageRows` the offset
// would be a world's width away from 400.
test("across the antimeridian an image stays where it is", () => {
  const west = { ...home, lon: 179.999 };
  const east = panned(west, 400, 0);
  expect(east.lon).toBeLessThan(0);
  expect(imageRows({ cam: west, ext: 0 }, east)).toEqual([
    [1, 0, 400],
    [0, 1, 0],
  ]);
});

// With a margin of 20, a pan of 20 is still covered. At (-25, 24) five columns are missing on the
// left and four rows at the bottom; the bottom strip takes the full width, so the left one starts
// at row 4 and is 396 high.
describe("what a picture leaves uncovered", () => {
  const image = { cam: home, ext: 20 };
  test.each([
    [panned(home, 20, -20), []],
    // The drawing buffer counts its rows from below.
    [panned(home, 30, 0), [[590, 0, 10, 400]]],
    [
      panned(home, -25, 24),
      [
        [0, 0, 600, 4],
        [0, 4, 5, 396],
      ],
    ],
    [panned(home, 5000, 0), [[0, 0, 600, 400]]],
    [{ ...home, bearing: 20 }, null],
    [{ ...home, zoom: home.zoom + 1 }, []],
  ])("%#", (screen, rects) => {
    expect(uncoveredRects(image, screen)).toEqual(rects);
    // Full coverage must go with an empty list. For null the comparison is `undefined === 0`, thus
    // false, as it should be for a turned view that is not covered.
    expect(imageCovers(image, screen)).toBe(rects?.length === 0);
  });
});

// Pans of 240 of 600 pixels across and 160 of 400 down still serve; 260 and 180 do not. A changed
// zoom ends it even without a pan.
test("surroundings serve a view until half a screen is left of them", () => {
  const surround = surroundCamera(home);
  const serves = (x: number, y: number) => surroundServes(surround, panned(home, x, y));
  expect([serves(0, 0), serves(240, 160), serves(260, 0), serves(0, -180)]).toEqual([true, true, false, false]);
  expect(surroundServes(surround, { ...home, zoom: home.zoom + 0.1 })).toBe(false);
});

test.each([madeStyle(), madeStyle({ engraved: true, lines: { intervalM: 5 } })])(
  "no line ends or thickens where the surroundings begin",
  (style) => {
    const surround = surroundCamera(home);
    const [inView, beyond] = [home, surround].map((cam) => {
      const { lines, hw8, eng } = paintRecord(cam, style);
      // The factor brings the coast's width to the zoom of `home`, so that both can be compared in
      // the same pixels.
      return { levels: eng?.levels ?? lines, coast: (eng?.hw8 ?? hw8)[0] * 2 ** (home.zoom - cam.zoom) };
    });
    // Guards against two lists that agree only because they are empty or short. The precision of
    // -1 below lets the coast differ by less than 5.
    expect(inView?.levels.length).toBeGreaterThan(20);
    expect(beyond).toEqual({ levels: inView?.levels, coast: expect.closeTo(inView?.coast ?? 0, -1) });
  },
);

describe("a mask of missing data", () => {
  const bits = new Uint8Array(40 * 30);
  // Row 10, column 20: its middle is at (164, 84) in the image, or (144, 64) in the view once the
  // margin of 20 is taken off.
  bits[10 * 40 + 20] = 1;
  const cam = madeCamera({ width: 280, height: 200 });
  const mask = new NoDataMask({ block: 8, cols: 40, rows: 30, bits }, cam, 20, true);

  // In the last case the block's middle falls on the screen's left edge, x = 0. At twice the scale
  // the tolerance is 8 · 0.707 · 2 + 1, about 12.3 pixels: the generous test finds the block, the
  // strict one does not, so the mask cannot tell.
  test.each([
    ["the same view", cam, true, true],
    ["a pan within its margin", panned(cam, 10, 10), true, true],
    ["a pan beyond it", panned(cam, 30, 0), false, true],
    ["a closer look elsewhere", { ...panned(cam, -60, 40), zoom: cam.zoom + 1 }, true, false],
    ["a closer look with the place on its edge", { ...panned(cam, 74, 0), zoom: cam.zoom + 1 }, false, true],
  ])("tells for %s", (_name, screen, covers, lacks) => {
    expect([mask.covers(screen), mask.onScreen(screen)]).toEqual([covers, lacks]);
  });

  test("tells nothing beyond the view without a margin", () => {
    // The same view answers with the flag passed in, here false, although `bits` still holds a
    // marked block within these 35 columns and 25 rows.
    const bare = new NoDataMask({ block: 8, cols: 35, rows: 25, bits }, cam, 0, false);
    expect([bare.covers(cam), bare.covers(panned(cam, 1, 0)), bare.onScreen(cam)]).toEqual([true, false, false]);
  });
});

describe("depths read under the finger", () => {
  const cam = madeCamera({ width: 200, height: 160, dpr: 2 });
  const style = madeStyle({ shiftM: 1 });
  /** Shoals to the east: a metre for each 1/1000 of a degree, dry from -29.99 on. */
  const { frame, mosaics } = madeFrame(cam, style, (lon) => 100 * 1000 * (lon + 29.99));
  const image = { cam, ext: 0, frame, mosaics, sourceMosaics: [] };
  const lonAt = (x: number) => cam.lon + ((x - 50) * 360) / (512 * 2 ** cam.zoom);

  test("are those of the place, whatever the view has become since", () => {
    // Depth is the negated height plus 100, the shift of 1 m in the hundredths of a metre that the
    // made heights use.
    const depth = (lon: number) => 100 - 100_000 * (lon + 29.99);
    const now = fieldReader(image, cam);
    for (const x of [3, 40, 60]) expect(Math.abs(now.at(x, 30) - depth(lonAt(x)))).toBeLessThan(12);
    const moved = fieldReader(image, panned(cam, 40, 0));
    // The pan of 40 device pixels is 20 CSS pixels, so 20 now shows what was at 40, and 90 would
    // need 110 in an image 100 wide.
    expect([moved.at(20, 30), moved.toImage(90, 30)]).toEqual([now.at(40, 30), null]);
    expect([...moved.grid([20, 90], [30, 31])]).toEqual([
      moved.at(20, 30),
      moved.at(90, 30),
      moved.at(20, 31),
      moved.at(90, 31),
    ]);
  });

  test("tell where land may lie, and never deny it", () => {
    const field = fieldReader(image, cam);
    const isLand = (x: number) => field.at(x, 40) <= 0;
    // Should no land be found, the fallback 0 fails the next expectation.
    const shore = Array.from({ length: 100 }, (_, x) => x).find(isLand) ?? 0;
    expect(shore).toBeGreaterThan(60);
    expect([field.landPossible(0, 0, 20, 79), field.landPossible(shore - 1, 20, shore + 1, 40)]).toEqual([false, true]);
  });

  test("serve the views that they reach, in styles that need nothing else", () => {
    const { data } = frame;
    const covers = (view: ChartCamera, ext = 0) => dataCovers(data, view, style, ext);
    expect([covers(cam), covers(panned(cam, 90, 0)), covers({ ...cam, zoom: cam.zoom + 1 }), covers(cam, 300)]).toEqual(
      [true, false, false, false],
    );
    // `contourBand` is set so that only the looks decide: night and another shift are accepted,
    // another datum is not.
    const datum = { z0: 2, datum: "LAT" };
    const suits = (looks: Parameters<typeof madeStyle>[0]) =>
      dataSuits({ ...data, contourBand: true }, madeStyle(looks));
    expect([suits({ night: true, shiftM: 3 }), suits({ datum })]).toEqual([true, false]);
    const { contours: _, ...plain } = madeStyle();
    expect([dataSuits(data, madeStyle()), dataSuits(data, plain)]).toEqual([false, true]);
  });
});
