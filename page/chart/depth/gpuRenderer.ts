// What the depth chart's layer asks of whoever paints its frames on the graphics processor. Everything is called within
// the map's frames, before it draws; bindings, viewport and framebuffer may be left as they fall.
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import type { Mosaic } from "../../../src/chart/frame/plannedFrame.ts";
import type { DataShift } from "../../../src/chart/shift/shiftRecord.ts";
import type { IntTexture } from "../gpu/intTexture.ts";

/** A picture in straight alpha, its top row first. The next picture of the same kind may reuse its textures. */
export interface GpuPicture {
  readonly tex: IntTexture;
  /** 255 where land is; in the engraved look. */
  readonly land: IntTexture | null;
}

export type DataSetName = "view" | "surround";

export interface GpuMemory {
  readonly textures: number;
  readonly dataBytes: number;
  readonly targetBytes: number;
  readonly rawBytes: number;
}

export interface GpuRenderer {
  /** The largest side that a mosaic may have. */
  readonly maxTex: number;
  readonly memory: GpuMemory;
  /** `mosaics` as a data answer brings them. Throws on one that is too large. */
  setData(data: PlannedFrame, mosaics: readonly Mosaic[], set?: DataSetName, shift?: DataShift | null): void;
  /** Both sets when none is named. */
  clearData(set?: DataSetName): void;
  /** The plan that the surround's set holds. */
  readonly surroundData: PlannedFrame | null;
  /** A whole frame of the view. Its `data` must be the very record that a set holds. */
  render(frame: ChartFrame): GpuPicture;
  /** The frame made of the view's last picture: its pixel (x, y) was (x + dx, y + dy). */
  renderShifted(frame: ChartFrame, dx: number, dy: number): GpuPicture;
  renderSurround(frame: ChartFrame): GpuPicture;
  /** The view's picture, four bytes a pixel, its top row first. Waits for the graphics processor. */
  read(): Uint8ClampedArray<ArrayBuffer>;
  /** Gives back all that can be made anew; the view stays. */
  letGo(): void;
  dispose(): void;
}

/**
 * The proof, owed once for each device and build, that its pictures equal those of the workers. Until it is brought the
 * workers paint.
 */
export interface GpuProof {
  /** What was found before, on this device and build. */
  readonly verdict: "passed" | "failed" | null;
  /** Runs the next cases, for a few milliseconds. Null while some are left; the verdict is remembered. */
  step(renderer: GpuRenderer): "passed" | "failed" | null;
}
