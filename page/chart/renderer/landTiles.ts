// The land's vector tiles, served to the map out of the data release.
import { addProtocol } from "maplibre-gl";
import { MARK_SCHEME } from "../../../src/chart/markTiles/markTileUrl.ts";
import { COAST_SOURCE } from "../../../src/data/land/coastSource.ts";
import { readTile } from "../../../storage/blocks/blockReads.ts";

const SCHEME = MARK_SCHEME;

export const LAND_TILES_URL = `${SCHEME}://coast/land/{z}/{x}/{y}.mvt`;

const LAND_TILE = /^qmtile:\/\/coast\/land\/(\d+)\/(\d+)\/(\d+)\.mvt$/;

/** Null for the address of another tile. */
export function landTile(url: string, signal: AbortSignal): Promise<{ data: ArrayBuffer }> | null {
  const place = LAND_TILE.exec(url);
  return place && readLand(Number(place[1]), Number(place[2]), Number(place[3]), signal);
}

async function readLand(z: number, x: number, y: number, signal: AbortSignal): Promise<{ data: ArrayBuffer }> {
  const tile = await readTile({ source: COAST_SOURCE, z, x, y }, "view", signal);
  // The renderer hands the bytes to its worker, so these are given away; blocks keep theirs.
  return { data: tile === "absent" ? new ArrayBuffer(0) : tile.bytes.slice().buffer };
}

/** Answers the map's requests until somebody serves more of the scheme. Asked again it changes nothing. */
export function serveLandTiles(): void {
  if (isServed) return;
  isServed = true;
  addProtocol(SCHEME, async ({ url }, { signal }) => {
    const tile = landTile(url, signal);
    if (!tile) throw new Error(`bad ${SCHEME} URL: ${url}`);
    return tile;
  });
}

let isServed = false;
