/*
 * Checks which tiles coarserRoutes and finerRoutes offer in place of another one, in a made
 * registry where a survey and an official chart share one area. Each test first routes a tile,
 * because both functions need its source and its address.
 */
import { expect, test } from "vitest";
import { routeRowTile } from "../../../src/data/bathymetry/officialRouting.ts";
import { routeTileMaybe, type TileRoute } from "../../../src/data/bathymetry/tileRouting.ts";
import { madeRegistry, officialRow, surveyRow } from "../../../test/made/madeChart.ts";
import { coarserRoutes, finerRoutes } from "./tileLadders.ts";

/**
 * Zoom, x and y. The tile 11/853/721 used below lies in it: 853 >> 2 is 213 and 721 >> 2 is 180.
 */
const AREA = [9, 213, 180] as const;
const survey = surveyRow(AREA, { maxzoom: 12 });
const official = officialRow(AREA, 1, { maxzoom: 12 });
const registry = madeRegistry([survey, official]);
const places = (routes: readonly TileRoute[]) =>
  routes.map(({ src: { row, z, x, y } }) => `${row?.id ?? "base"} ${z}/${x}/${y}`);

function routeOf(route: TileRoute | undefined): TileRoute {
  if (!route) throw new Error("no route");
  return route;
}

test("a survey tile's ladder goes up to where another source begins, and down where all tiles are native", () => {
  const { src, url } = routeOf(routeTileMaybe(registry, "depth", 11, 853, 721));
  // The ladder ends at zoom 9, since a route at zoom 8 belongs to another source.
  expect(places(coarserRoutes(registry, src, url))).toEqual(["survey 10/426/360", "survey 9/213/180"]);
  const finer = finerRoutes(registry, src, url);
  expect(finer).toMatchObject({ levels: 1, coverage: false, interval: 0.1 });
  // Row by row from the north-west: 2 * 853 is 1706 and 2 * 721 is 1442.
  expect(finer?.routes.map(({ qx, qy, route }) => [qx, qy, route.src.x, route.src.y])).toEqual([
    [0, 0, 1706, 1442],
    [1, 0, 1707, 1442],
    [0, 1, 1706, 1443],
    [1, 1, 1707, 1443],
  ]);
  // Zoom 13 is not native.
  expect(finerRoutes(registry, src, url, 2)).toBeUndefined();
});

test("the base layer has coarser tiles and no finer ones", () => {
  const { src, url } = routeOf(routeTileMaybe(registry, "depth", 8, 106, 90));
  expect(places(coarserRoutes(registry, src, url)).slice(0, 2)).toEqual(["base 7/53/45", "base 6/26/22"]);
  // Without a row in its source there is no ladder down.
  expect(finerRoutes(registry, src, url)).toBeUndefined();
});

test("an official chart's ladder stays within the layer of the address", () => {
  const { src, url } = routeOf(routeRowTile(registry, official, "coverage", 11, 853, 721));
  const coarser = coarserRoutes(registry, src, url);
  expect(coarser.every((route) => route.url.includes("enc1-cover/"))).toBe(true);
  expect(places(coarser)).toEqual(["enc1 10/426/360", "enc1 9/213/180"]);
  expect(finerRoutes(registry, src, url)).toMatchObject({ coverage: true });
  // An address that fits no layer of the chart gives an empty list and does not throw.
  expect(coarserRoutes(registry, src, "elsewhere")).toEqual([]);
});
