// The tide at a place over the coming hours, as its card shows it.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { predictLevel } from "../../../src/tide/harmonic/prediction.ts";
import { tideExtremes } from "../../../src/tide/tideExtremes.ts";
import { staleDaysOf } from "../../../src/tide/tideFacts.ts";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import { tideOriginWords } from "./tideOriginWords.ts";
import { cardWindow, type TimelineData, timesOf } from "./timelineData.ts";
import { STALE_DAYS } from "./viewTide.ts";

/** `model`: null where no tide applies. */
export function tideCurveAt(model: TideModel | null, { lat, lon }: LatLon, now: number): TimelineData {
  if (!model) return { kind: "none" };
  if (model.kind === "uk-envelope") return { kind: "envelope" };
  const { cons, z0, origin } = model;
  const window = cardWindow(now);
  return {
    ...{ kind: "curve", lat, lon },
    // The global model knows no bay: that is said with it.
    source: () => tideOriginWords(origin, t("cards.tide.globalModel")),
    ...{ staleDays: staleDaysOf(model, now), staleLimitDays: STALE_DAYS },
    points: timesOf(window).map((at) => ({ t: at, h: z0 + predictLevel(cons, at) })),
    extremes: tideExtremes(cons, z0, window.from, window.to),
  };
}
