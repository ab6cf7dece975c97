// How much the own velocity scatters over half a minute.

const OWN_SPREAD_WINDOW_MS = 30_000;
const OWN_SPREAD_MIN_SAMPLES = 5;
/** With fewer velocities than that. */
const OWN_SPREAD_UNKNOWN_MPS = 0.2;
/** No GPS tells a velocity better than that. */
const OWN_DOPPLER_SIGMA_MPS = 0.05;

interface TimedVelocity {
  readonly tMs: number;
  readonly ve: number;
  readonly vn: number;
}

export class OwnVelocitySpread {
  private held: TimedVelocity[] = [];

  push(tMs: number, ve: number, vn: number): void {
    this.held.push({ tMs, ve, vn });
    this.held = this.held.filter((one) => one.tMs <= tMs && tMs - one.tMs <= OWN_SPREAD_WINDOW_MS);
  }

  /** The standard deviation of each axis, metres per second. */
  sigma(): number {
    const count = this.held.length;
    if (count < OWN_SPREAD_MIN_SAMPLES) return OWN_SPREAD_UNKNOWN_MPS;
    const meanE = this.held.reduce((sum, { ve }) => sum + ve, 0) / count;
    const meanN = this.held.reduce((sum, { vn }) => sum + vn, 0) / count;
    const squares = this.held.reduce((sum, { ve, vn }) => sum + (ve - meanE) ** 2 + (vn - meanN) ** 2, 0);
    return Math.sqrt(OWN_DOPPLER_SIGMA_MPS ** 2 + squares / (2 * (count - 1)));
  }
}
