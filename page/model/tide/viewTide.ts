// The tide of the chart's view: what the depths are drawn with, and what is to be said where it is not known.
import type { Bbox, LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { modelReachesView } from "../../../src/tide/heldWater.ts";
import { tideForStay, tideInfoOf } from "../../../src/tide/tideFacts.ts";
import type { TideInfo, TideModel, TideState } from "../../../src/tide/tideModel.ts";
import { STAY_DEFAULT_H } from "../../../src/watch/tide/tideRecords.ts";

/** Older constants are worth a word. */
export const STALE_DAYS = 365;
const MONTH_DAYS = 30;

export interface TideBanner {
  readonly text: string;
  readonly level: "warn" | "error";
}

export const PENDING_TIDE: TideState = { state: "unknown", why: "pending" };
const FAILED_TIDE: TideState = { state: "unknown", why: "failed" };

export class ViewTide {
  state: TideState = PENDING_TIDE;
  /** What `state` was made from; null while no tide is known. */
  model: TideModel | null = null;
  info: TideInfo | null = null;
  banner: TideBanner | null = null;
  /** Where it is looked up. */
  place: LatLon;

  /** Null: there is no tide. */
  applyModel(model: TideModel | null, ms: number): void {
    this.applyTideState(model ? tideForStay(model, ms, STAY_DEFAULT_H) : { state: "none" }, model);
  }

  /** `model`: where the tide is known or bounded. */
  applyTideState(state: TideState, model: TideModel | null = null, ms = Date.now()): void {
    this.state = state;
    this.model = state.state === "known" ? model : null;
    this.info = model && tideInfoOf(model, ms, ms);
    this.banner = bannerOf(state, this.info);
  }

  constructor(place: LatLon) {
    this.place = place;
  }

  /** Answers whether a view shows other waters than those it was looked up for: then theirs is awaited. */
  leftFor(view: Bbox, middle: LatLon): boolean {
    if (modelReachesView(this.place, view)) return false;
    this.place = middle;
    this.applyTideState(PENDING_TIDE);
    return true;
  }

  failed(): void {
    this.applyTideState(FAILED_TIDE);
  }
}

function bannerOf(tide: TideState, info: TideInfo | null): TideBanner | null {
  const isEnvelope = info?.source === "uk-envelope";
  if (tide.state === "unknown") {
    if (isEnvelope) return { text: t("chart.tide.envelopeNoLive"), level: "warn" };
    return tide.why === "failed" ? { text: t("chart.tide.failedBanner"), level: "error" } : null;
  }
  if (isEnvelope) return { text: t("chart.tide.envelopeAssumes"), level: "warn" };
  const days = info?.staleDays ?? 0;
  return days > STALE_DAYS
    ? { text: t("chart.tide.stale", { n: Math.round(days / MONTH_DAYS) }), level: "warn" }
    : null;
}
