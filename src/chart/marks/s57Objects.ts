// The icons of the objects that official charts name by codes of their own.
import type { Properties } from "../../data/features/feature.ts";
import { buoyBeaconId, type MarkLook } from "./buoyBeaconId.ts";
import { chartColours, chartPattern, chartTopmark, codesOf } from "./s57Attributes.ts";

/**
 * The default case of s57IconId reads this by code alone. A code with a case of its own there
 * never gets this far, so an entry for it here would have no effect.
 */
const OBJECTS: Readonly<Record<string, string>> = {
  ACHARE: "anchorage",
  ACHBRT: "anchor-berth",
  BRIDGE: "bridge",
  FOGSIG: "fog",
  MORFAC: "buoy-mooring",
  PILBOP: "pilot",
  RSCSTA: "rescue",
  TSSLPT: "tss-arrow",
};

/**
 * Keyed by the codes in CATLMK. Codes without an entry, such as 8, are passed over.
 */
const LANDMARKS: ReadonlyMap<number, string> = new Map([
  [3, "chimney"],
  [4, "mast"],
  [5, "mast"],
  [6, "chimney"],
  [7, "mast"],
  [9, "monument"],
  [10, "monument"],
  [12, "monument"],
  [13, "monument"],
  [14, "monument"],
  [15, "dome"],
  [17, "tower"],
  [18, "windmill"],
  [19, "windmill"],
  [20, "spire"],
]);
const HARBOURS: ReadonlyMap<number, string> = new Map([
  [4, "fishing-harbour"],
  [5, "marina"],
]);
const SMALL_CRAFT: ReadonlyMap<number, string> = new Map([
  [1, "marina"],
  [2, "marina"],
  [3, "slipway"],
  [13, "fuel"],
  [28, "slipway"],
  [29, "marina"],
]);

/**
 * The order of the codes decides, not that of the table: 8 and then 17 in CATLMK give "tower",
 * since 8 has no entry.
 */
const firstOf = (table: ReadonlyMap<number, string>, value: unknown): string | undefined =>
  codesOf(value)
    .map((code) => table.get(code))
    .find((icon) => icon !== undefined);

/** Null where the object has none of its own: then its class decides. */
export function s57IconId(object: unknown, attributes: Properties): string | null {
  const { COLOUR, COLPAT, TOPSHP, FUNCTN, CATLMK, CATHAF, CATSCF } = attributes;
  const look = (kind: MarkLook["kind"], shape: MarkLook["shape"], topmark: MarkLook["topmark"]): string =>
    buoyBeaconId({
      kind,
      shape,
      colours: chartColours(COLOUR) ?? [],
      pattern: chartPattern(COLPAT) ?? "",
      topmark,
      topmarkColours: [],
    });
  switch (object) {
    case "TOPMAR": {
      const topmark = chartTopmark(TOPSHP);
      // Only the first colour goes into the id. Without one the second tilde stays, with nothing
      // after it.
      return topmark && `buoy-top~${topmark}~${chartColours(COLOUR)?.[0] ?? ""}`;
    }
    case "DAYMAR":
      return look("beacon", "stake", chartTopmark(TOPSHP) ?? "");
    case "LITFLT":
      return look("buoy", "float", "");
    case "LITVES":
      return look("buoy", "vessel", "");
    case "LNDMRK": {
      // The function goes before the category: a FUNCTN code from 20 to 27, both included, gives
      // the spire even where CATLMK holds 17, a tower.
      if (codesOf(FUNCTN).some((code) => code >= 20 && code <= 27)) return "landmark-spire";
      const kind = firstOf(LANDMARKS, CATLMK);
      return kind ? `landmark-${kind}` : "landmark";
    }
    case "HRBFAC":
      return firstOf(HARBOURS, CATHAF) ?? "harbour";
    case "SMCFAC":
      return firstOf(SMALL_CRAFT, CATSCF) ?? "small-craft";
    default:
      // `object` may be anything, hence the check for a string. Object.hasOwn keeps inherited
      // names such as "toString" from being taken for icons.
      return typeof object === "string" && Object.hasOwn(OBJECTS, object) ? (OBJECTS[object] ?? null) : null;
  }
}
