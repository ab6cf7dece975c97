// Builds the window of depths about a boat.
import {
  type BoatWindow,
  type FixFingerprint,
  lowConfidence,
  maskKey,
  windowKey,
} from "../../src/compute/anchoring/boatWindow.ts";
import { buildHeatGrid } from "../../src/compute/anchoring/heatGrid.ts";
import { fixWindowGrid } from "../../src/compute/depthWindow/windowGrid.ts";
import type { StageClock } from "../../src/compute/workSteps.ts";
import { SayError } from "../../src/data/failureWords.ts";
import { type LatLon, MERC_MAX_LAT } from "../../src/geo.ts";
import { fixed, t } from "../../src/i18n/index.ts";
import type { BoatHazards } from "../hazards/boatHazards.ts";
import { timeSlice } from "../run/pause.ts";
import { type GridReads, readWater } from "./gridReads.ts";

interface BuildRequest extends LatLon {
  readonly boat: string;
  readonly fp: FixFingerprint;
  readonly signal: AbortSignal;
  readonly clock?: StageClock | undefined;
  /** Told as soon as it is known how large the window is. */
  readonly laid: (halfM: number) => void;
}

/** Without `incomplete`, which counts builds. */
type BuiltWindow = Omit<BoatWindow, "incomplete">;

/**
 * Counts final failures too; `holesOnly` tells whether trying again is of use.
 */
export const isIncomplete = ({ failures, sigmaFailures }: BuiltWindow): boolean =>
  failures.length + sigmaFailures.length > 0;

/** Throws what kept the depths from being read, or the signal's reason. */
export async function buildBoatWindow(
  reads: GridReads,
  boatHazards: BoatHazards,
  { boat, lon, lat, fp, signal, clock, laid }: BuildRequest,
): Promise<BuiltWindow> {
  // Comes before any read, so a boat beyond the chart fails without a request.
  if (Math.abs(lat) >= MERC_MAX_LAT) throw new SayError(t("compute.noChartPastLat", { lat: fixed(MERC_MAX_LAT, 2) }));
  const registry = await reads.manifest();
  // The manifest is read without the signal, so a build called off meanwhile stops here.
  signal.throwIfAborted();
  const { grid, halfM } = fixWindowGrid(registry, lon, lat);
  // Told before the slow reads, so that `BoatWindows` can judge with the true width whether a
  // moving boat still fits this build.
  laid(halfM);
  const urls = reads.tilesOf(registry, grid);
  reads.keepTiles(boat, urls);

  // They may come later: the window is then built again.
  void boatHazards.readBoatHazards(boat, grid.bbox);

  const { params, tide, tideStatus } = fp;
  // Shared by both long steps. It throws once the signal is aborted, which is how `buildHeatGrid`,
  // given no signal of its own, is stopped.
  const pause = timeSlice(signal);
  const read = await readWater(reads, registry, grid, { signal, cls: "boat", clock, pause, encFrame: tide });
  signal.throwIfAborted();

  // Taken after the depths were read, so hazards that arrived meanwhile are in this build.
  const charted = boatHazards.covering(boat, grid.bbox);
  // Version 0 stands for no hazards yet. `needsRebuild` uses the same 0, so their later arrival
  // changes the key and the window is built again.
  const key = windowKey(lon, lat, fp, charted?.version ?? 0);
  const { hazards = [], noAnchor = [], structures = [] } = charted ?? {};
  const heat = await buildHeatGrid(
    {
      key: `fix|${boat}|${key}`,
      grid,
      elev: read.elev,
      params,
      hazards,
      noAnchor,
      structures,
      tide,
      ...(clock && { clock }),
    },
    pause,
    true,
  );
  // Three cases: complete hazards need no note, partial ones are called incomplete, and none at
  // all means that they are still being checked.
  const hazardNote = charted?.complete
    ? undefined
    : t(charted ? "compute.hazards.incomplete" : "compute.hazards.checking");
  // `lowConf` is left out when no accuracy was read. `holesOnly` keeps `BoatWindows` from trying
  // again by the clock.
  return {
    key,
    maskKey: maskKey(params),
    cLon: lon,
    cLat: lat,
    halfM,
    nativeResM: read.nativeResM,
    grid,
    sampler: read.sampler,
    depthCD: heat.depthCD,
    known: heat.known,
    dist: heat.dist,
    tide,
    tideStatus,
    params,
    hazardsOk: hazardNote === undefined,
    structures,
    ...(hazardNote !== undefined && { hazardNote }),
    ...(read.sigma && { lowConf: lowConfidence(read.sigma, params, tide) }),
    olderTiles: urls.filter((url) => reads.isOlder(url)),
    failures: read.failures,
    sigmaFailures: read.sigmaFailures,
    holesOnly: !read.mayCome,
    builtAt: Date.now(),
    version: read.version,
  };
}
