// Paints chart frames on the graphics processor from the depth mosaics that the chart worker sends, pixel for pixel as the
// workers' painters would. Everything is called within the map's frames, before it draws; bindings, viewport and
// framebuffer are left as they fall.
import { subFrame } from "../../../src/chart/field/cameraGeometry.ts";
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import type { Mosaic } from "../../../src/chart/frame/plannedFrame.ts";
import { uncoveredStrips } from "../../../src/chart/shift/frameShift.ts";
import type { DataShift } from "../../../src/chart/shift/shiftRecord.ts";
import { deviceMemoryGiB } from "../../run/deviceMemory.ts";
import { ChartDataSet } from "./chartDataSet.ts";
import { ChartPasses, type GpuPicture } from "./chartPasses.ts";
import { copyMoved, intTexture, readTexels } from "./intTexture.ts";

type DataSetName = "view" | "surround";

interface GpuMemory {
  readonly textures: number;
  readonly dataBytes: number;
  readonly targetBytes: number;
  readonly rawBytes: number;
}

/** So many rows are painted at a time, so that a large screen needs no large fields. */
const BAND_ROWS = 256;

/** Whether the device has room to keep the largest target between two uploads. */
export const keepsRawHere = (): boolean => (deviceMemoryGiB() ?? 0) >= 8;

/** The next picture of the same kind may reuse the textures of the one before. */
export class GpuChartRenderer {
  readonly passes: ChartPasses;
  private readonly gl: WebGL2RenderingContext;
  private readonly sets: Readonly<Record<DataSetName, ChartDataSet>>;
  private out: GpuPicture | null = null;
  private around: GpuPicture | null = null;
  /** The view's picture before the last move: the next one is made in its memory. */
  private spare: GpuPicture | null = null;
  private readonly moving: WebGLFramebuffer;

  /** Null where the device cannot draw whole numbers. */
  static create(gl: WebGL2RenderingContext, keepsRaw = keepsRawHere()): GpuChartRenderer | null {
    const renderer = new GpuChartRenderer(gl, keepsRaw);
    if (renderer.passes.canDraw()) return renderer;
    renderer.dispose();
    return null;
  }

  private constructor(gl: WebGL2RenderingContext, keepsRaw: boolean) {
    this.gl = gl;
    this.passes = new ChartPasses(gl, keepsRaw);
    this.sets = { view: new ChartDataSet(this.passes), surround: new ChartDataSet(this.passes) };
    this.moving = gl.createFramebuffer();
  }

  /** The largest side that a mosaic may have. */
  get maxTex(): number {
    return this.passes.maxTex;
  }

  /** `mosaics` as a data answer brings them. Throws on one that is too large. */
  setData(
    data: PlannedFrame,
    mosaics: readonly Mosaic[],
    set: DataSetName = "view",
    shift: DataShift | null = null,
  ): void {
    this.passes.begin();
    this.sets[set].set(data, mosaics, shift);
    this.passes.end();
  }

  /** Both sets when none is named. */
  clearData(set?: DataSetName): void {
    for (const name of set ? [set] : (["view", "surround"] as const)) this.sets[name].clear();
  }

  /** The plan that the surround's set holds. */
  get surroundData(): PlannedFrame | null {
    return this.sets.surround.data;
  }

  /** A whole frame of the view. Its `data` must be the very record that a set holds. */
  render(frame: ChartFrame): GpuPicture {
    this.out = this.pictureFor(frame, this.out);
    this.paint(frame, this.out);
    return this.out;
  }

  renderSurround(frame: ChartFrame): GpuPicture {
    this.around = this.pictureFor(frame, this.around);
    this.paint(frame, this.around);
    return this.around;
  }

  /** The frame made of the view's last picture: its pixel (x, y) was (x + dx, y + dy). */
  renderShifted(frame: ChartFrame, dx: number, dy: number): GpuPicture {
    const { gl, out: old } = this;
    if (!old || (frame.paint.eng && !old.land)) throw new Error("a shifted chart frame on no image");
    const next = this.pictureFor(frame, this.spare);
    copyMoved(gl, this.moving, old.tex, next.tex, dx, dy);
    if (old.land && next.land) copyMoved(gl, this.moving, old.land, next.land, dx, dy);
    for (const { x0, x1, y0, y1 } of uncoveredStrips(frame.geo, dx, dy, old.tex)) {
      const part = subFrame(frame, x0, x1, y0, y1);
      this.paint(part.frame, next, part.x, part.y);
    }
    this.spare = old;
    this.out = next;
    return next;
  }

  private pictureFor({ geo: { width, height }, paint }: ChartFrame, old: GpuPicture | null): GpuPicture {
    const { gl } = this;
    if (!paint.eng && old?.land) gl.deleteTexture(old.land.texture);
    return {
      tex: intTexture(gl, old?.tex ?? null, width, height, "RGBA8UI"),
      land: paint.eng ? intTexture(gl, old?.land ?? null, width, height, "R8UI") : null,
    };
  }

  /** Band by band, into the picture from a pixel of it on. */
  private paint(frame: ChartFrame, into: GpuPicture, x = 0, y = 0): void {
    const set = Object.values(this.sets).find(({ data }) => data === frame.data);
    if (!set) throw new Error("chart frame on data not set on the GPU");
    const { width, height } = frame.geo;
    this.passes.begin();
    set.levelAt(frame.paint.shift);
    const areas = set.areasFor(frame);
    for (let row = 0; row < height; row += BAND_ROWS) {
      const band = subFrame(frame, 0, width, row, Math.min(height, row + BAND_ROWS));
      this.passes.paint(band.frame, set, { ...areas, uAreasRow: band.y }, into, x, y + band.y);
    }
    this.passes.end();
  }

  /** The view's picture, four bytes a pixel, its top row first. Waits for the graphics processor. */
  read(): Uint8ClampedArray<ArrayBuffer> {
    if (!this.out) throw new Error("no chart image rendered");
    const { tex } = this.out;
    this.passes.attach(tex);
    const pixels = readTexels(this.gl, tex, new Uint8ClampedArray(tex.width * tex.height * 4));
    this.passes.end();
    return pixels;
  }

  get memory(): GpuMemory {
    const { targets, ownTextures } = this.passes;
    const sets = Object.values(this.sets);
    const pictures = [this.out, this.around, this.spare].flatMap((picture) => (picture ? [picture] : []));
    const masks = pictures.flatMap(({ land }) => (land ? [land] : []));
    const sizeOf = ({ width, height }: { width: number; height: number }) => width * height;
    const sum = (counts: readonly number[]) => counts.reduce((total, count) => total + count, 0);
    return {
      textures: ownTextures + sum(sets.map((set) => set.textures)) + targets.textures + pictures.length + masks.length,
      dataBytes: sum(sets.map((set) => set.bytes)),
      targetBytes:
        sum(sets.map((set) => set.areaBytes)) +
        targets.allBytes +
        sum(pictures.map(({ tex }) => 4 * sizeOf(tex))) +
        sum(masks.map(sizeOf)),
      rawBytes: targets.bytes("raw"),
    };
  }

  private drop(picture: GpuPicture | null): void {
    for (const held of [picture?.tex, picture?.land]) if (held) this.gl.deleteTexture(held.texture);
  }

  /** Gives back all that can be made anew; the view stays. */
  letGo(): void {
    this.clearData("surround");
    for (const picture of [this.around, this.spare]) this.drop(picture);
    this.around = null;
    this.spare = null;
    this.passes.targets.letGo();
  }

  dispose(): void {
    this.clearData();
    this.letGo();
    this.drop(this.out);
    this.out = null;
    this.gl.deleteFramebuffer(this.moving);
    this.passes.dispose();
  }
}
