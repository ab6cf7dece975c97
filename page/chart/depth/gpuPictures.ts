// Pictures that the page's graphics processor paints, from depths that the chart worker sends.
import type { DataAnswer, SurroundDataAnswer } from "../../../src/chart/chartMessages.ts";
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import { plannedGeometry } from "../../../src/chart/frame/cameraPlan.ts";
import type { DataShift } from "../../../src/chart/shift/shiftRecord.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import { paintRecord } from "../../../src/chart/style/paintRecord.ts";
import { onLattice } from "../gpu/chartLattice.ts";
import type { GpuPicture } from "../gpu/chartPasses.ts";
import type { GpuChartRenderer } from "../gpu/gpuChartRenderer.ts";
import type { ChartImage } from "./chartImages.ts";
import { dataCovers, dataLacks, dataReaches, dataSuits, imageMargin, sameStyle } from "./frameReach.ts";
import { sameCamera } from "./imagePlacement.ts";
import { bytesOf, depthArrays } from "./receivedBuffers.ts";

/** The depths of a view: an answer of the worker, or what was kept of one. */
export interface ViewDepths
  extends Pick<DataAnswer, "data" | "mosaics" | "sourceMosaics" | "pending" | "failed" | "loadingOnScreen"> {
  readonly shift?: DataShift;
}

const isWhole = ({ pending, failed, data }: Pick<ViewDepths, "pending" | "failed" | "data">): boolean =>
  pending === 0 && failed === 0 && !data.loading?.length;

export class GpuPictures {
  readonly renderer: GpuChartRenderer;
  private waiting: ViewDepths | null = null;
  private held: ViewDepths | null = null;
  /** Nothing was painted yet from what is held. */
  private isNew = false;
  private waitingAround: SurroundDataAnswer | null = null;
  private heldAround: SurroundDataAnswer | null = null;

  constructor(renderer: GpuChartRenderer) {
    this.renderer = renderer;
  }

  take(depths: ViewDepths): void {
    this.waiting = depths;
  }

  takeSurround(answer: SurroundDataAnswer): void {
    this.waitingAround = answer;
  }

  /** The depths that the next picture of the view is painted from. */
  get depths(): ViewDepths | null {
    return this.waiting ?? this.held;
  }

  /** The camera and release of the newest depths of the surroundings. */
  get surroundings(): SurroundDataAnswer | null {
    return this.waitingAround ?? this.heldAround;
  }

  /** Whether the view, and so many pixels beyond it, can be painted from what is here. Null: there is nothing. */
  holdsAhead(cam: ChartCamera, style: ChartStyle, version: string | null, ext: number): boolean | null {
    const data = this.depths?.data;
    if (!data) return null;
    // Depths may come before word of the first release does.
    const isOther = version !== null && data.version !== version;
    return !isOther && dataSuits(data, style) && dataCovers(data, cam, style, ext);
  }

  /** Whether nothing of the view is loading or failed in them. */
  isWholeAt(cam: ChartCamera, style: ChartStyle): boolean {
    const data = this.depths?.data;
    return data !== undefined && !dataLacks(data, cam, style);
  }

  dropOther(version: string): void {
    if (this.waiting?.data.version !== version) this.waiting = null;
    if (this.waitingAround?.version !== version) this.waitingAround = null;
    if (this.heldAround?.version !== version) this.heldAround = null;
  }

  /** Gives back all but the view. */
  letGo(): void {
    this.heldAround = null;
    this.renderer.letGo();
  }

  /** The buffers that are needed still. Contour lines are read from the graphics processor's memory alone. */
  heldArrays(): readonly ArrayBufferView[] {
    return depthArrays(this.waiting, this.held, this.waitingAround);
  }

  get waitingBytes(): number {
    return bytesOf(depthArrays(this.waiting, this.waitingAround));
  }

  /**
   * Paints the view anew where the shown picture is of another place, style or data. While the map moves that waits,
   * unless new depths have come. Null: the shown picture stays.
   */
  paintView(cam: ChartCamera, style: ChartStyle, shown: ChartImage | null, isMoving: boolean): ChartImage | null {
    if (this.waiting) this.upload(this.waiting);
    const { held } = this;
    if (!held || (isMoving && !this.isNew) || (!this.isNew && shown && isUpToDate(shown, cam, style))) return null;
    const { data } = held;
    if (!dataSuits(data, style)) return null;
    const ext = [imageMargin(cam), 0].find((margin) => dataCovers(data, cam, style, margin));
    if (ext === undefined) return null;
    const frame: ChartFrame = { data, geo: plannedGeometry(cam, style, data, ext), paint: paintRecord(cam, style) };
    const { picture, geo } = this.paint(frame, held, shown);
    this.isNew = false;
    const { mosaics, sourceMosaics, pending, failed, loadingOnScreen: isPartial } = held;
    const facts = { version: data.version, pending, failed, isPartial, mosaics, sourceMosaics };
    return { ...picture, cam, ext, style, frame: { ...frame, geo }, ...facts };
  }

  private upload(depths: ViewDepths): void {
    const { data, mosaics, shift } = depths;
    this.waiting = null;
    this.renderer.setData(data, mosaics, "view", shift ?? null);
    this.held = { ...depths, mosaics: mosaics.slice(0, data.mosaics.length) };
    this.isNew = true;
  }

  /** Most of a moved view is there already. */
  private paint(frame: ChartFrame, held: ViewDepths, shown: ChartImage | null) {
    const { renderer } = this;
    const canMove = shown?.isOwnPaint && isWhole(held) && isWhole({ ...shown, data: shown.frame.data });
    const move = canMove ? onLattice(shown.frame, frame) : null;
    if (!move || !dataReaches(frame.data, move.geo)) return { picture: own(renderer.render(frame)), geo: frame.geo };
    const { geo, dx, dy } = move;
    return { picture: own(renderer.renderShifted({ ...frame, geo }, dx, dy)), geo };
  }

  /** Null: the picture of the surroundings that is there stays, if there is one. */
  paintSurround(style: ChartStyle, shown: ChartImage | null): ChartImage | null {
    const { renderer, waitingAround } = this;
    if (waitingAround && (waitingAround.pending === 0 || !shown)) {
      this.waitingAround = null;
      renderer.setData(waitingAround.data, waitingAround.mosaics, "surround");
      // Nobody reads depths out of the surroundings.
      this.heldAround = { ...waitingAround, mosaics: [], sourceMosaics: [] };
    }
    const answer = this.heldAround;
    if (!answer || renderer.surroundData !== answer.data || !dataSuits(answer.data, style)) return null;
    const { data, cam, version, pending, failed, loadingOnScreen: isPartial } = answer;
    if (shown?.frame.data === data && sameStyle(shown.style, style)) return null;
    const frame = { data, geo: plannedGeometry(cam, style, data), paint: paintRecord(cam, style) };
    const facts = { version, pending, failed, isPartial, mosaics: [], sourceMosaics: [] };
    return { ...own(renderer.renderSurround(frame)), cam, ext: 0, style, frame, ...facts };
  }
}

const own = ({ tex, land }: GpuPicture) => ({ tex, land, isOwnPaint: true });

const isUpToDate = (shown: ChartImage, cam: ChartCamera, style: ChartStyle): boolean =>
  shown.isOwnPaint && sameCamera(shown.cam, cam) && sameStyle(shown.style, style);
