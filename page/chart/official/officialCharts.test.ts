/*
 * Drives `OfficialCharts` against a hand-made map object that only records calls. One test follows
 * the visibility written to the layers while the water is awaited and after it has come; the other
 * counts how often sources are given new tiles as releases change. In both, `addLayers` takes its
 * host only once the mocked fonts resolve, so pending promises must run before there is anything
 * to check.
 */
import { expect, it, vi } from "vitest";
import type { ChartHost, ChartLook } from "../map/chartHost.ts";
import { OfficialCharts } from "./officialCharts.ts";

vi.mock(import("../lettering/mapFonts.ts"), async (original) => ({ ...(await original()), mapFonts: async () => {} }));

it("soundings of official charts wait for the tide that they are told with", async () => {
  const shown = new Map<string, unknown>();
  const map = {
    ...{ on() {}, addSource() {}, getSource() {}, setPaintProperty() {} },
    setLayoutProperty: (layer: string, name: string, value: unknown) => {
      if (name === "visibility") shown.set(layer, value);
    },
  };
  const look: ChartLook = {
    theme: "day",
    traditional: false,
    cover: "none",
    vessel: { core: "", casing: "" } as never,
  };
  let isWaterAwaited = true;
  const charts = new OfficialCharts({
    water: () => ({ cd: { m: 1.2, datum: "LAT" }, shallowM: 5, draftM: 2 }) as never,
    isWaterAwaited: () => isWaterAwaited,
    unit: () => "m",
    landShade: () => 0,
  });
  charts.addLayers({ map, look, addLayer() {}, viewBbox: () => [0, 0, 1, 1] } as unknown as ChartHost);
  const enc = { soundingDatum: "LAT", label: "ENC", sourceIndex: 1, surveyIndex: 2 };
  charts.setRelease({ regions: [{ id: "bay", bounds: [0, 0, 1, 1], enc }] as never });
  // `setRelease` above ran without a host and wrote nothing; these values come from the `apply`
  // that follows the fonts.
  await vi.waitFor(() => expect(shown.size).toBeGreaterThan(0));
  const seen = () => [...shown].flatMap(([layer, value]) => (value === "visible" ? [layer] : []));
  expect(seen()).toEqual([]);
  isWaterAwaited = false;
  // The flag is read only inside `apply`, so flipping it shows nothing until this call.
  charts.waterChanged();
  expect(seen()).toContain("official-sounding-whole");
});

it("the tiles of official charts are asked for anew when a release has others, and not for the first one", async () => {
  const read = vi.fn();
  const map = {
    ...{ on() {}, addSource() {}, setPaintProperty() {}, setLayoutProperty() {} },
    getSource: () => ({ setTiles: read }),
  };
  const charts = new OfficialCharts({
    water: () => ({ cd: { m: 1.2, datum: "LAT" }, shallowM: 5, draftM: 2 }) as never,
    ...{ isWaterAwaited: () => false, unit: () => "m", landShade: () => 0 },
  });
  const viewed = new Promise((resolve) => charts.viewed.add(resolve));
  const look = { theme: "day", traditional: false, cover: "none", vessel: { core: "", casing: "" } };
  charts.addLayers({ map, look, addLayer() {}, viewBbox: () => [0, 0, 1, 1] } as unknown as ChartHost);
  const enc = { soundingDatum: "LAT", label: "ENC", sourceIndex: 1, surveyIndex: 2 };
  const release = (...ids: readonly string[]) =>
    charts.setRelease({ regions: ids.map((id) => ({ id, bounds: [0, 0, 1, 1], enc })) as never });
  await Promise.resolve();
  release("bay");
  await viewed;
  release("bay");
  expect(read).not.toHaveBeenCalled();
  release("bay", "sound");
  // One call for each source. `apply` adds no fourth, because `shallowM` is still the 5 that
  // `addLayers` stored.
  expect(read).toHaveBeenCalledTimes(3);
});
