/*
 * Sweeps small areas of made-up waters through a `TiledProductReader` and checks which tiles it
 * asks for, what features come back and how failures are worded. The tests share one `waters`,
 * while each reader gets a device and client of its own. Faults are set on the shared service, so
 * a test that sets one has to take it back before others read. The last test swaps the product's
 * description for one with archives, which takes the other way through the manifest code.
 */
import { expect, test } from "vitest";
import { FEATURES_PRODUCT } from "../../src/data/features/featuresProduct.ts";
import type { Bbox } from "../../src/geo.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import type { ProductDescription } from "./productManifest.ts";
import { boxZoom, TiledProductReader } from "./tiledProductReader.ts";

/**
 * Small enough to lie in one tile of zoom 8, 106/90: its west edge gives (180 - 30.03) / 360 * 256
 * = 106.6.
 */
const BAY: Bbox = [-30.03, 46.81, -29.97, 46.85];
/**
 * The label returns in the expected messages as "Charted hazard data".
 */
const HAZARDS = { ...FEATURES_PRODUCT, label: "charted-hazard" };
const MARKS = { layers: ["official", "osm"] } as const;

const waters = new SampleWaters();

async function madeReader() {
  const { startHost, join } = waters.device();
  await startHost();
  const client = join();
  // Waits for the release before the reader exists, so a fault that a test sets afterwards meets
  // the reads that follow it.
  await client.release();
  return new TiledProductReader(HAZARDS, client);
}

test("a sweep gives the features of an area by layer: whole tiles from afar, pieces close by", async () => {
  const reader = await madeReader();
  const wanted: string[] = [];
  const { tiles, keys, ...facts } = await reader.sweep(BAY, {
    ...MARKS,
    onTiles: (all) => wanted.push(...all.map(({ source, z }) => `${source} ${z}`)),
  });
  expect(facts).toMatchObject({ failures: [], failureReasons: {}, capped: false });
  expect(tiles.official.flat().map(({ properties }) => properties.name)).toContain("Tar Rock");
  // `land` was not asked for, yet has an empty list.
  expect([tiles.land, keys.osm.length > 0]).toEqual([[], true]);
  // Both layers are read at zoom 11 only, with no whole tile beside the pieces.
  expect(new Set(wanted)).toEqual(new Set(["features/v1/c/official 11", "features/v1/c/osm 11"]));

  const far = await reader.sweep(BAY, { ...MARKS, zoom: 6 });
  // Seen from zoom 6, the layer is still read in its own tiles, which are of zoom 8.
  expect(far.keys.official).toEqual([expect.stringMatching(/official\|8\/106\/90$/)]);
  expect(far.tiles.official.flat().map(({ properties }) => properties.name)).toContain("Tar Rock");

  // The same sweep again has to do without a single request.
  waters.asked = [];
  await reader.sweep(BAY, MARKS);
  expect(waters.asked).toEqual([]);
});

test("an area that needs too many pieces is read in whole tiles, or not at all", async () => {
  const reader = await madeReader();
  // One tile at zoom 8, but columns 852 to 855 at zoom 11. Two layers therefore need two whole
  // tiles, which a limit of 2 admits and a limit of 1 does not.
  const area: Bbox = [-30.2, 46.6, -29.6, 47];
  const { keys, capped } = await reader.sweep(area, { ...MARKS, zoom: 12, maxTiles: 2 });
  expect([capped, keys.official.length, keys.osm.length]).toEqual([false, 1, 1]);
  expect(await reader.sweep(area, { ...MARKS, zoom: 12, maxTiles: 1 })).toMatchObject({ capped: true });
  expect(await reader.capped(area, 1, MARKS.layers)).toBe(true);
  expect(await reader.capped(area, 2, MARKS.layers)).toBe(false);
  // 90 degrees are a quarter of the way round, the width of one tile at zoom 2.
  expect(boxZoom([0, 0, 90, 0])).toBe(2);
});

test("what fails is told by reason, and read again later", async () => {
  const reader = await madeReader();
  waters.service.fault = "off";
  const none = await reader.sweep(BAY);
  expect(none).toMatchObject({ manifest: null, failureReasons: { network: 1 } });
  expect(none.failures).toEqual(["Charted hazard data unreachable (no connection)"]);

  waters.service.fault = undefined;
  const other = await madeReader();
  // Reads the manifest while all is well, so that the fault below strikes tiles only.
  await other.manifest();
  waters.service.fault = "missing";
  // Limits the fault to paths of the `osm` blocks; `official` has to arrive all the same.
  waters.service.faulty = /\/b\/osm/;
  const { tiles, failures } = await other.sweep(BAY, MARKS);
  expect([tiles.official.flat().length > 0, tiles.osm.flat().length]).toEqual([true, 0]);
  expect(failures).toEqual(["Some charted hazard data failed to load (server error)"]);
  waters.service.fault = undefined;
  // The same reader, so a failed tile must not be remembered as failed or as empty.
  expect(await other.sweep(BAY, MARKS)).toMatchObject({ failures: [] });
});

test("called off, a sweep ends with the caller's reason", async () => {
  const reader = await madeReader();
  const stop = new AbortController();
  const sweep = reader.sweep(BAY, { signal: stop.signal });
  // Aborted with an error of its own, to tell the caller's reason from a general abort error.
  stop.abort(new Error("moved on"));
  await expect(sweep).rejects.toThrow("moved on");
});

test("a product of archives is read from each archive that reaches into the tile", async () => {
  const archived: ProductDescription<"official", unknown, unknown> = {
    ...HAZARDS,
    layers: ["official"],
    optional: [],
    meta: () => null,
    valid: (feature): feature is unknown => feature !== null,
    held: (features) => features,
    // Only the first reaches into tile 8/106/90. The second lies far to the east, so one key is
    // expected and not two.
    archives: () => [
      { bounds: BAY, archive: "c/official-0123456789ab.pmtiles" },
      { bounds: [10, 10, 11, 11], archive: "elsewhere-0123456789ab.pmtiles" },
    ],
  };
  const { startHost, join } = waters.device();
  await startHost();
  const reader = new TiledProductReader(archived, join());
  const { keys, tiles } = await reader.sweep(BAY);
  expect(keys.official).toEqual([expect.stringMatching(/c\/official-0123456789ab\.pmtiles\/8\/106\/90\.json\.gz$/)]);
  expect(tiles.official.flat().length).toBeGreaterThan(0);
});
