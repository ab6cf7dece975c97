// An anchor placed again from what it was set with: for another time of its drop, or another length of chain.
import type { LatLon } from "../geo.ts";
import type { BoatParams } from "../settings/boatParams.ts";
import type { AnchorSource } from "../watch/anchor/anchorSource.ts";
import type { AnchorChain } from "../watch/anchor/sharedAnchor.ts";
import { anchorLanding, type Landing, type TimedFix } from "./anchorLanding.ts";
import { placeFrom, type SetAnchor, type SetRecord } from "./anchorPlacement.ts";
import type { ReachedAnchor } from "./chainReach.ts";

/** What a set anchor was placed from: with it, it can be placed again for another chain or drop time. */
export interface ArmedFrom {
  readonly set: SetRecord;
  readonly fixes: readonly TimedFix[];
  /** The greatest time between fixes that may be bridged. */
  readonly gapMs: number;
  readonly anchor: LatLon;
  readonly measure: AnchorSource;
}

export interface DropPlacement {
  readonly landing: Landing;
  /** Null where nobody knows where the anchor landed. */
  readonly result: ReachedAnchor<SetAnchor> | null;
}

/** @param chain as it is let out; null to work it out */
export function placeFromSet(
  { set, fixes, gapMs }: Pick<ArmedFrom, "set" | "fixes" | "gapMs">,
  dropT: number,
  params: BoatParams,
  chain: AnchorChain | null,
): DropPlacement {
  const rollerHeight = chain?.rollerM ?? params.rollerHeight;
  const landing = anchorLanding(fixes, dropT, set.depth?.depthM ?? null, rollerHeight, set.dropRateMps, gapMs);
  if (!landing.ok) return { landing, result: null };
  const { lat, lon, accuracy } = landing.landed;
  const dropped: SetRecord = { ...set, dropT, a: { lat, lon, accuracy } };
  return { landing, result: placeFrom(dropped, { ...params, rollerHeight }, chain?.given ? chain.m : null) };
}
