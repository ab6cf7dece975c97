// The record that every painter of the chart is given.
import type { FrameGeometry } from "../frame/frameGeometry.ts";
import type { PlannedFrame } from "../frame/framePlan.ts";
import type { Mosaic } from "../frame/plannedFrame.ts";
import type { PaintRecord } from "../style/paintRecord.ts";

export interface ChartFrame {
  readonly geo: FrameGeometry;
  /** The plan that its mosaics were built from. */
  readonly data: PlannedFrame;
  readonly paint: PaintRecord;
}

/** The mosaics that contour lines are drawn from: a list of twice the plan's length carries them as its second half. */
export function lineMosaics({ mosaics }: Pick<PlannedFrame, "mosaics">, texels: readonly Mosaic[]): readonly Mosaic[] {
  return texels.length > mosaics.length ? texels.slice(mosaics.length) : texels;
}
