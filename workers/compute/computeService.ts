// All that the compute worker does for the page: heat maps, probes, boats' windows, and chart tiles for other workers.

import { OWN_BOAT } from "../../src/compute/anchoring/boatWindow.ts";
import { lowconfAt, type ProbeContext, type ProbeRequest, probeCell } from "../../src/compute/anchoring/depthProbe.ts";
import type { ComputeWorkerAnswer, ComputeWorkerMessage, TideRequest } from "../../src/compute/computeMessages.ts";
import { officialAreasOf } from "../../src/data/bathymetry/officialRows.ts";
import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import { manifestVersion } from "../../src/data/bathymetry/registryVersion.ts";
import type { Bbox } from "../../src/geo.ts";
import { setLang } from "../../src/i18n/index.ts";
import { boatTiles } from "../../storage/blocks/keepSets.ts";
import type { ChartData } from "../chartData/chartData.ts";
import { endChartDataPort, serveChartDataPort } from "../chartData/portServer.ts";
import { BoatHazards } from "../hazards/boatHazards.ts";
import { type FeatureSource, readChartHazards } from "../hazards/chartHazards.ts";
import { ViewHazards } from "../hazards/viewHazards.ts";
import { collectGarbage, memoryShort } from "../run/releaseMemory.ts";
import { slowed } from "../run/slowed.ts";
import { stageTimes } from "../run/stageTimes.ts";
import { BoatWindows } from "./boatWindows.ts";
import { computeErrorReply } from "./computeReplies.ts";
import { ComputeRuns } from "./computeRun.ts";
import { warmGrid } from "./depthGrids.ts";
import { FixWindow, type Tell } from "./fixWindow.ts";
import { gridReads } from "./gridReads.ts";
import { type EncodeImage, encodePng } from "./heatImage.ts";
import { probeHud } from "./hudProbe.ts";

/** The cells that a view's grid has at most. */
const EARLY_CELLS = { width: 512, height: 512 } as const;

/**
 * The one entry is take; everything else is told as events of the chart data come in. Views and
 * boats keep separate state but share the tile reads and the hazard reader, so a replaced tile has
 * to be reported to both.
 */
export class ComputeService {
  private readonly data: ChartData;
  private readonly tell: Tell;
  private readonly runs: ComputeRuns;
  private readonly boats: BoatWindows;
  private readonly fixWindow: FixWindow;

  /**
   * The encoder can be exchanged, so the service also runs where the image is wanted as plain
   * pixels.
   */
  constructor(data: ChartData, features: FeatureSource, tell: Tell, encode: EncodeImage = encodePng) {
    const { blocks, manifests, tiles } = data;
    this.data = data;
    this.tell = tell;
    const reads = gridReads(data);
    const readHazards = readChartHazards(features);
    // Asked anew at each use, since the held manifest is null at first and may be replaced later.
    const registry = () => manifests.held;
    const hazards = new ViewHazards({ read: readHazards, tell });
    this.runs = new ComputeRuns({ reads, hazards, registry, times: stageTimes, tell, encode });
    const boatHazards = new BoatHazards({
      read: readHazards,
      // Each boat has her own named set of hazard blocks, so a new set for one does not replace
      // another's.
      needs: (boat, keys) => boatTiles(`haz:${boat}`, keys, blocks),
      // boats and fixWindow are assigned further down, so this callback must not be called while
      // the constructor runs.
      updated: (boat) => this.tend(boat),
    });
    this.boats = new BoatWindows({
      reads,
      hazards: boatHazards,
      clock: stageTimes,
      registry,
      focus: (boat, { lon, lat }) => blocks.focus(`boat:${boat}`, lon, lat),
      // The page gets the own boat's window itself; for another boat it hears only that it changed
      // and has to ask.
      changed: (boat) => (boat === OWN_BOAT ? this.fixWindow.sendFixWindow() : tell({ type: "boat-window", id: boat })),
    });
    // The version is passed as a function, so a window sent after a manifest change carries the
    // new one.
    this.fixWindow = new FixWindow(this.boats, () => this.version, tell);

    manifests.news.add((news) => {
      // Before the page is told: if it asks again at once, it must not hear that its old view is
      // current.
      this.runs.forget();
      tell({ type: "manifest", ...news });
    });
    tiles.replaced.add((url) => {
      // Drops the view only if its depths came from this tile; the boats' windows are told in any
      // case.
      this.runs.forget(url);
      this.boats.replaced(url);
    });
    // Both the view's hazards and the own boat's window are told, as either may be waiting for
    // blocks.
    blocks.adopted.add(() => {
      hazards.released();
      this.boats.released(OWN_BOAT);
    });
    blocks.reachable.add(() => tell({ type: "tiles-reachable" }));
  }

  /** Runs a request and answers it, also when it fails. */
  async take(request: ComputeWorkerMessage<MessagePort>): Promise<void> {
    try {
      // Awaited in here, so that a handler that fails later is caught as well as one that throws
      // at once.
      await slowed(() => this.dispatchComputeMessage(request));
    } catch (error) {
      const reply = computeErrorReply(request, error);
      // Kinds without an answer must not fail unseen, so their error goes on to whoever called
      // take.
      if (!reply) throw error;
      this.tell(reply);
    }
  }

  /**
   * Long work returns its promise, so take can answer its failure; the rest is done when this
   * returns. Several requests may be under way at once, so a probe can be answered between the
   * steps of a run.
   */
  private dispatchComputeMessage(request: ComputeWorkerMessage<MessagePort>): Promise<void> | void {
    switch (request.type) {
      case "i18n":
        // A null table is passed as undefined, that is, as no table given.
        return setLang(request.lang, request.table ?? undefined);
      case "compute":
        return this.runs.runCompute(request);
      case "chart-data-port":
        return serveChartDataPort(this.data, request.port, request.client);
      case "chart-data-port-end":
        return endChartDataPort(this.data, request.client);
      case "lowconf-at":
        // Uses the last view that was judged, which may be older than the run now at work, or null
        // before the first.
        return this.tell(lowconfAt(this.runs.analysis, request));
      case "probe":
        return this.tell(this.probe(request));
      case "tide":
        return this.readTide(request);
      case "boat-fix":
        return this.fixWindow.takeBoatFix(request);
      case "boat-window-release":
        return this.boats.releaseBoatWindow(request.id);
      case "manifest-revalidate":
        // Not awaited: the request counts as done at once, and news of a manifest reaches the page
        // through the listener set in the constructor.
        void this.data.manifests.revalidateBathyManifest();
        return undefined;
      case "view-early":
        return this.warm(request.bbox);
      case "memory-short":
        // Told whether a run is at work, because its arrays are then in use.
        return memoryShort(this.runs.busy);
      case "collect-garbage":
        return collectGarbage();
      case "debug-drop-tiles":
        return this.data.tiles.clear();
      case "ping":
        return this.tell({ type: "pong", id: request.id });
      case "debug-mem":
        return this.tell({ type: "debug-mem", id: request.id, stats: this.stats() });
      default:
        // A page of another build may ask for more.
        return undefined;
    }
  }

  /**
   * Null until a manifest is held; worked out on each call, so it cannot lag behind a replaced
   * manifest.
   */
  private get version(): string | null {
    const { held } = this.data.manifests;
    return held && manifestVersion(held);
  }

  private probe(request: ProbeRequest): ComputeWorkerAnswer {
    // Made for each probe, so the answer rests on the manifest, view and windows of this moment.
    const context = this.context(this.data.manifests.held);
    return request.boat === "hud" ? probeHud(request, context, this.boats) : probeCell(request, context);
  }

  private context(registry: BathyRegistry | null): ProbeContext {
    return {
      version: this.version,
      official: registry ? officialAreasOf(registry) : [],
      fix: (boat) => this.boats.boatWindowState(boat),
      // A probe can bring a boat's fix with it; for the own boat the page is then sent her window,
      // just as after a fix of its own.
      keep: (boat, lon, lat, fp) => {
        this.boats.keepBoatFix(boat, lon, lat, fp);
        if (boat === OWN_BOAT) this.fixWindow.sendFixWindow();
      },
      view: this.runs.analysis,
    };
  }

  /**
   * Called when a boat's hazards have changed: her window is seen to first, so that what is sent
   * to the page already has them.
   */
  private tend(boat: string): void {
    this.boats.tendBoatWindow(boat);
    if (boat === OWN_BOAT) this.fixWindow.sendFixWindow();
  }

  /** The page tells what it will show before it can ask for it. */
  private async warm(bbox: Bbox): Promise<void> {
    // Only a head start: if the manifest cannot be had, nothing is warmed and no error is told, as
    // the real request will meet the same failure and answer it.
    const registry = await this.data.manifests.current().catch(() => null);
    if (registry) warmGrid(this.data.tiles, registry, { bbox, ...EARLY_CELLS });
  }

  private async readTide({ id, lon, lat, keep }: TideRequest): Promise<void> {
    // Its tables are large: depths need not wait for them.
    const { tideModelAt } = await import("../../storage/tide/tideModelAt.ts");
    // An absent keep is left out of the options altogether rather than passed as undefined. A
    // failure here reaches take and becomes a tide answer with its reason.
    this.tell({ type: "tide", id, model: await tideModelAt(lon, lat, undefined, keep === undefined ? {} : { keep }) });
  }

  private stats(): Readonly<Record<string, number>> {
    // The prefix keeps tile counts apart from the others: failed becomes "tiles.failed". Number
    // makes each count a plain number.
    const tiles = Object.entries(this.data.tiles.stats()).map(([name, count]) => [`tiles.${name}`, Number(count)]);
    return {
      ...Object.fromEntries(tiles),
      "perf.resources": performance.getEntriesByType("resource").length,
      boatWindows: this.boats.size,
    };
  }
}
