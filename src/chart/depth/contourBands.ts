// Draws the contour lines of official charts where they run on the charts themselves, not where soundings are interpolated.
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import { TILE } from "../../data/tiles/tileGrid.ts";
import { BAND_UNKNOWN } from "../contourBand.ts";
import { FREE_E0, FREE_LAND } from "../depthCodes.ts";
import type { PlannedFrame } from "../frame/framePlan.ts";
import { forEachEncMosaicTile } from "../frame/mosaicWalk.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import { loweringCm } from "./officialOverlay.ts";
import { routeBytes, sourceOffset, type TilesByUrl } from "./routedMosaics.ts";
import { intervalCm, tileWords } from "./terrainTiles.ts";
import { tilePart } from "./tilePart.ts";

/**
 * A contour tile tells between which two contours each texel lies, as a count of intervals below the datum. A depth that
 * says otherwise is moved to the nearest contour of its band.
 */
export function addBands(
  registry: BathyRegistry,
  frame: PlannedFrame,
  lines: readonly Mosaic[],
  tiles: TilesByUrl,
): void {
  frame.mosaics.forEach((mosaic, k) => {
    const line = lines[k];
    forEachEncMosaicTile(registry, frame, mosaic, (official, tx, ty) => {
      const tile = official.contour && routeBytes(tiles, official.contour);
      if (!tile || !line) return;
      const words = tileWords(tile.bytes);
      const bandCm = intervalCm(tile.interval);
      const datumCm = -loweringCm(official, frame.encFrame);
      const { i0, i1, j0, j1 } = tilePart(frame, mosaic, tx, ty);
      const { up, left, top } = sourceOffset(frame, mosaic, tile.src.z, tx, ty);
      for (let j = j0; j < j1; j += 1) {
        const row = ((top + j) >> up) * TILE;
        for (let i = i0; i < i1; i += 1) {
          const word = words[row + ((left + i) >> up)] as number;
          const band = ((word & 255) << 16) | (word & 0xff00) | ((word >>> 16) & 255);
          const at = j * mosaic.w + i;
          const value = line[at] as number;
          if (word >>> 24 === 0 || band === BAND_UNKNOWN || value <= FREE_E0 || value >= FREE_LAND) continue;
          const shoalest = datumCm - band * bandCm;
          line[at] = Math.min(shoalest, Math.max(shoalest - bandCm + 1, value));
        }
      }
    });
  });
}
