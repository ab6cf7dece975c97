// The global grid of tidal constants: its manifest, its tiles, and the constants nearest a place.
import { distanceM, mercX, mercY, wrapLon } from "../geo.ts";
import { isRecord, type JsonRecord, parseJson } from "../json.ts";
import { clamp, isFiniteNumber, isPositiveNumber } from "../numbers.ts";
import { blockZoom, type TideManifestKind } from "./tideManifest.ts";
import type { TideConstituent } from "./tideModel.ts";

export const EOT20_SOURCE = "tide/v1/eot20";
export const EOT20_GRID_SOURCE = "tide/v1/eot20/bin";
export const EOT20_DOC = "tide/v1/eot20/manifest.json";

/** How many cells from its own a place may take its constants from. */
const REACH = 6;
/** From more cells away, the tide of a place is said to be from far off. */
const FAR = 2;
/** Their amplitudes together stand for the height of mean water above the lowest tide. */
const MAJOR: ReadonlySet<string> = new Set(["M2", "S2", "N2", "K2", "K1", "O1", "P1", "Q1"]);

export class Eot20Error extends Error {
  override readonly name = "Eot20Error";
}

const MANIFEST: TideManifestKind = {
  format: "quillomarn-eot20-tiles",
  name: "EOT20",
  absent: "EOT20: the tide model is not in the chart release",
  failure: Eot20Error,
};

/** The zoom of the grid's tiles. `manifest` is null where the release has none. */
export const eot20Zoom = (manifest: unknown): number => blockZoom(manifest, MANIFEST);

/** The tile that holds a place. */
export function tileFor(lon: number, lat: number, z: number): { readonly x: number; readonly y: number } {
  const n = 2 ** z;
  const index = (part: number) => clamp(Math.floor(part * n), 0, n - 1);
  return { x: index(mercX(wrapLon(lon))), y: index(mercY(lat)) };
}

export const clampLat = (lat: number): number => clamp(lat, -90, 90);

export interface Eot20Meta {
  /** The middle of the north-west cell. */
  readonly lon0: number;
  readonly lat0: number;
  readonly dlon: number;
  readonly dlat: number;
  readonly nlon: number;
  readonly nlat: number;
  readonly constituents: readonly string[];
}

export interface Eot20Tile {
  readonly meta: Eot20Meta;
  /** Cells row by row from the north-west; in each, amplitude and phase of every constituent. Not a number on land. */
  readonly data: Float32Array;
}

export function parseEot20Tile(id: string, header: string, grid: Uint8Array): Eot20Tile {
  const json = parseJson(header);
  if (json === undefined) throw new Eot20Error(`EOT20 ${id} is not JSON`);
  const meta = isRecord(json) ? metaOf(json) : null;
  if (!meta) throw new Eot20Error(`EOT20 ${id}: its header is not a tile's`);
  const bytes = meta.nlat * meta.nlon * meta.constituents.length * 8;
  if (grid.length !== bytes) throw new Eot20Error(`EOT20 ${id}: ${grid.length} grid bytes, not ${bytes}`);
  const aligned = grid.byteOffset % 4 === 0 ? grid : grid.slice();
  return { meta, data: new Float32Array(aligned.buffer, aligned.byteOffset, bytes / 4) };
}

function metaOf({ lon0, lat0, dlon, dlat, nlon, nlat, constituents }: JsonRecord): Eot20Meta | null {
  if (!isFiniteNumber(lon0) || !isFiniteNumber(lat0) || !isPositiveNumber(dlon) || !isPositiveNumber(dlat)) return null;
  if (!isCount(nlon) || !isCount(nlat) || !Array.isArray(constituents) || constituents.length === 0) return null;
  const names = constituents.filter((name) => typeof name === "string");
  return names.length === constituents.length ? { lon0, lat0, dlon, dlat, nlon, nlat, constituents: names } : null;
}

const isCount = (value: unknown): value is number => Number.isInteger(value) && isPositiveNumber(value);

export interface Eot20Sample {
  readonly cons: readonly TideConstituent[];
  /** Mean water above the lowest tide, as the amplitudes suggest it. */
  readonly z0est: number;
  /** How far away it was taken, if so far that the tide may be another: up a river it is. 0: here. */
  readonly farM: number;
}

interface NearWater {
  readonly row: number;
  readonly col: number;
  /** How many cells away. */
  readonly ring: number;
}

/** The nearest cell with water, rings outwards and each from the north-west. Null where none is near. */
function nearestWater({ meta, data }: Eot20Tile, lon: number, lat: number): NearWater | null {
  const floats = meta.constituents.length * 2;
  const col0 = Math.round((wrapLon(lon) - meta.lon0) / meta.dlon);
  const row0 = Math.round((meta.lat0 - clampLat(lat)) / meta.dlat);
  for (let ring = 0; ring <= REACH; ring += 1) {
    for (let row = row0 - ring; row <= row0 + ring; row += 1) {
      if (row < 0 || row >= meta.nlat) continue;
      const isEdgeRow = Math.abs(row - row0) === ring;
      for (let col = col0 - ring; col <= col0 + ring; col += isEdgeRow ? 1 : 2 * ring) {
        if (col < 0 || col >= meta.nlon) continue;
        if (Number.isFinite(data[(row * meta.nlon + col) * floats])) return { row, col, ring };
      }
    }
  }
  return null;
}

export function sampleEot20(tile: Eot20Tile, lon: number, lat: number): Eot20Sample | null {
  const water = nearestWater(tile, lon, lat);
  if (!water) return null;
  const { constituents, nlon, lon0, lat0, dlon, dlat } = tile.meta;
  const floats = constituents.length * 2;
  const at = (water.row * nlon + water.col) * floats;
  const from = { lon: lon0 + water.col * dlon, lat: lat0 - water.row * dlat };
  const farM = water.ring > FAR ? distanceM(from, { lon, lat }) : 0;
  return { ...cellSample(constituents, tile.data.subarray(at, at + floats)), farM };
}

function cellSample(names: readonly string[], cell: Float32Array): Omit<Eot20Sample, "farM"> {
  const cons = names.flatMap((name, i): TideConstituent[] => {
    const H = cell[2 * i];
    const g = cell[2 * i + 1];
    return isFiniteNumber(H) && isFiniteNumber(g) ? [{ name, H, g, nodal: "moment" }] : [];
  });
  return { cons, z0est: cons.reduce((sum, { name, H }) => (MAJOR.has(name) ? sum + H : sum), 0) };
}
