// Reads what marks are made of: chart features and official charts.
import { OFFICIAL_CHARTS } from "../../src/data/charts/officialCharts.ts";
import { CHART_FEATURES } from "../../src/data/features/featuresProduct.ts";
import { NAMES_PRODUCT } from "../../src/data/names/namesProduct.ts";
import type { BlockClient } from "../../storage/blocks/blockClient.ts";
import { TiledProductReader } from "../../storage/products/tiledProductReader.ts";

/**
 * The three readers share the one client that is passed in. `label` comes after the spread, so it
 * wins over a label of the product itself.
 */
export function makeMarkReaders(client?: BlockClient) {
  return {
    features: new TiledProductReader({ ...CHART_FEATURES, label: "charted-hazard" }, client),
    charts: new TiledProductReader({ ...OFFICIAL_CHARTS, label: "official-chart" }, client),
    names: new TiledProductReader({ ...NAMES_PRODUCT, label: "names" }, client),
  };
}

/**
 * Derived from the function, so a reader added there shows up here by itself.
 */
export type MarkReaders = ReturnType<typeof makeMarkReaders>;
