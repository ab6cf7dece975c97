/*
 * Builds landmark tiles from stubbed readers and decodes their bytes again, so the checks see what
 * the map would get. The stubs answer `sweepRange` with ready features and leave out the layers
 * that a case does not need. The cases cover which landmarks survive crowding, when a name is
 * blanked though its landmark stays, and what a failed read of the charted marks does to the tile.
 */
import { VectorTile } from "@mapbox/vector-tile";
import { PbfReader } from "pbf";
import { expect, it } from "vitest";
import { parseMarkTileUrl } from "../../src/chart/markTiles/markTileUrl.ts";
import { toWorldPixels } from "../../src/chart/shapes/worldPixels.ts";
import { mercX, mercY } from "../../src/geo.ts";
import { landmarkTile } from "./landmarkTile.ts";
import type { MarkReaders } from "./markReaders.ts";

const [LON, LAT] = [-30, 46.8];
const landmark = (id: string, east: number, cat: string) => ({
  type: "Feature" as const,
  id,
  geometry: { type: "Point" as const, coordinates: [LON + east, LAT] },
  properties: { cls: "landmark", cat, src: "osm" },
});

// Chimney and church are 0.001° apart: 11.7 px at zoom 13, less than the 36 px of room, so the
// church wins by its priority; at zoom 16 they are 93 px apart and both fit. At zoom 12 the church
// is no candidate yet, which leaves the chimney its place.
it.each([
  // Degrees of longitude to a pixel: 360 / (512 × 2 ^ zoom).
  [12, ["chimney", "tower"]],
  [13, ["church", "tower"]],
  [16, ["chimney", "church", "tower"]],
])("at zoom %d landmarks that crowd are thinned, a church before others", async (z, kept) => {
  const land = [
    [landmark("chimney", 0.001, "chimney"), landmark("church", 0.002, "church")],
    [landmark("tower", 0.02, "tower")],
  ];
  // The builder reads twice, for the shore and for the marks. Both reads get this answer, which
  // has no marks in it.
  const features = {
    sweepRange: async () => ({ tiles: { land }, failures: [] }),
  } as unknown as MarkReaders["features"];
  const found: string[] = [];
  const x = Math.floor(mercX(LON + 0.001) * 2 ** z);
  const last = Math.floor(mercX(LON + 0.02) * 2 ** z);
  for (let column = x; column <= last; column += 1) {
    const url = `qmtile://features/land/${z}/${column}/${Math.floor(mercY(LAT) * 2 ** z)}.mvt?e=0`;
    const { bytes } = await landmarkTile({ features }, parseMarkTileUrl(url), new AbortController().signal);
    const layer = new VectorTile(new PbfReader(bytes)).layers.land;
    // A column without landmarks may have no `land` layer. A landmark that came in two columns
    // would be found twice and fail the comparison.
    for (let i = 0; i < (layer?.length ?? 0); i += 1) found.push(String(layer?.feature(i).properties.id));
  }
  expect(found.sort()).toEqual(kept);
});

// At zoom 14 0.001° is 23.3 px, so the harbours stand 11.7 and 46.6 px east of the tower. The sign
// of a place is 233 px away, but 4.7 px in the last case. The tower itself stays in the tile each
// time; only its name goes.
it.each([
  ["a lighthouse has its name once: beside its light", 0, { cls: "light", lch: "Fl", name: "Skerrow" }, ""],
  ["a tower's name does not look out from under a harbour's sign", 0.0005, { cls: "small_craft" }, ""],
  ["it stands beside one", 0.002, { cls: "small_craft" }, "Skerrow"],
  ["nor from under the sign of a place", 0.002, { cls: "small_craft" }, "", 0.0002],
])("%s", async (_, east, properties, name, placeEast = 0.01) => {
  const tower = landmark("tower", 0, "tower");
  const mark = { ...landmark("mark", east, ""), properties: { src: "osm", ...properties } };
  const tiles = { land: [[{ ...tower, properties: { ...tower.properties, name: "Skerrow" } }]], osm: [[mark]] };
  const features = { sweepRange: async () => ({ tiles, failures: [] }) } as unknown as MarkReaders["features"];
  const [x, y] = [mercX(LON), mercY(LAT)].map((at) => Math.floor(at * 2 ** 14));
  const url = parseMarkTileUrl(`qmtile://features/land/14/${x}/${y}.mvt?e=0`);
  const [signX, signY] = toWorldPixels(LON + placeEast, LAT, 14);
  const sign = { x: signX, y: signY, hw: 13, hh: 13 };
  const { bytes } = await landmarkTile({ features }, url, new AbortController().signal, [sign]);
  expect(new VectorTile(new PbfReader(bytes)).layers.land?.feature(0).properties).toMatchObject({ name });
});

it("stands there while an official chart cannot be read", async () => {
  // Fails just for a read that asks for `official`. The shore is read on its own, and a failure
  // there would throw instead of giving an incomplete tile.
  const sweepRange = async (_: unknown, { layers }: { readonly layers: readonly string[] }) => ({
    tiles: { land: [[landmark("tower", 0, "tower")]] },
    failures: layers.includes("official") ? ["no connection"] : [],
  });
  const [x, y] = [mercX(LON), mercY(LAT)].map((at) => Math.floor(at * 2 ** 14));
  const url = parseMarkTileUrl(`qmtile://features/land/14/${x}/${y}.mvt?e=0`);
  const readers = { features: { sweepRange } } as unknown as MarkReaders;
  const { bytes, incomplete } = await landmarkTile(readers, url, new AbortController().signal);
  expect([new VectorTile(new PbfReader(bytes)).layers.land?.length, incomplete]).toEqual([1, true]);
});
