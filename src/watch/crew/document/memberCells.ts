// What the members of a crew write about themselves, checked field by field.
import { isRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import type { FromBow, SettingValue, VesselEdit } from "./crewDoc.ts";

const FROM_BOW_MAX_M = 1000;
const VESSEL_LIMITS = { id: 64, name: 60, at: 40, values: 32, key: 40, text: 40 } as const;

export function parseFromBow(value: unknown): FromBow | null {
  if (!isRecord(value)) return null;
  const { drop, set } = value;
  return isDistance(drop) && isDistance(set) ? { drop, set } : null;
}

const isDistance = (value: unknown): value is number | null =>
  value === null || (isFiniteNumber(value) && value >= 0 && value <= FROM_BOW_MAX_M);

export function isVesselEdit(value: unknown): value is VesselEdit {
  if (!isRecord(value) || !isRecord(value.values)) return false;
  const { id, name, at } = value;
  if (!isText(id, VESSEL_LIMITS.id) || id === "" || !isText(name, VESSEL_LIMITS.name)) return false;
  if (at !== undefined && !isText(at, VESSEL_LIMITS.at)) return false;
  const values = Object.entries(value.values);
  if (values.length > VESSEL_LIMITS.values) return false;
  return values.every(([key, setting]) => key.length <= VESSEL_LIMITS.key && isVesselSetting(setting));
}

const isText = (value: unknown, max: number): value is string => typeof value === "string" && value.length <= max;

const isVesselSetting = (value: unknown): value is SettingValue =>
  value === null || typeof value === "boolean" || isFiniteNumber(value) || isText(value, VESSEL_LIMITS.text);
