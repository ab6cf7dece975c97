// The published samples of a boat as the history that charts are drawn from.
import type { DepthObservation, ObservationFrame, ObservationSeries } from "../track/observationSeries.ts";
import type { TrackFix } from "../track/trackFix.ts";
import { type BoatSample, sampleDepthM } from "./boatSample.ts";

export interface SampleHistory {
  readonly observations: ObservationSeries;
  readonly fixes: readonly TrackFix[];
}

/** Samples in any order; the history begins with the oldest. */
export function boatSamplesToObservations(samples: readonly BoatSample[]): SampleHistory {
  // Sorting in place would reorder the caller's array, hence the copy.
  const byTime = [...samples].sort((a, b) => a.at - b.at);
  return {
    observations: { frames: byTime.flatMap(frameOf), depths: byTime.flatMap(depthOf), events: [] },
    fixes: byTime.flatMap(fixOf),
  };
}

function frameOf(sample: BoatSample): ObservationFrame[] {
  const { headingTrueDeg } = sample;
  // Speed that came with the direction goes first; the other fills in only for null: null and 12
  // give 12, but 0 and 12 give 0.
  const read: Readonly<Record<string, number | null>> = {
    trueWindMeanKt: sample.trueWindDirectionSpeedKt ?? sample.trueWindAngleSpeedKt,
    trueWindDirDeg: sample.trueWindDirectionDeg,
    headingDeg: headingTrueDeg,
    apparentWindAngleDeg: sample.apparentWindAngleDeg,
    apparentWindSpeedKt: sample.apparentWindSpeedKt,
    heelDeg: sample.heelDeg,
    waterTempC: sample.waterTemperatureC,
  };
  // A null value leaves its key out, so a minute with only a position or a depth makes no frame.
  const fields = Object.entries(read).filter(([, value]) => value !== null);
  if (fields.length === 0) return [];
  return [{ t: sample.at, ...Object.fromEntries(fields), ...(headingTrueDeg !== null && { headingTrue: true }) }];
}

function depthOf(sample: BoatSample): DepthObservation[] {
  const depthM = sampleDepthM(sample);
  // A depth outweighs `noBottom`: a minute that had both yields its depth alone, and one with
  // neither yields nothing.
  if (depthM !== null) return [{ t: sample.at, depthM }];
  return sample.depthNoBottom ? [{ t: sample.at, noBottom: true }] : [];
}

/**
 * A null speed or course stays in the fix; only a missing position drops it.
 */
const fixOf = ({ at, position, sogMps, cogTrueDeg }: BoatSample): TrackFix[] =>
  position ? [{ t: at, ...position, accuracy: null, speed: sogMps, course: cogTrueDeg }] : [];
