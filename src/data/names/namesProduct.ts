// The product of charted names, as its readers are told of it.
import { isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { GeoJsonFeature, Properties } from "../features/feature.ts";
import { type PointGeometry, validGeometry } from "../geojson.ts";

export interface NameFeature extends GeoJsonFeature {
  readonly properties: Properties & { readonly name: string; readonly cls: string; readonly rank: number };
  readonly geometry: Extract<PointGeometry, { readonly type: "Point" }>;
}

/**
 * Counted in UTF-16 units and before trimming, so spaces at the ends count too.
 */
const LONGEST = 200;

/**
 * `decodeTile` refuses a whole tile when one feature fails the test it is given, so a stricter
 * rule here can cost more than the one name.
 */
function validName(value: unknown): value is NameFeature {
  if (!isRecord(value) || value.type !== "Feature" || !isRecord(value.properties)) return false;
  const { name, cls, rank } = value.properties;
  const isNamed = typeof name === "string" && name.trim() !== "" && name.length <= LONGEST;
  const { geometry } = value;
  return (
    isNamed && typeof cls === "string" && isFiniteNumber(rank) && validGeometry(geometry) && geometry.type === "Point"
  );
}

export const NAMES_PRODUCT = {
  product: "names",
  layers: ["names"] as const,
  optional: [],
  // This product reads no manifest fields of its own, so this step never refuses one.
  meta: () => null,
  valid: validName,
};
