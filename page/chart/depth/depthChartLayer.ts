// The map's layer that shows the depth chart. What it holds stays on the map until something better comes, so it never
// blanks.
import type { CustomLayerInterface, Map as MapRenderer } from "maplibre-gl";
import type { SurroundDataAnswer } from "../../../src/chart/chartMessages.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { UniformLookup } from "../gpu/glProgram.ts";
import type { GpuProof } from "../gpu/selfTest/selfTestVerdict.ts";
import { drawnStrip } from "../renderer/partialFrames.ts";
import { ChartDrawing, type ShownPictures } from "./chartDrawing.ts";
import { type ChartEngine, engineAsked, openOwnPainting } from "./chartEngine.ts";
import type { ChartImage } from "./chartImages.ts";
import type { DepthLayer, FieldDepth, ShownCamera } from "./depthLayer.ts";
import { type FieldReader, fieldReader } from "./fieldReader.ts";
import { lookKey, sameStyle, surroundServes } from "./frameReach.ts";
import type { GpuPictures, ViewDepths } from "./gpuPictures.ts";
import { imageCovers, sameCamera } from "./imagePlacement.ts";
import { bindLand } from "./landMasks.ts";
import { mapCamera } from "./mapCamera.ts";
import { depthArrays, dropBuffers, type FreeBuffers, pictureArrays, ReceivedBuffers } from "./receivedBuffers.ts";
import { reportFeel, type ScreenReport } from "./screenReport.ts";
import { type PictureAnswer, WorkerPicture } from "./workerPicture.ts";

const REBUILD_MS = 1000;

export class DepthChartLayer implements DepthLayer, CustomLayerInterface {
  readonly id = "depth-chart";
  readonly type = "custom";
  readonly renderingMode = "2d";
  readonly received: ReceivedBuffers;
  /** The engine in force is another one, or begins anew: the view is to be asked for. */
  readonly engines = new Listeners<ChartEngine>();
  /** The view cannot be painted from the depths that are here. */
  readonly needs = new Listeners<ChartCamera>();
  /** A new picture of the view is on the map. */
  readonly shownImages = new Listeners<void>();
  readonly styles = new Listeners<ChartStyle>();
  /** Milliseconds spent drawing the last picture's first frame. */
  drawMs = 0;

  private map: MapRenderer | null = null;
  private gl: WebGL2RenderingContext | null = null;
  private drawing: ChartDrawing | null = null;
  private readonly wanted: ChartEngine | null;
  private gpu: GpuPictures | null = null;
  /** While it runs the workers paint. */
  private proof: GpuProof | null = null;
  private needed: ChartCamera | null = null;
  private isLost = false;
  private rebuild: ReturnType<typeof setTimeout> | undefined;

  private style: ChartStyle | null = null;
  private dataVersion: string | null = null;
  private notDrawn = false;
  private readonly view = new WorkerPicture();
  private readonly around = new WorkerPicture();
  private shown: ChartImage | null = null;
  private surround: ChartImage | null = null;

  /** @param wanted without a wish the device decides */
  constructor(free: FreeBuffers = dropBuffers, wanted: ChartEngine | null = engineAsked()) {
    this.received = new ReceivedBuffers(free);
    this.wanted = wanted;
  }

  get engine(): ChartEngine {
    return this.gpu && !this.proof ? "gpu" : "cpu";
  }

  // The map's calls --------------------------------------------------------------------------------------------------

  /** Again after a lost context came back. */
  onAdd(map: MapRenderer, context: WebGLRenderingContext | WebGL2RenderingContext): void {
    if (!(context instanceof WebGL2RenderingContext)) throw new Error("the depth chart needs WebGL2");
    const isNew = this.map === null;
    this.map = map;
    this.gl = context;
    if (isNew) map.getCanvas().addEventListener("webglcontextlost", this.lose);
    if (this.isLost) this.restore();
    else this.build(context);
  }

  onRemove(map: MapRenderer): void {
    map.getCanvas().removeEventListener("webglcontextlost", this.lose);
    clearTimeout(this.rebuild);
    const { gl } = this;
    if (gl && !gl.isContextLost()) {
      this.drawing?.dispose();
      this.view.dispose(gl);
      this.around.dispose(gl);
      this.gpu?.renderer.dispose();
    }
    this.forgetGl();
    this.isLost = false;
    this.map = null;
    this.gl = null;
  }

  /** Makes new pictures ready, before the map draws. */
  prerender(): void {
    const { gl, map } = this;
    if (this.isLost) this.restore();
    if (!gl || !map || !this.drawing) return;
    const startedAt = performance.now();
    const image = this.engine === "gpu" ? this.paint(gl, map) : this.view.upload(gl);
    this.surround = this.restyled(this.around.upload(gl)) ?? this.surround;
    if (image) {
      this.shown = this.restyled(image);
      this.notDrawn = false;
      this.drawMs = performance.now() - startedAt;
      this.shownImages.tell();
    }
    this.letGoUnheld();
    if (this.proof && this.shownWhole() && !map.isMoving()) this.prove(map);
  }

  render(): void {
    const { gl, map, drawing, pictures } = this;
    if (gl && map && drawing && pictures && !gl.isContextLost())
      drawing.draw(pictures, mapCamera(map), drawnStrip(map));
  }

  /** What it draws, wherever the camera is. */
  pictureState(): readonly unknown[] {
    const { shown, surround, style, notDrawn } = this;
    return [shown, surround, style, notDrawn];
  }

  /** Null while a style is awaited. */
  private get pictures(): ShownPictures | null {
    const { shown, surround, style, notDrawn } = this;
    return style && { shown, surround, style, notDrawn };
  }

  // The page's own painting ------------------------------------------------------------------------------------------

  private build(gl: WebGL2RenderingContext): void {
    this.drawing = new ChartDrawing(gl);
    const own = openOwnPainting(gl, this.wanted);
    this.gpu = own?.gpu ?? null;
    this.proof = own?.proof ?? null;
  }

  /** The view's new picture, if it needs one. */
  private paint(gl: WebGL2RenderingContext, map: MapRenderer): ChartImage | null {
    const { gpu, style } = this;
    if (!gpu || !style) return null;
    const cam = mapCamera(map);
    const isMoving = map.isMoving();
    try {
      const image = gpu.paintView(cam, style, this.shown, isMoving);
      // Those that the workers painted before.
      if (image) this.view.dispose(gl);
      const surround = gpu.paintSurround(style, this.surround);
      if (surround) {
        this.surround = surround;
        this.around.dispose(gl);
      }
      if (!isMoving && gpu.holdsAhead(cam, style, this.dataVersion, 0) === false) this.need(cam);
      return image;
    } catch (error) {
      console.error("depth chart: the graphics processor could not paint it, the workers do:", error);
      this.endGpu();
      return null;
    }
  }

  private need(cam: ChartCamera): void {
    if (this.needed && sameCamera(this.needed, cam)) return;
    this.needed = cam;
    this.needs.tell(cam);
  }

  private prove(map: MapRenderer): void {
    const { gpu, proof } = this;
    const verdict = (gpu && proof?.step(gpu.renderer)) ?? null;
    if (verdict === "failed") {
      this.endGpu();
    } else if (verdict === "passed") {
      this.proof = null;
      this.engines.tell("gpu");
    } else {
      map.triggerRepaint();
    }
  }

  private endGpu(): void {
    const wasInForce = this.engine === "gpu";
    this.gpu?.renderer.dispose();
    this.gpu = null;
    this.proof = null;
    if (!wasInForce) return;
    this.shown = null;
    this.surround = null;
    this.engines.tell("cpu");
  }

  // A lost context ---------------------------------------------------------------------------------------------------

  private readonly lose = (): void => {
    this.isLost = true;
    this.forgetGl();
  };

  private forgetGl(): void {
    this.drawing = null;
    this.gpu = null;
    this.proof = null;
    this.needed = null;
    this.view.forget();
    this.around.forget();
    this.shown = null;
    this.surround = null;
    this.letGoUnheld();
  }

  private restore(): void {
    const { gl, map } = this;
    if (!gl || !map || gl.isContextLost() || this.rebuild !== undefined) return;
    try {
      this.build(gl);
    } catch (error) {
      console.error(
        "depth chart: could not rebuild after the WebGL context was restored (tried again at the next frame):",
        error,
      );
      this.rebuild = setTimeout(() => {
        this.rebuild = undefined;
        map.triggerRepaint();
      }, REBUILD_MS);
      return;
    }
    this.isLost = false;
    this.engines.tell(this.engine);
    map.triggerRepaint();
  }

  // What the controller gives ----------------------------------------------------------------------------------------

  setStyle(style: ChartStyle): void {
    if (sameStyle(style, this.style)) return;
    this.style = style;
    this.shown = this.restyled(this.shown);
    this.surround = this.restyled(this.surround);
    this.map?.triggerRepaint();
    this.styles.tell(style);
  }

  awaitStyle(): void {
    this.style = null;
    this.map?.triggerRepaint();
  }

  /** A picture that the present style would paint alike counts as painted by it. */
  private restyled(image: ChartImage | null): ChartImage | null {
    const { style } = this;
    const isAlike =
      image && style && image.style !== style && lookKey(image.cam, image.style) === lookKey(image.cam, style);
    return isAlike ? { ...image, style } : image;
  }

  get chartStyle(): ChartStyle | null {
    return this.style;
  }

  /** The release that pictures must be made of. The shown one stays until another comes. */
  setDataVersion(version: string): void {
    if (version === this.dataVersion) return;
    this.dataVersion = version;
    if (this.view.pending?.version !== version) this.view.drop();
    if ((this.around.pending ?? this.surround)?.version !== version) {
      this.around.drop();
      this.surround = null;
    }
    this.gpu?.dropOther(version);
    this.map?.triggerRepaint();
  }

  /** A picture may come before word of the first release does. */
  private isOther(version: string): boolean {
    return this.dataVersion !== null && version !== this.dataVersion;
  }

  /** The view's last request failed: what no picture covers is hatched. */
  setNotDrawn(): void {
    this.notDrawn = true;
    this.map?.triggerRepaint();
  }

  /** Answers false when the picture builds on one that is not there: it must be asked for whole. */
  showImage(answer: PictureAnswer): boolean {
    this.receive([...pictureArrays(answer), ...(answer.want === "image" ? depthArrays(answer) : [])]);
    if (this.isLost || this.isOther(answer.version)) return true;
    const isView = answer.want === "image";
    if (isView && this.isBetterShown(answer)) return true;
    if (!(isView ? this.view : this.around).take(answer)) return false;
    this.map?.triggerRepaint();
    return true;
  }

  /** A whole picture of the screen is not replaced by one that lacks parts of it. */
  private isBetterShown(answer: {
    readonly version: string;
    readonly style: ChartStyle | null;
    readonly loadingOnScreen: boolean;
  }): boolean {
    const { shown, map } = this;
    if (!shown || !map || !answer.loadingOnScreen) return false;
    const isOfOneKind = shown.version === answer.version && sameStyle(shown.style, answer.style);
    return isOfOneKind && !shown.isPartial && shown.failed === 0 && imageCovers(shown, mapCamera(map));
  }

  /** Takes depths of the view, to paint them at the next frame. */
  setData(depths: ViewDepths): void {
    this.receive(depthArrays(depths));
    const { version } = depths.data;
    if (this.isOther(version) || this.isBetterShown({ ...depths, version, style: this.style })) return;
    this.gpu?.take(depths);
    this.needed = null;
    this.map?.triggerRepaint();
  }

  setSurroundData(answer: SurroundDataAnswer): void {
    this.receive(answer.mosaics);
    if (this.isOther(answer.version)) return;
    this.gpu?.takeSurround(answer);
    this.map?.triggerRepaint();
  }

  /** The depths of the view that are here. */
  get heldData(): PlannedFrame | null {
    return this.gpu?.depths?.data ?? null;
  }

  /** Whether a view and so many pixels beyond it can be painted from them. Null: there are none. */
  holdsAhead(cam: ChartCamera, margin: number): boolean | null {
    const { gpu, style, dataVersion } = this;
    return gpu && style && gpu.holdsAhead(cam, style, dataVersion, margin);
  }

  /** Whether nothing of the view is loading or failed in them. */
  holdsWhole(cam: ChartCamera): boolean {
    const { gpu, style } = this;
    return gpu !== null && style !== null && gpu.isWholeAt(cam, style);
  }

  /** The largest side of a mosaic that can be painted from. */
  get maxMosaic(): number {
    return this.gpu?.renderer.maxTex ?? 0;
  }

  /** Whether the surroundings that are here, or on their way to the map, serve a view. */
  surroundHolds(view: ChartCamera, style: ChartStyle, version: string | null): boolean {
    const held = this.engine === "gpu" ? this.gpu?.surroundings : (this.around.pending ?? this.surround);
    return held != null && held.version === version && sameStyle(held.style, style) && surroundServes(held.cam, view);
  }

  /** A page that is not drawn, for a whole night perhaps, keeps only the newest. */
  private receive(arrays: Iterable<ArrayBufferView>): void {
    this.letGoUnheld();
    this.received.take(arrays);
  }

  private letGoUnheld(): void {
    const waiting = this.view.pending;
    const arrays = depthArrays(this.shown, waiting?.want === "image" ? waiting : null);
    const pixels = [...this.view.waitingArrays, ...this.around.waitingArrays];
    this.received.letGoUnheld([...arrays, ...pixels, ...(this.gpu?.heldArrays() ?? [])]);
  }

  /** Gives back what can be painted anew. The view stays. */
  letGo(): void {
    if (!this.gpu) return;
    if (this.surround?.isOwnPaint) this.surround = null;
    this.gpu.letGo();
    this.map?.triggerRepaint();
  }

  memStats(): Readonly<Record<string, number>> {
    const { textures = 0, dataBytes = 0, targetBytes = 0, rawBytes = 0 } = this.gpu?.renderer.memory ?? {};
    return {
      pendingDataBytes: this.gpu?.waitingBytes ?? 0,
      gpuTextures: textures,
      gpuDataBytes: dataBytes,
      gpuTargetBytes: targetBytes,
      gpuRawBytes: rawBytes,
      pendingImageBytes: this.view.waitingBytes + this.around.waitingBytes,
      cpuTexBytes: this.view.textureBytes + this.around.textureBytes,
    };
  }

  // What the page reads ----------------------------------------------------------------------------------------------

  /** Of the picture as the map shows it now; to be used at once. */
  fieldNow(): FieldReader | null {
    const { shown, map } = this;
    return shown && map && fieldReader(shown, mapCamera(map));
  }

  depthAt(x: number, y: number): FieldDepth | null {
    const { shown } = this;
    const field = this.fieldNow();
    if (!shown || !field?.toImage(x, y)) return null;
    const source = field.sourceAt(x, y);
    return {
      cm: field.at(x, y),
      style: shown.style,
      pending: shown.pending,
      ...(field.isFailed(x, y) && { failed: true }),
      ...(source && { source }),
    };
  }

  /** Gives the land masks to another layer's program, from a texture unit on. */
  bindLand(gl: WebGL2RenderingContext, at: UniformLookup, firstUnit: number): void {
    const { map, drawing, shown, surround } = this;
    if (!map) return;
    const screen = mapCamera(map);
    const isExact = shown !== null && sameCamera(shown.cam, screen);
    bindLand(gl, at, firstUnit, [shown, isExact ? null : surround], drawing?.painter.noLand ?? null, screen);
  }

  /** What each part of the screen shows, for whoever measures the page. */
  report(): ScreenReport {
    const { map, shown, surround, style, dataVersion } = this;
    if (!map || !style || this.isLost) return { regions: [], isFinal: false };
    const isOfNow = (image: ChartImage) => image.version === dataVersion && sameStyle(image.style, style);
    return reportFeel(shown, surround, mapCamera(map), isOfNow);
  }

  shownCamera(): ShownCamera | null {
    return this.shown;
  }

  shownPending(): number {
    return this.shown?.pending ?? 0;
  }

  /** Whether the pictures that are here leave nothing of the screen to the ground. */
  coversScreen(): boolean {
    const { shown, surround, map } = this;
    if (!map) return false;
    const screen = mapCamera(map);
    return [shown, surround].some((image) => image !== null && imageCovers(image, screen));
  }

  /** The whole screen shows the chart, and nothing of it is still to come. */
  shownWhole(): boolean {
    const { shown, map } = this;
    return shown !== null && map !== null && shown.pending === 0 && imageCovers(shown, mapCamera(map));
  }
}
