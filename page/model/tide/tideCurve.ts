// The tide at a place over the coming hours, as its card shows it.
import type { LatLon } from "../../../src/geo.ts";
import { predictLevel } from "../../../src/tide/harmonic/prediction.ts";
import { tideExtremes } from "../../../src/tide/tideExtremes.ts";
import { staleDaysOf } from "../../../src/tide/tideFacts.ts";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import { cardWindow, type TimelineData, timesOf } from "./timelineData.ts";
import { STALE_DAYS } from "./viewTide.ts";

/** `model`: null where no tide applies. */
export function tideCurveAt(model: TideModel | null, { lat, lon }: LatLon, now: number): TimelineData {
  if (!model) return { kind: "none" };
  if (model.kind === "uk-envelope") return { kind: "envelope" };
  const { cons, z0, label } = model;
  const window = cardWindow(now);
  return {
    ...{ kind: "curve", lat, lon, label },
    ...{ staleDays: staleDaysOf(model, now), staleLimitDays: STALE_DAYS },
    points: timesOf(window).map((t) => ({ t, h: z0 + predictLevel(cons, t) })),
    extremes: tideExtremes(cons, z0, window.from, window.to),
  };
}
