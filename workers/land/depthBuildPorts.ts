// Gives the depth builds of this worker the land map that it holds.

import { type DepthPorts, installDepthPorts } from "../../src/chart/depth/depthPorts.ts";
import { TILE } from "../../src/data/tiles/tileGrid.ts";
import { type BlockClient, blockClient } from "../../storage/blocks/blockClient.ts";
import { slowed } from "../run/slowed.ts";
import { coarseCoast } from "./coarseCoast.ts";
import { coastMargin, FieldTileMemo, type WorkedLand } from "./coastTileMemo.ts";
import { CoastTiles } from "./coastTiles.ts";
import { frameScale, freeGate, freeGateWant, freeLand } from "./freeWater.ts";
import { fieldReach } from "./freeWaterField.ts";
import { landAndCoastKey, landWithin } from "./landQueries.ts";
import { landRaster } from "./landRaster.ts";
import { LandTiles } from "./landTiles.ts";
import { sketchPublicDepth } from "./publicDepth.ts";
import { grown, type TexelBox } from "./texelBox.ts";

/**
 * Tiles, coast and memo belong together: memo entries are checked against the summed epochs of
 * these same tiles and coast, so a memo must not be shared between lands.
 */
export function openLand(blocks: BlockClient): WorkedLand {
  const land = { tiles: new LandTiles(blocks), coast: new CoastTiles(blocks), memo: new FieldTileMemo() };
  // Squares kept with an empty `held` skip the epoch check in `get`, so they would outlive the
  // release they were made from unless dropped here; the others are checked again by their key.
  blocks.adopted.add(() => land.memo.forgetLasting());
  return land;
}

export function portsOf(land: WorkedLand): DepthPorts {
  return {
    coarseCoast: (...given) => coarseCoast(land, ...given),
    freeGate: (...given) => freeGate(land, ...given),
    freeGateWant,
    freeLand: (...given) => freeLand(land, ...given),
    landKey: (d, mosaic, tx, ty) => {
      const tile: TexelBox = { zs: mosaic.zs, x0: tx * TILE, y0: ty * TILE, w: TILE, h: TILE };
      // The key must cover land beyond the tile's edge, since the field reaches out and the
      // classes there depend on land further still: a reach of 10 with a coast margin of 97 grows
      // the box by 107 texels.
      return landAndCoastKey(land, d, grown(tile, fieldReach(frameScale(d, mosaic)) + coastMargin(tile)));
    },
    landRaster: (d, mosaic) => landRaster(land, d, mosaic),
    // Gets the land tiles alone, so coast polygons have no say in this answer.
    landWithin: (x, y, radius) => landWithin(land.tiles, x, y, radius),
    sketchPublicDepth,
    now: () => performance.now(),
    slowed,
  };
}

/** Once, when a worker starts. What it gives is filled ahead of each build. */
export function installWorkerPorts(blocks = blockClient()): WorkedLand {
  const land = openLand(blocks);
  installDepthPorts(portsOf(land));
  // The very object that the ports read, so tiles the caller loads into it reach the builds.
  return land;
}
