// While the boat looks for her place: how she would swing if the anchor went down here, and what the chart says of it.

import type { ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { spotWithSounderDepth } from "../../../src/compute/anchoring/soundedSpot.ts";
import type { LatLon } from "../../../src/geo.ts";
import type { BoatParams } from "../../../src/settings/boatParams.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import type { AnchorPreview, DropFacts } from "../../model/anchor/anchoringFacts.ts";
import type { FrameStep } from "../frame/frameTick.ts";
import type { ShownBoat } from "../frame/shownBoat.ts";
import { chartDepth } from "../hud/depthReadout.ts";
import type { ChartMap } from "../map/chartMap.ts";
import { type Verdict, verdictWords } from "../spot/spotWords.ts";

export const VERDICT_COLOURS: Readonly<Record<Theme, Readonly<Record<Verdict, string>>>> = {
  day: { good: "#0f6239", unsure: "#9a5b00", bad: "#b21218" },
  night: { good: "#79b38d", unsure: "#d9a653", bad: "#ea8176" },
};
/** All the rode but so much is out: there is no more to give. */
const RODE_LEFT_M = 0.5;
/** A sounder in a swell: so little is no other depth. */
const SWELL_M = 0.3;

/** Null where the chart says nothing of the water. */
function previewOf(answer: ProbeAnswer | null, { maxRode }: Pick<BoatParams, "maxRode">): AnchorPreview | null {
  if (!answer?.inGrid || !answer.water || !answer.known) return null;
  const { sternRadius, feasible, uncertain, currentDepth, unconfirmed, reason, rodeDeployed, flatScope } = answer;
  const chain = {
    m: rodeDeployed,
    scope: flatScope,
    ...(rodeDeployed >= maxRode - RODE_LEFT_M && { limit: "rode" as const }),
  };
  return {
    ...{ sternRadius, feasible, reason },
    uncertain: uncertain !== undefined,
    depth: currentDepth > 0 ? currentDepth : null,
    unconfirmed: unconfirmed === "depth",
    chain: rodeDeployed > 0 ? chain : null,
  };
}

const NOW = { previewAt: null, tide: null };

interface DropPreviewParts {
  readonly chart: ChartMap;
  readonly boat: ShownBoat;
  readonly tell: (facts: DropFacts) => void;
  readonly params: () => BoatParams;
  /** Of the water under her by her sounder, metres; null while none is heard. */
  readonly soundedM: (at: LatLon) => number | null;
  /** The next press drops the anchor, and no place is being chosen by hand. */
  readonly isWanted: () => boolean;
}

export class DropPreview implements FrameStep {
  readonly name = "drop preview";
  private readonly parts: DropPreviewParts;
  private isShown = false;
  private told: ProbeAnswer | null | undefined;
  private sounded: { readonly chart: ProbeAnswer; readonly depthM: number; readonly spot: ProbeAnswer } | null = null;

  constructor(parts: DropPreviewParts) {
    this.parts = parts;
  }

  run(): boolean {
    const { chart, boat, tell, params, isWanted } = this.parts;
    if (!isWanted()) {
      this.told = undefined;
      return this.hide();
    }
    const { place } = boat;
    const depth = this.depthUnderHer();
    const preview = previewOf(depth, params());
    if (depth !== this.told) {
      this.told = depth;
      const chartAnswer = preview ? null : chartDepth(depth).source;
      const stayRadiusM = preview?.feasible && preview.sternRadius > 0 ? preview.sternRadius : null;
      tell({ preview, chartAnswer, stayRadiusM });
    }
    const isDrawn = depth !== null && preview !== null && preview.sternRadius > 0;
    const verdict = isDrawn ? verdictWords(depth, params(), NOW).verdict : null;
    if (!place || !preview || !verdict) return this.hide();
    this.isShown = true;
    const color = VERDICT_COLOURS[chart.look.theme][verdict];
    return chart.tapped.probe.set({ lon: place.lon, lat: place.lat, radiusM: preview.sternRadius, color });
  }

  /** As the drop itself will take it: measured where a sounder is heard, else as charted. */
  private depthUnderHer(): ProbeAnswer | null {
    const { boat, params, soundedM } = this.parts;
    const chart = boat.isHeard ? boat.depth : null;
    const measuredM = chart && boat.place ? soundedM(boat.place) : null;
    if (!chart || measuredM === null) return chart;
    const { sounded } = this;
    const isSame = sounded !== null && Math.abs(measuredM - sounded.depthM) < SWELL_M;
    const depthM = isSame ? sounded.depthM : measuredM;
    if (isSame && sounded.chart === chart) return sounded.spot;
    const spot = spotWithSounderDepth(chart, depthM, params());
    this.sounded = { chart, depthM, spot };
    return spot;
  }

  private hide(): boolean {
    const wasShown = this.isShown && this.parts.chart.tapped.probe.clear();
    this.isShown = false;
    return wasShown;
  }
}
