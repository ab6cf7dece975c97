// Asks the compute worker for the anchorages of the view, and takes only the answers that still hold.
import type { AnchoringParams } from "../../../src/compute/anchoring/anchoringGeometry.ts";
import type { ChartResult, ChartResultStats, HeatResult } from "../../../src/compute/computeMessages.ts";
import { type Bbox, bboxCovers, type LatLon, padBbox } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { saysSame } from "../../../src/json.ts";
import { modelReaches } from "../../../src/tide/heldWater.ts";
import type { TideModel, TideState } from "../../../src/tide/tideModel.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { Preview } from "../../model/shownTime.ts";
import type { TideTime } from "../../model/tide/tideTime.ts";
import { PENDING_TIDE, type ViewTide } from "../../model/tide/viewTide.ts";
import type { ChartHost } from "../map/chartHost.ts";
import type { HeatRaster } from "../map/heatRaster.ts";
import { previewedTide } from "./boatTide.ts";
import { computeGridFor, marginFor } from "./computeGrid.ts";
import type { ComputePort } from "./depthProbes.ts";

/** Farther out no charted hazard is read, and no anchorage told. */
const HAZARDS_ZOOM = 12;
const RETRY_MS = 5000;
const AWAITED_MS = 1000;
/** The last heat map stays while hazards are read for the next one; when none comes it has no ground any more. */
const OLD_HEAT_MS = 10_000;

interface ComputeRequestParts {
  readonly port: Pick<ComputePort, "post">;
  readonly chart: ChartHost & { readonly heat: Pick<HeatRaster, "updateHeat" | "clear"> };
  readonly tide: ViewTide;
  /** The time that the user looks ahead to; null: now. */
  readonly preview: () => Preview | null;
  readonly tideModelAt: (lon: number, lat: number, signal: AbortSignal) => Promise<TideModel | null>;
  readonly tideMs: TideTime;
  readonly tideRetryMs: (failures: number) => number;
  readonly params: () => AnchoringParams;
  readonly wantsHeat: () => boolean;
  readonly isFollowing: () => boolean;
  /** The chart is about to jump to the boat: nobody asks for anchorages where it stands until then. */
  readonly isBoatAwaited: () => boolean;
  /** Of the depth charts in force. */
  readonly release: () => string | null;
}

interface TideRead {
  readonly place: LatLon;
  readonly stop: AbortController;
  readonly model: Promise<TideModel | null>;
}

/** Whether it has ended, well or not, before the page gets to anything else. */
const isAtHand = (lookup: Promise<unknown>): Promise<boolean> =>
  Promise.race([
    lookup.then(
      () => true,
      () => true,
    ),
    new Promise<false>((resolve) => setTimeout(resolve, 0, false)),
  ]);

export class ComputeRequests {
  /** Depths were read anew: whatever is told of single spots may have changed. */
  readonly shownChanged = new Listeners<void>();
  /** `stats` or `failure` is new, or the tide's state. */
  readonly statsChanged = new Listeners<void>();
  stats: ChartResultStats | null = null;
  /** Why the view has no depths, in words; null once it has. */
  failure: string | null = null;
  private readonly parts: ComputeRequestParts;
  private id = 0;
  /** The waters that can be judged: without the margin about them. */
  private asked: { readonly bbox: Bbox; readonly zoom: number } | null = null;
  private shown: string | null = null;
  private shownHeat: string | null = null;
  /** Running. */
  private tideRead: TideRead | null = null;
  /** Of the view's tide, in a row, and when the next try is due. */
  private tideFailures = 0;
  private tideDueAt = 0;
  /** Counts the requests: only the newest goes on once its tide is there. */
  private turn = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private heatTimer: ReturnType<typeof setTimeout> | undefined;
  private timerAt = Number.POSITIVE_INFINITY;
  /** Something was to be asked while the chart moved. */
  private isOwed = false;

  /** Nothing failed: there are no depths for the waters in view. */
  isUncharted = false;

  constructor(parts: ComputeRequestParts) {
    this.parts = parts;
  }

  /** The earliest of the times asked for counts. */
  schedule(delayMs: number): void {
    const at = performance.now() + delayMs;
    if (at >= this.timerAt) return;
    clearTimeout(this.timer);
    this.timerAt = at;
    this.timer = setTimeout(() => {
      this.timerAt = Number.POSITIVE_INFINITY;
      void this.requestCompute();
    }, delayMs);
  }

  /** Charted hazards count at the view's zoom. */
  get withHazards(): boolean {
    return this.parts.chart.map.getZoom() >= HAZARDS_ZOOM;
  }

  /** A camera that follows the boat comes to rest every second: it stays within what was asked for. */
  viewMoved(): void {
    const { chart, isFollowing } = this.parts;
    const zoom = chart.map.getZoom();
    const isCovered =
      !this.isOwed &&
      isFollowing() &&
      this.asked !== null &&
      this.asked.zoom === zoom &&
      bboxCovers(this.asked.bbox, chart.viewBbox());
    if (!isCovered) this.schedule(0);
  }

  /**
   * Nothing is asked while the chart moves: the end of the movement asks. The tide is read at every zoom, or a depth
   * would change as one zooms.
   */
  async requestCompute(): Promise<void> {
    const { chart, tide, tideMs } = this.parts;
    this.isOwed = !chart.ready || chart.map.isMoving();
    if (this.isOwed) return;
    if (this.parts.isBoatAwaited()) {
      this.schedule(AWAITED_MS);
      // The chart is drawn with the tide of what it shows until then.
      if (this.turn > 0) return;
    }
    this.turn += 1;
    const { turn } = this;
    const { lng: lon, lat } = chart.map.getCenter().wrap();
    const isNear = this.asked !== null && bboxCovers(this.asked.bbox, [lon, lat, lon, lat]);
    if (!isNear) {
      // What could not be had elsewhere says nothing about this view.
      this.failure = null;
      this.isUncharted = false;
      this.tideFailures = 0;
    }
    const lookup = this.readTide({ lon, lat });
    // Mostly it is at hand, and one request will do.
    let served: TideModel | null = null;
    if (!(await isAtHand(lookup)) && turn === this.turn) {
      // What was known near by a moment ago serves meanwhile: verdicts would go and come back at every look.
      if (isNear || modelReaches(tide.place, lon, lat)) served = tide.model;
      if (served) tide.applyModel(served, tideMs(Date.now()));
      else if (this.tideFailures === 0) tide.applyTideState(PENDING_TIDE);
      this.post(tide.state);
    }
    try {
      const model = await lookup;
      if (turn !== this.turn) return;
      this.tideFailures = 0;
      tide.place = { lon, lat };
      // Mostly it is the same one: asked again, the anchorages would be worked out from the beginning.
      if (served && saysSame(served, model)) return;
      tide.applyModel(model, tideMs(Date.now()));
    } catch (error) {
      if (turn !== this.turn) return;
      console.warn("tide of the view:", error);
      this.tideFailed({ lon, lat });
    }
    this.post(tide.state);
  }

  /** Every look at the view tries: only one that was due lengthens the wait for the next. */
  private tideFailed(place: LatLon): void {
    const { tide, tideMs, tideRetryMs } = this.parts;
    const now = performance.now();
    if (this.tideFailures === 0 || now >= this.tideDueAt) {
      this.tideFailures += 1;
      this.tideDueAt = now + tideRetryMs(this.tideFailures);
    }
    this.schedule(this.tideDueAt - now);
    if (tide.state.state !== "unknown" && modelReaches(tide.place, place.lon, place.lat)) {
      // What is known here goes on serving.
      tide.applyModel(tide.model, tideMs(Date.now()));
    } else {
      tide.place = place;
      tide.failed();
    }
  }

  /** For the first picture, before the chart is ready to be asked about. What fails is asked for again, and told, then. */
  async readFirstTide(): Promise<void> {
    const { chart, tide, tideMs } = this.parts;
    const { lng: lon, lat } = chart.map.getCenter().wrap();
    const model = await this.readTide({ lon, lat }).catch(() => undefined);
    // A request since then takes it itself.
    if (model === undefined || this.turn > 0 || !modelReaches(tide.place, lon, lat)) return;
    tide.applyModel(model, tideMs(Date.now()));
    this.statsChanged.tell();
  }

  /** One that runs for a place near by is waited for: begun anew by each request, it might never come. */
  private readTide(place: LatLon): Promise<TideModel | null> {
    const { lon, lat } = place;
    if (this.tideRead && modelReaches(this.tideRead.place, lon, lat)) return this.tideRead.model;
    this.tideRead?.stop.abort();
    const stop = new AbortController();
    const read = { place, stop, model: this.parts.tideModelAt(lon, lat, stop.signal) };
    const ended = () => {
      if (this.tideRead === read) this.tideRead = null;
    };
    read.model.then(ended, ended);
    this.tideRead = read;
    return read.model;
  }

  private post(ofNow: TideState): void {
    if (this.parts.isBoatAwaited()) {
      this.statsChanged.tell();
      return;
    }
    const { port, params, preview, wantsHeat } = this.parts;
    const tide = previewedTide(preview(), this.parts.tide) ?? ofNow;
    const marginM = marginFor(params());
    const grid = this.grid(marginM);
    this.id += 1;
    this.asked = { bbox: padBbox(grid.bbox, -marginM), zoom: this.parts.chart.map.getZoom() };
    port.post({
      type: "compute",
      id: this.id,
      grid,
      params: params(),
      includeHazards: this.withHazards,
      includeHeat: wantsHeat(),
      tide,
      shown: this.shown,
      shownHeat: this.shownHeat,
    });
    this.statsChanged.tell();
  }

  private grid(marginM: number) {
    const { chart, isFollowing } = this.parts;
    const { clientWidth, clientHeight } = chart.map.getCanvas();
    return computeGridFor(chart.viewBbox(), {
      windowPx: innerWidth,
      shorterPx: Math.min(clientWidth, clientHeight),
      metresPerPx: chart.metresPerPx(),
      isFollowing: isFollowing(),
      marginM,
    });
  }

  takeResult({ id, version, gridKey, willHeat, stats }: ChartResult): void {
    if (!this.holds(id, version)) return;
    this.shown = gridKey;
    if (!willHeat) {
      this.shownHeat = null;
      this.heatTimer ??= setTimeout(() => {
        this.heatTimer = undefined;
        this.parts.chart.heat.clear();
      }, OLD_HEAT_MS);
    }
    this.answered(stats);
    if (stats.retryMs !== undefined) this.schedule(stats.retryMs);
  }

  takeHeat({ id, version, gridKey, bbox, heatImage }: HeatResult): void {
    if (!this.holds(id, version)) return;
    clearTimeout(this.heatTimer);
    this.heatTimer = undefined;
    this.shownHeat = gridKey;
    this.parts.chart.heat.updateHeat(bbox, heatImage);
  }

  /** What is shown answers the request as it is. */
  takeCurrent(id: number): void {
    if (id === this.id) this.answered(this.stats);
  }

  takeError(id: number, message: string): void {
    if (id !== this.id) return;
    this.isUncharted = message === t("data.noDepthHere");
    this.failure = t("chart.depthsFailed", { why: message.replace(/\.$/, "") });
    this.statsChanged.tell();
    this.schedule(RETRY_MS);
  }

  private answered(stats: ChartResultStats | null): void {
    this.isUncharted = false;
    this.stats = stats;
    this.failure = null;
    this.statsChanged.tell();
    this.shownChanged.tell();
  }

  private holds(id: number, version: string): boolean {
    return id === this.id && version === this.parts.release();
  }
}
