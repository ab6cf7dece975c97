// Answers the page's questions for a way through charted depth, one at a time: a newer one takes the place of the others.
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { manifestVersion } from "../../src/data/bathymetry/registryVersion.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import { type Bbox, bboxCovers, deltaLon, distanceM, padBbox } from "../../src/geo.ts";
import { isPositiveNumber } from "../../src/numbers.ts";
import type {
  AutoRouteAnswer,
  AutoRouteRequest,
  RoutedLeg,
  RoutedWay,
  RoutePoint,
} from "../../src/route/autoRouteMessages.ts";
import { ROUTE_LEGS_MAX, type Vertex } from "../../src/route/planRecord.ts";
import type { ChartDataClient } from "../chartData/chartDataClient.ts";
import { timeSlice } from "../run/pause.ts";
import { HazardSweeps, routeObstacles, type SweepHazards } from "./avoid/routeObstacles.ts";
import { type DepthBlocks, RouteDepths } from "./depth/routeDepths.ts";
import type { LegSearch, LegWay } from "./legRouter.ts";
import { type LegAnswer, routeWithAlternates } from "./routeAlternates.ts";
import { routeCounts } from "./routeCounts.ts";

const MILE_M = 1852;
/**
 * Beyond this many, the legs that were put in first are dropped at the end of a run.
 */
const LEGS_KEPT = 64;
/** Hazards are read so far about a leg, or half its length. */
const HAZARDS_M = { least: 3000, most: 30_000 } as const;

/** A hazard farther from a way does not matter to it. */
const BESIDE_M = 200;

/** A way that leaves the area whose hazards were read is looked for again with those of a wider one. */
const WIDER = 3;
/**
 * Two searches in all. A way that leaves the second area as well is still given, but marked as
 * unchecked.
 */
const ATTEMPTS = 2;

type Start = Extract<AutoRouteRequest, { readonly type: "start" }>;

export interface AutoRouteServiceOptions {
  readonly post: (answer: AutoRouteAnswer) => void;
  readonly charts: Pick<ChartDataClient, "manifest" | "tileBytes">;
  readonly sweep: SweepHazards;
}

/** What was worked out for one release and one level of the water. */
interface Kept {
  /**
   * Release, water level and datum values in one string. Another key makes the blocks and legs
   * worthless.
   */
  readonly key: string;
  readonly blocks: DepthBlocks;
  /**
   * By ends, parameters and preview, as JSON. Only answers for which nothing was missing are put
   * in.
   */
  readonly legs: Map<string, LegAnswer>;
}

interface LegRun extends Pick<LegSearch, "from" | "to" | "params" | "pause"> {
  readonly progress: (part: number) => void;
  readonly registry: BathyRegistry;
  readonly blocks: DepthBlocks;
  readonly signal: AbortSignal;
  readonly isPreview: boolean;
}

/**
 * `start` leaves its request in `pending` and aborts the run under way; the single loop in `pump`
 * then takes it up. Since runs never overlap, `kept` and the hazard sweeps can be shared without a
 * lock. They outlive a run, so a question that differs in one leg searches that leg only.
 */
export class AutoRouteService {
  private readonly options: AutoRouteServiceOptions;
  private readonly sweeps: HazardSweeps;
  /**
   * Room for one: a newer request overwrites one that has not begun.
   */
  private pending: Start | null = null;
  private running: AbortController | null = null;
  private isPumping = false;
  private kept: Kept = { key: "", blocks: new Map(), legs: new Map() };

  constructor(options: AutoRouteServiceOptions) {
    this.options = options;
    this.sweeps = new HazardSweeps(options.sweep);
  }

  start(request: Start): void {
    this.pending = request;
    this.running?.abort();
    // If the loop is running already, this returns at once, and the loop finds the request when
    // the aborted run has ended.
    void this.pump();
  }

  cancel(): void {
    // Without this the loop would go on to the waiting request after the abort.
    this.pending = null;
    this.running?.abort();
  }

  private async pump(): Promise<void> {
    if (this.isPumping) return;
    this.isPumping = true;
    for (let request = this.pending; request; request = this.pending) {
      // Emptied before the run, so that whatever stands here afterwards came in meanwhile.
      // Otherwise the same request would be run again without end.
      this.pending = null;
      const running = new AbortController();
      this.running = running;
      try {
        await this.run(request, running.signal);
      } catch (error) {
        // Whoever aborted has asked anew or wants no answer, so nothing is posted. `continue`
        // still reads `pending` for the next round.
        if (running.signal.aborted) continue;
        console.warn("auto route:", error);
        this.options.post({ type: "error", id: request.id, message: errorMessage(error) || "Depth data unavailable" });
      }
    }
    this.running = null;
    this.isPumping = false;
  }

  private async run({ id, points, params, preview }: Start, signal: AbortSignal): Promise<void> {
    const { post } = this.options;
    if (!isPositiveNumber(params.draft)) throw new Error("vessel draft is unavailable");
    // A route of n legs has n + 1 points.
    if (points.length > ROUTE_LEGS_MAX + 1) throw new Error("too many waypoints for this route");
    const registry = await this.manifest(signal);
    const { blocks, legs } = this.keptFor(registry, params);
    const pause = timeSlice(signal);
    const paths: (RoutedWay | null)[] = [];
    const told: RoutedLeg[] = [];
    // With fewer than two points no leg is searched, and the result has empty lists.
    for (let i = 1; i < points.length; i++) {
      const [from, to] = [points[i - 1] as RoutePoint, points[i] as RoutePoint];
      const search = { from, to, params, signal, registry, pause, isPreview: preview };
      // Release and water level need no place here, as a change of either has already emptied the
      // map. A preview has its own entry, because it skips checks that a full answer must have
      // passed.
      const key = JSON.stringify([from, to, params, preview]);
      let answer = legs.get(key);
      if (!answer) {
        const progress = (part: number) =>
          post({ type: "progress", id, progress: { leg: i, legs: points.length - 1, part } });
        const routed = await this.leg({ ...search, blocks, progress });
        answer = routed.answer;
        // What was missing may be there the next time.
        if (routed.isWhole) legs.set(key, answer);
      }
      const ends = { from: i - 1, to: i };
      const { way, alternate, message, hazardsUnchecked } = answer;
      // A leg without a way adds null, so that each index still belongs to its leg.
      paths.push(way && wayOf(way, ends));
      // Fields that do not apply are left out. A way of 9260 m is told as 5 miles, a leg without
      // one as 0.
      told.push({
        ...{ ...ends, nm: (way?.lengthM ?? 0) / MILE_M },
        ...(message !== undefined && { message }),
        ...(alternate && { alternate: wayOf(alternate, ends) }),
        ...(hazardsUnchecked && { hazardsUnchecked }),
      });
    }
    // A map yields its keys in the order they were put in, and they may be deleted on the way: of
    // 70 legs the first 6 go. Using a leg again does not make it younger.
    for (const key of legs.keys()) {
      if (legs.size <= LEGS_KEPT) break;
      legs.delete(key);
    }
    // The manifest is asked for a second time, as a release that changed during the search could
    // have mixed old and new depths in one way.
    const now = await this.manifest(signal);
    if (manifestVersion(now) !== manifestVersion(registry)) {
      throw new Error("Chart depth changed; run Auto route again");
    }
    // An abort may have come during the last wait. Nothing is awaited from here on, so no result
    // follows a cancelled request.
    signal.throwIfAborted();
    post({ type: "done", id, result: { paths, legs: told } });
  }

  /**
   * `isWhole` is false if a tile failed or the hazards along the way could not all be checked. The
   * answer is then given but not kept, so the next question tries again.
   */
  private async leg(request: LegRun): Promise<{ readonly answer: LegAnswer; readonly isWhole: boolean }> {
    const { from, to, params, registry, blocks, signal, pause, isPreview, progress } = request;
    // Made once for both attempts, so that the second goes on with the depths and the count of
    // failed tiles of the first.
    const depths = new RouteDepths({
      ...{ registry, blocks, signal, pause, waterLevel: params.waterLevel },
      readTile: (url, ended, absentOk) => {
        routeCounts["route.tileMisses"] += 1;
        return this.options.charts.tileBytes(url, ended, absentOk, undefined, "view");
      },
      datum: { z0: params.z0, datum: params.datum },
    });
    const straight = [vertexOf(from), vertexOf(to)];
    // Half the length, within bounds: a leg of 4 km reads 3 km about it, one of 20 km reads 10 km,
    // one of 100 km reads 30 km.
    let reachM = Math.min(HAZARDS_M.most, Math.max(HAZARDS_M.least, distanceM(from, to) / 2));
    // The loop needs no condition: at the last attempt the way on is barred below, and the return
    // is reached.
    for (let attempt = 1; ; attempt++) {
      const read = boxAbout(straight, reachM);
      const around = await routeObstacles(read, params, signal, this.sweeps);
      const answer = await routeWithAlternates({ from, to, params, depths, around, pause, progress }, isPreview);
      const seen = answer.way && boxAbout(answer.way.path, BESIDE_M);
      // With 3 km read, a way that swings out 5 km is searched again with 9 km. A preview takes
      // the first answer, and a leg without a way is not tried again.
      if (seen && !isPreview && !bboxCovers(read, seen) && attempt < ATTEMPTS) {
        // It leads round what nobody had looked at.
        reachM *= WIDER;
        continue;
      }
      // The area about a leg may end in water that is not charted, while its way does not.
      const isChecked =
        !seen || isPreview || (bboxCovers(read, seen) && (around.isWhole || (await this.sweeps.isWhole(seen, signal))));
      // Marked on a copy. A leg without a way and a preview count as checked, so neither bears the
      // mark.
      return {
        answer: isChecked ? answer : { ...answer, hazardsUnchecked: true },
        isWhole: isChecked && depths.failedTiles === 0,
      };
    }
  }

  private async manifest(signal: AbortSignal): Promise<BathyRegistry> {
    try {
      // The `await` is needed: a promise returned as it is would be rejected outside this `try`.
      return await this.options.charts.manifest(signal);
    } catch (cause) {
      // An abort must go on as an abort, and not be told as missing data.
      signal.throwIfAborted();
      throw new Error("Depth data unavailable", { cause });
    }
  }

  private keptFor(registry: BathyRegistry, { waterLevel, z0, datum }: Start["params"]): Kept {
    const key = `${manifestVersion(registry)}/${waterLevel}/${z0}/${datum ?? ""}`;
    if (this.kept.key !== key) {
      // Only one release and level is kept: going back to an earlier level of the water starts
      // from nothing.
      this.kept = { key, blocks: new Map(), legs: new Map() };
      this.sweeps.forget();
    }
    return this.kept;
  }
}

/** Of a way, grown by a distance; it may cross the antimeridian. */
function boxAbout(path: readonly Vertex[], growM: number): Bbox {
  // Longitudes are counted on from the first one. From 179.9 to -179.9 they become 179.9 and
  // 180.1, a box 0.2 degrees wide instead of nearly the whole globe.
  const first = path[0]?.[1] ?? 0;
  const lons = path.map(([, lon]) => first + deltaLon(first, lon));
  const lats = path.map(([lat]) => lat);
  return padBbox([Math.min(...lons), Math.min(...lats), Math.max(...lons), Math.max(...lats)], growM);
}

/**
 * `shallow` and `unchecked` are given only where they say something, so a plain way has neither.
 */
const wayOf = (
  { path, shallow, unchecked }: LegWay,
  ends: { readonly from: number; readonly to: number },
): RoutedWay => ({
  ...{ ...ends, path },
  ...(shallow.length > 0 && { shallow }),
  ...((unchecked.start || unchecked.end) && { unchecked }),
});

const vertexOf = ({ lat, lon }: RoutePoint): Vertex => [lat, lon];
