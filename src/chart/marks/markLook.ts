// How a buoy or beacon looks, from what the data says of it and, where it says nothing, from what its category means.
import type { Properties } from "../../data/features/feature.ts";
import {
  BEACON_SHAPES,
  BUOY_SHAPES,
  type ColourCode,
  coloursOf,
  type MarkLook,
  oneOf,
  PATTERNS,
  type Pattern,
  TOPMARKS,
  type Topmark,
} from "./buoyBeaconId.ts";
import { type MarkColours, markColours } from "./markIconId.ts";
import { chartColours, chartPattern, chartShape, chartTopmark } from "./s57Attributes.ts";

const USUAL_SHAPE: Readonly<Record<string, MarkLook["shape"]>> = {
  lateral_port: "can",
  lateral_starboard: "conical",
  preferred_starboard: "can",
  preferred_port: "conical",
  safe_water: "spherical",
  cardinal_north: "pillar",
  cardinal_east: "pillar",
  cardinal_south: "pillar",
  cardinal_west: "pillar",
  isolated_danger: "pillar",
};

/** Null for what is neither, for a mooring buoy, and for an aid that only a transmitter announces: it has no shape. */
export function markLook(properties: Properties, isRegionB: boolean): MarkLook | null {
  const { cls, cat, vais } = properties;
  if ((cls !== "buoy" && cls !== "beacon") || vais || cat === "mooring") return null;
  const category = typeof cat === "string" ? cat : "";
  const usual = markColours(category, isRegionB);
  const colours = givenColours(properties);
  const topmark = givenTopmark(properties) ?? usual.topmark;
  return {
    kind: cls,
    shape: givenShape(cls, properties) ?? usualShape(cls, category),
    colours: colours ?? usual.colours,
    pattern: givenPattern(properties) ?? (colours ? patternOf(colours, usual) : usual.pattern),
    topmark,
    topmarkColours: topmark === "" ? [] : (someColours(properties.topcol) ?? usual.topmarkColours),
  };
}

function usualShape(cls: "buoy" | "beacon", category: string): MarkLook["shape"] {
  if (cls === "beacon") return "stake";
  return Object.hasOwn(USUAL_SHAPE, category) ? (USUAL_SHAPE[category] ?? "can") : "can";
}

/** Several colours without a pattern are bands, unless the category has them upright. */
const patternOf = (colours: readonly ColourCode[], usual: MarkColours): Pattern | "" =>
  colours.length > 1 ? usual.pattern || "h" : "";

function givenShape(cls: "buoy" | "beacon", { shape, BOYSHP, BCNSHP }: Properties): MarkLook["shape"] | null {
  const known = cls === "buoy" ? oneOf(BUOY_SHAPES, shape) : oneOf(BEACON_SHAPES, shape);
  return known ?? chartShape(cls, cls === "buoy" ? BOYSHP : BCNSHP);
}

function someColours(value: unknown): readonly ColourCode[] | null {
  const codes = typeof value === "string" ? coloursOf(value) : null;
  return codes && codes.length > 0 ? codes : null;
}

const givenColours = ({ col, COLOUR }: Properties): readonly ColourCode[] | null =>
  someColours(col) ?? chartColours(COLOUR);

const givenPattern = ({ pat, COLPAT }: Properties): Pattern | null => oneOf(PATTERNS, pat) ?? chartPattern(COLPAT);

/** "none" says that it carries none. */
const givenTopmark = ({ top, TOPSHP }: Properties): Topmark | "" | null =>
  top === "none" ? "" : (oneOf(TOPMARKS, top) ?? chartTopmark(TOPSHP));
