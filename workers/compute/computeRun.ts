// The anchorage heat map of a view: from chart tiles to the image that the page lays over its chart.
import { backoffMs } from "../../src/backoff.ts";
import { letArraysGo } from "../../src/chart/depth/spareArrays.ts";
import { lowConfidence, type WaterAnalysis } from "../../src/compute/anchoring/boatWindow.ts";
import { buildHeatGrid, type HeatGrid } from "../../src/compute/anchoring/heatGrid.ts";
import { tideWords } from "../../src/compute/anchoring/probeWords.ts";
import type { ChartResultStats, ComputeRequest } from "../../src/compute/computeMessages.ts";
import { tideLevels, tideStatusOf } from "../../src/compute/tideDatum.ts";
import type { Pause } from "../../src/compute/workSteps.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { manifestVersion } from "../../src/data/bathymetry/registryVersion.ts";
import { SayError } from "../../src/data/failureWords.ts";
import { gridKey } from "../../src/geo.ts";
import { t } from "../../src/i18n/index.ts";
import type { HeldHazards, ViewHazards } from "../hazards/viewHazards.ts";
import { timeSlice } from "../run/pause.ts";
import type { StageTimes } from "../run/stageTimes.ts";
import type { Tell } from "./fixWindow.ts";
import { type GridReads, readWater, type WaterRead } from "./gridReads.ts";
import { confidentRoomRaster, type EncodeImage } from "./heatImage.ts";
import { type ComputeRunRecord, computeRunCurrent } from "./runCurrent.ts";

/** Coarser depths do not tell one anchorage from another. */
const COARSEST_M = 60;
/**
 * First argument of the growing wait in readStats, in milliseconds; the cap below bounds it.
 */
const RETRY_MS = 5000;
/**
 * Also the fixed wait when a tile in use is an older one, whatever the count of failed runs.
 */
const RETRY_CAP_MS = 30_000;

/** The depths of a view, kept while only tide, boat or hazards change. */
interface DepthFrame extends WaterRead {
  /**
   * Equal keys mean the same grid, manifest version and chart datum levels, so the depths can be
   * used again without reading.
   */
  readonly key: string;
  /** Addresses of its tiles. */
  readonly urls: readonly string[];
}

/** What the analysis was made from. */
interface JudgedView {
  /**
   * May be the very same object as in the view before, when only tide, boat or hazards changed;
   * letViewGo relies on that identity.
   */
  readonly frame: DepthFrame;
  readonly heat: HeatGrid;
}

/**
 * The registry is a function, not a value, because the manifest can be replaced while the worker
 * lives; each request asks for the one held at that moment.
 */
interface ComputeRunsOptions {
  readonly reads: GridReads;
  readonly hazards: ViewHazards;
  readonly registry: () => BathyRegistry | null;
  readonly times: StageTimes;
  readonly tell: Tell;
  readonly encode: EncodeImage;
}

/**
 * Holds one view at a time: its depths, the heat grid judged from them and the record of the last
 * run. Requests may overlap, so a run that was called off must not write to these fields after its
 * signal is aborted.
 */
export class ComputeRuns {
  /** What probes of the view are answered from. */
  analysis: WaterAnalysis | null = null;

  private readonly options: ComputeRunsOptions;
  /**
   * Set once the depths are read, before the analysis exists, and dropped by forget, so that the
   * next run reads them anew.
   */
  private frame: DepthFrame | null = null;
  /**
   * Kept apart from frame because forget must not lose it: its arrays are still read by probes,
   * and are let go only when the next view has been judged.
   */
  private judged: JudgedView | null = null;
  /**
   * What the page was last sent, to be compared with the next request; null makes the next request
   * run in full.
   */
  private last: ComputeRunRecord | null = null;
  /**
   * The controller of the newest run; null when none is at work.
   */
  private running: AbortController | null = null;
  /** Runs in a row whose depths were not complete. */
  private failures = 0;

  constructor(options: ComputeRunsOptions) {
    this.options = options;
  }

  get busy(): boolean {
    return this.running !== null;
  }

  /** The charts changed, or one of the tiles that the depths came from. */
  forget(url?: string): void {
    // Without an address everything is forgotten. A tile that the held depths did not come from
    // changes nothing here, and with no frame held there is nothing to drop.
    if (url !== undefined && !this.frame?.urls.includes(url)) return;
    this.frame = null;
    this.last = null;
  }

  /** A newer request calls off the one before, which is then never answered. */
  async runCompute(request: ComputeRequest): Promise<void> {
    const { hazards, registry, tell, times } = this.options;
    // This comes before the check for a current view: even if the new request needs no work, the
    // run before it is out of date.
    this.running?.abort();
    this.running = null;
    // What a run would be made from right now. A frame dropped by forget leaves demKey undefined,
    // which no recorded run has.
    const world = { registry: registry(), hazVersion: hazards.version, demKey: this.frame?.key };
    if (this.last && computeRunCurrent(this.last, request, world)) {
      tell({ type: "chart-current", id: request.id });
      return;
    }
    const run = new AbortController();
    this.running = run;
    // The perf figures in the answers are snapshots of this clock, so it starts again with the
    // run.
    times.reset();
    try {
      await this.run(request, run.signal);
    } catch (error) {
      // An error after the abort is only the run being called off and stays silent; other errors
      // go to the caller, which answers the request.
      if (!run.signal.aborted) throw error;
    } finally {
      // A newer request may have put its own controller here by now; clearing it would make busy
      // false while that run is at work.
      if (this.running === run) this.running = null;
    }
  }

  private async run(request: ComputeRequest, signal: AbortSignal): Promise<void> {
    const { tell, times } = this.options;
    const { id, grid, params } = request;
    // The long steps all get this pause, which is tied to the signal of the run.
    const pause = timeSlice(signal);
    const stage = (name: string) => tell({ type: "status", id, stage: name });

    stage("depths");
    const frame = await this.depths(request, signal, pause);
    // A newer run may have begun while the depths were read; stopping here keeps these from
    // replacing its frame.
    signal.throwIfAborted();
    this.frame = frame;

    stage("obstacles");
    // Read before the hazards and before the next await: if hazards change during the judging, the
    // record holds the older number and does not pass for the newer state.
    const hazVersion = this.options.hazards.version;
    const hazards = request.includeHazards ? this.options.hazards.viewHazardsFor(grid.bbox) : null;
    // The id makes the key differ between two runs over the same depths, so a heat image can be
    // matched to its own chart result.
    const key = `${frame.key}|${id}`;
    const heat = await this.heatGrid(request, frame, hazards, key, pause);
    const before = this.judged;
    this.judged = { frame, heat };
    this.analysis = analysisOf(request, frame, hazards, heat);
    // Only after analysis points to the new arrays, and with no await between, so no probe can
    // read memory that has been given away.
    if (before) letViewGo(before, frame);

    const refusal = request.includeHeat ? heatRefusal(request, frame, hazards) : null;
    const willHeat = request.includeHeat && refusal === null;
    // Hazards that are still expected matter to the page only if it wanted the heat map that they
    // hold back.
    this.options.hazards.setOwed(request.includeHeat && hazards?.mayCome === true);
    // readStats also counts failed runs, so it must be called once a run and no more.
    const stats = { ...this.readStats(frame), ...hazardStats(hazards), ...(refusal !== null && { note: refusal }) };
    const { version } = frame;
    tell({ type: "chart-result", id, version, gridKey: key, willHeat, stats, perf: times.snapshot() });
    // Both causes for asking again, missing depths and an older tile, set retryMs; without it
    // there is nothing to repeat.
    const clean = stats.retryMs === undefined;
    const record = { clean, key, willHeat, version, hazVersion, demKey: frame.key, tileZ: frame.tileZ, req: request };
    // Recorded before the heat image is made, because the chart result is already with the page;
    // heatDone follows when the image has been sent.
    this.last = { ...record, heatDone: false };
    if (!willHeat) return;

    stage("heat");
    const heatImage = await confidentRoomRaster(grid, heat, params, frame.sigma, pause, this.options.encode).catch(
      (error: unknown) => {
        // Comes first so that a run called off during the drawing ends in silence and not with a
        // message of failure.
        signal.throwIfAborted();
        console.error("compute worker: no heat map", error);
        throw new SayError(t("compute.heat.failed"));
      },
    );
    signal.throwIfAborted();
    const message = { type: "heat-result", id, version, bbox: grid.bbox, heatImage, gridKey: key } as const;
    // The image's buffer is listed apart from the message to be handed over, so heatImage must not
    // be read after this.
    tell({ ...message, perf: times.snapshot() }, [heatImage.buffer]);
    // forget may have cleared the record while the image was drawn. Writing without this check
    // would bring it back, and a view from old charts would pass for current.
    if (this.last?.key === key) this.last = { ...record, heatDone: true };
  }

  /**
   * Returns the held frame itself when nothing has to be read, otherwise a new one; the caller
   * stores it after checking the signal.
   */
  private async depths({ grid, tide }: ComputeRequest, signal: AbortSignal, pause: Pause): Promise<DepthFrame> {
    const { reads, times: clock } = this.options;
    const registry = await reads.manifest();
    signal.throwIfAborted();
    const encFrame = tideLevels(tide);
    // Only z0 and the datum of the tide are in the key: another low or high water judges the same
    // depths again, while another datum reads them again.
    const key = `${gridKey(grid)}|${manifestVersion(registry)}|z${encFrame.z0}${encFrame.datum ?? ""}`;
    if (this.frame?.key === key && this.isWhole(this.frame)) return this.frame;
    const read = await readWater(reads, registry, grid, { signal, clock, pause, encFrame });
    return { ...read, key, urls: reads.tilesOf(registry, grid) };
  }

  /** Reading again would give the same. */
  private isWhole({ failures, sigmaFailures, urls }: DepthFrame): boolean {
    // One failed read or one older tile is enough to make a reading worthwhile; the key alone
    // cannot tell.
    return failures.length + sigmaFailures.length === 0 && !urls.some((url) => this.options.reads.isOlder(url));
  }

  private heatGrid(
    { grid, params, tide }: ComputeRequest,
    { elev }: DepthFrame,
    charted: HeldHazards | null,
    key: string,
    pause: Pause,
  ): Promise<HeatGrid> {
    // Without charted hazards the grid is built as if there were none. That is no clearance:
    // heatRefusal then gives a reason, and no heat image is drawn.
    const { hazards = [], noAnchor = [], structures = [] } = charted ?? {};
    const { times: clock } = this.options;
    const obstacles = { hazards, noAnchor, structures };
    return buildHeatGrid({ key, grid, elev, params, tide: tideLevels(tide), clock, ...obstacles }, pause);
  }

  /** What the page is told of reads that failed, and when it asks again. */
  private readStats({ failures, sigmaFailures, mayCome, urls }: DepthFrame): ChartResultStats {
    const { reads } = this.options;
    const all = [...failures, ...sigmaFailures];
    const olderChart = urls.some((url) => reads.isOlder(url));
    // Counts runs in a row, not tiles: three missing tiles in one run add one, and the first run
    // with nothing more to come sets it to 0.
    this.failures = mayCome ? this.failures + 1 : 0;
    const what = all.join("; ");
    const then = t("compute.noDepthThere");
    const warning = mayCome ? "data.warningRetrying" : "data.warning";
    // The order matters: the last spread wins, so a view with both an older tile and depths still
    // to come is asked for again after 30,000 ms, not after the shorter wait.
    return {
      ...(all.length > 0 && { sourceWarning: t(warning, { what, then }) }),
      ...(mayCome && { sourceTrying: true, retryMs: backoffMs(this.failures, RETRY_MS, RETRY_CAP_MS) }),
      ...(olderChart && { olderChart, retryMs: RETRY_CAP_MS }),
    };
  }
}

/** The next view is read and judged in its memory. */
function letViewGo({ frame, heat }: JudgedView, next: DepthFrame): void {
  // Each run builds its own heat grid, so the former one can go even when the depths stay.
  heat.letGo();
  // The new view reads these same arrays; giving them away would let the next work write over
  // depths in use.
  if (frame === next) return;
  const { mosaics, sourceMosaics } = frame.sampler;
  letArraysGo([...mosaics, ...(sourceMosaics ?? []), frame.elev, frame.sigma]);
}

/**
 * Gathers what a probe needs, so that a tap is answered without reading tiles. The arrays are
 * shared with the heat grid and the frame, not copied, and hold only until letViewGo.
 */
function analysisOf(
  { grid, params, tide }: ComputeRequest,
  { sampler, nativeResM, version, sigma }: DepthFrame,
  hazards: HeldHazards | null,
  heat: HeatGrid,
): WaterAnalysis {
  // hazardsOk and the note come from this one value, so they cannot contradict each other.
  const hazardNote = hazardNoteOf(hazards);
  return {
    grid,
    sampler,
    depthCD: heat.depthCD,
    known: heat.known,
    dist: heat.dist,
    tide: heat.tide,
    tideStatus: tideStatusOf(tide),
    params,
    hazardsOk: hazardNote === null,
    ...(hazardNote !== null && { hazardNote }),
    structures: hazards?.structures ?? [],
    ...(sigma && { lowConf: lowConfidence(sigma, params, heat.tide) }),
    nativeResM,
    version,
  };
}

/** What is missing of the view's charted hazards; null: nothing. */
function hazardNoteOf(hazards: HeldHazards | null): string | null {
  // Null means that the request left hazards out, which the page is told as a matter of zoom.
  if (!hazards) return t("compute.hazards.zoomIn");
  // Asked before ready, so a view whose hazards are still being read is not called incomplete.
  if (hazards.pending) return t("compute.hazards.checking");
  return hazards.ready ? null : t("compute.hazards.incomplete");
}

/**
 * Gives a warning only for hazards that were asked for and failed; a view that is merely waiting,
 * or complete, adds nothing to the stats.
 */
function hazardStats(hazards: HeldHazards | null): ChartResultStats {
  if (!hazards || hazards.ready || hazards.pending) return {};
  // With no failure listed the joined text is empty, and the general words take its place.
  const what = hazards.failures.join("; ") || t("compute.hazards.failed");
  if (hazards.mayCome) return { hazardWarning: t("compute.hazards.warning", { what }), hazardsTrying: true };
  const then = t("compute.hazards.noVerdicts");
  return { hazardWarning: t("data.warning", { what, then }) };
}

/** Why there is no heat map, if there is none. */
function heatRefusal(
  { tide }: ComputeRequest,
  { nativeResM, sigma, sigmaFailures }: DepthFrame,
  hazards: HeldHazards | null,
): string | null {
  // The reasons are tried in order and the first one found is shown; without a tide no clearance
  // can be judged, so that comes first.
  if (tide.state === "unknown") return tideWords(tide.why);
  // One finite sigma anywhere in the view is enough; no sigma at all gives false.
  const isSurveyed = sigma?.some(Number.isFinite) === true;
  // Depths at 60 m still pass, those at 90 m are refused with "90" in the words, unless part of
  // the view is surveyed.
  if (!isSurveyed && nativeResM > COARSEST_M) return t("compute.heat.tooCoarse", { m: Math.round(nativeResM) });
  if (!isSurveyed && sigmaFailures.length > 0) return sigmaFailures.join("; ");
  const note = hazardNoteOf(hazards);
  if (note === null) return null;
  // While hazards may still come the note is put as a delay; otherwise it stands as the final
  // reason.
  return hazards?.mayCome ? t("compute.heat.held", { note }) : note;
}
