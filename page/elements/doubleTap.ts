// Two taps so near in time and place that they are one gesture.

export const PAIR_MS = 300;
const NEAR_PX = 30;

export interface Tap {
  readonly x: number;
  readonly y: number;
  readonly releasedMs: number;
}

type Press = Pick<MouseEvent, "clientX" | "clientY" | "timeStamp">;

/** As far as a finger may miss the spot where it was. */
export const isNear = ({ x, y }: Pick<Tap, "x" | "y">, { clientX, clientY }: Omit<Press, "timeStamp">): boolean =>
  Math.hypot(clientX - x, clientY - y) < NEAR_PX;

export const isDoubleTap = (first: Tap | null, second: Press): boolean =>
  first !== null && second.timeStamp - first.releasedMs < PAIR_MS && isNear(first, second);
