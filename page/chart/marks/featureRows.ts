// What a charted feature is called, and what is known of it, in the user's words.
import { lightText } from "../../../src/chart/marks/lightText.ts";
import { codesOf } from "../../../src/chart/marks/s57Attributes.ts";
import { structureName } from "../../../src/compute/anchoring/structureKinds.ts";
import type { ChartedHazard } from "../../../src/data/features/chartedHazards.ts";
import { isMeasured, type Properties } from "../../../src/data/features/feature.ts";
import { hazardNoticeLabel } from "../../../src/hazards/hazardLabel.ts";
import { dateText, localTime } from "../../../src/i18n/dateWords.ts";
import { type MessageKey, t } from "../../../src/i18n/index.ts";
import { round } from "../../../src/numbers.ts";
import { fmtLen, lengthUnit } from "../../../src/units.ts";

/**
 * A Map takes a key of any type and gives undefined for a stranger, even for "constructor", which
 * a plain object would find on its prototype.
 */
const wordsFor = <Key extends MessageKey>(table: Readonly<Record<string, Key>>): ReadonlyMap<unknown, Key> =>
  new Map(Object.entries(table));

const CLASS_WORDS = wordsFor({
  caution: "map.cls.caution",
  pipeline_overhead: "map.cls.pipelineOverhead",
  light: "map.cls.light",
  buoy: "map.cls.buoy",
  beacon: "map.cls.beacon",
  mooring: "map.cls.mooring",
  cable: "map.cls.cable",
  cable_area: "map.cls.cableArea",
  pipeline: "map.cls.pipeline",
  pipeline_area: "map.cls.pipelineArea",
  tss_lane: "map.cls.tssLane",
  tss_zone: "map.cls.tssZone",
  tss_boundary: "map.cls.tssBoundary",
  restricted: "map.cls.restricted",
  military: "map.cls.military",
  mpa: "map.cls.mpa",
  anchorage: "map.cls.anchorage",
  anchor_berth: "map.cls.anchorBerth",
  fairway: "map.cls.fairway",
  dump_ground: "map.cls.dumpGround",
  ferry: "map.cls.ferry",
  bridge: "map.cls.bridge",
  harbour: "map.cls.harbour",
  small_craft: "map.cls.smallCraft",
  rescue: "map.cls.rescue",
  pilot: "map.cls.pilot",
  landmark: "map.cls.landmark",
  fog_signal: "map.cls.fogSignal",
  nav_line: "map.cls.navLine",
  rec_track: "map.cls.recTrack",
  foul_ground: "map.enc.foulGround",
  water_turbulence: "map.enc.turbulence",
  weed: "map.enc.weed",
  offshore_area: "map.enc.offshoreArea",
  dredged: "map.enc.dredged",
});

/** These say all that the class would. */
const KIND_WORDS = wordsFor({
  breakers: "map.enc.breakers",
  eddies: "map.enc.eddies",
  overfalls: "map.enc.overfalls",
  tide_rips: "map.enc.tideRips",
  kelp: "map.enc.kelp",
  sea_grass: "map.enc.seagrass",
  wind_farm: "map.enc.windFarm",
  conveyor: "map.enc.conveyor",
});

/**
 * Looked up only when KIND_WORDS has nothing for the category; these words stand beside the class
 * and do not replace it.
 */
const CATEGORY_WORDS = wordsFor({
  lateral_port: "map.cat.port",
  lateral_starboard: "map.cat.starboard",
  preferred_port: "map.cat.preferredPort",
  preferred_starboard: "map.cat.preferredStarboard",
  cardinal_north: "map.cat.north",
  cardinal_east: "map.cat.east",
  cardinal_south: "map.cat.south",
  cardinal_west: "map.cat.west",
  isolated_danger: "map.cat.isolatedDanger",
  safe_water: "map.cat.safeWater",
  special: "map.cat.special",
  military: "map.cat.military",
  nature: "map.cat.nature",
  no_entry: "map.cat.noEntry",
  precautionary: "map.cat.precautionary",
  inshore: "map.cat.inshore",
  separation: "map.cat.separation",
  foul: "map.cat.foul",
  power: "map.cat.power",
  telecom: "map.cat.telecom",
  major: "map.cat.major",
  minor: "map.cat.minor",
});

/**
 * The two parts are kept apart so that the caller can join them or use the kind alone.
 */
export interface FeatureTitle {
  readonly kind: string;
  /**
   * Null when the kind already says everything, or when there are no words for the category.
   */
  readonly category: string | null;
}

/**
 * The first case that fits decides, so the order matters: a structure, a hazard, a category that
 * replaces the class, and last the class with its category. For example, "cable" with "power"
 * gives the cable's words as kind and the power words as category.
 */
export function featureTitle(properties: Properties, isHazard: boolean): FeatureTitle {
  const { cls, cat, depth } = properties;
  if (cls === "structure") return { kind: structureName(cat), category: null };
  // The caller decides what is a hazard; this must come before the tables, or a hazard would be
  // named by its class alone.
  if (isHazard) return { kind: hazardNoticeLabel(hazardOf(properties, depth)), category: null };
  const own = KIND_WORDS.get(cat);
  if (own) return { kind: t(own), category: null };
  const category = CATEGORY_WORDS.get(cat);
  // A class without words still gets a title, by the general "other" text.
  return { kind: t(CLASS_WORDS.get(cls) ?? "map.cls.other"), category: category ? t(category) : null };
}

/** As the words for hazards ahead of the boat take it. */
const hazardOf = ({ cls, cat, wl, q }: Properties, depth: unknown): ChartedHazard => ({
  lon: 0,
  lat: 0,
  kind: typeof cls === "string" ? cls : "",
  src: "",
  ...(typeof cat === "string" && { cat }),
  ...(isMeasured(depth) && { depth }),
  ...((typeof wl === "string" || typeof wl === "number") && { wl }),
  ...((typeof q === "string" || typeof q === "number") && { q }),
});

/** Aids that are taken in for the winter, or belong to somebody. */
const AIDS: ReadonlySet<unknown> = new Set(["buoy", "beacon", "light", "mooring", "fog_signal"]);

/**
 * Property names with the text for each; the rows appear in this order.
 */
const LENGTHS = [
  ["clc", "map.enc.closed"],
  ["clo", "map.enc.open"],
  ["clw", "map.enc.width"],
  ["clsafe", "map.enc.safeClearance"],
  ["radius", "map.enc.radius"],
  ["elev", "map.enc.height"],
] as const;

/**
 * Codes of `st` that have one wording for every feature. A code that is neither here nor PRIVATE
 * adds no row.
 */
const STATUS = new Map([
  [4, "map.enc.notInUse"],
  [11, "map.enc.extinguished"],
  [18, "map.enc.existenceDoubtful"],
] as const);
/**
 * Kept out of STATUS because its wording depends on whether the feature is one of the AIDS.
 */
const PRIVATE = 8;

/**
 * Codes of `wl`; one without an entry, such as 6, adds no row.
 */
const WATER_LEVELS = new Map([
  [1, "map.enc.partSubmerged"],
  [2, "map.enc.dry"],
  [3, "map.enc.submerged"],
  [4, "map.enc.covers"],
  [5, "map.enc.awash"],
  [7, "map.enc.floating"],
] as const);

/**
 * A code of `q`. The same number in `st` means something else, as STATUS shows, so the two lists
 * must not be mixed.
 */
const NOT_MAINTAINED = 11;
export const isNotMaintained = ({ q }: Properties): boolean => codesOf(q).includes(NOT_MAINTAINED);

/** What official charts add to a feature. */
export function encDescriptionRows(properties: Properties, nowMs = Date.now()): string[] {
  const { cls, range, vais, st, wl, seasonal } = properties;
  const rows: string[] = [];
  for (const [name, key] of LENGTHS) {
    const metres = properties[name];
    // A length that is absent or not measured is passed over, so no row is left with a gap in it.
    if (isMeasured(metres)) rows.push(t(key, { len: fmtLen(metres) }));
  }
  if (range) rows.push(t("map.enc.rangeLight"));
  if (vais) rows.push(t("map.enc.virtualAid"));
  // `persta` and `perend` go before `dst` and `den`, each end by itself. A date that is missing or
  // cannot be read drops out before the join, so a start without an end is one date with no dash
  // after it.
  const dates = [properties.persta ?? properties.dst, properties.perend ?? properties.den]
    .flatMap((date) => chartDate(date, nowMs) ?? [])
    .join(" – ");
  // For an aid, dates are told as its season, in brackets after the word. For other features they
  // say when it is in force, and `seasonal` is told only when there are no dates.
  if (AIDS.has(cls) && (dates || seasonal)) rows.push(t("map.enc.seasonal") + (dates && ` (${dates})`));
  else if (dates) rows.push(t("map.enc.inForce", { dates }));
  else if (seasonal) rows.push(t("map.enc.seasonal"));
  for (const code of codesOf(st)) {
    // The cast only satisfies the type of the key; other codes give undefined and go on to the
    // check for PRIVATE.
    const status = STATUS.get(code as 4);
    if (status) rows.push(t(status));
    else if (code === PRIVATE) rows.push(t(AIDS.has(cls) ? "map.enc.privateAid" : "map.enc.private"));
  }
  // Only the first code counts, so a feature gets at most one row on its water level. An empty
  // list leaves `level` undefined.
  const [level] = codesOf(wl);
  const levelWords = level === undefined ? undefined : WATER_LEVELS.get(level as 1);
  if (levelWords) rows.push(t(levelWords));
  if (isNotMaintained(properties)) rows.push(t("map.enc.notMaintained"));
  return rows;
}

/** "20240501", or "--0501" for each year. */
function chartDate(value: unknown, nowMs: number): string | null {
  // A value that does not match gives an empty list and so no year. String() lets a number such as
  // 20240501 be read like the text.
  const [, year, month, day] = /^(\d{4}|--)(\d{2})(\d{2})$/.exec(String(value ?? "")) ?? [];
  if (year === undefined) return null;
  const now = localTime(nowMs, 0);
  // Date.UTC counts months from 0, so "--0501" becomes month 4, day 1 of the current year. "--"
  // has to be replaced first, as Number would make it NaN.
  const time = Date.UTC(year === "--" ? now.year : Number(year), Number(month) - 1, Number(day));
  return dateText(localTime(time, 0), now);
}

/**
 * The order decides when several codes are given: with 3 and 7 the depth is told as swept, because
 * 7 stands before 3. Codes that share a wording have an entry each.
 */
const DEPTH_WORDS = [
  [5, "map.enc.deeperThan"],
  [7, "map.enc.swept"],
  [3, "map.enc.doubtful"],
  [4, "map.enc.doubtful"],
  [8, "map.enc.reported"],
  [9, "map.enc.reported"],
] as const;

/**
 * Without a measured depth there is no row, whatever `q` says. With one but no listed code, the
 * plain depth wording is used.
 */
function depthRow({ depth, q }: Properties): string | null {
  if (!isMeasured(depth)) return null;
  const codes = codesOf(q);
  const key = DEPTH_WORDS.find(([code]) => codes.includes(code))?.[1] ?? "map.row.depth";
  return t(key, { depth: fmtLen(depth) });
}

/**
 * For other classes `ori` is left out of the rows even when it is measured.
 */
const WITH_BEARING: ReadonlySet<unknown> = new Set(["nav_line", "rec_track", "tss_lane"]);
const textOf = (value: unknown): string => (typeof value === "string" ? value.trim() : "");

/**
 * The unit is asked for on each call, so a change of units shows in the next text.
 */
export const lightOf = (properties: Properties): string => lightText(properties, lengthUnit());

/**
 * Collects the rows in the order in which they are shown; parts with nothing to say are null or
 * empty and are filtered out at the end. The description of a light is dropped when the light's
 * own text exists, but kept when there is none.
 */
export function descriptionRows(properties: Properties): string[] {
  const { cls, clr, ori } = properties;
  const light = lightOf(properties);
  const fog = textOf(properties.fog);
  return [
    depthRow(properties),
    ...encDescriptionRows(properties),
    isMeasured(clr) ? t("map.row.clearance", { len: fmtLen(clr) }) : null,
    light ? t("map.row.light", { light }) : null,
    fog ? t("map.row.fog", { fog }) : null,
    WITH_BEARING.has(cls) && isMeasured(ori) ? t("map.row.bearing", { deg: round(ori, 1) }) : null,
    cls === "light" && light ? null : textOf(properties.desc),
    textOf(properties.restrn),
  ].filter((row): row is string => row !== null && row !== "");
}
