// The tide of the area: a made-up grid, and what the product reads from it.

import { utf8 } from "../../src/bytes.ts";
import type { TilePlace } from "../../src/data/blocks/tileKey.ts";
import { tileBoundsAt } from "../../src/geo.ts";
import { EOT20_GRID_SOURCE, EOT20_SOURCE, parseEot20Tile, sampleEot20, tileFor } from "../../src/tide/eot20.ts";
import type { TideConstituent } from "../../src/tide/tideModel.ts";
import { type HeightAt, heightAt, OBJECTS } from "./area.ts";
import type { TileSource } from "./tileSource.ts";

export const TIDE_ZOOM = 8;

export function tideSource(key: string, type: string, place: TilePlace, bytes: Uint8Array): TileSource {
  return { key, cadence: "tide", codec: "bytes", type, tiles: [{ place, bytes }] };
}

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
export function gridSources(heightAt: HeightAt): TileSource[] {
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
    tideSource(EOT20_SOURCE, "json", place, utf8(JSON.stringify(header))),
    tideSource(EOT20_GRID_SOURCE, "bin", place, grid),
  ];
}

/** What makes the tide at a place of the area. */
export function constituentsAt(lon: number, lat: number): readonly TideConstituent[] {
  const [header, grid] = gridSources(heightAt).flatMap(({ tiles }) => tiles.map(({ bytes }) => bytes));
  if (header === undefined || grid === undefined) return [];
  return sampleEot20(parseEot20Tile("sample", new TextDecoder().decode(header), grid), lon, lat)?.cons ?? [];
}
