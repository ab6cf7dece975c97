// The tides of a release: a made-up grid about the area, and real stations about Honolulu for the blend of stations.
import { type Station, stations, stationsById } from "@neaps/tide-database";
import type { TilePlace } from "../../src/data/blocks/tileKey.ts";
import { haversine, tileBoundsAt } from "../../src/geo.ts";
import { round } from "../../src/numbers.ts";
import { EOT20_GRID_SOURCE, EOT20_SOURCE, tileFor } from "../../src/tide/eot20.ts";
import { TABLE } from "../../src/tide/harmonic/constituents.ts";
import { NOAA_FORMAT, NOAA_SOURCE } from "../../src/tide/stations/stationTiles.ts";
import { utf8 } from "../../src/watch/crew/bytes.ts";
import { type HeightAt, OBJECTS } from "./area.ts";
import type { TileSource } from "./tileSource.ts";

export const TIDE_ZOOM = 8;

function source(key: string, type: string, place: TilePlace, bytes: Uint8Array): TileSource {
  return { key, cadence: "tide", codec: "bytes", type, tiles: [{ place, bytes }] };
}

// The grid

/** Amplitude in metres, and phase at the grid's north-west corner. Without M4 they add up to the depth of the datum. */
const CONSTITUENTS: readonly (readonly [name: string, amplitudeM: number, phaseDeg: number])[] = [
  ["M2", 1.25, 82],
  ["S2", 0.43, 115],
  ["N2", 0.26, 63],
  ["K2", 0.12, 112],
  ["K1", 0.08, 70],
  ["O1", 0.07, 320],
  ["P1", 0.03, 64],
  ["Q1", 0.02, 270],
  ["M4", 0.05, 150],
];
const CELL_DEG = 0.125;
const CELLS_BEYOND = 7;
/** How much later the tide is from one cell to the next, in degrees of phase. */
const DRIFT_DEG = 0.2;

/** The cell of Hollin Island's middle is land, as cells of the real grid are. */
function gridSources(heightAt: HeightAt): TileSource[] {
  const { lon, lat } = OBJECTS.hollinIsland;
  const tile = tileFor(lon, lat, TIDE_ZOOM);
  const place: TilePlace = [TIDE_ZOOM, tile.x, tile.y];
  const [west, south, east, north] = tileBoundsAt(...place);
  const cells = (degrees: number) => Math.ceil(degrees / CELL_DEG) + CELLS_BEYOND;
  const columns = cells(lon - west);
  const rows = cells(north - lat);
  const header = {
    lon0: lon - columns * CELL_DEG,
    lat0: lat + rows * CELL_DEG,
    dlon: CELL_DEG,
    dlat: CELL_DEG,
    nlon: columns + cells(east - lon) + 1,
    nlat: rows + cells(lat - south) + 1,
    constituents: CONSTITUENTS.map(([name]) => name),
  };
  const grid = Buffer.alloc(header.nlat * header.nlon * CONSTITUENTS.length * 8);
  let at = 0;
  for (let row = 0; row < header.nlat; row += 1) {
    for (let column = 0; column < header.nlon; column += 1) {
      const isLand = heightAt(header.lon0 + column * CELL_DEG, header.lat0 - row * CELL_DEG) > 0;
      for (const [, amplitudeM, phaseDeg] of CONSTITUENTS) {
        at = grid.writeFloatLE(isLand ? Number.NaN : amplitudeM, at);
        at = grid.writeFloatLE(isLand ? Number.NaN : (phaseDeg + DRIFT_DEG * (row + column)) % 360, at);
      }
    }
  }
  return [
    source(EOT20_SOURCE, "json", place, utf8(JSON.stringify(header))),
    source(EOT20_GRID_SOURCE, "bin", place, grid),
  ];
}

// The stations

export const HONOLULU = { lon: -157.8645, lat: 21.3033 } as const;
/** A blend at any place of the tile takes its stations from the nearest that lie within this distance of its middle. */
const STATIONS_WITHIN_M = 600_000;
const OBTAINED_MS = Date.UTC(2026, 0, 1);

const idOf = (id: string): string => id.replace(/^noaa\//, "");

/** Mean water above mean lower low water, and the constituents that the product knows. */
function recordOf({ datums, harmonic_constituents: constituents }: Station): unknown {
  const { MSL = 0, MLLW = 0 } = datums ?? {};
  const rows = constituents.filter(({ name, amplitude }) => TABLE.has(name) && amplitude > 0);
  return [round(MSL - MLLW, 3), rows.map(({ name, amplitude, phase }) => [name, round(amplitude, 3), round(phase, 1)])];
}

function stationSource(): TileSource {
  const near = stations.filter(
    ({ kind, license, latitude, longitude }) =>
      kind === "tide" &&
      license.type === "public domain" &&
      haversine(HONOLULU.lat, HONOLULU.lon, latitude, longitude) < STATIONS_WITHIN_M,
  );
  // Subordinate stations are read by the record of their reference.
  const references = near.flatMap((station) => {
    return (station.offsets ? stationsById.get(station.offsets.reference) : station) ?? [];
  });
  const records = Object.fromEntries(references.map((station) => [idOf(station.id), recordOf(station)]));
  const { x, y } = tileFor(HONOLULU.lon, HONOLULU.lat, TIDE_ZOOM);
  const tile = { format: NOAA_FORMAT, schema: 1, obtained: OBTAINED_MS, stations: records };
  return source(NOAA_SOURCE, "json", [TIDE_ZOOM, x, y], utf8(JSON.stringify(tile)));
}

export const tideSources = (heightAt: HeightAt): TileSource[] => [...gridSources(heightAt), stationSource()];
