// Tiles of the official charts: what the depth chart cannot paint, or the whole chart as it was published.
import type { MarkTileRequest } from "../../src/chart/markTiles/markTileUrl.ts";
import { type ChartObject, chartLayerAt } from "../../src/data/charts/officialCharts.ts";
import type { MarkReaders } from "./markReaders.ts";
import type { BuiltTile } from "./tileBuilder.ts";
import { IndexMemo } from "./tileIndexMemo.ts";
import { tileRangeAt } from "./tileRanges.ts";
import { encodeSlice } from "./vectorTiles.ts";

const CHARTED_KINDS: ReadonlySet<string> = new Set([
  "cover",
  "unsurveyed",
  "area",
  "dredged",
  "land",
  "contour",
  "coast",
]);

/** Over the depth chart: areas that nobody surveyed, dredged ones, and water without a tide. */
const isOverDepths = ({ properties }: ChartObject): boolean =>
  properties.k === "unsurveyed" ||
  properties.k === "dredged" ||
  (properties.k === "area" && properties.nt !== undefined);

const indexes = new IndexMemo();

export async function officialChartTile(
  { charts }: Pick<MarkReaders, "charts">,
  request: MarkTileRequest,
  signal: AbortSignal,
): Promise<BuiltTile> {
  const { layer, z, regions } = request;
  const manifest = await charts.manifest();
  if (!manifest) {
    // A release may have no official charts.
    if (charts.failure?.reason === "missing") return { bytes: encodeSlice("enc", null) };
    throw new Error("official chart unreadable");
  }
  const source = chartLayerAt(manifest.meta, z);
  const { tiles, keys, failures } = await charts.sweepRange((zoom) => tileRangeAt(request, zoom), {
    layers: [source],
    signal,
  });
  const [failure] = failures;
  if (failure !== undefined) throw new Error(failure);
  const make = () =>
    tiles[source]
      .flat()
      .filter((object) => (layer === "charted" ? CHARTED_KINDS.has(object.properties.k) : isOverDepths(object)))
      .filter(({ properties }) => regions === null || regions.has(properties.r));
  const key = [layer, ...keys[source], regions ? [...regions].join() : "*"].join("|");
  const index = indexes.indexFor(key, make, true, 1);
  return { bytes: encodeSlice("enc", index.tileAt(request)) };
}
