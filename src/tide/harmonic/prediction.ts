// The height of the tide from its constituents. Times in ms since 1970, heights in metres.
import { DEG } from "../../geo.ts";
import type { TideConstituent } from "../tideModel.ts";
import { astro, type NodalFactors, nodalFactors, yearNodal } from "./astronomy.ts";
import { argumentOf, TABLE } from "./constituents.ts";

const HOUR_MS = 3_600_000;
const RATE_STEP_MS = 360_000;

/** How far the water stands from mean water. */
export function predictLevel(cons: readonly TideConstituent[], ms: number): number {
  const sky = astro(ms);
  let ofMoment: NodalFactors | undefined;
  let level = 0;
  for (const { name, H, g, nodal } of cons) {
    const row = TABLE.get(name);
    if (!row) continue;
    if (nodal === "moment") ofMoment ??= nodalFactors(sky.N, sky.p);
    const { f, u } = (ofMoment && nodal === "moment" ? ofMoment : yearNodal(ms))[row.nodal];
    level += f * H * Math.cos((argumentOf(row, sky) + u - g) * DEG);
  }
  return level;
}

/** Metres an hour, positive while the water rises. */
export function tideRate(cons: readonly TideConstituent[], ms: number): number {
  const rise = predictLevel(cons, ms + RATE_STEP_MS) - predictLevel(cons, ms - RATE_STEP_MS);
  return (rise / (2 * RATE_STEP_MS)) * HOUR_MS;
}

export interface Water {
  readonly t: number;
  readonly height: number;
}

/** The lowest and the highest of the samples, the earliest of equals. Both ends of the window are sampled. */
export function tideWindow(
  cons: readonly TideConstituent[],
  z0: number,
  from: number,
  to: number,
  stepMinutes = 10,
): { readonly low: Water; readonly high: Water } {
  let low: Water = { t: from, height: Number.POSITIVE_INFINITY };
  let high: Water = { t: from, height: Number.NEGATIVE_INFINITY };
  const stepMs = stepMinutes * 60_000;
  // Counted: a moment so far off that a step is lost in rounding would never reach the end.
  const steps = Math.floor((to - from) / stepMs);
  for (let i = 0; i <= steps; i += 1) {
    const t = from + i * stepMs;
    const height = z0 + predictLevel(cons, t);
    if (height < low.height) low = { t, height };
    if (height > high.height) high = { t, height };
  }
  return { low, high };
}
