/*
 * Checks land, shores and free water against a made-up ground whose height can be asked for at any
 * place. Most tests open a client on sample waters, read the land and coast tiles over a box, and
 * then call the code under test, which answers at once from the tiles that are held. What is read
 * beforehand therefore decides what is known. The first tests look at classes, distances, the memo
 * and the making of room for tiles; those in the mosaic block look at the values written into a
 * planned frame.
 */
import { describe, expect, test, vi } from "vitest";
import { CoarseLevels } from "../../src/chart/depth/coarseCells.ts";
import {
  FREE_CLEAR_Q,
  FREE_E0,
  FREE_LAND,
  FREE_LAND_ELEV,
  FREE_OCEAN_Q,
  FREE_Q_MAX,
  UNKNOWN,
} from "../../src/chart/depthCodes.ts";
import { mosaicOrigin } from "../../src/chart/depthSample.ts";
import { planGrid } from "../../src/compute/depthWindow/gridPlan.ts";
import { cellM, cellOf } from "../../src/data/land/landDisc.ts";
import { DETAIL_Z, SPLIT } from "../../src/data/land/landTile.ts";
import { TILE, wrapTileX } from "../../src/data/tiles/tileGrid.ts";
import { type Bbox, type LatLon, latOfMercY, lonOfMercX, mercX, mercY } from "../../src/geo.ts";
import { AREA_BOUNDS, heightAt, OBJECTS } from "../../standin/data/area.ts";
import type { BlockClient } from "../../storage/blocks/blockClient.ts";
import { madeRegistry, surveyRow } from "../../test/made/madeChart.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import { coarseCoast } from "./coarseCoast.ts";
import { coastClasses } from "./coastClasses.ts";
import { coastClassTiles, copyTexels, type WorkedLand } from "./coastTileMemo.ts";
import { coastLevel } from "./coastTiles.ts";
import { openLand } from "./depthBuildPorts.ts";
import { freeGate, freeGateWant, freeLand, runFreeGates } from "./freeWater.ts";
import { distancesToLand, eachFreeWater } from "./freeWaterField.ts";
import { landAndCoastKey, landWithin } from "./landQueries.ts";
import { coastRaster, LAND_CLASS, landClassRaster } from "./landRaster.ts";
import { type DetailPlace, LandTiles } from "./landTiles.ts";
import { grown, type TexelBox, tilesOverBox } from "./texelBox.ts";

/**
 * One instance serves the whole file. Two of the tests change the release or the fault of its
 * service.
 */
const waters = new SampleWaters();

/** About Hollin Island and the sea west of it. */
function boxAt(zs: number, [west, south, east, north]: Bbox = [-30.06, 46.78, -29.92, 46.87]): TexelBox {
  // Texels around the world at zoom `zs`. Rows count from the north, so the northern edge gives
  // `y0`.
  const side = TILE * 2 ** zs;
  const [x0, y0] = [Math.floor(mercX(west) * side), Math.floor(mercY(north) * side)];
  // The far edges are rounded up before the origin is taken off, so that texels covered in part
  // are in the box: edges at 10.4 and 12.2 give an origin of 10 and a width of 3.
  return { zs, x0, y0, w: Math.ceil(mercX(east) * side) - x0, h: Math.ceil(mercY(south) * side) - y0 };
}

async function heldLand(client: BlockClient, box: TexelBox): Promise<WorkedLand> {
  const land = openLand(client);
  await read(land, box);
  return land;
}

/**
 * Reads the land and coast tiles over a box. It is apart from `heldLand` so that a test can read
 * again into a land that is already open.
 */
async function read(land: WorkedLand, box: TexelBox): Promise<void> {
  const placesOf = (level: number) => {
    const { x0, x1, y0, y1 } = tilesOverBox(box, level);
    return Array.from({ length: (x1 - x0 + 1) * (y1 - y0 + 1) }, (_, i) => {
      // Both ends of the range count. With 3 columns, `i` = 4 is the second column of the second
      // row. Columns wrap around the world, rows do not.
      const column = x0 + (i % (x1 - x0 + 1));
      return [wrapTileX(column, level), y0 + Math.floor(i / (x1 - x0 + 1))] as const;
    });
  };
  const level = coastLevel(box.zs);
  await land.tiles.loadLandView(placesOf(DETAIL_Z));
  await land.coast.readCoastTiles(placesOf(level).map(([x, y]) => ({ level, x, y })));
}

async function madeClient() {
  const device = waters.device();
  const { host } = await device.startHost();
  const client = device.join();
  await client.release();
  return { host, client };
}

async function madeLand(box = boxAt(13)) {
  const made = await madeClient();
  return { ...made, land: await heldLand(made.client, box) };
}

/** The part of the texels whose class is not the ground's. */
function wrongPart(classes: ArrayLike<number>, land: number, { zs, x0, y0, w, h }: TexelBox): number {
  const side = TILE * 2 ** zs;
  let wrong = 0;
  for (let at = 0; at < w * h; at += 1) {
    // The ground is asked at the texel's middle, hence the half.
    const lon = lonOfMercX((x0 + (at % w) + 0.5) / side);
    const lat = latOfMercY((y0 + Math.floor(at / w) + 0.5) / side);
    // The comparison with 0 binds first: a texel is wrong when it is land on one side only.
    if ((classes[at] === land) !== heightAt(lon, lat) > 0) wrong += 1;
  }
  return wrong / (w * h);
}

test("land and water of the land map, of the coast polygons and smoothed are those of the ground", async () => {
  const box = boxAt(13);
  const { land } = await madeLand(box);
  const classes = new Uint8Array(box.w * box.h);
  landClassRaster(land.tiles, box, classes);
  // The array starts as zeros, so this shows that every texel was given a class.
  expect(classes.includes(0)).toBe(false);
  expect(wrongPart(classes, LAND_CLASS, box)).toBeLessThan(0.001);
  // In this raster land is 1. A missing raster would count as water everywhere, and each texel of
  // land as wrong.
  expect(wrongPart(coastRaster(land.coast, box) ?? [], 1, box)).toBeLessThan(0.01);
  const read = coastClassTiles(land, 13, box);
  expect([read.whole, wrongPart(read.classes, LAND_CLASS, box) < 0.005]).toEqual([true, true]);
});

test.each([
  ["sure", 0],
  ["25 m off", 25],
])("squares have what a box worked out in one piece gives them, with a shore that is %s", async (_, errM) => {
  const box = { ...boxAt(14), w: 1280, h: 1024 };
  const around = grown(box, 256);
  const { land } = await madeLand(around);
  const { tiles } = land;
  const held = tiles.detail.bind(tiles);
  vi.spyOn(tiles, "detail").mockImplementation((x, y) => {
    const detail = held(x, y);
    // A copy with another error, so that the held detail stays as it was.
    return detail && { ...detail, errM };
  });
  // Ten strips of 128 texels come first, so the box asked for next can be put together from
  // squares worked out at different times.
  for (let i = 0; i < box.w; i += 128) coastClassTiles(land, 14, { ...box, x0: box.x0 + i, w: 128 });
  const { classes, errors } = coastClassTiles(land, 14, box);
  // Some of all that there are: those in the open need no work.
  expect(land.memo.made).toBeGreaterThan(0);
  expect(land.memo.made).toBeLessThan(land.memo.stats()["fields.tiles"] ?? 0);
  const whole = coastClasses(land, 14, around);
  // Scale 1 and `gate` true, as in the call of `eachFreeWater` below; other arguments would give
  // other distances.
  const field = distancesToLand(whole.classes, around.w, around.h, 1, true);
  const cut = <Values extends Uint8Array | Uint16Array>(values: Values, own: Values) => {
    copyTexels(values, around, own, box);
    // The bytes of the whole buffer are compared, so `own` must be an array that fills its buffer,
    // not a part of a longer one.
    return Buffer.from(own.buffer);
  };
  const length = box.w * box.h;
  expect(cut(whole.classes, new Uint8Array(length)).equals(classes)).toBe(true);
  expect(cut(whole.errors, new Uint8Array(length)).equals(errors)).toBe(true);
  const own = new Uint16Array(length);
  eachFreeWater(land, 14, box, undefined, 1, true, (values, square) => copyTexels(values, square, own, box));
  expect(cut(field, new Uint16Array(length)).equals(Buffer.from(own.buffer))).toBe(true);
});

test("beyond the edge of the world there is no shore", async () => {
  const { land } = await madeLand();
  const heard: boolean[] = [];
  // Rows -256 to -129 all lie north of the world's first row. The single answer expected also
  // shows that the box is one square.
  eachFreeWater(land, 11, { zs: 11, x0: 0, y0: -256, w: 128, h: 128 }, undefined, 1, true, (field) => {
    heard.push(field.every((distance) => distance === FREE_Q_MAX));
  });
  expect(heard).toEqual([true]);
});

test("a new release leaves no old shore: what its tiles are not read for yet is worked out again", async () => {
  const box = boxAt(13);
  const around = grown(box, 400);
  const { host, client, land } = await madeLand(around);
  // Counts what had to be worked out anew. The second of two calls in a row should find everything
  // in the memo and give 0.
  const made = () => {
    const before = land.memo.made;
    eachFreeWater(land, 13, box, undefined, 1, true, () => undefined);
    return land.memo.made - before;
  };
  expect([made() > 0, made()]).toEqual([true, 0]);
  waters.service.release = "resurveyed";
  // The listener is added before the host reads, or the change could pass unheard.
  const adopted = new Promise((resolve) => client.adopted.add(resolve));
  await host.read();
  await adopted;
  // The old tiles serve, and what is made from them does not last.
  expect([made() > 0, made()]).toEqual([true, 0]);
  await read(land, around);
  // With the new tiles read, the distances are made once more and then kept.
  expect([made() > 0, made()]).toEqual([true, 0]);
});

test("a view with more shores than are kept loses none of them, until the next one is looked at", async () => {
  const { client } = await madeClient();
  const tiles = new LandTiles(client, undefined, 1);
  const { x0, x1, y0, y1 } = tilesOverBox(boxAt(13), DETAIL_Z);
  const places: DetailPlace[] = [];
  // One tile more on each side than the box needs, to take in more shores.
  for (let y = y0 - 1; y <= y1 + 1; y += 1) for (let x = x0 - 1; x <= x1 + 1; x += 1) places.push([x, y]);
  const held = () => places.filter(([x, y]) => tiles.detail(x, y));
  await tiles.loadLandView(places);
  const shores = places.filter(([x, y]) => tiles.codeAt(x, y) === SPLIT);
  // With a single shore the limit of 1 given above would never be passed, and the test would show
  // nothing.
  expect(shores.length).toBeGreaterThan(1);
  expect(held()).toEqual(shores);
  // The next view names one shore only, and the others are let go.
  await tiles.loadLandView(shores.slice(0, 1));
  expect(held()).toEqual(shores.slice(0, 1));
});

test("coast tiles make room for others in the order in which they were last asked for", async () => {
  const { client } = await madeClient();
  const { coast } = openLand(client);
  const places = Array.from({ length: 65 }, (_, x) => ({ level: 9, x, y: 0 }));
  const [first, second] = places;
  if (!first || !second) throw new Error("no places");
  await coast.readCoastTiles(places.slice(0, 64));
  // Asks again for the first tile, then for the 65th. The first is now among the latest, which
  // leaves the second as the oldest.
  await coast.readCoastTiles([first, ...places.slice(64)]);
  // An empty list is a tile that is held but has no rings; undefined is one that is not held.
  expect([coast.rings(first), coast.rings(second)]).toEqual([[], undefined]);
});

test("whether land lies within a distance is told, or that it is not known", async () => {
  const { land } = await madeLand();
  const { lat, lon } = OBJECTS.westBay;
  const [cx, cy] = cellOf(lat, lon);
  // The distance is given in cells, whose size in metres depends on the latitude.
  const within = (metres: number) => landWithin(land.tiles, cx, cy, metres / cellM(lat));
  expect([within(100), within(3000), within(60_000)]).toEqual([false, true, true]);
  const [far, north] = cellOf(46.98, -30.2);
  expect(landWithin(land.tiles, far, north, 5000 / cellM(46.98))).toBe(false);
  // Far from all that was read the answer is null, not false. The 50 here is in cells.
  expect(landWithin(land.tiles, ...cellOf(10, 10), 50)).toBeNull();
});

describe("in a mosaic", () => {
  /** The whole frame is one mosaic, a texel to a cell, with one value. */
  async function filled(zoom: number, value: number) {
    const { land } = await madeLand(boxAt(zoom, AREA_BOUNDS));
    const row = surveyRow([9, 213, 180], { maxzoom: zoom });
    // The bounds are taken as one tile of zoom 9, so at zoom 11 the frame is 4 tiles to a side.
    const width = TILE * 2 ** (zoom - 9);
    const { data } = planGrid(madeRegistry([row]), { bbox: AREA_BOUNDS, width, height: width });
    const [layout] = data.mosaics;
    if (!layout) throw new Error("no mosaic");
    const values = new Int32Array(layout.w * layout.h).fill(value);
    const all = new Uint8Array(values.length).fill(1);
    const { gx0, gy0 } = mosaicOrigin(data, layout);
    // The index of a place in `values`: its row from the mosaic's origin times the width, plus its
    // column.
    const at = ({ lat, lon }: LatLon) => {
      const side = TILE * 2 ** layout.zs;
      return (Math.floor(mercY(lat) * side) - gy0) * layout.w + Math.floor(mercX(lon) * side) - gx0;
    };
    return { land, data, values, all, at, zs: layout.zs };
  }
  const SEA = { lat: 46.6, lon: -30.2 };
  const { hollinIsland: ISLAND, westBay: BAY } = OBJECTS;

  test.each([
    [10, FREE_E0 - FREE_Q_MAX - FREE_OCEAN_Q],
    [11, FREE_E0 - FREE_Q_MAX],
  ])("a gate makes free water and land of what it marks, at zoom %i", async (zoom, sea) => {
    // -25,000 is deeper than the limit for open ocean, so only the zoom decides: 10 takes the
    // ocean code and 11 does not.
    const { land, data, values, all, at, zs } = await filled(zoom, -25_000);
    expect([data.z, zs]).toEqual([zoom, zoom]);
    const want = freeGateWant(data, 0, all, true);
    if (!want) throw new Error("nothing wanted");
    let groups = 0;
    // Called after each group that was worked out. Answering true lets the run go on to the end.
    await runFreeGates(land, [want], () => {
      groups += 1;
      return true;
    });
    const { made } = land.memo;
    freeGate(land, data, [values], 0, all);
    // All was worked out ahead.
    expect([groups > 1, land.memo.made]).toEqual([true, made]);
    expect([values[at(SEA)], values[at(ISLAND)]]).toEqual([sea, FREE_LAND]);
    // Less distance to land gives a higher code, so the bay must lie above the farthest water.
    expect(values[at(BAY)]).toBeGreaterThan(FREE_E0 - FREE_Q_MAX);
  });

  test("blanks are filled where the land map answers, and only there", async () => {
    const { land, data, values, all, at } = await filled(11, UNKNOWN);
    // The bay has a depth although the mask marks it, and must keep it.
    values[at(BAY)] = -800;
    freeLand(land, data, [values], 0, all);
    expect([SEA, ISLAND, BAY].map((place) => values[at(place)])).toEqual([
      FREE_E0 - FREE_CLEAR_Q - FREE_Q_MAX,
      FREE_LAND,
      -800,
    ]);
    const { client } = await madeClient();
    values.fill(UNKNOWN);
    // A land just opened holds no tiles, so every blank stays.
    freeLand(openLand(client), data, [values], 0, all);
    expect(values.every((value) => value === UNKNOWN)).toBe(true);
  });

  test("land that could not be read stays unknown", async () => {
    // The frame is made before the fault is set, since it reads tiles of its own. Its land is left
    // aside here.
    const { data, values, all, at } = await filled(11, -500);
    const { client } = await madeClient();
    waters.service.fault = "missing";
    waters.service.faulty = /\/b\/(land|coast)/;
    const land = openLand(client);
    const box = boxAt(11, AREA_BOUNDS);
    const before = landAndCoastKey(land, data, box);
    await read(land, box);
    // What a build made of it before it failed serves no longer.
    expect(landAndCoastKey(land, data, box)).not.toBe(before);
    freeGate(land, data, [values], 0, all);
    expect(values[at(ISLAND)]).toBe(UNKNOWN);
  });

  test("so does a shore that had to make room for others", async () => {
    const { land, data, values, all, at } = await filled(11, -500);
    // Stands for a shore whose detail was let go after it had been read.
    vi.spyOn(land.tiles, "detail").mockReturnValue(undefined);
    freeGate(land, data, [values], 0, all);
    expect(values[at(ISLAND)]).toBe(UNKNOWN);
  });

  test("coarse depths keep to the shore: none on land, and none dry at sea", async () => {
    const { land, data, values, at } = await filled(11, -300);
    const levels = new CoarseLevels(values.length);
    const [{ w, h } = { w: 0, h: 0 }] = data.mosaics;
    levels.fill({ i0: 0, i1: w, j0: 0, j1: h }, w, 3, true);
    // A dry value in the bay, where the land map has water. It should come out as -1 in the depths
    // and as unknown in the lines.
    values[at(BAY)] = 40;
    // Copied after the bay is set, so the lines start with the same dry value.
    const lines = values.slice();
    coarseCoast(land, data, [values], [lines], 0, levels, null);
    expect([ISLAND, BAY, SEA].map((place) => values[at(place)])).toEqual([FREE_LAND_ELEV, -1, -300]);
    expect([ISLAND, BAY, SEA].map((place) => lines[at(place)])).toEqual([FREE_LAND_ELEV, UNKNOWN, -300]);

    const deepening = new Int32Array(values.length).fill(-5);
    // Without lines, and with a function that answers -4000 everywhere. The open sea takes that
    // depth in full.
    coarseCoast(land, data, [deepening], null, 0, levels, () => -4000);
    expect(deepening[at(SEA)]).toBe(-4000);
    // Texels strictly between the two depths show that the shore holds the deepening back by
    // degrees.
    const nearShore = deepening.filter((value) => value < -5 && value > -4000);
    expect(nearShore.length).toBeGreaterThan(100);
  });
});
