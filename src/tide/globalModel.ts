// The tide away from the tide stations.
import type { Eot20Sample } from "./eot20.ts";
import type { TideModel } from "./tideModel.ts";
import { datumOffsetAt } from "./ukPorts.ts";

/** Null: the place has no tide model. */
export function globalModel(lon: number, lat: number, sample: Eot20Sample | null): TideModel | null {
  const portZ0 = datumOffsetAt(lon, lat);
  if (sample && sample.cons.length > 0) {
    // The nearest port may lie round a headland: the smaller of both tells no water that is not there.
    const z0 = Math.min(portZ0 ?? sample.z0est, sample.z0est);
    const origin = { station: null, distanceM: sample.farM };
    return { kind: "harmonic", cons: sample.cons, z0, datum: "LAT", origin, obtainedAt: null };
  }
  return portZ0 === null ? null : { kind: "uk-envelope", z0: portZ0 };
}
