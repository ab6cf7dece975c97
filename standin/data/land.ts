// Land and water of a release: an index tile and the quadtrees of the tiles with a shore.

import { utf8 } from "../../src/bytes.ts";
import type { TilePlace } from "../../src/data/blocks/tileKey.ts";
import { cellM, WORLD_CELLS } from "../../src/data/land/landDisc.ts";
import { DETAIL_Z, INDEX_Z, LAND, WATER } from "../../src/data/land/landTile.ts";
import { latOfMercY, lonOfMercX } from "../../src/geo.ts";
import { AREA_TILE, type HeightAt, STEEPEST } from "./area.ts";
import { encodeLandDetail, encodeLandIndex, type LandChild, type LandIn } from "./encoders/landEncoder.ts";
import { hashOf, type PlacedTile, type TileSource } from "./tileSource.ts";

/** Half the diagonal of the smallest cells, and a little. */
const EDGE_ERROR_M = 5;

/** A square is land or water all over when its middle is too high or too low for a shore in it. */
function landIn(heightAt: HeightAt): LandIn {
  return (x, y, side) => {
    const lat = latOfMercY((y + side / 2) / WORLD_CELLS);
    const height = heightAt(lonOfMercX((x + side / 2) / WORLD_CELLS), lat);
    const toCornerM = (side / Math.SQRT2) * cellM(lat);
    if (side > 1 && Math.abs(height) < toCornerM * STEEPEST) return undefined;
    return height > 0 ? LAND : WATER;
  };
}

export function landSources(heightAt: HeightAt): TileSource[] {
  const details: PlacedTile[] = [];
  const children: LandChild[] = [];
  const [z, ax, ay] = AREA_TILE;
  const side = 2 ** (DETAIL_Z - z);
  const isLand = landIn(heightAt);
  for (let y = ay * side; y < (ay + 1) * side; y += 1) {
    for (let x = ax * side; x < (ax + 1) * side; x += 1) {
      const detail = encodeLandDetail(x, y, EDGE_ERROR_M, isLand);
      if (typeof detail === "number") {
        children.push({ x, y, is: detail });
        continue;
      }
      details.push({ place: [DETAIL_Z, x, y], bytes: utf8(detail) });
      children.push({ x, y, is: { hash: hashOf(detail).slice(0, 12) } });
    }
  }
  const up = z - INDEX_Z;
  const index: TilePlace = [INDEX_Z, ax >> up, ay >> up];
  const indexTile = { place: index, bytes: utf8(encodeLandIndex(index[1], index[2], children)) };
  return [
    { key: "land/v1/i", cadence: "land", codec: "bytes", type: "json", tiles: [indexTile] },
    { key: "land/v1/c", cadence: "land", codec: "bytes", type: "txt", tiles: details },
  ];
}
