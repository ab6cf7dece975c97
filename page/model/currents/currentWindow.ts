// What the current of a station does over the hours that its card shows.

import type { CurrentEventCache } from "../../../src/tide/currents/currentEventCache.ts";
import type { CurrentEvent } from "../../../src/tide/currents/currentEvents.ts";
import type { CurrentStation } from "../../../src/tide/currents/currentStations.ts";
import { fmtSpeed, KNOT_MPS } from "../../../src/units.ts";
import { CARD_STEP_MS, type TimeRange } from "../tide/timelineData.ts";

export interface CurrentWindow extends TimeRange {
  /** Knots, at each step from the window's start on. */
  readonly speeds: readonly number[];
  readonly events: readonly CurrentEvent[];
}

/** Knots: what runs no faster stands still. */
const SLACK_KN = 0.1;

export const kindOfCurrent = (kn: number): CurrentEvent["kind"] =>
  Math.abs(kn) < SLACK_KN ? "slack" : kn > 0 ? "flood" : "ebb";

/** Without its sign: words or a colour tell the flood from the ebb. */
export const currentSpeedText = (kn: number): string => fmtSpeed(Math.abs(kn) * KNOT_MPS);

export const currentWindow = (
  cache: CurrentEventCache,
  station: CurrentStation,
  { from, to }: TimeRange,
): CurrentWindow => ({
  ...{ from, to },
  speeds: cache.curve(station, from, to, CARD_STEP_MS),
  events: cache.window(station, from, to),
});
