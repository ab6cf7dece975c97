import type { FeatureCollection } from "geojson";
import { expect, test, vi } from "vitest";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import type { ChartHost } from "../map/chartHost.ts";
import { PlaceLayer } from "./placeLayer.ts";

test("thousands of places are drawn in few steps, the best known above the others and the own one over all", () => {
  const place = (i: number): ShownPlace => ({
    ...{ id: `${i}`, kind: "anchorage", name: "", lon: 0, lat: 0, photos: [], facts: {}, flag_state: null },
    ...({ review_n: i % 500, pending: i === 7 } as ShownPlace),
  });
  let drawn: FeatureCollection | undefined;
  const map = { on: () => {}, getZoom: () => 0 };
  const inView = () => () => false;
  const host = { map, inView, addSource: () => {}, addLayer: () => {}, setVis: () => {}, stand: () => {} };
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
  expect(ranks).toEqual([...ranks].sort((a, b) => a - b));
  expect([properties.length, properties.at(-1)?.id]).toEqual([5000, "7"]);
  // The renderer draws each by itself.
  expect(new Set(ranks).size).toBeLessThan(16);
});

test("a photo that arrives changes its own place alone, and what is told again nothing", async () => {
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
    map: {
      ...{ on() {}, getZoom: () => 14, listImages: () => [], getSource() {} },
      ...{ getCenter: () => ({ lng: 0 }), project: () => ({ x: 0, y: 0 }) },
    },
    art: { soon: (_: string, run: () => void) => run() },
    put: (source: string, { features }: FeatureCollection, _: unknown, append = false) => {
      if (source === "destination-src") puts.push([features.map(({ id }) => id).join(), append]);
    },
  };
  const layer = new PlaceLayer(
    () => {},
    async (photo) => (photo === "quay" ? new Blob() : null),
  );
  layer.addLayers(host as unknown as ChartHost);
  const places = [place("cove"), place("quay")] as unknown as ShownPlace[];
  layer.show(places);
  layer.show([...places]);
  await vi.waitFor(() => expect(puts).toHaveLength(3));
  expect(puts.slice(1)).toEqual([
    ["cove,quay", false],
    ["quay", true],
  ]);

  // Another account may not be shown it.
  layer.photos.forget();
  expect(puts).toHaveLength(4);
  vi.unstubAllGlobals();
});

test("where the date line runs through a bay, the place nearest to the finger comes first", () => {
  const place = (id: string, lon: number) => ({ id, kind: "anchorage", name: id, lon, lat: 0, photos: [], facts: {} });
  const map = {
    ...{ on: () => {}, getZoom: () => 0, getLayer: () => ({}), getCenter: () => ({ lng: 179.99 }) },
    project: ([lng = 0]) => ({ x: (lng - 179.99) * 1000, y: 0 }),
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

test("a disc stays beside its danger while the marks of a new view come in", () => {
  let isBeside = false;
  const rock = { geometry: { type: "Point", coordinates: [0, 0] }, properties: { cls: "rock" } };
  const map = {
    ...{ on() {}, getZoom: () => 14, getLayer() {}, getCenter: () => ({ lng: 0 }), project: () => ({ x: 0, y: 0 }) },
    ...{ getSource: () => ({}), isSourceLoaded: () => true, querySourceFeatures: () => [rock] },
  };
  const host = {
    ...{ map, addSource() {}, addLayer() {}, setVis() {}, stand() {}, inView: () => () => true },
    put: (source: string, { features: [first] }: FeatureCollection) => {
      if (source === "destination-src") isBeside = first?.properties?.aside[0] > 0;
    },
  };
  const layer = new PlaceLayer(
    () => {},
    async () => null,
  );
  layer.addLayers(host as unknown as ChartHost);
  layer.show([{ id: "rock", kind: "caution", lon: 0, lat: 0, photos: [], facts: {} }] as unknown as ShownPlace[]);
  const looked = (marks: object) => {
    Object.assign(map, marks);
    layer.keepClearOfMarks();
    return isBeside;
  };
  expect(looked({})).toBe(true);
  expect(looked({ querySourceFeatures: () => [], isSourceLoaded: () => false })).toBe(true);
  expect(looked({ isSourceLoaded: () => true })).toBe(false);
});

test.each([
  ["beside its danger, once that has come", true, true],
  ["in its place, once no danger has come", true, false],
  ["in its place after a while, where the marks never come", false, false],
])("a disc is first drawn %s", (_, doCome, isDanger) => {
  vi.useFakeTimers();
  const rock = { geometry: { type: "Point", coordinates: [0, 0] }, properties: { cls: "rock" } };
  const map = {
    ...{ on() {}, getZoom: () => 14, getLayer() {}, getCenter: () => ({ lng: 0 }), project: () => ({ x: 0, y: 0 }) },
    ...{ getSource: () => ({}), isSourceLoaded: () => false, querySourceFeatures: (): object[] => [] },
  };
  const seen: boolean[] = [];
  const host = {
    ...{ map, addSource() {}, addLayer() {}, setVis() {}, stand() {}, inView: () => () => true },
    put: (source: string, { features }: FeatureCollection) => {
      if (source !== "destination-src") return;
      for (const { properties } of features) if (!properties?.waits) seen.push(properties?.aside[0] > 0);
    },
  };
  const layer = new PlaceLayer(
    () => {},
    async () => null,
  );
  layer.addLayers(host as unknown as ChartHost);
  layer.show([{ id: "rock", kind: "caution", lon: 0, lat: 0, photos: [], facts: {} }] as unknown as ShownPlace[]);
  layer.keepClearOfMarks();
  expect(seen).toEqual([]);
  if (doCome) {
    Object.assign(map, { isSourceLoaded: () => true, querySourceFeatures: () => (isDanger ? [rock] : []) });
    layer.keepClearOfMarks();
    expect(seen).toEqual([isDanger]);
  }
  vi.runAllTimers();
  expect(seen).toEqual([isDanger]);
  vi.useRealTimers();
});
