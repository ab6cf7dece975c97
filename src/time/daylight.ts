// Sunrise, sunset and daylight at a position, by the NOAA general solar position approximation.
import { DEG } from "../geo.ts";

const DAY_MS = 86_400_000;
const MINUTE_MS = 60_000;

export type SunTimes = "polarDay" | "polarNight" | { readonly rise: number; readonly set: number };

/** Times in ms since 1970, of the solar day at that longitude. */
export function sunTimes(nowMs: number, lat: number, lon: number): SunTimes {
  const now = new Date(nowMs);
  const yearStart = Date.UTC(now.getUTCFullYear(), 0, 1);
  const dayOfYear = Math.floor((nowMs - yearStart) / DAY_MS) + 1;
  // The angle of the year in radians, 0 at noon UTC on 1 January.
  const year = ((2 * Math.PI) / 365) * (dayOfYear - 1 + (now.getUTCHours() - 12) / 24);
  const equationMin =
    229.18 *
    (0.000075 +
      0.001868 * Math.cos(year) -
      0.032077 * Math.sin(year) -
      0.014615 * Math.cos(2 * year) -
      0.040849 * Math.sin(2 * year));
  const declination =
    0.006918 -
    0.399912 * Math.cos(year) +
    0.070257 * Math.sin(year) -
    0.006758 * Math.cos(2 * year) +
    0.000907 * Math.sin(2 * year) -
    0.002697 * Math.cos(3 * year) +
    0.00148 * Math.sin(3 * year);
  // The zenith angle is 90.833 degrees, not 90, for refraction and the sun's radius: the upper
  // edge is what rises and sets.
  const cosHourAngle =
    Math.cos(90.833 * DEG) / (Math.cos(lat * DEG) * Math.cos(declination)) -
    Math.tan(lat * DEG) * Math.tan(declination);
  // Beyond -1 or 1 the sun does not cross the horizon that day, and `acos` would give NaN.
  if (cosHourAngle < -1) return "polarDay";
  if (cosHourAngle > 1) return "polarNight";
  const hourAngle = Math.acos(cosHourAngle) / DEG;
  // Four minutes a degree turn UTC into solar time before the day is cut: at 180° east, 13:00 UTC
  // already belongs to the next day.
  const dayStart = Math.floor((nowMs + lon * 4 * MINUTE_MS) / DAY_MS) * DAY_MS;
  // At longitude 0, with an hour angle of 90 and no equation of time, 720 - 360 minutes is 06:00;
  // the negative angle gives 18:00.
  const at = (angle: number) => dayStart + (720 - 4 * (lon + angle) - equationMin) * MINUTE_MS;
  return { rise: at(hourAngle), set: at(-hourAngle) };
}

export function isDaylight(nowMs: number, lat: number, lon: number): boolean {
  const sun = sunTimes(nowMs, lat, lon);
  if (typeof sun === "string") return sun === "polarDay";
  return nowMs >= sun.rise && nowMs <= sun.set;
}
