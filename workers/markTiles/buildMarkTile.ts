// Hands a tile that the map asks for to the builder of its layer.
import type { MarkTileLayer } from "../../src/chart/markTiles/markTileUrl.ts";
import { featureTile } from "./featureTile.ts";
import { hazardDotsTile } from "./hazardDots.ts";
import type { LabelTiles } from "./labels/labelTiles.ts";
import { landmarkTile } from "./landmarkTile.ts";
import type { MarkReaders } from "./markReaders.ts";
import { officialChartTile } from "./officialChartTile.ts";
import type { TileBuilder } from "./tileBuilder.ts";

type LayerBuilder = (readers: MarkReaders, ...asked: Parameters<TileBuilder>) => ReturnType<TileBuilder>;

const BUILDERS: Partial<Record<MarkTileLayer, LayerBuilder>> = {
  official: featureTile,
  osm: featureTile,
  "hazard-dots": hazardDotsTile,
  enc: officialChartTile,
  charted: officialChartTile,
};

/** Names, labels and soundings choose their places by each other: one maker has them all. */
export const markTileBuilder =
  (readers: MarkReaders, labels: Pick<LabelTiles, "build" | "signsAbout">): TileBuilder =>
  async (request, signal) => {
    if (request.layer === "land") return landmarkTile(readers, request, signal, labels.signsAbout(request));
    const build = BUILDERS[request.layer];
    return build ? build(readers, request, signal) : labels.build(request);
  };
