/*
 * Checks which tile, address, interval and fallback each layer of a depth tile gets, against one
 * small registry laid around tile 9/213/180. A complete bay lies inside an incomplete area, with
 * an unreadable area elsewhere and the base layer under everything down to zoom 8. Most tests call
 * `routeTileMaybe`, often through a helper that shortens its result. Those that need another
 * registry spread the shared one into a copy, so no test changes what the next one sees. Official
 * charts and the deepest zoom at a place are checked on the same rows.
 */
import { describe, expect, test } from "vitest";
import { tileBoundsAt } from "../../geo.ts";
import { BATHY_API } from "./dataRoots.ts";
import { composedTileZoom, encTileRoutes, maxzoomAt, maxzoomInBbox } from "./officialRouting.ts";
import type { BathyRegistry } from "./registry.ts";
import type { BathyRow } from "./registryRow.ts";
import { absentAllowed, refusedRowAt, routeTileMaybe, tileSource } from "./tileRouting.ts";

const set = (name: string) => ({ depth: `${name}/{z}/{x}/{y}.png`, uncertainty: `${name}-s/{z}/{x}/{y}.png` });
/** All of 9/213/180; the bay is one tile at zoom 12 in its middle. */
const AREA: BathyRow = {
  id: "area",
  sourceType: "sdb",
  bounds: tileBoundsAt(9, 213, 180),
  maxzoom: 12,
  complete: false,
};
/**
 * Tile 12/1706/1443 lies inside the area, as 1706 >> 3 is 213 and 1443 >> 3 is 180. It has its own
 * layers, interval and contour, and it is complete, so its routes for depth carry no fallback.
 */
const BAY: BathyRow = {
  id: "bay",
  sourceType: "sdb",
  bounds: tileBoundsAt(12, 1706, 1443),
  maxzoom: 14,
  interval: 0.5,
  layers: { ...set("bay"), contour: "lines/{z}/{x}/{y}" },
  complete: true,
};
/**
 * The type "enc" keeps it out of `tileSource`, which looks for "sdb" rows only.
 */
const CHART: BathyRow = {
  ...AREA,
  id: "chart",
  sourceType: "enc",
  maxzoom: 11,
  layers: { ...set("enc"), coverage: "cover/{z}/{x}/{y}" },
  enc: { soundingDatum: "LAT", label: "ENC", sourceIndex: 1, surveyIndex: 2 },
};
/**
 * The bay must stand before the area: both hold the middle of a tile in the bay, and the first
 * such row wins. Both rows reach deeper than `baseMaxzoom`, which the loop in `tileSource` needs
 * to climb.
 */
const registry: BathyRegistry = {
  interval: 0.1,
  baseInterval: 1,
  layers: set("survey"),
  baseLayers: set("base"),
  baseVersion: "b1",
  minzoom: 0,
  maxzoom: 15,
  baseMaxzoom: 8,
  regions: [BAY, AREA],
  refused: [{ id: "old bank", bounds: tileBoundsAt(9, 300, 180) }],
  datum: "MSL",
  attribution: "",
};
/**
 * Drops the root of the address and folds the source into "zoom/native zoom", so "14/14" means a
 * tile read at 14 with data native there. No route stays undefined.
 */
const route = (layer: Parameters<typeof routeTileMaybe>[1], z: number, x: number, y: number) => {
  const found = routeTileMaybe(registry, layer, z, x, y);
  return found && { ...found, url: found.url.replace(`${BATHY_API}/`, ""), src: `${found.src.z}/${found.src.nativeZ}` };
};

// At 15/13648/11544 the bay ends at 14, so the search climbs one zoom to 14/6824/5772 and finds
// the bay again. At 14/5000/5760 no row matches, and six zooms up give 5000 >> 6 = 78 and 5760 >>
// 6 = 90. Fields left out of an expectation are not compared.
describe("a tile's depths come from", () => {
  test.each([
    [
      "the base layer",
      8,
      106,
      90,
      { url: "base/8/106/90.png?v=b1", src: "8/8", interval: 1, absentOk: false, fallback: null },
    ],
    [
      "a row's own layers",
      13,
      3412,
      2886,
      { url: "bay/13/3412/2886.png", src: "13/14", interval: 0.5, absentOk: false, fallback: null },
    ],
    ["the row's deepest ancestor", 15, 13648, 11544, { url: "bay/14/6824/5772.png", src: "14/14" }],
    [
      "an incomplete row, or else the base layer",
      11,
      852,
      720,
      { url: "survey/11/852/720.png", src: "11/12", interval: 0.1, absentOk: true },
    ],
    ["an ancestor there", 14, 6816, 5760, { url: "survey/12/1704/1440.png", src: "12/12" }],
    ["the base layer under no row", 14, 5000, 5760, { url: "base/8/78/90.png?v=b1", src: "8/8", interval: 1 }],
    [
      "nowhere in an area that cannot be read",
      10,
      600,
      360,
      { url: "refused:old%20bank/10/600/360", src: "10/10", interval: 0.1, absentOk: false, fallback: null },
    ],
  ] as const)("%s", (_, z, x, y, expected) => expect(route("depth", z, x, y)).toMatchObject(expected));

  // The tile ends at about -29.531° east and the row begins at -29.54°, so they share a sliver far
  // from the tile's middle. The row is found only as the first that overlaps.
  test("a row that only touches a corner of the tile", () => {
    const corner = { ...registry, regions: [{ ...BAY, bounds: [-29.54, 46.56, -29.4, 46.57] as const }] };
    expect(tileSource(corner, 9, 213, 180).row?.id).toBe("bay");
  });
});

test.each([
  ["beyond it", [177, -20, 183, -15]],
  ["before it", [-183, -20, -177, -15]],
] as const)("a survey across 180° counts on both of its sides, also where its bounds lie %s", (_, bounds) => {
  // Tile 3 has its middle near -177.54°. For bounds up to 183 it counts as 182.46 and is inside;
  // tile 10 would be at about 187.4 and is not. Tile 509, near 178.24°, becomes -181.76 for bounds
  // that begin at -183.
  const fiji = { ...registry, regions: [{ ...AREA, bounds }], refused: [{ id: "old bank", bounds }] };
  const at = (x: number) => [tileSource(fiji, 9, x, 281).row?.id, refusedRowAt(fiji, 9, x, 281)];
  expect([509, 0, 3, 10].map(at)).toEqual([
    ["area", "old bank"],
    ["area", "old bank"],
    ["area", "old bank"],
    [undefined, undefined],
  ]);
});

test("the fallback of an incomplete row is the base layer's ancestor", () => {
  // Three zooms up from 11 to 8: 852 >> 3 is 106 and 720 >> 3 is 90. The interval is the base
  // layer's 1, not the survey's 0.1.
  expect(routeTileMaybe(registry, "depth", 11, 852, 720)?.fallback).toMatchObject({
    src: { z: 8, x: 106, y: 90 },
    interval: 1,
  });
  // Uncertainty gets no fallback even under an incomplete row, yet its absent tile still counts as
  // a hole.
  expect(routeTileMaybe(registry, "uncertainty", 11, 852, 720)).toMatchObject({ fallback: null, absentOk: true });
  expect(absentAllowed({ ...registry, basePartial: true }, { row: null })).toBe(true);
});

test("other layers have fewer routes", () => {
  expect(route("coverage", 13, 3412, 2886)).toBeUndefined();
  // The base layer has a template for uncertainty here, but without a row the layer has no route.
  expect(route("uncertainty", 8, 106, 90)).toBeUndefined();
  expect(route("uncertainty", 10, 600, 360)?.url).toBe("refused:old%20bank/10/600/360");
  expect(route("contour", 10, 600, 360)).toBeUndefined();
  // The bay is complete, so its absent depth tile would be a failure. An absent contour tile is a
  // hole all the same.
  expect(route("contour", 13, 3412, 2886)).toMatchObject({ url: "lines/13/3412/2886", absentOk: true, fallback: null });
  // An ancestor's lines would be too coarse.
  expect(route("contour", 15, 13648, 11544)).toBeUndefined();
  // The area has no layers of its own, and contours are not taken from the registry's shared ones.
  expect(route("contour", 11, 852, 720)).toBeUndefined();
});

test("official charts are routed beside the survey, and deepen the composed zoom", () => {
  // The chart is deepened to 14 here, past the area's 12, so that it can raise the composed zoom.
  const charted = { ...registry, regions: [{ ...CHART, maxzoom: 14 }, AREA] };
  const [found, ...others] = encTileRoutes(charted, 13, 3412, 2886);
  expect(others).toEqual([]);
  expect(found).toMatchObject({
    row: { id: "chart" },
    sourceIndex: 1,
    surveyIndex: 2,
    label: "ENC",
    depth: { absentOk: true },
  });
  expect(found?.coverage.url).toBe(`${BATHY_API}/cover/13/3412/2886`);
  expect(encTileRoutes(charted, 8, 106, 90)).toEqual([]);
  // 13/3408/2880 lies in the area but outside the bay, so the survey alone is composed at 12; the
  // chart raises that to 13.
  expect([composedTileZoom(registry, 13, 3408, 2880), composedTileZoom(charted, 13, 3408, 2880)]).toEqual([12, 13]);
  // In an unreadable area the tile keeps its own zoom 10 instead of rising to the base layer's 8.
  expect(composedTileZoom(registry, 10, 600, 360)).toBe(10);
  const outline = [
    [
      [-30, 46.6],
      [-29.9, 46.6],
      [-29.9, 46.7],
      [-30, 46.6],
    ],
  ] as const;
  // The row's bounds still hold the tile, which spans about -30.23° to -30.19°, but the triangle
  // begins at -30°.
  const cut = { ...charted, regions: [{ ...CHART, footprint: { type: "Polygon", coordinates: outline } as const }] };
  expect(encTileRoutes(cut, 13, 3408, 2880)).toEqual([]);
});

test("the deepest data at a place", () => {
  const [west, south, east, north] = AREA.bounds;
  expect(maxzoomAt(registry, west, south)).toBe(12);
  expect(maxzoomAt(registry, 0, 0)).toBe(8);
  // This place is in the unreadable area, where the answer is the registry's `maxzoom` of 15. At
  // 0, 0 there is only the base layer's 8.
  expect(maxzoomAt(registry, 31.5, 46.8)).toBe(15);
  // The box is the whole area, so the bay inside it counts with its 14.
  expect(maxzoomInBbox(registry, [west, south, east, north])).toBe(14);
  expect(refusedRowAt(registry, 10, 426, 360)).toBeUndefined();
});
