// What is said of a plan's waypoints and legs: their labels, courses, and where a way is too shallow.
import { bearing, type LatLon, wrap } from "../geo.ts";
import { t } from "../i18n/index.ts";
import { magneticDeclination } from "../position/magnetic/wmm.ts";
import { fmtLen } from "../units.ts";
import type { ActivePath } from "./activePath.ts";
import type { RouteLeg, RouteStop } from "./planRecord.ts";

/** Its number on the way and its name; for one beside the way, that it is an alternate. */
export function stopLabel({ points }: ActivePath, { id, name }: RouteStop): string {
  const place = points.findIndex((point) => point.id === id);
  if (place < 0) return name === "" ? t("plans.alternate") : t("plans.alternateNamed", { name });
  return name === "" ? String(place + 1) : `${place + 1} · ${name}`;
}

const courseDigits = (degrees: number): string => String(Math.round(wrap(degrees, 360)) % 360).padStart(3, "0");

/** "087°T · 083°M"; the latter where the magnetic model tells it. */
export function courseText(trueDeg: number, magneticDeg: number | null): string {
  const text = `${courseDigits(trueDeg)}°T`;
  return magneticDeg === null ? text : `${text} · ${courseDigits(magneticDeg)}°M`;
}

export function courseBetween(from: LatLon, to: LatLon, date: Date): string {
  const trueDeg = bearing(from.lat, from.lon, to.lat, to.lon);
  const declination = magneticDeclination(from.lat, from.lon, date);
  return courseText(trueDeg, declination.ok ? trueDeg - declination.deg : null);
}

/** Empty for a leg that is deep enough at any tide. */
export function shallowLine(leg: RouteLeg | undefined): string {
  if (!leg?.shallow || !leg.routedFor) return "";
  const chartedM = Math.min(...leg.shallow.map(([, , depthM]) => depthM));
  const { draft, ukc } = leg.routedFor;
  const tideM = draft + ukc - chartedM;
  return tideM > 0 ? t("plans.legShallow", { charted: fmtLen(chartedM), tide: fmtLen(tideM) }) : "";
}
