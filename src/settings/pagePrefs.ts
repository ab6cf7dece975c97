// What the page keeps of the user's choices on this device: how the chart and the page look, and the alarms.

import { isRecord, type JsonRecord, listOf, parseJson, recordOf } from "../json.ts";
import { type NmeaSettings, normaliseNmeaSettings } from "../nmea/connectionSettings.ts";
import { clamp, isFiniteNumber } from "../numbers.ts";
import { PLACE_KINDS, type PlaceKind } from "../places/placeKinds.ts";
import { sirenLevelOf } from "../sound/alarmSounds.ts";
import { type Units, unitsOf } from "../units.ts";
import { type BoatParams, DEFAULT_PARAMS, type TrueWindFrom, VESSEL_SETTING_KEYS } from "./boatParams.ts";
import type { KeptTexts } from "./keptTexts.ts";
import { normaliseParams } from "./settingsRecord.ts";

export const PREFS_KEY = "quillomarn:v1";

/** The settings that are this device's and not her vessel's. */
const OWN_PARAMS = [
  "scope",
  "safetyMargin",
  "waterLevel",
  "swingBuffer",
  "dangerClearance",
  "groundAlarmSec",
  "groundAlarmMode",
  "alarmUkc",
  "squallAlarm",
  "hazardNotices",
] as const satisfies readonly (keyof BoatParams)[];

export type OwnParams = Pick<BoatParams, (typeof OWN_PARAMS)[number]>;
export type VesselParams = Pick<BoatParams, (typeof VESSEL_SETTING_KEYS)[number]>;

const CHART_LAYERS = [
  "destinations",
  "posts",
  "marks",
  "wind",
  "ais",
  "radar",
  "heat",
  "seamarks",
  "contours",
] as const;
export type ChartLayer = (typeof CHART_LAYERS)[number];

/** Depth lines: whether, how many metres apart, and down to which depth (0: all). */
export interface ContourPrefs {
  readonly on: boolean;
  readonly interval: number;
  readonly deepest: number;
}

export interface PagePrefs {
  readonly params: OwnParams;
  /** Where aerial imagery lies under the chart. */
  readonly basemap: "none" | "land" | "all";
  readonly chartLook: "traditional" | "standard";
  /** The compass rose and the title plate of the traditional chart. */
  readonly traditionalParts: boolean;
  /** The official chart alone in place of the depth chart. */
  readonly asCharted: boolean;
  /** Per cent. */
  readonly landShade: number;
  readonly traditionalContours: ContourPrefs;
  readonly standardCharted: ContourPrefs;
  /** Metres; they count where no contours of a look do. */
  readonly contourInterval?: number;
  readonly contourMaxDepth?: number;
  /** Shallower water is shaded as shallow. */
  readonly shallowDepth?: number;
  readonly layers: Readonly<Record<string, boolean>>;
  /** This device's distance from the bow at the drop and when backed down, metres. */
  readonly fromBow: { readonly drop: number | null; readonly set: number | null };
  readonly alarmVolume: number;
  /** Per cent of the normal size. */
  readonly uiSize: number;
  readonly rulesButton: boolean;
  readonly hideNavigationBar: boolean;
  /** How far "near" reaches for places and posts. */
  readonly nearbyNm: number;
  readonly placeKindsHidden: readonly PlaceKind[];
  readonly units: Units;
}

export const UI_SIZE = { min: 80, max: 160, step: 10 } as const;
const NEARBY_NM = { min: 1, max: 100 } as const;
const CONTOUR_INTERVAL_M = { min: 0.5, max: 1000 } as const;
const DEEPEST_M = 12_000;

const contours: ContourPrefs = { on: true, interval: 5, deepest: 0 };

export const DEFAULT_PREFS: PagePrefs = {
  params: ownParams(DEFAULT_PARAMS),
  basemap: "none",
  chartLook: "traditional",
  traditionalParts: false,
  asCharted: false,
  landShade: 40,
  traditionalContours: contours,
  standardCharted: contours,
  layers: {
    destinations: true,
    posts: true,
    marks: true,
    wind: false,
    ais: true,
    radar: false,
    heat: true,
    seamarks: true,
    contours: true,
  } satisfies Record<ChartLayer, boolean>,
  fromBow: { drop: null, set: null },
  alarmVolume: 1,
  uiSize: 100,
  rulesButton: true,
  hideNavigationBar: false,
  nearbyNm: 10,
  placeKindsHidden: [],
  units: unitsOf(null),
};

export interface LoadedPrefs {
  readonly prefs: PagePrefs;
  /** What older records hold for the only vessel that there was. */
  readonly vessel1: { readonly settings: VesselParams; readonly nmea: NmeaSettings };
  /** Whether an older record takes true wind from the GPS; null where it says nothing. */
  readonly deviceWind: boolean | null;
}

/** Never fails: what cannot be read is as if nobody had chosen. */
export function loadPrefs(texts: KeptTexts): LoadedPrefs {
  return readPrefs(texts.getItem(PREFS_KEY));
}

export function keepPrefs(texts: KeptTexts, prefs: PagePrefs): void {
  texts.setItem(PREFS_KEY, JSON.stringify(prefs));
}

export function readPrefs(text: string | null): LoadedPrefs {
  const parsed = parseJson(text);
  const stored = recordOf(parsed);
  const { trueWindFrom, nmea } = stored;
  // The older record keeps the wind's source beside the other settings of the vessel.
  const given = recordOf(stored.params);
  const params = normaliseParams({ ...given, ...(trueWindFrom !== undefined && { trueWindFrom }) });
  const vesselParams = Object.fromEntries(VESSEL_SETTING_KEYS.map((key) => [key, params[key]]));
  return {
    prefs: prefsOf(stored, ownParams(params)),
    vessel1: { settings: vesselParams as unknown as VesselParams, nmea: normaliseNmeaSettings(nmea) },
    deviceWind: trueWindFrom === undefined ? null : trueWindFrom === ("gps" satisfies TrueWindFrom),
  };
}

function prefsOf(stored: JsonRecord, params: OwnParams): PagePrefs {
  const { basemap, chartLook, landShade, layers, fromBow, alarmVolume, uiSize, nearbyNm, placeKindsHidden } = stored;
  const d = DEFAULT_PREFS;
  const bow = recordOf(fromBow);
  const hidden = listOf(placeKindsHidden);
  return {
    params,
    basemap: basemap === "land" || basemap === "all" ? basemap : "none",
    chartLook: chartLook === "standard" ? "standard" : "traditional",
    traditionalParts: stored.traditionalParts === true,
    asCharted: stored.asCharted === true,
    landShade: Math.round(within(landShade, 0, 100, d.landShade)),
    traditionalContours: contourPrefs(stored.traditionalContours, d.traditionalContours),
    standardCharted: contourPrefs(stored.standardCharted, d.standardCharted),
    ...depth("contourInterval", stored),
    ...depth("contourMaxDepth", stored),
    ...depth("shallowDepth", stored),
    layers: { ...d.layers, ...switches(layers) },
    fromBow: { drop: distance(bow.drop), set: distance(bow.set) },
    alarmVolume: sirenLevelOf(alarmVolume),
    uiSize: within(uiSize, UI_SIZE.min, UI_SIZE.max, d.uiSize),
    rulesButton: stored.rulesButton !== false,
    hideNavigationBar: stored.hideNavigationBar === true,
    nearbyNm: within(nearbyNm, NEARBY_NM.min, NEARBY_NM.max, d.nearbyNm),
    placeKindsHidden: PLACE_KINDS.filter((kind) => hidden.includes(kind)),
    units: unitsOf(stored.units),
  };
}

function ownParams(params: BoatParams): OwnParams {
  return Object.fromEntries(OWN_PARAMS.map((key) => [key, params[key]])) as unknown as OwnParams;
}

const within = (value: unknown, low: number, high: number, otherwise: number): number =>
  isFiniteNumber(value) ? clamp(value, low, high) : otherwise;

const distance = (value: unknown): number | null => (isFiniteNumber(value) ? Math.max(0, value) : null);

function depth<Field extends "contourInterval" | "contourMaxDepth" | "shallowDepth">(
  field: Field,
  stored: JsonRecord,
): { readonly [F in Field]?: number } {
  const value = stored[field];
  return (isFiniteNumber(value) && value >= 0 ? { [field]: value } : {}) as { readonly [F in Field]?: number };
}

function switches(value: unknown): Readonly<Record<string, boolean>> {
  if (!isRecord(value)) return {};
  return Object.fromEntries(
    CHART_LAYERS.flatMap((layer) => (typeof value[layer] === "boolean" ? [[layer, value[layer]]] : [])),
  );
}

function contourPrefs(value: unknown, otherwise: ContourPrefs): ContourPrefs {
  const given = recordOf(value);
  return {
    on: typeof given.on === "boolean" ? given.on : otherwise.on,
    interval: within(given.interval, CONTOUR_INTERVAL_M.min, CONTOUR_INTERVAL_M.max, otherwise.interval),
    deepest: within(given.deepest, 0, DEEPEST_M, otherwise.deepest),
  };
}
