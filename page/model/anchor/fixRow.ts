// Every position that the page takes, as the alarm log keeps it.
import { distanceM, validLatLon } from "../../../src/geo.ts";
import type { JsonRecord } from "../../../src/json.ts";
import { logAlarmRow } from "../../../storage/alarmLog/alarmLog.ts";
import type { PageAnchorWatch } from "./pageAnchorWatch.ts";

export interface LoggedFix {
  readonly lat: number;
  readonly lon: number;
  readonly time: number;
  readonly accuracy?: number | null;
  readonly speed?: number | null;
  readonly heading?: number | null;
  readonly course?: number | null;
}

/**
 * A heading that is left out is replaced by the course, but a null one stays null: with course 90,
 * no heading gives 90 and null gives null. Without an anchor both distance and radius are null; a
 * position that is not valid loses only the distance. `ageMs` is negative where the fix is dated
 * later than its receipt.
 */
export function fixRow({ state, armed }: PageAnchorWatch, fix: LoggedFix, receiveTime: number): JsonRecord {
  const { lat, lon, time: fixTime, accuracy = null, speed = null, heading, course = null } = fix;
  const { anchor, radius, dragging } = state;
  return {
    ...{ fixTime, receiveTime, ageMs: receiveTime - fixTime, lat, lon, accuracy, speed },
    heading: heading === undefined ? course : heading,
    anchored: armed,
    distanceToAnchorM: anchor && validLatLon(lat, lon) ? distanceM(anchor, { lat, lon }) : null,
    radiusM: anchor && radius,
    dragging,
  };
}

export function logFixRow(
  watch: PageAnchorWatch,
  source: string,
  fix: LoggedFix,
  receiveTime: number,
  more: JsonRecord = {},
): void {
  // `more` comes last, so a key it shares with the row replaces the row's value.
  logAlarmRow("fix", source, { ...fixRow(watch, fix, receiveTime), ...more }, receiveTime);
}
