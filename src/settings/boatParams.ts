// The boat's geometry and the user's anchoring and grounding alarm choices: one record, its defaults and its ranges.
import { t } from "../i18n/index.ts";

/** Which grounding alarms run: on charted depth, on the echo sounder, both or none. */
export const GROUND_ALARM_MODES = ["off", "chart", "sounder", "both"] as const;
export type GroundAlarmMode = (typeof GROUND_ALARM_MODES)[number];

/** Where true wind comes from: the wind instrument, or apparent wind and the GPS's motion. */
export type TrueWindFrom = "instruments" | "gps";

/** Metres where nothing else is said. `null` is a value that the user has not set. */
export interface BoatParams {
  /** Length overall of the hull. */
  readonly loa: number | null;
  /** The keel's depth below the waterline. */
  readonly draft: number | null;
  /** The bow roller's height above the water. */
  readonly rollerHeight: number;
  /** Chain or rode carried. */
  readonly maxRode: number;
  /** How fast the windlass pays out chain, metres a second. */
  readonly anchorDropRate: number;
  /** Rode to depth, as a ratio to 1. */
  readonly scope: number;
  /** Least water wanted under the keel anywhere in the swing circle. */
  readonly safetyMargin: number;
  /** Added to every charted depth; positive is deeper. */
  readonly waterLevel: number;
  /** Added to the radius of the drag alarm's circle. */
  readonly swingBuffer: number;
  /** Room wanted between the swing circle and the nearest charted danger. */
  readonly dangerClearance: number;
  /** The skipper's reaction time, seconds. */
  readonly groundAlarmSec: number;
  readonly groundAlarmMode: GroundAlarmMode;
  /** The transducer's depth below the waterline, for a sounder that sends no offset. */
  readonly transducerDepth: number;
  /** How far aft of the bow the boat's GPS antenna stands; half the hull's length while not set. */
  readonly gpsAntennaFromBow: number | null;
  /** Negative to port. */
  readonly gpsAntennaStarboard: number;
  /** Above the water. */
  readonly gpsAntennaHeight: number;
  readonly trueWindFrom: TrueWindFrom;
  /** Extra water that the grounding alarm wants under the keel. */
  readonly alarmUkc: number;
  readonly squallAlarm: "off" | "on";
  readonly hazardNotices: boolean;
}

export const ASSUMED_LOA_M = 12;
export const ASSUMED_DRAFT_M = 1.8;
const DEFAULT_DROP_RATE_MPS = 1;

export const DEFAULT_PARAMS: BoatParams = {
  loa: null,
  draft: null,
  rollerHeight: 1.2,
  maxRode: 75,
  anchorDropRate: DEFAULT_DROP_RATE_MPS,
  scope: 5,
  safetyMargin: 0.5,
  waterLevel: 0,
  swingBuffer: 5,
  dangerClearance: 20,
  groundAlarmSec: 5,
  groundAlarmMode: "off",
  transducerDepth: 0,
  gpsAntennaFromBow: null,
  gpsAntennaStarboard: 0,
  gpsAntennaHeight: 0,
  trueWindFrom: "instruments",
  alarmUkc: 0,
  squallAlarm: "off",
  hazardNotices: true,
};

/** The boat's own settings, the same for everyone aboard. */
export const VESSEL_SETTING_KEYS = [
  "loa",
  "draft",
  "transducerDepth",
  "gpsAntennaFromBow",
  "gpsAntennaStarboard",
  "gpsAntennaHeight",
  "trueWindFrom",
  "maxRode",
  "rollerHeight",
  "anchorDropRate",
] as const satisfies readonly (keyof BoatParams)[];

/** The settings that a captain offers and each of the crew may take over. */
export const OFFERED_SETTING_KEYS = [
  "scope",
  "safetyMargin",
  "dangerClearance",
  "swingBuffer",
  "groundAlarmSec",
  "groundAlarmMode",
  "alarmUkc",
] as const satisfies readonly (keyof BoatParams)[];

/** What a captain publishes to the crew, in the order in which it is sent. */
export const CAPTAIN_SETTING_KEYS = [...VESSEL_SETTING_KEYS, ...OFFERED_SETTING_KEYS] as const;

export type ParamGroup = "Boat" | "Anchoring" | "Grounding alarm" | "Calibration";

interface ParamRange<Key extends keyof BoatParams> {
  readonly key: Key;
  readonly unit: "m" | "m/s" | "s" | ":1";
  readonly min: number;
  readonly max: number;
  readonly step: number;
  readonly group: ParamGroup;
  /** Chosen on a logarithmic slider. */
  readonly scale?: "log";
  /** What a value chosen on the slider is brought to. */
  readonly snap?: (value: number) => number;
}

const RANGES = [
  { key: "loa", unit: "m", min: 4, max: 40, step: 0.5, group: "Boat" },
  { key: "draft", unit: "m", min: 0.3, max: 6, step: 0.1, group: "Boat" },
  { key: "transducerDepth", unit: "m", min: 0, max: 5, step: 0.1, group: "Boat" },
  { key: "maxRode", unit: "m", min: 10, max: 250, step: 5, group: "Boat" },
  { key: "rollerHeight", unit: "m", min: 0, max: 4, step: 0.1, group: "Boat" },
  { key: "scope", unit: ":1", min: 3, max: 10, step: 0.5, group: "Anchoring" },
  { key: "safetyMargin", unit: "m", min: 0, max: 3, step: 0.1, group: "Anchoring" },
  { key: "dangerClearance", unit: "m", min: 0, max: 100, step: 1, group: "Anchoring" },
  { key: "anchorDropRate", unit: "m/s", min: 0.2, max: 5, step: 0.1, scale: "log", group: "Boat" },
  { key: "swingBuffer", unit: "m", min: 0, max: 50, step: 1, group: "Anchoring" },
  {
    key: "groundAlarmSec",
    unit: "s",
    min: 3,
    max: 60,
    step: 1,
    scale: "log",
    snap: Math.round,
    group: "Grounding alarm",
  },
  { key: "alarmUkc", unit: "m", min: 0, max: 3, step: 0.1, group: "Grounding alarm" },
  { key: "waterLevel", unit: "m", min: -10, max: 10, step: 0.1, group: "Calibration" },
] as const satisfies readonly ParamRange<keyof BoatParams>[];

/** A setting that is a number with a range. */
export type ParamKey = (typeof RANGES)[number]["key"];

export interface ParamMeta extends ParamRange<ParamKey> {
  readonly label: string;
  readonly help: string;
}

/** The editable numbers. Their texts are in the language shown when they are read. */
export const PARAM_META: readonly ParamMeta[] = RANGES.map((range) => ({
  ...range,
  get label() {
    return t(`settings.${range.key}`);
  },
  get help() {
    return t(`settings.${range.key}Help`);
  },
}));

/** The greatest value that a setting may have. */
export function paramMax(key: ParamKey): number {
  const meta = PARAM_META.find((row) => row.key === key);
  if (!meta) throw new Error(`missing ${key} boat-parameter bound`);
  return meta.max;
}

export function hullLoaM(params: { readonly loa?: number | null }): number {
  return params.loa ?? ASSUMED_LOA_M;
}

export function keelDraftM(params: { readonly draft?: number | null }): number {
  return params.draft ?? ASSUMED_DRAFT_M;
}

export function trueWindFromOf(value: unknown): TrueWindFrom {
  return value === "gps" ? "gps" : "instruments";
}
