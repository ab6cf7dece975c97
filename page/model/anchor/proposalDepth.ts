// What the chart says of a place that is proposed for the anchor: asked until it can be told, or why it can't.
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { tideForStay } from "../../../src/tide/tideFacts.ts";
import type { TideState } from "../../../src/tide/tideModel.ts";
import { STAY_DEFAULT_H } from "../../../src/watch/tide/tideRecords.ts";
import type { TideLookup } from "../tide/tideLookup.ts";
import type { TideTime } from "../tide/tideTime.ts";

export type SetModel =
  | { readonly state: "loading" }
  | { readonly state: "unavailable"; readonly why: string }
  | { readonly state: "ok"; readonly r: ProbeAnswer }
  /** Whoever proposed the place measured it. */
  | { readonly state: "measured" };

export interface SpotServices {
  /** A place of its own: the lookup's `settled` calls `request` here. */
  readonly tide: Pick<TideLookup, "at" | "release">;
  readonly tideMs: TideTime;
  /** Asks for room and depths at a place. A newer question takes the place of an older one. */
  probe(at: LatLon, tide: TideState, answer: (answer: ProbeAnswer) => void): void;
  /** Ends the question, and gives up the depths that were read for it. */
  cancelProbe(): void;
}

export class ProposalDepth {
  private readonly services: SpotServices;
  private readonly take: (model: SetModel) => void;
  /** The place for which an answer is owed. */
  private owed: LatLon | null = null;
  private isWithoutTide = false;

  constructor(services: SpotServices, take: (model: SetModel) => void) {
    this.services = services;
    this.take = take;
  }

  want(at: LatLon): void {
    this.owed = at;
    this.isWithoutTide = false;
    this.request();
  }

  release(): void {
    this.owed = null;
    this.services.tide.release();
    this.services.cancelProbe();
  }

  /** Also when the tide settled, or charts about the place have come. */
  request(): void {
    const { owed: at, services } = this;
    if (!at) return;
    const source = services.tide.at(at.lon, at.lat);
    if (source.state === "unknown") {
      if (source.why === "failed") this.fail(t("chart.setTideFailed"), true);
      return;
    }
    if (this.isWithoutTide) {
      this.isWithoutTide = false;
      this.take({ state: "loading" });
    }
    const now = services.tideMs(Date.now());
    const tide = source.state === "known" ? tideForStay(source.model, now, STAY_DEFAULT_H) : source;
    services.probe(at, tide, (answer) => {
      if (this.owed === at) this.judge(answer);
    });
  }

  private judge(answer: ProbeAnswer): void {
    const isWhole = answer.inGrid && answer.tilesComplete !== false && answer.hazards === "complete";
    if (isWhole) {
      this.owed = null;
      this.take({ state: "ok", r: answer });
      return;
    }
    const why = missing(answer);
    if (why !== null) this.fail(why);
  }

  private fail(why: string, byTide = false): void {
    this.isWithoutTide = byTide;
    this.take({ state: "unavailable", why });
  }
}

/** Nothing while it still comes. */
function missing({ inGrid, tilesComplete, hazards, winState, reason }: ProbeAnswer): string | null {
  if (!inGrid) return winState === "loading" ? null : reason;
  if (tilesComplete === false) return t("chart.setDepthsFailed");
  return hazards === "incomplete" ? t("chart.setHazardsIncomplete") : null;
}
