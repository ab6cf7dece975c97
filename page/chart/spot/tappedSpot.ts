// A tap on the chart: how deep the water is there, and while the boat looks for a place, whether she could lie there.
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import type { SeabedNature } from "../../../src/data/charts/seabedNature.ts";
import type { LatLon } from "../../../src/geo.ts";
import { type BoatParams, hullLoaM } from "../../../src/settings/boatParams.ts";
import type { ChartMenuEntry } from "../../model/chartMenuEntry.ts";
import type { SpotFeature } from "../../model/spot/spotStatus.ts";
import { VERDICT_COLOURS } from "../anchor/dropPreview.ts";
import type { DepthProbes } from "../compute/depthProbes.ts";
import type { FrameStep } from "../frame/frameTick.ts";
import type { ChartMap } from "../map/chartMap.ts";
import type { DepthAtSpot } from "./depthAtSpot.ts";
import { SpotReadout } from "./spotReadout.ts";
import { heedChart, verdictWords } from "./spotWords.ts";

export interface TappedSpotParts {
  readonly chart: ChartMap;
  readonly probes: DepthProbes;
  readonly depth: DepthAtSpot;
  /** The time that depths are told for; null: now. */
  readonly previewAt: () => number | null;
  readonly params: () => BoatParams;
  /** The anchorages are shown: a tap tries one. */
  readonly isSeeking: () => boolean;
  readonly isAsCharted: () => boolean;
  /** The chart is needed for the anchoring itself. */
  readonly isTaken: () => boolean;
  /** What is charted at a spot. */
  readonly markingsAt: (spot: LatLon) => Promise<readonly SpotFeature[]>;
  readonly bottomAt: (spot: LatLon) => Promise<SeabedNature | null>;
  /** Where the wind would blow her, degrees true; null: not known. */
  readonly downwindDeg: () => number | null;
  /** Who tells where the boat is, if she is there. */
  readonly boatFrom: (at: LatLon) => string | null;
  /** Opens the list of charts; null where there is none. */
  readonly openCharts: () => (() => void) | null;
  /** What can be done there. */
  readonly actions: (at: LatLon) => readonly ChartMenuEntry[];
  /** The boat's whole circle comes into sight. */
  readonly fitSwing: (spot: LatLon, radiusM: number) => void;
}

interface Tapped {
  readonly at: LatLon;
  features: readonly SpotFeature[];
  bottom: SeabedNature | null;
  /** "asked" until the answer comes; null where nobody asks. */
  verdict: ProbeAnswer | "asked" | null;
  isFitted: boolean;
}

export class TappedSpot implements FrameStep {
  readonly name = "tapped spot";
  readonly readout: SpotReadout;
  private readonly parts: TappedSpotParts;
  private tapped: Tapped | null = null;

  constructor(parts: TappedSpotParts) {
    this.parts = parts;
    const { chart, params, isAsCharted, actions, boatFrom, openCharts } = parts;
    this.readout = new SpotReadout({
      ...{ params, isAsCharted, actions, boatFrom, openCharts },
      closed: () => this.leave(),
      look: () => chart.look,
    });
    chart.onReady(() =>
      chart.tapOrder.add(
        "spot",
        ({ at }) =>
          () =>
            this.tap(at),
      ),
    );
  }

  /** The chart is given back as soon as an anchor is being placed. */
  run(): boolean {
    if (this.tapped && this.parts.isTaken()) this.readout.hide();
    return false;
  }

  isAt({ lat, lon }: LatLon): boolean {
    return this.tapped?.at.lat === lat && this.tapped.at.lon === lon;
  }

  tap(at: LatLon): void {
    if (this.parts.isTaken()) return;
    const verdict = this.parts.isSeeking() ? "asked" : null;
    this.tapped = { at, features: [], bottom: null, verdict, isFitted: false };
    this.show();
    this.showPin(this.tapped);
    this.ask();
    this.readCharted();
  }

  /** Its water is another: there the tide is known now, another time is shown, or the boat's keel goes deeper. */
  waterChanged(): void {
    this.ask();
    this.show();
  }

  /** Something may be known better now. */
  show(): void {
    const { tapped, parts } = this;
    if (!tapped) return;
    const { depth, isSeeking, previewAt } = parts;
    const wasAsked = tapped.verdict !== null;
    if (wasAsked !== isSeeking()) {
      tapped.verdict = wasAsked ? null : "asked";
      this.showPin(tapped);
      this.ask();
    }
    const { at, features, bottom } = tapped;
    const status = depth.at(at);
    const judged = tapped.verdict;
    if (judged !== null && judged !== "asked") tapped.verdict = heedChart(judged, status);
    const { verdict } = tapped;
    if (verdict !== judged) this.showPin(tapped);
    const time = { previewAt: previewAt(), tide: verdict === null ? null : depth.tideInfoAt(at) };
    this.readout.show({ at, features, bottom, verdict, time, status });
  }

  private ask(): void {
    const { tapped } = this;
    const { depth, probes } = this.parts;
    if (!tapped) return;
    if (tapped.verdict === null) {
      probes.drop("tap");
      return;
    }
    const { lon, lat } = tapped.at;
    const tide = depth.tideAt(tapped.at);
    // Until that of the spot is known, the one of the view serves.
    const fields = { lon, lat, ...(tide.state !== "unknown" && { tide }) };
    probes.ask(
      "tap",
      fields,
      (answer) => this.take(tapped, answer),
      () => this.ask(),
    );
  }

  /** What is charted there; again when something could not be read before. */
  readCharted(): void {
    const { tapped } = this;
    if (!tapped) return;
    const { markingsAt, bottomAt } = this.parts;
    const told = (change: Partial<Pick<Tapped, "features" | "bottom">>) => {
      if (tapped !== this.tapped) return;
      Object.assign(tapped, change);
      this.show();
    };
    void markingsAt(tapped.at).then((features) => told({ features }));
    void bottomAt(tapped.at).then((bottom) => told({ bottom }));
  }

  private take(tapped: Tapped, answer: ProbeAnswer): void {
    if (tapped !== this.tapped || tapped.verdict === null) return;
    tapped.verdict = answer;
    this.show();
    this.showPin(tapped);
  }

  private showPin(tapped: Tapped): void {
    const { chart, downwindDeg, fitSwing, params } = this.parts;
    const { at, verdict: answer } = tapped;
    const isJudged = answer !== null && answer !== "asked" && answer.inGrid && answer.known && answer.water;
    const verdict = isJudged ? verdictWords(answer, params(), { previewAt: null, tide: null }).verdict : null;
    if (!isJudged || !verdict) {
      chart.tapped.show({ ...at, radiusM: null, color: "" });
      return;
    }
    chart.tapped.show({
      ...at,
      radiusM: answer.swingRadius,
      color: VERDICT_COLOURS[chart.look.theme][verdict],
      ghost: {
        sternM: answer.sternRadius,
        loa: hullLoaM(params()),
        downwindDeg: downwindDeg() ?? chart.upScreenDeg(),
      },
    });
    if (tapped.isFitted || !(answer.swingRadius > 0)) return;
    tapped.isFitted = true;
    fitSwing(at, answer.swingRadius);
  }

  private leave(): void {
    this.tapped = null;
    const { chart, depth, probes } = this.parts;
    probes.drop("tap");
    depth.release();
    chart.tapped.clear();
  }
}
