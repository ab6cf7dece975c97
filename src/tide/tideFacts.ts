// What a tide model says at a moment and over a stay. Times in ms since 1970.
import { predictLevel, tideRate, tideWindow } from "./harmonic/prediction.ts";
import type { TideConstituent, TideInfo, TideModel, TideState } from "./tideModel.ts";

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const BOAT_STAY_STEP_MS = 600_000;

interface HeldWindow {
  readonly z0: number;
  readonly from: number;
  readonly to: number;
  readonly found: ReturnType<typeof tideWindow>;
}

/** The last window of each list of constituents: a window costs a hundred times what a level does. */
const windows = new WeakMap<readonly TideConstituent[], HeldWindow>();

function windowOf(cons: readonly TideConstituent[], z0: number, from: number, to: number): HeldWindow["found"] {
  const held = windows.get(cons);
  if (held && held.z0 === z0 && held.from === from && held.to === to) return held.found;
  const found = tideWindow(cons, z0, from, to);
  windows.set(cons, { z0, from, to, found });
  return found;
}

/** `clockMs` is the wall clock now, which tells the age of the constants; the lowest and highest water are the window's. */
export function tideInfoOf(model: TideModel, ms: number, clockMs: number, hours = 24, from = ms): TideInfo {
  const { kind: source, z0 } = model;
  if (model.kind === "uk-envelope") {
    const bounds = { now: z0, low: 0, high: 2 * z0, lowAt: ms, highAt: ms, rate: 0 };
    return { source, z0, datum: "LAT", ...bounds, origin: null, staleDays: 0 };
  }
  const { low, high } = windowOf(model.cons, z0, from, from + hours * HOUR_MS);
  return {
    source,
    z0,
    datum: model.datum,
    now: z0 + predictLevel(model.cons, ms),
    low: low.height,
    high: high.height,
    lowAt: low.t,
    highAt: high.t,
    rate: tideRate(model.cons, ms),
    origin: model.origin,
    staleDays: staleDaysOf(model, clockMs),
  };
}

/** Days since the constants were obtained. */
export function staleDaysOf(model: TideModel, clockMs: number): number {
  if (model.kind !== "harmonic" || model.obtainedAt === null) return 0;
  return Math.max(0, (clockMs - model.obtainedAt) / DAY_MS);
}

/** An envelope tells no level to compute with. */
export function tideForCompute(info: TideInfo): TideState {
  if (info.source === "uk-envelope") return { state: "unknown", why: "failed" };
  const { low, high, now, rate, z0, datum } = info;
  return { state: "known", low, high, now, rate, z0, datum };
}

/**
 * The tide now, with the lowest and highest water that the boat meets while she stays. The window begins on a boundary
 * of ten minutes and is that much longer, so that one serves every moment between two boundaries.
 */
export function tideForStay(model: TideModel, ms: number, stayHours: number): TideState {
  const from = Math.floor(ms / BOAT_STAY_STEP_MS) * BOAT_STAY_STEP_MS;
  return tideForCompute(tideInfoOf(model, ms, ms, stayHours + 1 / 6, from));
}
