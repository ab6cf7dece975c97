// The tides of a release: a made-up grid about the area, and real stations about Honolulu for the blend of stations.
import { type Station, stationsById } from "@neaps/tide-database";
import { utf8 } from "../../src/bytes.ts";
import { haversine } from "../../src/geo.ts";
import { round } from "../../src/numbers.ts";
import { tileFor } from "../../src/tide/eot20.ts";
import { TABLE } from "../../src/tide/harmonic/constituents.ts";
import { NOAA_FORMAT, NOAA_SOURCE } from "../../src/tide/stations/stationTiles.ts";
import type { HeightAt } from "./area.ts";
import { freeStations, stationId } from "./freeStations.ts";
import { gridSources, TIDE_ZOOM, tideSource } from "./tideGrid.ts";
import type { TileSource } from "./tileSource.ts";

export const HONOLULU = { lon: -157.8645, lat: 21.3033 } as const;
/** A blend at any place of the tile takes its stations from the nearest that lie within this distance of its middle. */
const STATIONS_WITHIN_M = 600_000;
const OBTAINED_MS = Date.UTC(2026, 0, 1);

/** Mean water above mean lower low water, and the constituents that the product knows. */
function recordOf({ datums, harmonic_constituents: constituents }: Station): unknown {
  const { MSL = 0, MLLW = 0 } = datums ?? {};
  const rows = constituents.filter(({ name, amplitude }) => TABLE.has(name) && amplitude > 0);
  return [round(MSL - MLLW, 3), rows.map(({ name, amplitude, phase }) => [name, round(amplitude, 3), round(phase, 1)])];
}

function stationSource(): TileSource {
  const near = freeStations.filter(
    ({ latitude, longitude }) => haversine(HONOLULU.lat, HONOLULU.lon, latitude, longitude) < STATIONS_WITHIN_M,
  );
  // Subordinate stations are read by the record of their reference.
  const references = near.flatMap((station) => {
    return (station.offsets ? stationsById.get(station.offsets.reference) : station) ?? [];
  });
  const records = Object.fromEntries(references.map((station) => [stationId(station.id), recordOf(station)]));
  const { x, y } = tileFor(HONOLULU.lon, HONOLULU.lat, TIDE_ZOOM);
  const tile = { format: NOAA_FORMAT, schema: 1, obtained: OBTAINED_MS, stations: records };
  return tideSource(NOAA_SOURCE, "json", [TIDE_ZOOM, x, y], utf8(JSON.stringify(tile)));
}

export const tideSources = (heightAt: HeightAt): TileSource[] => [...gridSources(heightAt), stationSource()];
