/*
 * Drives `OverlaySources` and `LayerVisibility` against a fake renderer and checks which writes
 * reach the map, and in what order. Layer changes and source writes go into one shared log, so a
 * test can tell that a layer was shown before its data was set. Tests put data, move or rest the
 * fake camera, and compare what the log took in since it was last emptied. Callbacks go to a
 * separate list, which shows whose data landed.
 */
import type { FeatureCollection } from "geojson";
import type { Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { pointFeature } from "./features.ts";
import { LayerVisibility } from "./layerVisibility.ts";
import { OverlaySources } from "./overlaySources.ts";

/** A map of one layer for each source, which notes what it is told. */
function made(...ids: string[]) {
  const told: unknown[] = [];
  const shown = new Map(ids.map((id) => [`${id}-lyr`, "visible"]));
  let [isMoving, west] = [false, -180];
  let moveEnd = () => {};
  const source = (id: string) => ({
    type: "geojson",
    setData: ({ features }: FeatureCollection) => told.push([id, "set", features.length]),
    updateData: ({ add }: { add: unknown[] }) => told.push([id, "add", add.length]),
  });
  const map = {
    // The event name is ignored and the last handler wins. `isSourceLoaded` answers true below, so
    // `OverlaySources` adds no `sourcedata` handler that would replace its `moveend` one.
    on: (_event: string, hear: () => void) => {
      moveEnd = hear;
    },
    off: () => {},
    isMoving: () => isMoving,
    isSourceLoaded: () => true,
    getSource: (id: string) => (ids.includes(id) ? source(id) : undefined),
    getLayersOrder: () => [...shown.keys()],
    getLayer: (id: string) => (shown.has(id) ? { type: "circle", source: id.slice(0, -4) } : undefined),
    getLayoutProperty: (id: string) => shown.get(id),
    setLayoutProperty: (id: string, _name: string, value: string) => {
      shown.set(id, value);
      told.push([id, value]);
    },
  } as unknown as MapRenderer;
  const visibility = new LayerVisibility(map);
  // Read at each call, so `look` takes effect at once. `look(90)` leaves a view from 90 to 180
  // degrees, with points near longitude 0 out of sight.
  const view = { metresPerPx: () => 1, viewBbox: () => [west, -80, 180, 80] as const };
  const sources = new OverlaySources(map, visibility, view);
  // Needs `sources` to exist. Nothing is held yet, so the layers are hidden here, which already
  // writes to the log.
  visibility.index((id) => sources.holds(id));
  return {
    sources,
    visibility,
    taken: () => told.splice(0),
    move: () => {
      isMoving = true;
    },
    look: (from: number) => {
      west = from;
    },
    rest: () => {
      isMoving = false;
      moveEnd();
    },
  };
}

/**
 * Ids equal the longitudes: `points(1, 5)` is one point with id 5, which follows on `points(5)`
 * with ids 0 to 4 without replacing one.
 */
const points = (count: number, from = 0): FeatureCollection => ({
  type: "FeatureCollection",
  features: Array.from({ length: count }, (_, i) => ({ ...pointFeature({ lon: from + i, lat: 0 }), id: from + i })),
});

test("layers show before their first data lands and hide after the last went", () => {
  const { sources, taken } = made("trail");
  expect(taken()).toEqual([["trail-lyr", "none"]]);
  sources.put("trail", points(1));
  sources.put("trail", points(0));
  // The map has no such source, so `put` gives up before it touches a layer.
  sources.put("elsewhere", points(1));
  expect(taken()).toEqual([
    ["trail-lyr", "visible"],
    ["trail", "set", 1],
    ["trail", "set", 0],
    ["trail-lyr", "none"],
  ]);
});

test("while the camera moves only the newest data is held, but an empty source fills at once", () => {
  const { sources, taken, move, rest } = made("ops-src", "trail");
  sources.put("ops-src", points(1));
  taken();
  move();
  const landed: string[] = [];
  // `ops-src` is filled and not a live source, so this is held. The next call replaces it along
  // with its callback, and `second` never lands.
  sources.put("ops-src", points(2), () => landed.push("second"));
  sources.put("ops-src", points(3), () => landed.push("third"));
  sources.put("trail", points(4), () => landed.push("trail"));
  expect(taken()).toEqual([
    ["trail-lyr", "visible"],
    ["trail", "set", 4],
  ]);
  rest();
  expect(taken()).toEqual([["ops-src", "set", 3]]);
  expect(landed).toEqual(["trail", "third"]);
});

test("the boat's way grows out of sight, and is there when the camera comes", () => {
  const { sources, taken, look, rest } = made("vessel-trail-tail-src");
  const put = (count: number) => sources.put("vessel-trail-tail-src", points(count));
  look(90);
  // The first fills an empty source and is drawn even out of sight. The other two differ only by
  // points that cannot be seen from here, so they wait.
  expect([put(1), put(2), put(3)]).toEqual([true, false, false]);
  taken();
  look(-180);
  rest();
  expect(taken()).toEqual([["vessel-trail-tail-src", "set", 3]]);
  rest();
  expect(taken()).toEqual([]);
});

test("a track that is held lands before the fix that is added to it", () => {
  const { sources, taken, move, rest } = made("trail");
  sources.put("trail", points(1));
  taken();
  move();
  const landed: string[] = [];
  sources.put("trail", points(5), () => landed.push("track"));
  // Appending does not wait for the camera: it writes the five held points, calls their callback,
  // and then adds its own point.
  sources.put("trail", points(1, 5), () => landed.push("fix"), true);
  rest();
  expect(taken()).toEqual([
    ["trail", "set", 5],
    ["trail", "add", 1],
  ]);
  expect(landed).toEqual(["track", "fix"]);
});

test("features without ids are added by setting all of them", () => {
  const { sources, taken } = made("trail");
  const plain = { type: "FeatureCollection", features: [pointFeature({ lon: 0, lat: 0 })] } as const;
  sources.put("trail", { ...plain, features: [...plain.features] });
  // A feature without an id cannot replace an older one, so both stay: 1 + 1 = 2.
  sources.put("trail", { ...plain, features: [...plain.features] }, undefined, true);
  expect(taken().at(-1)).toEqual(["trail", "set", 2]);
});

test("unchanged data is dropped with its callback, unless something was added since", () => {
  const { sources, taken } = made("peer-src");
  const landed: string[] = [];
  sources.put("peer-src", points(1), () => landed.push("first"));
  sources.put("peer-src", points(1), () => landed.push("same"));
  // Also forgets the text remembered for this source. Otherwise the next `points(1)` would equal
  // it and be dropped while two points are shown.
  sources.put("peer-src", points(1, 1), undefined, true);
  taken();
  sources.put("peer-src", points(1), () => landed.push("back"));
  expect(taken()).toEqual([["peer-src", "set", 1]]);
  expect(landed).toEqual(["first", "back"]);
});

test("a layer that is quieted for the anchor or switched off shows again as it was", () => {
  const { sources, visibility, taken } = made("vessel-trail", "user-mark");
  sources.put("vessel-trail", points(1));
  sources.put("user-mark", points(1));
  taken();
  visibility.setFocus("circle");
  visibility.setViewsOwnTrack(true);
  // Leaving the focus must not bring the trail back while the own track is viewed, so the three
  // calls log one change.
  visibility.setFocus(null);
  expect(taken()).toEqual([["vessel-trail-lyr", "none"]]);
  visibility.setViewsOwnTrack(false);
  visibility.setGroup("marks", false);
  expect(taken()).toEqual([
    ["vessel-trail-lyr", "visible"],
    ["user-mark-lyr", "none"],
  ]);
});
