// A tap on the chart: how deep the water is there, and while the boat looks for a place, whether she could lie there.
import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import type { LatLon } from "../../../src/geo.ts";
import { type BoatParams, hullLoaM } from "../../../src/settings/boatParams.ts";
import type { Listeners } from "../../../storage/listeners.ts";
import type { ChartMenuEntry } from "../../model/chartMenuEntry.ts";
import type { SpotFeature } from "../../model/spot/spotStatus.ts";
import { VERDICT_COLOURS } from "../anchor/dropPreview.ts";
import type { DepthProbes } from "../compute/depthProbes.ts";
import type { FrameStep } from "../frame/frameTick.ts";
import type { ChartMap } from "../map/chartMap.ts";
import { SpotReadout } from "./spotReadout.ts";
import { verdictWords } from "./spotWords.ts";

interface TappedSpotParts {
  readonly chart: ChartMap;
  readonly probes: DepthProbes;
  /** Depths were read anew. */
  readonly depthsChanged: Listeners<void>;
  readonly params: () => BoatParams;
  /** The anchorages are shown: a tap tries one. */
  readonly isSeeking: () => boolean;
  /** The chart is needed for the anchoring itself. */
  readonly isTaken: () => boolean;
  /** What is charted at a spot. */
  readonly markingsAt: (spot: LatLon) => Promise<readonly SpotFeature[]>;
  /** Where the wind would blow her, degrees true; null: not known. */
  readonly downwindDeg: () => number | null;
  /** What can be done there. */
  readonly actions: (at: LatLon) => readonly ChartMenuEntry[];
}

export class TappedSpot implements FrameStep {
  readonly name = "tapped spot";
  readonly readout: SpotReadout;
  private readonly parts: TappedSpotParts;
  private spot: LatLon | null = null;

  constructor(parts: TappedSpotParts) {
    this.parts = parts;
    this.readout = new SpotReadout({
      params: parts.params,
      closed: () => this.leave(),
      isNight: () => parts.chart.look.theme === "night",
      actions: () => (this.spot ? parts.actions(this.spot) : []),
    });
    const { chart, depthsChanged } = parts;
    chart.onReady(() =>
      chart.tapOrder.add(
        "spot",
        ({ at }) =>
          () =>
            this.tap(at),
      ),
    );
    depthsChanged.add(() => this.ask());
  }

  /** The chart is given back as soon as an anchor is being placed. */
  run(): boolean {
    if (this.spot && this.parts.isTaken()) this.readout.hide();
    return false;
  }

  private tap(spot: LatLon): void {
    const { chart, isSeeking, isTaken } = this.parts;
    if (isTaken()) return;
    this.spot = spot;
    chart.tapped.show({ ...spot, radiusM: null, color: "" });
    this.readout.setMarkings([]);
    this.readout.show(null, isSeeking());
    this.ask();
    void this.readMarkings(spot);
  }

  private async readMarkings(spot: LatLon): Promise<void> {
    const markings = await this.parts.markingsAt(spot);
    if (spot === this.spot) this.readout.setMarkings(markings);
  }

  private ask(): void {
    const { spot } = this;
    if (spot)
      this.parts.probes.ask(
        "tap",
        spot,
        (answer) => this.take(spot, answer),
        () => this.ask(),
      );
  }

  private take(spot: LatLon, answer: ProbeAnswer): void {
    if (spot !== this.spot) return;
    const { chart, isSeeking, params, downwindDeg } = this.parts;
    const isJudged = isSeeking();
    this.readout.show(answer, isJudged);
    const { verdict } = verdictWords(answer, params());
    if (!isJudged || !verdict || !answer.inGrid || !answer.known || !answer.water) {
      chart.tapped.show({ ...spot, radiusM: null, color: "" });
      return;
    }
    chart.tapped.show({
      ...spot,
      radiusM: answer.swingRadius,
      color: VERDICT_COLOURS[chart.look.theme][verdict],
      ghost: {
        sternM: answer.sternRadius,
        loa: hullLoaM(params()),
        downwindDeg: downwindDeg() ?? chart.upScreenDeg(),
      },
    });
  }

  private leave(): void {
    this.spot = null;
    this.parts.probes.drop("tap");
    this.parts.chart.tapped.clear();
  }
}
