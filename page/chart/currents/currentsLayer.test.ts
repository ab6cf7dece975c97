/*
 * Checks which stations get an arrow at a given view and zoom, and how the layer reads its list,
 * draws and feeds the card. The layer runs on stubs, and its two clocks are plain variables that
 * the test moves by hand between refreshes.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { HarmonicStation } from "../../../src/tide/currents/currentStations.ts";
import { setUnits } from "../../../src/units.ts";
import type { StationList } from "../../model/currents/readCurrentStations.ts";
import { CurrentsLayer } from "./currentsLayer.ts";
import { stationsInView } from "./stationsInView.ts";

const NOW = Date.UTC(2026, 5, 1, 12);

const station = (id: string, lon: number, kn: number): HarmonicStation => ({
  ...{ kind: "harmonic", id, name: id, lat: 37.8, lon, floodDir: 50, ebbDir: 230, shown: true },
  ...{ mean: kn, cons: [] },
});

afterEach(() => void vi.restoreAllMocks());

it("marks the stronger of two stations that are close on the screen, and both farther in", () => {
  const stations = [station("weak", -122.4, 1), station("strong", -122.399, 3), station("beside", -122.52, 1)];
  // From -122.5 the box widened by 0.04° reaches to -122.54 and takes in "beside" at -122.52. From
  // -122.47 it ends at -122.51.
  const ids = (zoom: number, west = -122.5) =>
    stationsInView(stations, [west, 37.7, west + 0.4, 37.9], zoom).map(({ id }) => id);
  // 0.001° of longitude is about 6 px at zoom 12 and about 186 px at zoom 17, against a spacing of
  // 64.
  expect(ids(12)).toEqual(["strong", "beside"]);
  expect(ids(17)).toEqual(["strong", "weak", "beside"]);
  // A tenth of the view's width is not as far.
  expect(ids(12, -122.47)).toEqual(["strong"]);
  expect(ids(7.9)).toEqual([]);
});

it("finds stations on both sides of the 180° line", () => {
  const stations = [station("west", -179.9, 1), station("east", 179.9, 1)];
  expect(stationsInView(stations, [179.5, 37, 180.5, 38], 10)).toHaveLength(2);
});

it("draws nothing until the stations could be read, and asks again only after a while", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  setUnits({ speed: "kn" });
  let now = NOW;
  let shownAt = NOW;
  const list: StationList = { file: "a", stations: [station("Gate", -122.4, -2)] };
  const read = vi.fn(async () => list).mockRejectedValueOnce(new Error("no network"));
  const setCurrents = vi.fn();
  const show = vi.fn();
  const card = { stationId: null as string | null, show };
  const map = { getZoom: () => 12 };
  const viewBbox = () => [-122.5, 37.7, -122.3, 37.9] as const;
  const parts = {
    chart: { map, viewBbox },
    marks: { setCurrents },
    card,
    read,
    now: () => now,
    shownAt: () => shownAt,
  };
  const layer = new CurrentsLayer(parts as never);
  const refresh = async () => {
    // This does not wait for the read that it starts, so the microtasks are let run before
    // anything is checked.
    layer.refresh();
    await Promise.resolve().then(() => Promise.resolve());
  };
  await refresh();
  await refresh();
  expect(read).toHaveBeenCalledTimes(1);
  expect(setCurrents).not.toHaveBeenCalled();
  // Exactly the retry time: the layer holds back only while less than that has passed.
  now += 60_000;
  await refresh();
  expect(setCurrents.mock.lastCall?.[0]).toMatchObject({
    features: [{ properties: { id: "Gate", kind: "ebb", rot: 230, label: "2.0 kn" } }],
  });

  // Another time moves the card's line, and works nothing out anew.
  card.stationId = "Gate";
  await refresh();
  shownAt += 3_600_000;
  await refresh();
  const [first, second] = show.mock.calls;
  expect([first?.[1], second?.[1]]).toEqual([NOW, shownAt]);
  // The window depends on the station and on `now`, which stood still, so the same object is
  // handed over.
  expect(second?.[3]).toBe(first?.[3]);
  // About 0.9 km is within the reach of 3 nautical miles. The next place, about 17.6 km off, is
  // beyond it but nearer than 50 nautical miles, so its note names the station.
  expect(layer.noStationNote({ lat: 37.8, lon: -122.41 })).toBeNull();
  expect(layer.noStationNote({ lat: 37.8, lon: -122.2 })).toContain("Gate");
});
