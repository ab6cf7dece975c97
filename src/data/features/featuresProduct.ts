// The product of charted objects: its layers, its own manifest fields and what a feature must have.
import type { Bbox } from "../../geo.ts";
import { isRecord, type JsonRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { FetchFailed } from "../blocks/fetchFailed.ts";
import { validGeometry } from "../geojson.ts";
import { skipRow } from "../skippedRows.ts";
import type { ChartFeature } from "./feature.ts";
import { withLightsOnMarks } from "./lightsOnMarks.ts";
import type { TiledProduct } from "./tiledManifest.ts";

/** The charted marks and hazards. */
export const MARK_LAYERS = ["official", "osm"] as const;
const DOT_LAYERS = {
  near: ["dots-official", "dots-osm"],
  far: ["dotsfar-official", "dotsfar-osm"],
} as const;
const LIMIT_LAYERS = ["limits-official", "limits-osm"] as const;
/**
 * A layer named here may be absent from a release. The mark layers are left out of this list,
 * which makes them required.
 */
const OPTIONAL_LAYERS = ["land", ...DOT_LAYERS.near, ...DOT_LAYERS.far, ...LIMIT_LAYERS] as const;
export const LAYERS = [...MARK_LAYERS, ...OPTIONAL_LAYERS] as const;
export type FeaturesLayer = (typeof LAYERS)[number];

export interface FeaturesMeta {
  /** Published for the whole world; else for the regions alone. */
  readonly global: boolean;
  /**
   * Empty when `global` is true, so read that flag before taking an empty list to mean no
   * coverage.
   */
  readonly regions: readonly Bbox[];
  /** What to credit each source with. */
  readonly srcNames: ReadonlyMap<string, string>;
  /** The sources that are official charts. */
  readonly enc: ReadonlySet<string>;
}

/**
 * The reason "invalid" is the one that the failure texts turn into "unreadable" rather than
 * "unreachable".
 */
const refusal = (why: string): FetchFailed => new FetchFailed("invalid", why);

function isBounds(value: unknown): value is Bbox {
  return Array.isArray(value) && value.length === 4 && value.every(isFiniteNumber);
}

/**
 * Damage is met at two levels. A missing coverage, region list or source table refuses the whole
 * manifest, while one bad region or source is reported and left out so that the others stay
 * usable.
 */
export function featuresMeta({ coverage, regions, sources }: JsonRecord): FeaturesMeta {
  if (coverage !== "global" && coverage !== "regional") throw refusal("no coverage");
  const global = coverage === "global";
  if (!global && !Array.isArray(regions)) throw refusal("no regions");
  const bounds: Bbox[] = [];
  // For global coverage the loop runs over an empty list, whatever `regions` holds.
  for (const [i, region] of (!global && Array.isArray(regions) ? regions : []).entries()) {
    if (isRecord(region) && isBounds(region.bounds)) bounds.push(region.bounds);
    else skipRow("features", `region ${i}`, ["no bounds"]);
  }
  if (!isRecord(sources)) throw refusal("no sources");
  const srcNames = new Map<string, string>();
  const enc = new Set<string>();
  for (const [id, source] of Object.entries(sources)) {
    if (!isRecord(source) || typeof source.attribution !== "string") {
      skipRow("features", `source ${id}`, ["no attribution"]);
      // Skipping here also keeps the source out of `enc`, so even with `enc: true` its features
      // are later marked as not official.
      continue;
    }
    srcNames.set(id, source.attribution);
    // Only a literal `true` counts; 1 or "true" leaves the source unofficial.
    if (source.enc === true) enc.add(id);
  }
  return { global, regions: bounds, srcNames, enc };
}

/**
 * The byte reader leaves out the id of a feature whose id reference is 0. Such a feature fails
 * here, since an id is required; the number 0 itself is a valid id.
 */
export function validFeature(value: unknown): value is ChartFeature {
  if (!isRecord(value) || value.type !== "Feature" || !isRecord(value.properties)) return false;
  const { id, properties, geometry } = value;
  return (
    (typeof id === "string" || typeof id === "number") &&
    typeof properties.cls === "string" &&
    typeof properties.src === "string" &&
    validGeometry(geometry)
  );
}

export const FEATURES_PRODUCT: TiledProduct<FeaturesLayer, FeaturesMeta, ChartFeature> = {
  product: "features",
  layers: LAYERS,
  optional: OPTIONAL_LAYERS,
  meta: featuresMeta,
  valid: validFeature,
  held: withLightsOnMarks,
};

/** The path of its manifest in a release. */
export const FEATURES_DOC = `${FEATURES_PRODUCT.product}/v1/tiles.json`;

/** For whoever shows or judges them: those whose source is no official chart are marked as such. */
export const CHART_FEATURES = {
  ...FEATURES_PRODUCT,
  // Folding comes first, so a light merged into a mark is judged by the mark's source, not its
  // own. The flag goes on a copy, and the hazard code reads it as `notEnc`.
  held: (features: readonly ChartFeature[], { enc }: FeaturesMeta): readonly ChartFeature[] =>
    withLightsOnMarks(features).map((feature) =>
      enc.has(feature.properties.src) ? feature : { ...feature, properties: { ...feature.properties, _ne: 1 } },
    ),
};
