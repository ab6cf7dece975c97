// A device's battery as the crew's document holds it.
import { isRecord } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";

export interface BatteryFact {
  /** A whole number from 0 to 100. */
  readonly pct: number;
  readonly charging: boolean;
}

/** The levels at which a device counts as low, the lowest first. */
const LOW_BATTERY_PCT = [10, 20] as const;
/** A change of this much is worth telling the crew. */
const TOLD_STEP_PCT = 10;
/** The host's status codes of a battery that is charged. */
const CHARGING_STATUS: readonly unknown[] = [2, 5];

export function parseBattery(value: unknown): BatteryFact | null {
  if (!isRecord(value)) return null;
  const { pct, charging } = value;
  if (!isFiniteNumber(pct) || !Number.isInteger(pct) || pct < 0 || pct > 100) return null;
  return typeof charging === "boolean" ? { pct, charging } : null;
}

/** Whether a host's battery record says that the device is on power. */
export function batteryCharging(said: { readonly [field: string]: unknown }): boolean {
  const { charging, status, plugged } = said;
  if (typeof charging === "boolean") return charging;
  return CHARGING_STATUS.includes(status) || (typeof plugged === "number" && plugged !== 0);
}

export function batteryFact(pct: unknown, charging: unknown): BatteryFact | null {
  if (!isFiniteNumber(pct) || pct < 0) return null;
  return { pct: Math.min(100, Math.round(pct)), charging: charging === true };
}

/** The level that the battery has fallen to, or 0. */
export function lowLevel(battery: BatteryFact | null): number {
  if (battery === null || battery.charging) return 0;
  return LOW_BATTERY_PCT.find((level) => battery.pct <= level) ?? 0;
}

export const isLow = (battery: BatteryFact | null): boolean => lowLevel(battery) > 0;

/** Whether this device's battery has changed enough to be written into the crew's document. */
export function batteryWorth(written: BatteryFact | null, now: BatteryFact): boolean {
  if (written === null || written.charging !== now.charging) return true;
  if (written.pct === now.pct) return false;
  return isLow(written) || isLow(now) || Math.abs(written.pct - now.pct) >= TOLD_STEP_PCT;
}
