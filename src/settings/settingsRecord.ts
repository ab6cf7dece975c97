// The boat and alarm settings as a page keeps, receives and sends them.

import { isGroundAlarmMode } from "../compute/depthAlarmSettings.ts";
import { halfHullBeamM } from "../hullBeam.ts";
import { recordOf } from "../json.ts";
import { clamp, isFiniteNumber } from "../numbers.ts";
import { GPS_ANTENNA_HEIGHT_MAX_M } from "../watch/anchor/hullStations.ts";
import {
  type BoatParams,
  CAPTAIN_SETTING_KEYS,
  DEFAULT_PARAMS,
  PARAM_META,
  type ParamKey,
  paramMax,
  trueWindFromOf,
} from "./boatParams.ts";

/** The least extra water that the grounding alarm is told to want. */
const MIN_ALARM_UKC_M = 0.5;

/** Older records name when the squall alarm runs; it has only been on or off since. */
const SQUALL_ALARM: ReadonlyMap<unknown, BoatParams["squallAlarm"]> = new Map([
  ["off", "off"],
  ["on", "on"],
  ["anchored", "on"],
  ["always", "on"],
]);

function clamped(value: unknown, low: number, high: number): number | undefined {
  return isFiniteNumber(value) ? clamp(value, low, high) : undefined;
}

/** A record from outside, brought into range; what is missing or no value of its kind takes the default. */
export function normaliseParams(value: unknown): BoatParams {
  const given = recordOf(value);
  const numbers: { [Key in ParamKey]?: number } = {};
  for (const { key, min, max } of PARAM_META) {
    const number = clamped(given[key], min, max);
    if (number !== undefined) numbers[key] = number;
  }
  const maxLoa = paramMax("loa");
  const halfBeam = halfHullBeamM(maxLoa);
  return {
    ...DEFAULT_PARAMS,
    ...numbers,
    groundAlarmMode: isGroundAlarmMode(given.groundAlarmMode) ? given.groundAlarmMode : DEFAULT_PARAMS.groundAlarmMode,
    gpsAntennaFromBow: clamped(given.gpsAntennaFromBow, 0, maxLoa) ?? null,
    gpsAntennaStarboard: clamped(given.gpsAntennaStarboard, -halfBeam, halfBeam) ?? DEFAULT_PARAMS.gpsAntennaStarboard,
    gpsAntennaHeight: clamped(given.gpsAntennaHeight, 0, GPS_ANTENNA_HEIGHT_MAX_M) ?? DEFAULT_PARAMS.gpsAntennaHeight,
    trueWindFrom: trueWindFromOf(given.trueWindFrom),
    squallAlarm: SQUALL_ALARM.get(given.squallAlarm) ?? DEFAULT_PARAMS.squallAlarm,
    hazardNotices: typeof given.hazardNotices === "boolean" ? given.hazardNotices : DEFAULT_PARAMS.hazardNotices,
  };
}

export type SyncedParams = Pick<BoatParams, (typeof CAPTAIN_SETTING_KEYS)[number]>;

/** What the crew and the account's other devices hear of, in the order in which it is sent. */
export function syncedParams(value: unknown): SyncedParams {
  const params = normaliseParams(value);
  return Object.fromEntries(CAPTAIN_SETTING_KEYS.map((key) => [key, params[key]])) as unknown as SyncedParams;
}

/** The settings as the grounding alarm is sent them. */
export function alarmParams(params: BoatParams): BoatParams {
  return { ...params, alarmUkc: Math.max(params.alarmUkc, MIN_ALARM_UKC_M) };
}
