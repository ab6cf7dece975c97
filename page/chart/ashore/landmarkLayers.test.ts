/*
 * Checks that a landmark hidden for standing in water comes back once the depth at its place, read
 * anew at another zoom, says land. A hand-made host and depth layer take the place of the real
 * ones: they read zoom and depth from one mutable view and keep the filters in a map, where the
 * test looks for the id.
 */
import { expect, test, vi } from "vitest";
import type { DepthLayer } from "../depth/depthLayer.ts";
import type { ChartHost } from "../map/chartHost.ts";
import { LandmarkLayers } from "./landmarkLayers.ts";

// Resolves at once, so that addLayers gets past its wait for the fonts.
vi.mock("../lettering/mapFonts.ts", () => ({ MAP_FONT_ITALIC: "", mapFonts: async () => {} }));

test("a chapel that far out seems to stand in the water shows once the chart is nearer", async () => {
  const filters = new Map<string, unknown>();
  const view = { zoom: 11, cm: 40 };
  const rest: (() => void)[] = [];
  const chapel = { geometry: { type: "Point", coordinates: [0, 0] }, properties: { id: "chapel" } };
  const host = {
    map: {
      on: (_: string, hear: () => void) => rest.push(hear),
      ...{
        getZoom: () => view.zoom,
        getCenter: () => ({ lng: 0 }),
        project: () => ({ x: 0, y: 0 }),
        querySourceFeatures: () => [chapel],
      },
      ...{ getFilter: (id: string) => filters.get(id), setFilter: (id: string, to: unknown) => filters.set(id, to) },
      ...{ getLayer: () => undefined, getLayoutProperty: () => undefined, setLayoutProperty: () => {} },
    },
    art: { soon: (_: string, run: () => void) => run() },
    ...{ look: { theme: "day", traditional: true, cover: "none" }, addLayer: () => {}, setVis: () => {} },
  };
  const depth = {
    shownCamera: () => ({ version: "1", cam: { zoom: view.zoom }, style: { shiftM: 0 } }),
    depthAt: () => ({ cm: view.cm, pending: 0 }),
  };
  new LandmarkLayers(depth as unknown as DepthLayer).addLayers(host as unknown as ChartHost);
  // The idle listener is registered only after the fonts' promise, hence the wait.
  await vi.waitFor(() => expect(rest).toHaveLength(1));
  const isHidden = () => {
    // Plays the map coming to rest. The host's soon runs its task at once, so the filter is up to
    // date when it is read below.
    for (const hear of rest) hear();
    return JSON.stringify(filters.get("land-mark")).includes("chapel");
  };
  expect(isHidden()).toBe(true);
  // The new zoom changes the key of the judgement, which makes the chapel be judged again; -200
  // then takes it off the wet ones.
  Object.assign(view, { zoom: 14, cm: -200 });
  expect(isHidden()).toBe(false);
});
