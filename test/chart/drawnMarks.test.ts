// Charted marks on their way from the tiles onto the chart: what a finger on one reads, and that no disc hides it.
import { VectorTile } from "@mapbox/vector-tile";
import { featureFilter } from "@maplibre/maplibre-gl-style-spec";
import type { Map as MapRenderer } from "maplibre-gl";
import { PbfReader } from "pbf";
import { expect, test } from "vitest";
import { markLayers } from "../../page/chart/features/markLayers.ts";
import { LAND_SOURCE, MarkSources } from "../../page/chart/features/markSources.ts";
import { markTaps } from "../../page/chart/features/markTaps.ts";
import { besideMarks, markRoom } from "../../page/chart/places/clearOfMarks.ts";
import { parseMarkTileUrl } from "../../src/chart/markTiles/markTileUrl.ts";
import { toWorldPixels } from "../../src/chart/shapes/worldPixels.ts";
import type { LatLon } from "../../src/geo.ts";
import { chart } from "../../src/i18n/en/chart.ts";
import { data } from "../../src/i18n/en/data.ts";
import { format } from "../../src/i18n/en/format.ts";
import { map as mapWords } from "../../src/i18n/en/map.ts";
import { opsCore } from "../../src/i18n/en/opsCore.ts";
import { useEnglish } from "../../src/i18n/index.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { markTileBuilder } from "../../workers/markTiles/buildMarkTile.ts";
import { makeMarkReaders } from "../../workers/markTiles/markReaders.ts";
import { SampleWaters } from "../made/sampleWaters.ts";

// Builds mark tiles from the sample waters and puts them behind a made-up map, so that taps and
// discs are tested without a renderer. The tile addresses come from the chart's own sources, one
// tile is built for each, and queries are answered by reading these tiles through the filters of
// the chart's own layers. The map has its origin at the asked place, so a finger at 0, 0 lies on
// the mark. The last test needs no tiles and places its three marks by hand.
useEnglish([chart, data, format, mapWords, opsCore]);
const waters = new SampleWaters();
const ZOOM = 14;
const noLabels = { build: () => Promise.reject(new Error("no labels here")), signsAbout: () => [] };

/** The map with the place in its middle: the chart's own sources and layers of marks, over one tile of each. */
async function mapAt({ lon, lat }: LatLon): Promise<MapRenderer> {
  const device = waters.device();
  await device.startHost();
  const build = markTileBuilder(makeMarkReaders(device.join()), noLabels);
  const middle = toWorldPixels(lon, lat, ZOOM);
  // A tile is 512 pixels wide here: a middle at 1300, 700 lies in tile 2, 1. Nothing but that tile
  // is read, so a mark beyond its edge is missing even when it is near.
  const [x, y] = middle.map((px) => Math.floor(px / 512)) as [number, number];
  const addresses = new Map<string, string>();
  // Takes the place of the map's own method and keeps the first address of each source, which
  // getSource answers from later.
  const addSource = (id: string, { tiles: [address = ""] }: { tiles: string[] }) => addresses.set(id, address);
  new MarkSources({ addSource } as unknown as MapRenderer).add();
  // No tile is built for the land, and getSource then knows nothing of it either.
  addresses.delete(LAND_SOURCE);
  const tiles = new Map<string, VectorTile>();
  for (const [id, address] of addresses) {
    const request = parseMarkTileUrl(address.replace("{z}/{x}/{y}", [ZOOM, x, y].join("/")));
    const { bytes } = await build(request, new AbortController().signal);
    tiles.set(id, new VectorTile(new PbfReader(bytes)));
  }
  const read = (source: unknown, layerName: unknown, filter: unknown) => {
    const layer = tiles.get(String(source))?.layers[String(layerName)];
    const isWanted = featureFilter(filter as never).filter;
    // A tile that lacks the layer counts as length 0 and gives an empty list. What passes the
    // filter is turned from tile coordinates into longitude and latitude, which project takes.
    const all = Array.from({ length: layer?.length ?? 0 }, (_, i) => layer?.feature(i));
    return all.flatMap((one) =>
      one && isWanted({ zoom: ZOOM }, one as never, { z: ZOOM, x, y } as never) ? [one.toGeoJSON(x, y, ZOOM)] : [],
    );
  };
  // Pixels from the middle, with the asked place at 0, 0. This holds for a bearing of 0 and for
  // ZOOM, which are what the map below reports.
  const project = ([lng = 0, lt = 0]: readonly number[]) => {
    const [px, py] = toWorldPixels(lng, lt, ZOOM);
    return { x: px - (middle[0] as number), y: py - (middle[1] as number) };
  };
  const layers = new Map(markLayers().map((layer) => [layer.id, layer]));
  const made = {
    ...{ project, getZoom: () => ZOOM, getBearing: () => 0, getCenter: () => ({ lng: lon, lat }) },
    ...{ getSource: (id: string) => addresses.get(id), getLayer: (id: string) => layers.get(id) },
    getLayersOrder: () => [...layers.keys()],
    querySourceFeatures: (source: string, { sourceLayer, filter }: { sourceLayer: string; filter?: unknown }) =>
      read(source, sourceLayer, filter),
    queryRenderedFeatures: ([[left, top], [right, bottom]]: [number[], number[]], wanted: { layers: string[] }) =>
      wanted.layers.flatMap((id) => {
        // Spreading an unknown layer gives an empty object: its source is undefined, no tile is
        // found, and the list stays empty.
        const { source, "source-layer": name, filter } = { ...layers.get(id) } as Record<string, unknown>;
        return read(source, name, filter).flatMap((feature) => {
          if (feature.geometry.type !== "Point") return [];
          const at = project(feature.geometry.coordinates);
          // The edges count as inside: a box from -10 to 10 takes a mark at 10 and leaves one at
          // 11. Lines and areas were dropped before, as they have no single point to compare.
          const isHit = at.x >= Number(left) && at.x <= Number(right) && at.y >= Number(top) && at.y <= Number(bottom);
          // A renderer tells with each hit which layer drew it. Features from a tile do not, so a
          // symbol with an icon is added.
          return isHit ? [{ ...feature, layer: { type: "symbol", layout: { "icon-image": "drawn" } } }] : [];
        });
      }),
  };
  return made as unknown as MapRenderer;
}

test.each([
  ["Tar Rock", OBJECTS.tarRock, ["Rock awash · Tar Rock"]],
  ["a dangerous wreck", OBJECTS.wreck, ["Dangerous wreck · Wreck of the Corrie"]],
  ["a light", OBJECTS.skerrow, ["Skerrow"]],
  ["a buoy of both charts", OBJECTS.portMark, ["West Bay Port"]],
])("%s: a finger reads what it is, and a sailor's disc stands beside it", async (_, place, labels) => {
  const map = await mapAt(place);
  const meaning = { isTaken: () => false, isSeeking: () => false };
  const taps = markTaps(map, meaning, () => {});
  // The whole list is compared, so a buoy that both charts hold has to come out once and not
  // twice.
  expect(taps.hitsAt({ x: 0, y: 0 }).map(({ label }) => label)).toEqual(labels);
  const { x, y } = besideMarks(markRoom(map))({ x: 0, y: 0 }, 13);
  // The direction is left open, only the distance counts: a disc that stayed on the mark would
  // give 0.
  expect(Math.hypot(x, y)).toBeGreaterThan(20);
});

test("the mark under the finger comes first, and alone where an anchorage is sought: only what lies beside it is a choice then", () => {
  const marks = [-29.9, -30, -30.1].map((lon) => ({
    ...{ geometry: { type: "Point", coordinates: [lon, 46.8] }, properties: { cls: "buoy" } },
    layer: { type: "symbol", layout: { "icon-image": "drawn" } },
  }));
  const map = {
    ...{ getBearing: () => 0, getLayer: () => ({ type: "symbol" }), getLayersOrder: () => ["feat-pt"] },
    getCenter: () => ({ lng: -30 }),
    // A degree is 100 pixels, so the marks lie at x 10, 0 and -10. From the finger at -2 they are
    // 12, 2 and 8 away, which gives the order -30, -30.1, -29.9.
    project: ([lng = 0]: readonly number[]) => ({ x: 100 * (lng + 30), y: 0 }),
    // All three come back whatever box is asked for, so it is markTaps that sorts them and leaves
    // some out.
    queryRenderedFeatures: () => marks,
  } as unknown as MapRenderer;
  const hits = (isTaken: boolean, isSeeking: boolean) =>
    markTaps(map, { isTaken: () => isTaken, isSeeking: () => isSeeking }, () => {})
      .hitsAt({ x: -2, y: 0 })
      .map(({ lon }) => lon);
  expect([hits(false, false), hits(false, true), hits(true, false)]).toEqual([[-30, -30.1, -29.9], [-30], []]);
});
