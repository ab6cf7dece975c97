/*
 * Builds single mark tiles from the sample waters, decodes them and checks what their layers hold.
 * Most tests get fresh readers from `readersOf` and hand them to `tileAt`, which turns a place
 * into a tile address, runs the real builder and returns the properties of the features by layer.
 * Others ask the lookups for a box or a spot directly. The last ones check pure helpers for dots,
 * source tile ranges and public addresses, and need no readers.
 */
import { VectorTile } from "@mapbox/vector-tile";
import { PbfReader } from "pbf";
import { expect, it } from "vitest";
import { parseMarkTileUrl, publicMarkUrl } from "../../src/chart/markTiles/markTileUrl.ts";
import { type LatLon, mercX, mercY } from "../../src/geo.ts";
import { hazardNoticeLabel } from "../../src/hazards/hazardLabel.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import { markTileBuilder } from "./buildMarkTile.ts";
import { chartedFeaturesIn } from "./chartedFeaturesIn.ts";
import { separationZoom } from "./dotClusters.ts";
import { type MarkReaders, makeMarkReaders } from "./markReaders.ts";
import { officialChartDetailAt } from "./officialSpotAt.ts";
import { tileRangeAt } from "./tileRanges.ts";

const waters = new SampleWaters();

/**
 * Every call joins a new device, and its host has to be started before the join.
 */
async function readersOf(): Promise<MarkReaders> {
  const device = waters.device();
  await device.startHost();
  return makeMarkReaders(device.join());
}

/**
 * The tests here ask for no layer of names. One that did would fail with this error and not pass
 * on an empty tile.
 */
const noLabels = { build: () => Promise.reject(new Error("no labels here")), signsAbout: () => [] };

/** What the layers of a place's tile hold, by their names. */
async function tileAt(readers: MarkReaders, address: string, z: number, { lon, lat }: LatLon, query = "") {
  const [x, y] = [Math.floor(mercX(lon) * 2 ** z), Math.floor(mercY(lat) * 2 ** z)];
  // `query` is appended behind `e=0`, so it has to begin with "&".
  const request = parseMarkTileUrl(`qmtile://${address}/${z}/${x}/${y}.mvt?e=0${query}`);
  const { bytes, incomplete } = await markTileBuilder(readers, noLabels)(request, new AbortController().signal);
  // A tile made from partly unreadable data fails here, before its contents can mislead a test.
  expect(incomplete ?? false).toBe(false);
  const { layers } = new VectorTile(new PbfReader(bytes));
  return Object.fromEntries(
    Object.entries(layers).map(([name, layer]) => [
      name,
      Array.from({ length: layer.length }, (_, i) => layer.feature(i).properties),
    ]),
  );
}
/**
 * A layer without features is absent from the decoded tile, so undefined counts as an empty list.
 */
const idsOf = (features: readonly { readonly id?: unknown }[] = []) => features.map(({ id }) => id);

it("a buoy of both charts is the official one; without official charts the open one stands there", async () => {
  const readers = await readersOf();
  const official = await tileAt(readers, "features/official", 13, OBJECTS.portMark);
  expect(idsOf(official.official).filter((id) => id === "port-1")).toHaveLength(1);
  // In a tile the open buoy is told apart by its `_cp`: 1 while the official charts are used,
  // undefined with `p=1`.
  const twin = async (query: string) =>
    (await tileAt(readers, "features/osm", 13, OBJECTS.portMark, query)).osm?.find(({ id }) => id === "node/1")?._cp;
  expect([await twin(""), await twin("&p=1")]).toEqual([1, undefined]);
  // Unlike the tile, this lookup has to leave the open twin out altogether.
  const found = await chartedFeaturesIn(readers, [-30.02, 46.82, -30, 46.84], 13);
  expect(idsOf([...found.official, ...found.osm])).toEqual(expect.arrayContaining(["port-1", "tar-rock"]));
  expect(idsOf(found.osm)).not.toContain("node/1");
  const { lon, lat } = OBJECTS.portMark;
  // The box begins 0.00005° east of the port mark, so that place is outside it. The open twin must
  // be left out all the same.
  const beside = await chartedFeaturesIn(readers, [lon + 0.00005, lat - 0.0001, lon + 0.0002, lat + 0.0001], 14);
  expect(idsOf(beside.osm)).not.toContain("node/1");
});

it("a buoy stands there once though the edge of two source tiles runs between its places in both charts", async () => {
  const z = 11;
  // The western edge of column 900 at zoom 11: 900 / 2048 × 360 − 180 = −21.796875°. The official
  // buoy is put just east of it and the open one just west.
  const edge = { x: 900, lon: (900 / 2 ** z) * 360 - 180, lat: 46.8 };
  const buoy = (id: string, east: number) => ({
    ...{ type: "Feature", id, properties: { cls: "buoy", src: "x" } },
    geometry: { type: "Point", coordinates: [edge.lon + east, edge.lat] },
  });
  // Stands in for the reader and gives the official buoy only if the range reaches column 900. The
  // tile asked for lies in column 899, so a builder that reads no further than its own column
  // never learns of the twin, and `_cp` would be missing.
  const sweepRange = async (rangeAt: (zoom: number) => { x0: number; x1: number }) => {
    const { x0, x1 } = rangeAt(z);
    const official = x1 >= edge.x ? [[buoy("official", 0.0001)]] : [];
    const osm = x0 < edge.x ? [[buoy("open", -0.0001)]] : [];
    return { tiles: { official, osm }, keys: { official: official.map(() => "east"), osm: ["west"] }, failures: [] };
  };
  const readers = { features: { sweepRange } } as unknown as MarkReaders;
  const { osm } = await tileAt(readers, "features/osm", 14, { lon: edge.lon - 0.0001, lat: edge.lat });
  expect(osm?.map(({ id, _cp }) => [id, _cp])).toEqual([["open", 1]]);
});

it("a hazard is a dot or a symbol at each zoom, never both and never neither", async () => {
  const readers = await readersOf();
  for (const z of [9, 10, 11, 12, 13]) {
    const tile = await tileAt(readers, "features/hazard-dots", z, OBJECTS.wreck, "&k=2");
    const isSymbol = idsOf(tile.hazards).includes("node/5");
    // A dot counts only while its `sz` is above the zoom: with an `sz` of 11 it is there at 9 and
    // 10, and from 11 on the symbol has to take over.
    const isDot = tile["hazard-dots"]?.some(({ id, sz }) => id === "node/5" && Number(sz) > z) ?? false;
    // The zoom and `isSymbol` are compared with themselves so that a failure shows them; what is
    // tested is that `isDot` is the opposite.
    expect([z, isSymbol, isDot]).toEqual([z, isSymbol, !isSymbol]);
  }
});

it.each([
  [OBJECTS.tarRock, "tar-rock", "Rock awash", "Tar Rock"],
  [OBJECTS.wreck, "node/5", "Dangerous wreck", OBJECTS.wreck.name],
])("the symbol of a danger knows what it warns of: %j", async (place, id, label, name) => {
  const { hazards = [] } = await tileAt(await readersOf(), "features/hazard-dots", 14, place, "&k=2");
  // `cls` is taken out because the label function wants it as `kind`. The other facts come from
  // the tile as they are, so a fact lost in encoding changes the label.
  const { cls, ...facts } = hazards.find((one) => one.id === id) ?? {};
  const hazard = { lon: 0, lat: 0, src: "", kind: String(cls), ...facts };
  expect([hazardNoticeLabel(hazard), facts.name]).toEqual([label, name]);
});

it("an official chart's tile holds what the depth chart cannot paint, or the whole chart", async () => {
  const readers = await readersOf();
  // Gives an empty set where the tile has no `enc` layer, which is what the last check, with no
  // regions chosen, expects.
  const kinds = async (layer: string, query = "") =>
    new Set((await tileAt(readers, `charts/${layer}`, 13, OBJECTS.westBay, query)).enc?.map(({ k }) => k));
  expect(await kinds("enc")).toContain("dredged");
  expect(await kinds("enc")).not.toContain("contour");
  const charted = await kinds("charted");
  for (const kind of ["area", "contour", "coast", "land"]) expect(charted).toContain(kind);
  expect(await kinds("charted", "&r=")).toEqual(new Set());
});

it("a spot is told by the chart that lies there, and by what the lead brought up", async () => {
  const readers = await readersOf();
  const spotAt = ({ lon, lat }: LatLon) => officialChartDetailAt(readers, lon, lat);
  const { westBay, wreck } = OBJECTS;
  expect(await spotAt({ lon: westBay.lon - 0.005, lat: westBay.lat })).toMatchObject({
    region: { id: "enc-west-bay", soundingDatum: "LAT" },
    what: { kind: "dredged", d1: 7.5, name: "West Bay Channel" },
    catzoc: 2,
  });
  // Null is the answer where no official chart has anything to say; a chart that could not be read
  // would throw instead.
  expect(await spotAt(wreck)).toBeNull();
  const { seabed, official } = await chartedFeaturesIn(readers, [-29.994, 46.829, -29.992, 46.831], 13);
  expect(idsOf(seabed)).toContain("bottom-bay");
  expect(idsOf(official)).not.toContain("bottom-bay");
});

it("dots part where the closest two stand apart; two at one place never do", () => {
  const apart = separationZoom(
    [
      [0, 0],
      [0.01, 0],
      [1, 0],
    ],
    8,
  );
  // The pair 0.01 apart decides, not the point at 1. 0.01 × 2^10.64 is about 16, twice the 8
  // passed in; `closeTo` with one digit allows less than 0.05 either way.
  expect(apart).toMatchObject({ coincident: false, zoom: expect.closeTo(10.6, 1) });
  const one = [3, 4] as const;
  expect(separationZoom([one, one], 8)).toEqual({ zoom: 14, coincident: true });
});

it.each([
  [10, {}, { x0: 1023, x1: 1023, y0: 5, y1: 5 }],
  [8, {}, { x0: 255, x1: 255, y0: 1, y1: 1 }],
  [11, {}, { x0: 2046, x1: 2047, y0: 10, y1: 11 }],
  [10, { pad: 64 }, { x0: 1022, x1: 1024, y0: 4, y1: 6 }],
])("the source tiles at zoom %d with %o", (zoom, { pad }: { pad?: number }, range) => {
  // Column 1023 becomes 1023 / 4 = 255 two zooms up and 2046 to 2047 one zoom down. Padding adds a
  // neighbour on each side, and 1024, past the last column of zoom 10, is returned unwrapped.
  expect(tileRangeAt({ z: 10, x: 1023, y: 5 }, zoom, pad)).toEqual(range);
});

it.each([
  ["charts/enc/9/1/1.mvt?e=1&r=*", null],
  ["features/official/9/1/1.mvt?e=1", null],
  ["features/land/9/1/1.mvt?e=1", "features/land/9/1/1.mvt?e=1"],
  ["features/hazard-dots/9/1/1.mvt?e=1&k=2", "features/hazard-dots/9/1/1.mvt?e=1&k=2&p=1"],
  ["names/names/9/1/1.mvt?e=1&r=a,b&s=5", "names/names/9/1/1.mvt?e=1&s=5&p=1"],
])("on pages for everybody, %s has nothing of official charts", (address, asked) => {
  // Null stays null through `&&`; any other address gets its scheme back before it is compared.
  expect(publicMarkUrl(`qmtile://${address}`)).toBe(asked && `qmtile://${asked}`);
});
