// The words and numbers that tell the card of a tide from that of a current.
import type { TimelineCurve } from "../../model/tide/timelineData.ts";

export interface TimelineFlavor {
  /** `isPreview`: a time is looked ahead to. */
  readonly caption: (isPreview: boolean) => string;
  readonly value: (level: number, curve: TimelineCurve) => string;
  /** What the curve says at a time. */
  readonly reading: (curve: TimelineCurve, t: number) => string;
  /** The same for a screen reader, with the time in words. */
  readonly spoken: (time: string, reading: string) => string;
  /** The value axis holds zero: which side of it the curve lies on means something. */
  readonly zero: boolean;
  /** What lies above and below zero. */
  readonly sideWords?: readonly [above: string, below: string];
}
