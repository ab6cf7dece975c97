// The record that every painter of the chart is given.
import type { FrameGeometry } from "../frame/frameGeometry.ts";
import type { PlannedFrame } from "../frame/framePlan.ts";
import type { Mosaic, RectTable } from "../frame/plannedFrame.ts";
import type { PaintRecord } from "../style/paintRecord.ts";

/** The plan that a frame's mosaics were built from. */
export interface ChartFrameData extends PlannedFrame {
  /** Areas drawn from coarser or finer tiles than their own. */
  readonly standIns?: RectTable;
}

export interface ChartFrame {
  readonly geo: FrameGeometry;
  readonly data: ChartFrameData;
  readonly paint: PaintRecord;
}

/** The mosaics that contour lines are drawn from: a list of twice the plan's length carries them as its second half. */
export function lineMosaics(
  { mosaics }: Pick<ChartFrameData, "mosaics">,
  texels: readonly Mosaic[],
): readonly Mosaic[] {
  return texels.length > mosaics.length ? texels.slice(mosaics.length) : texels;
}
