/*
 * Runs PlaceLayer without a browser, against a map and a host made by hand that hold just what the
 * tests need. What the layer hands to the host's put for "destination-src" is caught and compared,
 * or its hits are asked for. The tests about dangers share one helper, whose view they change
 * between steps to let tiles load, fail or stay away.
 */
import type { FeatureCollection } from "geojson";
import { expect, test, vi } from "vitest";
import { mercX, mercY } from "../../../src/geo.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import type { ChartHost } from "../map/chartHost.ts";
import { PlaceLayer } from "./placeLayer.ts";

/**
 * A map at rest at zoom 14 that puts every spot at 0,0. It has no sources, so markRoom finds no
 * signs and the discs have nothing to avoid.
 */
const MAP = {
  ...{ on() {}, getZoom: () => 14, isMoving: () => false, listImages: () => [], getLayer() {}, getSource() {} },
  ...{ getCenter: () => ({ lng: 0 }), project: () => ({ x: 0, y: 0 }) },
};

test("thousands of places are drawn in few steps, the best known above the others and the own one over all", () => {
  // Review counts run from 0 to 499, each shared by ten of the 5000 places. The own one has just
  // 7, so its count alone would not bring it to the top.
  const place = (i: number): ShownPlace => ({
    ...{ id: `${i}`, kind: "anchorage", name: "", lon: 0, lat: 0, photos: [], facts: {}, flag_state: null },
    ...({ review_n: i % 500, pending: i === 7 } as ShownPlace),
  });
  let drawn: FeatureCollection | undefined;
  const inView = () => () => false;
  const host = { map: MAP, inView, addSource: () => {}, addLayer: () => {}, setVis: () => {}, stand: () => {} };
  const put = (source: string, data: FeatureCollection) => {
    if (source === "destination-src") drawn = data;
  };
  const layer = new PlaceLayer(
    () => {},
    async () => null,
  );
  layer.addLayers({ ...host, put } as unknown as ChartHost);
  layer.show(Array.from({ length: 5000 }, (_, i) => place(i)));
  const properties = drawn?.features.map((feature) => feature.properties ?? {}) ?? [];
  const ranks = properties.map(({ rank }) => Number(rank));
  // Later features are drawn over earlier ones, so the list itself must already be in the order of
  // rank.
  expect(ranks).toEqual([...ranks].sort((a, b) => a - b));
  expect([properties.length, properties.at(-1)?.id]).toEqual([5000, "7"]);
  // The renderer draws each by itself.
  expect(new Set(ranks).size).toBeLessThan(16);
});

test("a photo that arrives changes its own place alone, and what is told again nothing", async () => {
  // ChartPhotos calls both of these browser functions. A picture without size is enough: squareOf
  // gives null for it, but the change is told all the same.
  vi.stubGlobal("createImageBitmap", async () => ({ width: 0, height: 0, close() {} }));
  vi.stubGlobal(
    "OffscreenCanvas",
    class {
      getContext() {}
    },
  );
  const place = (id: string) => ({ id, kind: "anchorage", name: id, lon: 0, lat: 0, photos: [{ id }], facts: {} });
  const puts: unknown[] = [];
  const host = {
    ...{ addSource() {}, addLayer() {}, setVis() {}, stand() {}, inView: () => (_: number, lat: number) => lat === 0 },
    map: MAP,
    art: { soon: (_: string, run: () => void) => run() },
    // The third argument is passed over; what counts is which places are put, and whether they are
    // added to the others or replace them.
    put: (source: string, { features }: FeatureCollection, _: unknown, append = false) => {
      if (source === "destination-src") puts.push([features.map(({ id }) => id).join(), append]);
    },
  };
  // For "cove" nothing is read, so ChartPhotos drops it without telling; the photo of "quay" is
  // the one that arrives.
  const layer = new PlaceLayer(
    () => {},
    async (photo) => (photo === "quay" ? new Blob() : null),
  );
  layer.addLayers(host as unknown as ChartHost);
  const places = [place("cove"), place("quay")] as unknown as ShownPlace[];
  layer.show(places);
  // Another array with the same place objects, as when a list is told again.
  layer.show([...places]);
  // Photos are read through promises, so the last put comes some time after show has returned.
  await vi.waitFor(() => expect(puts).toHaveLength(3));
  expect(puts.slice(1)).toEqual([
    ["cove,quay", false],
    ["quay", true],
  ]);

  // Another account may not be shown it.
  layer.photos.forget();
  // forget tells of its photos before it returns, so there is no need to wait here.
  expect(puts).toHaveLength(4);
  vi.unstubAllGlobals();
});

test("where the date line runs through a bay, the place nearest to the finger comes first", () => {
  const place = (id: string, lon: number) => ({ id, kind: "anchorage", name: id, lon, lat: 0, photos: [], facts: {} });
  const map = {
    ...{ ...MAP, getZoom: () => 0, getLayer: () => ({}), getCenter: () => ({ lng: 179.99 }) },
    // A thousand pixels for each degree: "west" is at 0. "east" is at 20, right under the finger,
    // if its longitude is taken as 180.01, but at -359980 if taken as written.
    project: ([lng = 0]) => ({ x: (lng - 179.99) * 1000, y: 0 }),
    // The map names "west" first, so the order expected below can't simply be the map's own.
    queryRenderedFeatures: () => ["west", "east"].map((id) => ({ properties: { id }, layer: { type: "symbol" } })),
  };
  const inView = () => () => false;
  const host = { map, inView, addSource() {}, addLayer() {}, setVis() {}, stand() {}, put() {} };
  const layer = new PlaceLayer(
    () => {},
    async () => null,
  );
  layer.addLayers(host as unknown as ChartHost);
  layer.show([place("west", 179.99), place("east", -179.99)] as unknown as ShownPlace[]);
  expect(layer.hitsAt({ x: 20, y: 0 }).map(({ key }) => key)).toEqual(["east", "west"]);
});

/** A chart with one place, whose marks come and go. Tells how its disc is drawn: not at all, in its place, or beside. */
function placeAmongMarks() {
  const place = { id: "rock", kind: "caution", lon: 0.14, lat: 0.14, photos: [], facts: {} };
  const rock = { geometry: { type: "Point", coordinates: [place.lon, place.lat] }, properties: { cls: "rock" } };
  // Read anew at each call of the map and its tiles, so changing a field here changes what the
  // layer meets next.
  const view = { zoom: 14, have: "loaded", isDanger: true };
  const tiles = {
    _source: { minzoom: 0, maxzoom: 14 },
    getIds: () => ["tile"],
    getTileByID() {
      // The single tile is the one that holds the place at the present zoom: for longitude 0.14,
      // column 8198 at zoom 14 and 512 at zoom 10.
      const [x, y] = [mercX(place.lon), mercY(place.lat)].map((at) => Math.floor(at * 2 ** view.zoom));
      return { state: view.have, tileID: { canonical: { z: view.zoom, x, y } } };
    },
  };
  const map = {
    ...{
      ...MAP,
      getZoom: () => view.zoom,
      getSource: () => ({}),
      style: { tileManagers: { "hazard-dot-src": tiles } },
    },
    // As with real tiles, the rock can't be found until its tile is loaded.
    querySourceFeatures: () => (view.isDanger && view.have === "loaded" ? [rock] : []),
  };
  let drawn: Record<string, unknown> = {};
  const host = {
    ...{ map, addSource() {}, addLayer() {}, setVis() {}, stand() {}, inView: () => () => true },
    put: (source: string, { features: [first] }: FeatureCollection) => {
      if (source === "destination-src") drawn = first?.properties ?? {};
    },
  };
  const layer = new PlaceLayer(
    () => {},
    async () => null,
  );
  layer.addLayers(host as unknown as ChartHost);
  const disc = (): string => {
    const { to, aside } = drawn as { to: number; aside: readonly [number, number] };
    // A feature whose "to" is below the present zoom is taken as not drawn.
    if (to < view.zoom) return "not drawn";
    // The step to the right is the first that besideMarks lists, and it stays first among equally
    // short ones.
    return aside[0] > 0 ? "beside" : "in place";
  };
  // The view changes under a place that is already shown, while show hands the place over again.
  const look = (change: Partial<typeof view>): string => {
    Object.assign(view, change);
    layer.keepClearOfMarks();
    return disc();
  };
  const show = (change: Partial<typeof view>): string => {
    Object.assign(view, change);
    layer.show([place] as unknown as ShownPlace[]);
    return disc();
  };
  return { disc, look, show };
}

test("a disc stays beside its danger while the marks of a new view come in", () => {
  const { look, show } = placeAmongMarks();
  expect(show({})).toBe("beside");
  // No rock is found while the tile loads, yet that must not be taken for a spot without danger,
  // or the disc would jump back and forth.
  expect(look({ have: "loading" })).toBe("beside");
  expect(look({ have: "loaded", isDanger: false })).toBe("in place");
});

test.each([
  ["beside its danger, once that has come", "loaded", true, "beside"],
  ["in its place, once no danger has come", "loaded", false, "in place"],
  ["in its place, where the marks cannot be had", "errored", true, "in place"],
  ["in its place after a while, where the marks never come", "loading", true, "in place"],
])("a disc is first drawn %s", (_, have, isDanger, drawn) => {
  // Must come before the layer is made, so that its wait for marks runs on the false clock.
  vi.useFakeTimers();
  const { disc, look, show } = placeAmongMarks();
  expect(show({ have: "loading" })).toBe("not drawn");
  // A tile that failed settles the matter at once; one still loading leaves the disc undrawn until
  // the timers have run.
  expect(look({ have, isDanger })).toBe(have === "loading" ? "not drawn" : drawn);
  vi.runAllTimers();
  expect(disc()).toBe(drawn);
  vi.useRealTimers();
});

test("a disc that was seen from far out is not drawn close in before the marks there are known", () => {
  const { look, show } = placeAmongMarks();
  expect(show({ zoom: 10, isDanger: false })).toBe("in place");
  // What was found at zoom 10 doesn't hold for zoom 14, where the rock may show.
  expect(look({ zoom: 14, have: "loading", isDanger: true })).toBe("not drawn");
  expect(look({ have: "loaded" })).toBe("beside");
  // Back far out, the disc keeps the place it has while the marks load, and is not hidden again.
  expect(look({ zoom: 10, have: "loading" })).toBe("beside");
});
