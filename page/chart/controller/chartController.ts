// The page's client of the chart worker: decides when a picture of the depth chart is asked for, and hands the answers to
// the layer that draws them.
import type { Map as MapRenderer } from "maplibre-gl";
import { backoffMs } from "../../../src/backoff.ts";
import type {
  ChartFrameAnswer,
  ChartFrameError,
  ChartWant,
  ChartWorkerAnswer,
  ChartWorkerMessage,
  DataAnswer,
  ImageAnswer,
  SurroundDataAnswer,
  SurroundImageAnswer,
} from "../../../src/chart/chartMessages.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import { deviceMemoryGiB } from "../../run/deviceMemory.ts";
import type { DepthChartLayer } from "../depth/depthChartLayer.ts";
import { imageMargin, lookKey, surroundCamera } from "../depth/frameReach.ts";
import { mapCamera } from "../depth/mapCamera.ts";
import { NoDataMask } from "../depth/noDataMask.ts";
import { ChartLogs, centreColour, type RequestCause, releaseDigest, type ZoomSharpRow } from "./chartLogs.ts";
import { DataRequests, type RequestOptions } from "./dataRequests.ts";
import { SharpTiming } from "./sharpTiming.ts";
import { TileRequests } from "./tileRequests.ts";
import { ViewState } from "./viewState.ts";
import { type KeptDepths, zoomSetBudget } from "./zoomSetKeep.ts";

interface ChartHooks {
  readonly post: (message: ChartWorkerMessage<MessagePort>) => void;
  /** Whether the surroundings are asked for. */
  readonly readsAhead: () => boolean;
  /** What is told of the view may be something else now. */
  readonly onView: (view: ViewState) => void;
  readonly onZoomSharp?: (row: ZoomSharpRow) => void;
  /** A view has all its tiles. */
  readonly onDrawn?: (cam: ChartCamera) => void;
  /** Depths of zoom `z` are shown at a zoom of the map. */
  readonly onZoomSetUsed?: (z: number, mapZoom: number) => void;
}

const RETRY_MS = { soon: 300, first: 10_000, cap: 300_000 } as const;
/** While a long pan leaves all pictures behind, the view is asked for so often. */
const FOLLOW_MS = 250;
/** So long the surroundings wait for the tide, which would have them painted anew. */
const TIDE_PATIENCE_MS = 3000;

export class ChartController {
  readonly logs = new ChartLogs();
  readonly view: ViewState;
  private readonly map: MapRenderer;
  private readonly layer: DepthChartLayer;
  private readonly hooks: ChartHooks;

  private seq = 0;
  /** The newest request of each kind: answers to older ones may still be pictures, but tell nothing of the view. */
  private readonly latest = new Map<ChartWant, number>();
  private version: string | null = null;
  private asked: { readonly key: string; version: string | null } | null = null;
  private askedAt = Number.NEGATIVE_INFINITY;
  private cause: RequestCause = "app";

  /** For the layers of the engraved look. */
  readonly tiles: TileRequests;
  private readonly depths: DataRequests;
  /** Answers to earlier requests would undo what was put back since. */
  private staleBefore = 0;
  private surroundKey = "";
  private surroundFlight = 0;
  private surroundTimer: ReturnType<typeof setTimeout> | undefined;

  private failures = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private noData: NoDataMask | null = null;
  private readonly sharp: SharpTiming;

  constructor(map: MapRenderer, layer: DepthChartLayer, hooks: ChartHooks) {
    this.map = map;
    this.layer = layer;
    this.hooks = hooks;
    this.sharp = new SharpTiming(map.getZoom());
    this.view = new ViewState(
      (event) => this.logs.mark(event),
      () => hooks.onView(this.view),
    );
    this.tiles = new TileRequests(() => this.nextId(), hooks.post);
    this.depths = new DataRequests(
      {
        layer,
        post: (...request) => this.post(...request),
        knowsNoData: (cam) => this.noData?.covers(cam) === true,
        isRetrying: () => this.retry !== undefined,
        swapped: (set) => this.swapped(set),
      },
      // One that does not tell is taken for a device of middling size.
      zoomSetBudget(deviceMemoryGiB() ?? 4),
    );
    layer.needs.add((cam) => {
      this.cause = "layer";
      if (layer.chartStyle) this.depths.requestData(cam, layer.chartStyle);
    });
    layer.styles.add(() => this.requestFor("style"));
    layer.engines.add(() => this.requestFor("engine", true));
    layer.shownImages.add(() => this.shown());
  }

  /** Once the map has loaded. `onRest` hears when the camera rests: not at each step of one that follows the boat. */
  attach(onRest: (hear: () => void) => void): void {
    const { map } = this;
    map.on("resize", () => this.requestFor("resize"));
    map.on("move", () => {
      this.syncNoData();
      this.followMove();
    });
    onRest(() => {
      this.logs.mark("moveend");
      this.sharp.mapRests(map.getZoom());
      this.requestFor("moveend");
    });
    this.requestFor("attach");
  }

  // Asking -----------------------------------------------------------------------------------------------------------

  private requestFor(cause: RequestCause, force = false): void {
    this.cause = cause;
    this.request(force);
  }

  /** Asks for what the view needs, unless the same was asked for. */
  request(force = false): void {
    const { chartStyle: style, engine } = this.layer;
    if (!force && engine === "gpu" && this.map.isMoving()) return;
    const cam = mapCamera(this.map);
    if (!style || cam.width <= 0 || cam.height <= 0) return;
    const key = JSON.stringify([engine, cam, lookKey(cam, style)]);
    if (!force && this.asked?.key === key && this.asked.version === this.version) return;
    if (engine === "cpu") this.post("image", cam, style, { ext: imageMargin(cam) });
    else if (!this.depths.requestView(cam, style)) return;
    this.asked = { key, version: this.version };
  }

  private post(want: ChartWant, cam: ChartCamera, style: ChartStyle, options: RequestOptions = {}): number {
    const id = this.nextId();
    this.latest.set(want, id);
    const { readAhead = false, marginOnly = false } = options;
    if (want === "image" || want === "data") {
      this.surroundKey = "";
      this.surroundFlight = 0;
      this.askedAt = performance.now();
      if (!readAhead && !marginOnly) {
        this.view.asked();
        if (this.isPlain(cam)) this.view.loadsHere();
        const z = this.depths.zoomSetAt(cam);
        if (z !== null) this.hooks.onZoomSetUsed?.(z, cam.zoom);
      }
    }
    const { maxMosaic } = this.layer;
    const request = {
      id,
      want,
      cam,
      style,
      sentAt: Date.now(),
      ext: 0,
      ...options,
      ...(maxMosaic > 0 && { maxMosaic }),
    };
    this.hooks.post({ type: "chart-frame", ...request });
    this.logs.request({ id, want, cam, readAhead, cause: this.cause });
    this.cause = "app";
    return id;
  }

  /** Nothing of the chart is there for the most part of a view. A strip that a pan uncovers is not worth a word. */
  private isPlain(cam: ChartCamera): boolean {
    const { layer } = this;
    if (layer.coversScreen() || layer.holdsAhead(cam, 0) === true) return false;
    return layer.depthAt(cam.cssWidth / 2, cam.cssHeight / 2) === null;
  }

  private nextId(): number {
    this.seq += 1;
    return this.seq;
  }

  /** A long pan is followed before it ends: with pictures, or with the depths that it will be painted from. */
  private followMove(): void {
    const { layer } = this;
    if (performance.now() - this.askedAt < FOLLOW_MS) return;
    if (layer.engine === "cpu") {
      if (!layer.coversScreen()) this.request();
    } else if (layer.chartStyle && this.hooks.readsAhead()) {
      this.depths.reserveAhead(mapCamera(this.map), layer.chartStyle);
    }
  }

  private askSurround(cam: ChartCamera, style: ChartStyle): void {
    clearTimeout(this.surroundTimer);
    const { layer, version } = this;
    if (!this.hooks.readsAhead()) return;
    const key = JSON.stringify([cam, style, version]);
    if (key === this.surroundKey || this.surroundFlight > 0 || layer.surroundHolds(cam, style, version)) return;
    this.surroundKey = key;
    const asData = layer.engine === "gpu";
    this.surroundFlight = this.post("surround", surroundCamera(cam), style, {
      readAhead: true,
      ...(asData && { asData }),
    });
  }

  private swapped(set: KeptDepths): void {
    this.logs.mark("swap");
    this.staleBefore = this.nextId();
    this.layer.setData({ ...set, pending: 0, failed: 0, loadingOnScreen: false });
    this.noData = set.noData;
    this.syncNoData();
    this.viewStands({}, false);
    this.view.completed();
    this.hooks.onZoomSetUsed?.(set.data.z, set.cam.zoom);
    this.landedAt(set.cam);
  }

  private landedAt(cam: ChartCamera): void {
    if (this.hooks.readsAhead()) this.hooks.onDrawn?.(cam);
  }

  private viewStands(...how: Parameters<ViewState["drawn"]>): void {
    this.failures = 0;
    this.view.drawn(...how);
  }

  // Answers ----------------------------------------------------------------------------------------------------------

  receive(answer: ChartWorkerAnswer): void {
    switch (answer.type) {
      case "chart-frame":
        if (answer.debug) this.tiles.receive(answer);
        else this.take(answer);
        break;
      case "chart-loading":
        if (this.isLatest(answer)) this.view.loadsHere();
        break;
      case "chart-landed":
        if (this.isLatest(answer)) this.viewLanded(answer.cam);
        break;
      case "chart-frame-error":
        if (answer.debug) this.tiles.receive(answer);
        else this.onError(answer);
        break;
      case "chart-request-lost":
        this.workerLost();
        break;
      // Others ask for pongs and memory.
    }
  }

  private isLatest({ id, want }: { readonly id: number; readonly want: ChartWant }): boolean {
    return this.latest.get(want) === id;
  }

  private take(answer: ChartFrameAnswer): void {
    const isPicture = answer.want === "image" || answer.want === "surround";
    const { cam, ext } = answer;
    this.logs.frame(answer, isPicture && "rgba" in answer && answer.rgba ? centreColour(answer.rgba, cam, ext) : null);
    // The worker had not heard of the release yet: nothing else would ask for the view again.
    const isView = (answer.want === "image" || answer.want === "data") && this.isLatest(answer);
    if (isView && this.isOther(answer.version)) this.armRetry();
    if (answer.want === "image") this.takeImage(answer);
    else if (answer.want === "data") this.takeData(answer);
    else if (answer.want === "surround") this.takeSurround(answer);
    else if (answer.want === "key") this.takeKey(answer);
  }

  private takeImage(answer: ImageAnswer): void {
    // The page paints itself by now.
    if (this.layer.engine !== "cpu") return;
    const { cam, style, ext } = answer;
    if (!this.layer.showImage(answer)) {
      // The picture that it builds on was never taken.
      if (this.isLatest(answer)) this.post("image", cam, style, { ext, resync: true });
      return;
    }
    this.takeMask(answer);
    this.tookView(answer);
  }

  private takeData(answer: DataAnswer): void {
    if (answer.id < this.staleBefore || this.layer.engine !== "gpu" || this.isOther(answer.version)) return;
    this.depths.take(answer, maskOf(answer));
    this.layer.setData(answer);
    this.takeMask(answer);
    this.tookView(answer);
    const { chartStyle: style } = this.layer;
    // The surroundings come after what lies nearer.
    if (answer.readAhead && answer.pending === 0 && style) this.askSurround(mapCamera(this.map), style);
  }

  private takeKey(answer: ChartFrameAnswer): void {
    this.takeMask(answer);
    // It was the only thing that the view still lacked.
    if (this.view.isNotDrawn && this.isLatest(answer) && this.layer.shownWhole()) this.viewStands();
  }

  /** Frames may come before word of the first release does. */
  private isOther(version: string): boolean {
    return this.version !== null && version !== this.version;
  }

  private takeMask(answer: ChartFrameAnswer): void {
    if (this.isOther(answer.version)) return;
    this.noData = maskOf(answer);
    this.syncNoData();
  }

  private tookView(answer: ImageAnswer | DataAnswer): void {
    if (this.isOther(answer.version) || answer.readAhead) return;
    this.sharp.viewAnswered(answer);
    if (!this.isLatest(answer)) return;
    const { hasFailed: hadFailed } = this.view;
    this.viewStands(answer.failed > 0 ? answer.failureReasons : {}, answer.loadingOnScreen);
    if (answer.pending > 0) return;
    this.view.completed();
    // The worker tells only of reads that landed at the first try.
    if (hadFailed && answer.failed === 0) this.viewLanded(answer.cam);
  }

  private takeSurround(answer: SurroundImageAnswer | SurroundDataAnswer): void {
    if (answer.id === this.surroundFlight && answer.pending === 0) this.surroundFlight = 0;
    const isData = !answer.frame;
    if (isData !== (this.layer.engine === "gpu")) return;
    if (isData) {
      this.layer.setSurroundData(answer);
      return;
    }
    if (this.layer.showImage(answer)) return;
    if (this.isLatest(answer)) this.post("surround", answer.cam, answer.style, { readAhead: true, resync: true });
  }

  /** Every tile of the view is there, though it may still be painted. */
  private viewLanded(cam: ChartCamera): void {
    const style = this.layer.chartStyle;
    this.landedAt(cam);
    if (!style) return;
    if (this.layer.engine === "gpu" && this.hooks.readsAhead() && this.depths.reserveAhead(cam, style)) return;
    clearTimeout(this.surroundTimer);
    if (style.tide?.state === "pending") {
      this.surroundTimer = setTimeout(() => this.askSurround(cam, style), TIDE_PATIENCE_MS);
    } else {
      this.askSurround(cam, style);
    }
  }

  private onError({ id, want, readAhead, message }: ChartFrameError): void {
    this.depths.ended(id);
    if (id === this.surroundFlight) this.surroundFlight = 0;
    if (!this.isLatest({ id, want }) || readAhead) return;
    this.asked = null;
    console.error(`chart frame failed: ${message}`);
    this.layer.setNotDrawn();
    this.view.notDrawn();
    this.armRetry();
  }

  private armRetry(): void {
    if (this.retry !== undefined) return;
    const { soon, first, cap } = RETRY_MS;
    const wait = this.failures === 0 ? soon : backoffMs(this.failures, first, cap);
    this.failures += 1;
    this.retry = setTimeout(() => {
      this.retry = undefined;
      this.request(true);
    }, wait);
  }

  /** A request was lost on its way, or the worker with all that it was asked. */
  workerLost(): void {
    this.tiles.lost();
    this.depths.forget();
    this.surroundKey = "";
    this.surroundFlight = 0;
    this.request(true);
  }

  // The release ------------------------------------------------------------------------------------------------------

  /** `first`: nothing was known of the charts before. */
  setRelease(version: string, manifest: BathyRegistry, first: boolean, why = ""): void {
    const { regions, ...rest } = manifest;
    const digests = [`rows=${releaseDigest(regions)}`, `rest=${releaseDigest(rest)}`];
    this.logs.mark(["release", version, `first=${first}`, `why=${why}`, ...digests].join(" "));
    this.version = version;
    this.depths.setRelease(version, manifest);
    this.layer.setDataVersion(version);
    if (first) {
      // The request that is under way is answered from this release.
      if (this.asked) this.asked.version = version;
      return;
    }
    this.surroundFlight = 0;
    this.depths.forget();
    this.requestFor("release", true);
  }

  // What the page is told --------------------------------------------------------------------------------------------

  private syncNoData(): void {
    const cam = mapCamera(this.map);
    // What the mask cannot tell stays as it was until the next picture.
    if (this.noData?.covers(cam)) this.view.setLacksData(this.noData.onScreen(cam));
  }

  /** A new picture is on the map. */
  private shown(): void {
    const { layer, map } = this;
    const isSharp = layer.shownWhole() && layer.shownCamera()?.cam.zoom === map.getZoom();
    const row = this.sharp.shown(isSharp, layer.drawMs);
    if (row) this.hooks.onZoomSharp?.(this.logs.sharp(row));
  }
}

const maskOf = ({ unknownMask, cam, maskExt, unknownOnScreen }: ChartFrameAnswer): NoDataMask =>
  new NoDataMask(unknownMask, cam, maskExt, unknownOnScreen);
