// The icon of a charted thing by its class and category, and the colours that each buoyage region gives a mark.
import { HAZARD_CLASSES } from "../../data/features/chartedHazards.ts";
import { type Bbox, lonInBbox } from "../../geo.ts";
import type { ColourCode, Pattern, Topmark } from "./buoyBeaconId.ts";

/**
 * The letters that close a cardinal mark's id: `cardinal_north` on a buoy ends as "buoy-card-n".
 */
const letterOf: Readonly<Record<string, string>> = {
  cardinal_north: "n",
  cardinal_east: "e",
  cardinal_south: "s",
  cardinal_west: "w",
};

/**
 * The shape follows from class and side alone. Only the colour, added in `buoyOrBeaconId`, changes
 * with the region.
 */
const SIDES = {
  buoy: { port: "can", starboard: "cone" },
  beacon: { port: "square", starboard: "triangle" },
} as const;

const MARK_KINDS: Readonly<Record<string, string>> = {
  isolated_danger: "danger",
  safe_water: "safe",
  special: "special",
};

const HARBOURS: Readonly<Record<string, string>> = { marina: "marina", fishing: "fishing-harbour" };
const SMALL_CRAFT: Readonly<Record<string, string>> = {
  slipway: "slipway",
  boat_hoist: "slipway",
  fuel_station: "fuel",
  visitor_berth: "marina",
  visitors_mooring: "marina",
  nautical_club: "marina",
  marina: "marina",
};

/**
 * Classes whose icon needs no category. `markIconId` looks here last, so a class that an earlier
 * branch takes never reaches this table.
 */
const ICONS: Readonly<Record<string, string>> = {
  light: "light-flare",
  rescue: "rescue",
  pilot: "pilot",
  landmark: "landmark",
  fog_signal: "fog",
  mooring: "buoy-mooring",
  anchorage: "anchorage",
  anchor_berth: "anchor-berth",
  bridge: "bridge",
  tss_lane: "tss-arrow",
};

/**
 * Each of these goes to `hazardIconId`, which for most kinds simply puts "hazard-" before the
 * class, so a class added here needs an icon of that name.
 */
const HAZARD_LIKE: ReadonlySet<string> = new Set([
  ...HAZARD_CLASSES,
  "foul_ground",
  "water_turbulence",
  "weed",
  "offshore_area",
  "caution",
]);

/**
 * Class and category come from data, so a key such as "constructor" must not find what every
 * object inherits. Only the table's own entries count; anything else is undefined, and the
 * callers' fallbacks take over.
 */
const own = (table: Readonly<Record<string, string>>, key: string): string | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined;

/**
 * The class picks the branch, and the category refines it where that branch looks at it. An
 * unknown category still gives its class's general icon, and an unknown class gives
 * "mark-generic", so there is always an id. No depth is handed on to `hazardIconId`, so a rock
 * never gets its depth icon by this way.
 */
export function markIconId(cls: string, cat: string, isRegionB: boolean): string {
  if (cls === "buoy" || cls === "beacon") return buoyOrBeaconId(cls, cat, isRegionB);
  if (cls === "harbour") return own(HARBOURS, cat) ?? "harbour";
  if (cls === "small_craft") return own(SMALL_CRAFT, cat) ?? "small-craft";
  if (HAZARD_LIKE.has(cls)) return hazardIconId(cls, cat);
  return own(ICONS, cls) ?? "mark-generic";
}

/**
 * A port buoy is "buoy-can-red" in region A and "buoy-can-green" in region B: the colours swap and
 * the shapes stay. Categories without a branch or an entry here, the preferred channels among
 * them, end in "generic".
 */
function buoyOrBeaconId(cls: "buoy" | "beacon", cat: string, isRegionB: boolean): string {
  const { port, starboard } = SIDES[cls];
  if (cat === "lateral_port") return `${cls}-${port}-${isRegionB ? "green" : "red"}`;
  if (cat === "lateral_starboard") return `${cls}-${starboard}-${isRegionB ? "red" : "green"}`;
  const quarter = own(letterOf, cat);
  if (quarter) return `${cls}-card-${quarter}`;
  if (cls === "buoy" && cat === "mooring") return "buoy-mooring";
  return `${cls}-${own(MARK_KINDS, cat) ?? "generic"}`;
}

/**
 * The tests run from the special cases to the general one: everything but a rock has left by the
 * fourth line. For a rock, a category that tells how it lies wins over a depth, and the depth
 * counts only if it is a finite number.
 */
export function hazardIconId(kind: string, cat?: string, depth?: number): string {
  if (kind === "water_turbulence" && cat === "eddies") return "hazard-eddies";
  if (kind === "offshore_area" && cat !== "wind_farm") return "hazard-caution";
  if (kind === "buoy" || kind === "beacon") return `${kind}-danger`;
  if (kind !== "rock") return `hazard-${kind}`;
  if (cat === "awash") return "hazard-rock-awash";
  if (cat === "covers" || cat === "floods") return "hazard-rock-covers";
  if (cat === "dry" || cat === "part-submerged") return "hazard-rock-dry";
  return Number.isFinite(depth) ? "hazard-rock-depth" : "hazard-rock";
}

export interface MarkColours {
  readonly colours: readonly ColourCode[];
  readonly pattern: Pattern | "";
  readonly topmark: Topmark | "";
  readonly topmarkColours: readonly ColourCode[];
}

const colours = (codes: readonly ColourCode[], pattern: Pattern | "", topmark: Topmark | "", top?: ColourCode) => ({
  colours: codes,
  pattern,
  topmark,
  topmarkColours: top ? [top] : [],
});

/**
 * What each category means in either region. Lateral and preferred-channel marks are absent
 * because their colours depend on the region; `markColours` answers for them before it looks here.
 */
const COLOURS: ReadonlyMap<string, MarkColours> = new Map([
  ["cardinal_north", colours(["B", "Y"], "h", "2cu", "B")],
  ["cardinal_south", colours(["Y", "B"], "h", "2cd", "B")],
  ["cardinal_east", colours(["B", "Y", "B"], "h", "2cb", "B")],
  ["cardinal_west", colours(["Y", "B", "Y"], "h", "2cp", "B")],
  ["isolated_danger", colours(["B", "R", "B"], "h", "2s", "B")],
  ["safe_water", colours(["R", "W"], "v", "s", "R")],
  ["special", colours(["Y"], "", "x", "Y")],
]);

/** A fork, where one of two channels is preferred: the mark of the other side with a band in between. */
const FORKS: Readonly<Record<string, readonly [regionA: ColourCode, regionB: ColourCode]>> = {
  preferred_starboard: ["R", "G"],
  preferred_port: ["G", "R"],
};

/** What the category says where the data gives no colours. */
export function markColours(cat: string, isRegionB: boolean): MarkColours {
  // A preferred-channel mark swaps its two colours with the region: `preferred_starboard` is R, G,
  // R in region A and G, R, G in region B.
  const fork = Object.hasOwn(FORKS, cat) ? FORKS[cat] : undefined;
  if (fork) {
    const [outer, band] = isRegionB ? [fork[1], fork[0]] : fork;
    return colours([outer, band, outer], "h", "");
  }
  if (cat === "lateral_port") return colours([isRegionB ? "G" : "R"], "", "");
  if (cat === "lateral_starboard") return colours([isRegionB ? "R" : "G"], "", "");
  // An unknown category gives empty lists and no pattern, not null, so `markLook` can fall back on
  // the result without a check.
  return COLOURS.get(cat) ?? colours([], "", "");
}

/** Where red lies to starboard on the way in: the Americas, Japan, Korea and the Philippines. */
const REGION_B: readonly Bbox[] = [
  [-180, 18, -75, 75],
  [-75, 18, -50, 59.5],
  // Greenland begins east of it.
  [-75, 59.5, -60, 73],
  [-120, -60, -32, 18],
  [170, 50, 180, 56],
  [129, 30, 142, 41],
  [139, 41, 146, 45.7],
  [122.9, 24, 143, 30],
  [124.5, 33, 129, 38.7],
  // Not the coast of Sabah beside them.
  [116.9, 7.5, 127, 21.2],
  [119.3, 4.5, 127, 7.5],
];

/**
 * Both latitude edges count as inside, so boxes that meet leave no gap. For example, 70° W 41° N
 * falls in the second box and is region B, while 51.7° W 64.2° N lies north of that box and east
 * of the Greenland limit, and so is region A.
 */
export const regionBAt = (lon: number, lat: number): boolean =>
  REGION_B.some((box) => lat >= box[1] && lat <= box[3] && lonInBbox(lon, box));
