// Which depths are asked for while the page paints the chart itself, what is running, and what is kept for a zoom back.
import type { ChartFrameRequest, ChartWant, DataAnswer } from "../../../src/chart/chartMessages.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import { frameMargin } from "../../../src/chart/style/paintRecord.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import { whenMemoryShort } from "../../../src/data/tiles/memoryShort.ts";
import type { DepthChartLayer } from "../depth/depthChartLayer.ts";
import { cameraCovers, dataCovers, dataLacks, dataSuits, imageMargin, zoomSetOf } from "../depth/frameReach.ts";
import { sameCamera } from "../depth/imagePlacement.ts";
import type { NoDataMask } from "../depth/noDataMask.ts";
import { bytesOf, depthArrays } from "../depth/receivedBuffers.ts";
import { type KeptDepths, type ZoomSetBudget, ZoomSetKeep } from "./zoomSetKeep.ts";

export type RequestOptions = Partial<Pick<ChartFrameRequest, "ext" | "readAhead" | "resync" | "asData" | "marginOnly">>;

interface DataPorts {
  readonly layer: DepthChartLayer;
  post(want: ChartWant, cam: ChartCamera, style: ChartStyle, options?: RequestOptions): number;
  /** Whether what is known of missing data holds for a camera. */
  knowsNoData(cam: ChartCamera): boolean;
  isRetrying(): boolean;
  /** Depths that were kept are on the map. Later answers to earlier requests are not wanted. */
  swapped(set: KeptDepths): void;
}

/** The view at rest; the view as the layer has to paint it now; or where the view may go next. */
type Purpose = "rest" | "view" | "ahead";

interface Flight {
  readonly id: number;
  readonly cam: ChartCamera;
  readonly ext: number;
  readonly isAhead: boolean;
  readonly datum: string;
  /** Pixels beyond the frame that the style looks at. */
  readonly edge: number;
}

const datumOf = ({ datum }: ChartStyle): string => JSON.stringify(datum ?? null);

export class DataRequests {
  private readonly ports: DataPorts;
  private readonly zoomSets: ZoomSetKeep;
  private readonly keepsSets: boolean;
  private version: string | null = null;
  private manifest: BathyRegistry | null = null;
  private inFlight: Flight | null = null;
  /** What is shown was asked for without a margin, to be there sooner. */
  private isBare = false;
  /** Nobody completes what is shown any more. */
  private isCutOff = false;
  private shown: KeptDepths | null = null;

  constructor(ports: DataPorts, budget: ZoomSetBudget) {
    this.ports = ports;
    this.zoomSets = new ZoomSetKeep(budget);
    this.keepsSets = budget.sets > 0;
    whenMemoryShort(() => this.zoomSets.clear());
    ports.layer.received.alsoKept(() => depthArrays(this.shown, ...this.zoomSets.sets()));
  }

  setRelease(version: string, manifest: BathyRegistry): void {
    this.zoomSets.clear();
    this.shown = null;
    this.version = version;
    this.manifest = manifest;
  }

  /** The zoom of the depths that a view is made of, once a release is known. */
  zoomSetAt(cam: ChartCamera): number | null {
    return zoomSetOf(this.manifest, cam);
  }

  /** The worker knows of no request any more. */
  forget(): void {
    this.inFlight = null;
    this.isCutOff = this.ports.layer.shownPending() > 0;
  }

  /** Asks for what a view at rest lacks. Answers false when that has to wait. */
  requestView(cam: ChartCamera, style: ChartStyle): boolean {
    const { layer } = this.ports;
    const margin = this.isBare ? 0 : imageMargin(cam);
    if (this.isCutOff || layer.holdsAhead(cam, margin) !== true || !layer.holdsWhole(cam)) {
      return this.requestData(cam, style, "rest");
    }
    this.requestMask(cam, style);
    return true;
  }

  private requestMask(cam: ChartCamera, style: ChartStyle): void {
    const isComing = this.inFlight !== null && sameCamera(this.inFlight.cam, cam);
    if (!this.ports.knowsNoData(cam) && !isComing) this.ports.post("key", cam, style);
  }

  /** Answers false while a failed request waits for its next try. */
  requestData(cam: ChartCamera, style: ChartStyle, purpose: Purpose = "view"): boolean {
    const { layer, post, isRetrying } = this.ports;
    if (isRetrying()) return false;
    const margin = imageMargin(cam);
    const z = this.zoomSetAt(cam);
    const held = layer.heldData;
    const isAhead = purpose === "ahead";
    if (!isAhead && z !== null && z !== held?.z && this.swapKept(cam, style, z)) return true;

    const holdsView = layer.holdsAhead(cam, 0) === true;
    const isWhole = !this.isCutOff && layer.holdsWhole(cam);
    const isFresh = !isAhead && (!held || z !== held.z || (purpose === "rest" && !(holdsView && isWhole)));
    const ext = isFresh ? 0 : 2 * margin;
    const need = isFresh ? 0 : isAhead ? 2 * margin : margin;
    if (this.isComing({ cam, style, z, purpose, need, isWhole })) return true;

    const marginOnly = held !== null && !isFresh && !isAhead && holdsView && isWhole;
    if (marginOnly) this.requestMask(cam, style);
    const id = post("data", cam, style, {
      ext,
      ...(isAhead && { readAhead: true }),
      ...(marginOnly && { marginOnly }),
    });
    this.inFlight = { id, cam, ext, isAhead, datum: datumOf(style), edge: frameMargin(style) };
    this.isBare = isFresh;
    this.isCutOff = false;
    return true;
  }

  /** Whether the request that runs serves this one too. */
  private isComing(asked: {
    readonly cam: ChartCamera;
    readonly style: ChartStyle;
    readonly z: number | null;
    readonly purpose: Purpose;
    readonly need: number;
    readonly isWhole: boolean;
  }): boolean {
    const { inFlight: flight } = this;
    const { cam, style, z, purpose, need, isWhole } = asked;
    const edge = frameMargin(style);
    if (!flight || flight.datum !== datumOf(style) || flight.edge !== edge) return false;
    // Nobody may wait for a picture behind reads that only look ahead.
    if (flight.isAhead && (purpose === "view" || (purpose === "rest" && !isWhole))) return false;
    if (sameCamera(flight.cam, cam)) return flight.ext >= need || (purpose !== "ahead" && !flight.isAhead);
    return purpose !== "rest" && this.zoomSetAt(flight.cam) === z && cameraCovers(flight.cam, flight.ext, cam, need);
  }

  /** Puts depths back on the map that were kept when their zoom was left. */
  private swapKept(cam: ChartCamera, style: ChartStyle, z: number): boolean {
    const fits = ({ data }: KeptDepths) =>
      dataSuits(data, style) && dataCovers(data, cam, style, 0) && !dataLacks(data, cam, style);
    const set = this.zoomSets.take(z, this.version, fits);
    if (!set) return false;
    this.inFlight = null;
    this.leave(z);
    this.shown = set;
    this.isBare = true;
    this.ports.swapped(set);
    return true;
  }

  /** New depths are about to be shown. */
  take(answer: DataAnswer, noData: NoDataMask): void {
    const { data, mosaics, sourceMosaics, cam, pending } = answer;
    if (pending === 0) this.ended(answer.id);
    this.leave(data.z);
    if (!this.keepsSets) return;
    // What was missing, or an older release's, is read meanwhile: kept depths would not show it.
    if (answer.unread || answer.olderTiles) {
      this.shown = null;
      return;
    }
    this.shown = { data, mosaics, sourceMosaics, cam, noData, bytes: bytesOf(depthArrays(answer)) };
  }

  /** A request was answered or failed. */
  ended(id: number): void {
    if (this.inFlight?.id === id) this.inFlight = null;
  }

  private leave(z: number): void {
    if (this.shown && this.shown.data.z !== z) this.zoomSets.keep(this.shown);
  }

  /** Asks for what lies about the view, once the view itself is there. Answers whether anything had to be asked for. */
  reserveAhead(cam: ChartCamera, style: ChartStyle): boolean {
    const { layer } = this.ports;
    const isSameZoom = layer.heldData?.z === this.zoomSetAt(cam);
    if (!isSameZoom || layer.holdsAhead(cam, imageMargin(cam)) !== false) return false;
    return this.requestData(cam, style, "ahead");
  }
}
