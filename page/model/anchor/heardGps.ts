// The GPS by which an anchor is watched where nobody chooses one: it must be heard now.
import type { LatLon } from "../../../src/geo.ts";
import { type AnchorSource, SELF_SOURCE, SOURCE_QUIET_MS } from "../../../src/watch/anchor/anchorSource.ts";
import { type PositionSources, positionOfSource } from "../position/sourcePositions.ts";

/** The boat's own goes before that of a device, which may be carried ashore. */
const USUAL: readonly AnchorSource[] = [{ kind: "boat" }, SELF_SOURCE];

export interface HeardGps {
  readonly source: AnchorSource;
  readonly at: LatLon;
}

/** `watched`: the one that is judged already, which stays while it is heard. */
export function heardGps(
  sources: Pick<PositionSources, "state" | "own">,
  now: number,
  watched: AnchorSource | null = null,
): HeardGps | null {
  for (const source of watched ? [watched, ...USUAL] : USUAL) {
    const fix = positionOfSource(sources, source, now);
    if (fix && now - fix.time < SOURCE_QUIET_MS) return { source, at: { lat: fix.lat, lon: fix.lon } };
  }
  return null;
}
