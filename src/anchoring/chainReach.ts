// Checks where an anchor was placed against the chain that was let out.

import { bearing, type LatLon, localDestination, wrapLon } from "../geo.ts";
import { isPositiveNumber } from "../numbers.ts";
import type { BoatParams } from "../settings/boatParams.ts";
import type { AnchorChain } from "../watch/anchor/sharedAnchor.ts";
import { chainForRodeM, chainReachM, circleRadiusM, rollerOverGroundM } from "./rodeReach.ts";

export interface ChainSpec {
  /** As the user says; null when it is worked out from where the boat lies. */
  readonly chainM: number | null;
  readonly maxRodeM: number;
  readonly rollerM: number;
}

export interface PlacedChain extends AnchorChain {
  /** Over the ground. */
  readonly reachM: number;
  /** How much nearer to the boat the anchor must lie than it was placed: it dragged while it was set. */
  readonly draggedM: number;
}

/** An anchor and how the boat lies to it. */
export interface PlacedAnchor {
  readonly anchor: LatLon;
  /** From the anchor to the bow, over the ground. */
  readonly rode: number;
}

export type ReachedAnchor<Placed> = Placed & PlacedAnchor & { readonly radius: number; readonly chain: PlacedChain };

/**
 * @param toleranceM how far the positions may be wrong
 * @param boat where the boat lies back on her anchor
 */
export function applyChainReach<Placed extends PlacedAnchor>(
  placed: Placed,
  toleranceM: number,
  boat: LatLon,
  params: Pick<BoatParams, "loa" | "swingBuffer">,
  depthM: number | null,
  { chainM, maxRodeM, rollerM: roller }: ChainSpec,
): ReachedAnchor<Placed> {
  const rollerM = isPositiveNumber(roller) ? roller : 0;
  const heightM = rollerOverGroundM(depthM, rollerM);
  const given = isPositiveNumber(chainM);
  const m = Math.min(given ? chainM : chainForRodeM(placed.rode, heightM), maxRodeM);
  const reachM = chainReachM(m, heightM);
  const chain = { m, given, depthM, rollerM, reachM };
  const { anchor, rode } = placed;
  if (rode <= reachM + toleranceM) {
    const radius = circleRadiusM(Math.max(reachM, rode), params);
    return { ...placed, radius, chain: { ...chain, draggedM: 0 } };
  }
  const draggedM = rode - reachM;
  const { lat, lon } = localDestination(
    anchor.lat,
    anchor.lon,
    draggedM,
    bearing(anchor.lat, anchor.lon, boat.lat, boat.lon),
  );
  return {
    ...placed,
    anchor: { lat, lon: wrapLon(lon) },
    rode: reachM,
    radius: circleRadiusM(reachM, params),
    chain: { ...chain, draggedM },
  };
}

/** The chain as the watch keeps it. */
export function watchedChain({ m, given, depthM, rollerM }: AnchorChain): AnchorChain {
  return { m, given, depthM, rollerM };
}
