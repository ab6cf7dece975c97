// The depth where the anchor will fall: as charted, corrected by what the sounder says of the water under the boat.
import { isFiniteNumber } from "../../numbers.ts";

const FRESH_MS = 10_000;
const SMOOTH_MS = 4000;

interface Smoothed {
  readonly value: number;
  readonly at: number;
}

export interface BlendedDepth {
  readonly depthM: number;
  readonly source: "chart + sounder" | "chart" | "sounder";
}

export class DepthBlend {
  private sounder: Smoothed | null = null;
  /** What the sounder finds beyond the charted depth. */
  private offset: Smoothed | null = null;

  /** One step towards a new value, the larger the longer ago the last one was. */
  static smooth(before: Smoothed | null, value: number, at: number): Smoothed {
    if (!before || at - before.at > FRESH_MS || at < before.at) return { value, at };
    const part = 1 - Math.exp(-(at - before.at) / SMOOTH_MS);
    return { value: before.value + part * (value - before.value), at };
  }

  /** Both under the boat, metres. */
  sample(at: number, sounderM: number | null, chartM: number | null): void {
    if (!isFiniteNumber(sounderM)) return;
    this.sounder = DepthBlend.smooth(this.sounder, sounderM, at);
    if (isFiniteNumber(chartM)) this.offset = DepthBlend.smooth(this.offset, sounderM - chartM, at);
  }

  /** @param chartM the charted depth at the anchor */
  at(at: number, chartM: number | null): BlendedDepth | null {
    const fresh = (one: Smoothed | null) => (one && Math.abs(at - one.at) <= FRESH_MS ? one.value : null);
    if (!isFiniteNumber(chartM)) {
      const depthM = fresh(this.sounder);
      return depthM === null ? null : { depthM, source: "sounder" };
    }
    const offset = fresh(this.offset);
    // Chart and sounder that together give no water speak of different places.
    if (offset !== null && chartM + offset > 0) return { depthM: chartM + offset, source: "chart + sounder" };
    return { depthM: chartM, source: "chart" };
  }

  reset(): void {
    this.sounder = null;
    this.offset = null;
  }
}
