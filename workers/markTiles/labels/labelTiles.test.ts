/*
 * Builds label and sounding tiles from made-up sample waters and checks what a reader of the chart
 * would see. Most tests make a fresh LabelTiles, build the tiles about a known place, decode their
 * bytes and look for a name, its lettering or its offset. Positions are turned into world pixels,
 * so that labels of neighbouring tiles can be compared directly. The last test needs no tiles: it
 * asks for a single name candidate and looks at how it is engraved.
 */
import { readFileSync } from "node:fs";
import { VectorTile } from "@mapbox/vector-tile";
import { PbfReader } from "pbf";
import { expect, it } from "vitest";
import { offsetPx } from "../../../src/chart/labels/labelOffset.ts";
import { parseGlyphBank } from "../../../src/chart/lettering/glyphBank.ts";
import { letteringImageName, parseLetteringImage } from "../../../src/chart/lettering/letteringImage.ts";
import { parseMarkTileUrl } from "../../../src/chart/markTiles/markTileUrl.ts";
import { fromWorldPixels } from "../../../src/chart/shapes/worldPixels.ts";
import { mercX, mercY } from "../../../src/geo.ts";
import { heightAt, OBJECTS } from "../../../standin/data/area.ts";
import { SampleWaters } from "../../../test/made/sampleWaters.ts";
import { CoastTiles } from "../../land/coastTiles.ts";
import { LandTiles } from "../../land/landTiles.ts";
import { makeMarkReaders } from "../markReaders.ts";
import { engraved, nameCandidate } from "./labelCandidates.ts";
import { LabelTiles } from "./labelTiles.ts";

/**
 * The waters and the glyph bank are shared by the tests, while the device, the readers and the
 * tiles that were placed are made anew by each call of madeLabels.
 */
const waters = new SampleWaters();
const bank = parseGlyphBank(
  JSON.parse(readFileSync(new URL("../../../storage/lettering/glyphs.json", import.meta.url), "utf8")),
);

/** The labels of the tiles about a place, each with the name of its tile. */
async function labelsAbout(
  labels: LabelTiles,
  layer: string,
  z: number,
  { lon, lat }: { lon: number; lat: number },
): Promise<(Record<string, unknown> & { readonly x: number; readonly y: number })[]> {
  // The Mercator coordinates run from 0 to 1 over the world, so times 2 ** z and rounded down they
  // give the tile that holds the place.
  const [column, row] = [Math.floor(mercX(lon) * 2 ** z), Math.floor(mercY(lat) * 2 ** z)];
  const places = [-1, 0, 1].flatMap((dy) => [-1, 0, 1].map((dx) => [column + dx, row + dy] as const));
  const tiles = await Promise.all(
    places.map(([x, y]) => labels.build(parseMarkTileUrl(`qmtile://names/${layer}/${z}/${x}/${y}.mvt?e=0&s=5`))),
  );
  return tiles.flatMap(({ bytes, incomplete }, tile) => {
    // Tests that read labels through this helper thereby also check that nothing was missing when
    // the tiles were placed.
    expect(incomplete).toBe(false);
    const found = new VectorTile(new PbfReader(bytes)).layers.names;
    return Array.from({ length: found?.length ?? 0 }, (_, i) => {
      const [at] = found?.feature(i).loadGeometry()[0] ?? [];
      const [x = 0, y = 0] = places[tile] ?? [];
      const properties = { ...found?.feature(i).properties };
      const { dx, dy } = offsetPx(properties);
      // Eight tile units make a pixel and a tile is 512 pixels wide: 2048 units in column 3 lie at
      // 3 * 512 + 256 = 1792. The offset is added because the point is the place named, not where
      // its label stands.
      return { ...properties, x: x * 512 + (at?.x ?? 0) / 8 + dx, y: y * 512 + (at?.y ?? 0) / 8 + dy };
    });
  });
}

async function madeLabels(): Promise<LabelTiles> {
  const device = waters.device();
  // The host has to be up before the blocks are joined, as the readers and the land are all fed by
  // them.
  await device.startHost();
  const blocks = device.join();
  return new LabelTiles(
    makeMarkReaders(blocks),
    { tiles: new LandTiles(blocks), coast: new CoastTiles(blocks) },
    async () => bank,
  );
}

it("every name of the sample waters stands in one tile alone, on its own ground", async () => {
  const names = await labelsAbout(await madeLabels(), "lettering", 10, OBJECTS.hollinIsland);
  const byName = new Map(
    names.map((name) => [name.name, parseLetteringImage(letteringImageName("day", `${name.img}`))]),
  );
  // A name found in two tiles would fall together in the map and make it smaller than the list.
  expect(byName.size).toBe(names.length);
  expect(byName.get("West Bay")).toMatchObject({ text: "WEST BAY", style: { face: "sloped" }, lane: "water" });
  expect(byName.get("Ardvale")).toMatchObject({ text: "ARDVALE I.", style: { face: "roman" }, lane: "land" });
}, 120_000);

it("the strip in the water's colour about a strait's name is left out where the name runs over its shores", async () => {
  const made = await madeLabels();
  const laneAt = async (z: number) => {
    const names = await labelsAbout(made, "lettering", z, OBJECTS.narrows);
    const label = names.find(({ name }) => name === "Langesund");
    return [label?.rot !== undefined, parseLetteringImage(letteringImageName("day", `${label?.img}`))?.lane];
  };
  // The name is turned at both zooms. At 11 it does not fit between the shores and has no lane; at
  // 12 it stands wholly on water.
  expect([await laneAt(11), await laneAt(12)]).toEqual([
    [true, null],
    [true, "water"],
  ]);
}, 120_000);

it("a light of the official chart tells its characteristic, once, beside its mark", async () => {
  const labels = await labelsAbout(await madeLabels(), "mark-labels", 13, OBJECTS.westBay);
  const port = labels.filter(({ name }) => name === "West Bay Port");
  expect(port).toEqual([expect.objectContaining({ id: "port-1", _lbl: "West Bay Port\nFl(2)R.10s3M" })]);
  // A label left lying on its own mark would have an offset of about nothing.
  expect(Math.hypot(Number(port[0]?._dx), Number(port[0]?._dy))).toBeGreaterThan(2);
}, 120_000);

it("names of a whole sea area make room for the arrow of a tidal current", async () => {
  const made = await madeLabels();
  const z = 9;
  const [name] = (await labelsAbout(made, "lettering", z, OBJECTS.ardvale)).filter(({ cls }) => cls === "ocean");
  // If no such name is found the test still runs on, and the first value of the last expectation
  // tells of it.
  const { x, y } = name ?? { x: 0, y: 0 };
  const [lon, lat] = fromWorldPixels(x, y, z);
  const half = 15;
  // The sign is put exactly where the name stood. The same LabelTiles is asked again, so this also
  // checks that tiles placed before the sign came are not handed out once more.
  made.makeRoomFor([{ lon, lat, halfPx: half, risePx: 0 }]);
  const names = await labelsAbout(made, "lettering", z, OBJECTS.ardvale);
  // Two boxes overlap when their centres are nearer than the sum of their half sizes, both across
  // and down.
  const isUnder = (label: (typeof names)[number]) =>
    Math.abs(label.x - x) < half + Number(label.w) / 2 && Math.abs(label.y - y) < half + Number(label.h) / 2;
  // The count of names keeps the test from passing merely because the tiles came out empty.
  expect([name !== undefined, names.length > 5, names.filter(isUnder)]).toEqual([true, true, []]);
}, 120_000);

it("far enough out for pumps and slipways to be left out, a leading light's label stands off the quay", async () => {
  const labels = await labelsAbout(await madeLabels(), "mark-labels", 13, OBJECTS.ardvaleHarbour);
  // Pixels count downwards, so a negative offset is above the mark. A label that is not there
  // gives NaN, which fails as well.
  expect(Number(labels.find(({ name }) => name === "Ardvale Leading Lights Front")?._dy)).toBeLessThan(0);
}, 120_000);

it("where a light's name would run over piers and the coast, its characteristic stands alone", async () => {
  const made = await madeLabels();
  const wordsAt = async (z: number) => {
    const labels = await labelsAbout(made, "mark-labels", z, OBJECTS.ardvaleHarbour);
    return labels.find(({ name }) => name === "Ardvale Leading Lights Front")?._lbl;
  };
  // One zoom further in, the same name has room enough and comes back.
  expect([await wordsAt(14), await wordsAt(15)]).toEqual(["Oc.4s9m10M", "Ardvale Leading Lights Front\nOc.4s9m10M"]);
}, 120_000);

it("soundings of the official charts stand apart, across the seams of tiles too, and shallow ones are never covered", async () => {
  const labels = await madeLabels();
  const z = 13;
  const [column, row] = [
    Math.floor(mercX(OBJECTS.westBay.lon) * 2 ** z),
    Math.floor(mercY(OBJECTS.westBay.lat) * 2 ** z),
  ];
  const found: { x: number; y: number; d: number; covered: boolean }[] = [];
  // Two tiles side by side, so that the pairs compared below include some from either side of
  // their seam.
  for (const [x, y] of [
    [column - 1, row],
    [column, row],
  ] as const) {
    const { bytes } = await labels.build(parseMarkTileUrl(`qmtile://charts/figures/${z}/${x}/${y}.mvt?e=0&s=5`));
    const layer = new VectorTile(new PbfReader(bytes)).layers.enc;
    for (let i = 0; i < (layer?.length ?? 0); i += 1) {
      const feature = layer?.feature(i);
      const [at] = feature?.loadGeometry()[0] ?? [];
      if (!feature || !at) continue;
      const { d, gs, gt } = feature.properties;
      found.push({ x: x * 512 + at.x / 8, y: y * 512 + at.y / 8, d: Number(d), covered: gs === 1 || gt === 1 });
    }
  }
  expect(found.length).toBeGreaterThan(5);
  const isLand = (x: number, y: number) => heightAt(...fromWorldPixels(x, y, z)) > 0;
  // The four corners of a figure, 5 pixels to each side and 4 up and down, must lie off the land,
  // not just its middle.
  expect(found.filter(({ x, y }) => [-5, 5].some((dx) => [-4, 4].some((dy) => isLand(x + dx, y + dy))))).toEqual([]);
  for (const [i, a] of found.entries()) {
    if (a.d <= 5) expect(a.covered).toBe(false);
    // Being apart in one direction is enough: two soundings in one row may stand 54 pixels from
    // each other, but not 53.
    for (const b of found.slice(i + 1)) expect(Math.abs(a.x - b.x) > 53 || Math.abs(a.y - b.y) > 37).toBe(true);
  }
}, 120_000);

it.each([
  ["Созопол", false],
  ["Nørby", true],
])("%s stands on the engraved chart, if not in engraved letters", (name, isEngraved) => {
  const properties = { name, cls: "town", rank: 2 };
  const place = { type: "Feature", properties, geometry: { type: "Point", coordinates: [0, 0] } } as const;
  const wanted = nameCandidate(place, 12, bank);
  const shown = wanted && engraved(wanted.feature, null).properties;
  // A name has either an engraved image or a text size, never both. Letters that the bank lacks
  // lead to the second, and the name itself is kept either way.
  expect([shown?.name, shown?.img !== undefined, shown?._size !== undefined]).toEqual([name, isEngraved, !isEngraved]);
});
