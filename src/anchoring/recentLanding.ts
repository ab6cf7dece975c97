// Finds where an anchor lies that went down some minutes ago, from when it was dropped and when she had backed down on it.
import type { BoatParams } from "../settings/boatParams.ts";
import type { DepthObservation } from "../track/observationSeries.ts";
import { FIX_GAP_MS, fixAt, type TimedFix } from "./anchorLanding.ts";
import type { DropDepth, MeasuredPlace, SetAnchor, SetRecord } from "./anchorPlacement.ts";
import type { BowGap, BowTrack } from "./bowTrack.ts";
import type { ReachedAnchor } from "./chainReach.ts";
import { placeFromSet } from "./dropPlacement.ts";
import type { DropTimes } from "./recentDrop.ts";

/** Soundings are kept every five seconds. */
export const DEPTH_MARGIN_MS = 10_000;

/** The way of one device aboard. */
export interface MeasuredTrack extends Pick<BowTrack, "fixes" | "gap"> {
  /** How far aft of the bow it was at the drop, and when she had backed down. */
  readonly fromBowM: Readonly<Record<"drop" | "set", number>>;
}

export type RecentLanding =
  | {
      readonly ok: true;
      readonly set: SetRecord;
      readonly placed: ReachedAnchor<SetAnchor>;
      readonly landed: TimedFix;
    }
  | { readonly ok: false; readonly missing: "drop" | "back" | "landing" }
  /** She has been heard, but not yet since the anchor landed. */
  | { readonly ok: false; readonly missing: "sinking" }
  | { readonly ok: false; readonly missing: "between"; readonly gap: BowGap };

/** @param depthAt how deep it is at the place of the drop */
export function recentLanding(
  { fixes, fromBowM, gap: gapBetween }: MeasuredTrack,
  { dropT, backT }: DropTimes,
  params: BoatParams,
  depthAt: (drop: TimedFix) => DropDepth | null,
): RecentLanding {
  const drop = fixAt(fixes, dropT);
  const back = fixAt(fixes, backT);
  if (!drop || !back) return { ok: false, missing: drop ? "back" : "drop" };
  const gap = gapBetween(dropT, backT);
  if (gap) return { ok: false, missing: "between", gap };
  const set: SetRecord = {
    ...{ tapT: dropT, dropT, depth: depthAt(drop), dropRateMps: params.anchorDropRate },
    ...{ a: placeOf(drop), b: placeOf(back), fromBowA: fromBowM.drop, fromBowB: fromBowM.set },
  };
  const { landing, result } = placeFromSet({ set, fixes, gapMs: FIX_GAP_MS }, dropT, params, null);
  if (!landing.ok || !result) return { ok: false, missing: landing.pastLastFix ? "sinking" : "landing" };
  return { ok: true, set: result.set, placed: result, landed: landing.landed };
}

const placeOf = ({ lat, lon, accuracy }: TimedFix): MeasuredPlace => ({ lat, lon, accuracy });

/** What the boat's own sounder said nearest to a time. */
export function soundingAt(depths: readonly DepthObservation[], t: number): DropDepth | null {
  const apartMs = (depth: DepthObservation) => Math.abs(depth.t - t);
  const [near] = depths
    .filter((depth) => depth.depthM !== undefined && depth.lat === undefined && apartMs(depth) <= DEPTH_MARGIN_MS)
    .sort((a, b) => apartMs(a) - apartMs(b));
  return near?.depthM !== undefined && near.depthM > 0 ? { depthM: near.depthM, from: "sounder" } : null;
}
