// What the bottom is charted as at a spot, or near it.
import type { ChartedFeatures } from "../../../src/chart/marks/chartedFeatures.ts";
import { MARK_ZOOMS } from "../../../src/chart/markTiles/markTileUrl.ts";
import { SEABED_REACH_M, type SeabedNature, seabedNatureAt } from "../../../src/data/charts/seabedNature.ts";
import { type Bbox, type LatLon, padBbox } from "../../../src/geo.ts";

/**
 * Looks up the nature of the seabed for a position, from the charted features that a source finds
 * around it.
 */
interface SeabedSource {
  featuresIn(box: Bbox, zoom: number): Promise<ChartedFeatures | null>;
}

export async function bottomAt(source: SeabedSource, { lon, lat }: LatLon): Promise<SeabedNature | null> {
  // The box starts as a single point and gets its extent from the padding alone.
  const found = await source.featuresIn(padBbox([lon, lat, lon, lat], SEABED_REACH_M), MARK_ZOOMS.marksMax);
  // No features from the source means null.
  return found && seabedNatureAt(found.seabed, lon, lat);
}
