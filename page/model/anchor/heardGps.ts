// The GPS by which an anchor is watched where nobody chooses one: it must be heard now.
import type { LatLon } from "../../../src/geo.ts";
import { type AnchorSource, SELF_SOURCE, SOURCE_QUIET_MS } from "../../../src/watch/anchor/anchorSource.ts";
import { MEASURE_MAX_M } from "../position/anchoringFix.ts";
import { type PositionSources, positionOfSource } from "../position/sourceChoices.ts";

/** The boat's own goes before that of a device, which may be carried ashore. */
const USUAL: readonly AnchorSource[] = [{ kind: "boat" }, SELF_SOURCE];

export interface HeardGps {
  readonly source: AnchorSource;
  readonly at: LatLon;
  /** How far off it may be, where that is too much to place an anchor by. */
  readonly coarseM: number | null;
}

type Sources = Pick<PositionSources, "state" | "own">;

/** One that places the boat well goes before one that does not: computers without a GPS guess where they are. */
export function heardGps(sources: Sources, now: number, order: readonly AnchorSource[] = USUAL): HeardGps | null {
  // A device ashore does not tell where the boat is; it may also be taken for one.
  const isAshore = sources.state()?.aboard?.ashore === true;
  const sorted = isAshore ? [...order.filter(({ kind }) => kind !== "self"), SELF_SOURCE] : order;
  const heard = sorted.flatMap((source): HeardGps[] => {
    const fix = positionOfSource(sources, source, now);
    if (!fix || now - fix.time >= SOURCE_QUIET_MS) return [];
    const { lat, lon, accuracy } = fix;
    return [{ source, at: { lat, lon }, coarseM: accuracy !== null && accuracy > MEASURE_MAX_M ? accuracy : null }];
  });
  return heard.find(({ coarseM }) => coarseM === null) ?? heard[0] ?? null;
}

/**
 * For the alarm of an anchor that is down. `watched`: the one that is judged already, which stays while it is heard. Who
 * has none watches by a crew device aboard.
 */
export function gpsToWatchBy(sources: Sources, now: number, watched: AnchorSource): HeardGps | null {
  const aboard = (sources.state()?.crew?.members ?? []).filter((member) => !member.aboard?.ashore);
  const crew = aboard.map(({ id }): AnchorSource => ({ kind: "device", id }));
  return heardGps(sources, now, [watched, ...USUAL, ...crew]);
}
