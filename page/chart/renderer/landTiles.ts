// The land's vector tiles, served to the map out of the data release.
import { type AddProtocolAction, addProtocol } from "maplibre-gl";
import { COAST_SOURCE } from "../../../src/data/land/coastSource.ts";
import { readTile } from "../../../storage/blocks/blockReads.ts";

const SCHEME = "qmtile";

export const LAND_TILES_URL = `${SCHEME}://coast/land/{z}/{x}/{y}.mvt`;

const LAND_TILE = /^qmtile:\/\/coast\/land\/(\d+)\/(\d+)\/(\d+)\.mvt$/;

const answer: AddProtocolAction = async ({ url }, { signal }) => {
  const place = LAND_TILE.exec(url);
  if (!place) throw new Error(`bad ${SCHEME} URL: ${url}`);
  const [z, x, y] = [Number(place[1]), Number(place[2]), Number(place[3])];
  const tile = await readTile({ source: COAST_SOURCE, z, x, y }, "view", signal);
  // The renderer hands the bytes to its worker, so these are given away; blocks keep theirs.
  return { data: tile === "absent" ? new ArrayBuffer(0) : tile.bytes.slice().buffer };
};

/** Answers the map's requests from now on. Asked again it changes nothing. */
export function serveLandTiles(): void {
  addProtocol(SCHEME, answer);
}
