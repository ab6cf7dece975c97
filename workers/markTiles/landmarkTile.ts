// Tiles of the landmarks ashore.
import { MARK_ZOOMS, type MarkTileRequest } from "../../src/chart/markTiles/markTileUrl.ts";
import { mercX, mercY } from "../../src/geo.ts";
import { eachOnce } from "./featureTile.ts";
import type { MarkReaders } from "./markReaders.ts";
import type { BuiltTile } from "./tileBuilder.ts";
import { tileRangeAt } from "./tileRanges.ts";
import { encodePoints } from "./vectorTiles.ts";

const LABEL_PX = 9;

export async function landmarkTile(
  { features }: Pick<MarkReaders, "features">,
  request: MarkTileRequest,
  signal: AbortSignal,
): Promise<BuiltTile> {
  const { z, x, y } = request;
  if (z < MARK_ZOOMS.landmarks) return { bytes: encodePoints({ land: [] }, request) };
  const { tiles, failures } = await features.sweepRange((zoom) => tileRangeAt(request, zoom), {
    layers: ["land"],
    zoom: z,
    cls: "view",
    signal,
  });
  const [failure] = failures;
  if (failure !== undefined) throw new Error(failure);
  const marks = eachOnce(tiles.land).flatMap((feature) => {
    const { geometry, properties } = feature;
    if (properties.cls !== "landmark" || geometry.type !== "Point") return [];
    const [lon, lat] = geometry.coordinates;
    const isHere = Math.floor(mercX(lon) * 2 ** z) === x && Math.floor(mercY(lat) * 2 ** z) === y;
    if (!isHere || (properties.cat === "church" && z < MARK_ZOOMS.churches)) return [];
    return [{ ...feature, properties: { ...properties, _labelSize: LABEL_PX } }];
  });
  return { bytes: encodePoints({ land: marks }, request) };
}
