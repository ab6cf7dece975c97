// The chance that the own boat comes into a vessel's alert room, found by letting both go a little otherwise than expected.
import { type ConvexRegion, enterFrac, insideRegion } from "./convexRegion.ts";
import type { DangerRegions } from "./dangerRegion.ts";
import { chol, SAMPLE_SIZE, Z } from "./normalSamples.ts";
import { FRAME, framesOf, passesBy, type RelativeStart, type Turn } from "./relativeTrack.ts";

export interface Spread {
  /** Of the own boat, on each axis. */
  readonly posSigmaM: number;
  readonly velSigmaMps: number;
  /** The vessel's covariance. */
  readonly P: Float64Array;
}

/**
 * `frames`: the steps over the horizon. Each way into the room counts by the chance that the vessel holds her course until
 * then, where she alters it `lambda` times a second.
 */
export function chanceOfEntry(
  start: RelativeStart,
  turn: Turn,
  { posSigmaM, velSigmaMps, P }: Spread,
  { hulls, room }: Pick<DangerRegions, "hulls" | "room">,
  frames: Float64Array,
  lambda: number,
): number {
  const L = chol(P);
  const [l00, l10, l11] = [L[0] as number, L[4] as number, L[5] as number];
  const [l20, l21, l22] = [L[8] as number, L[9] as number, L[10] as number];
  const [l30, l31, l32, l33] = [L[12] as number, L[13] as number, L[14] as number, L[15] as number];
  const { pe, pn, ownE, ownN, vesselE, vesselN } = start;
  const sin = frames[3] as number;
  const cos = frames[4] as number;
  const horizonS = frames[frames.length - FRAME] as number;
  const soon = framesOf(turn, Math.min(1, horizonS), 1).subarray(FRAME);
  const [soonT, soonAhead, soonAside] = [soon[0] as number, soon[1] as number, soon[2] as number];
  const [soonSin, soonCos] = [soon[3] as number, soon[4] as number];
  const { cx, cy, radius } = room;
  let valid = 0;
  let entries = 0;
  for (let row = 0; row < Z.length; row += SAMPLE_SIZE) {
    const z4 = Z[row + 4] as number;
    const z5 = Z[row + 5] as number;
    const z6 = Z[row + 6] as number;
    const z7 = Z[row + 7] as number;
    const e = pe + posSigmaM * (Z[row] as number) - l00 * z4;
    const n = pn + posSigmaM * (Z[row + 1] as number) - l10 * z4 - l11 * z5;
    const ax = e * sin + n * cos;
    const ay = e * cos - n * sin;
    if (isWithin(hulls, ax, ay) && insideRegion(hulls, ax, ay)) continue;
    valid++;
    const oe = ownE + velSigmaMps * (Z[row + 2] as number);
    const on = ownN + velSigmaMps * (Z[row + 3] as number);
    const ve = vesselE + l20 * z4 + l21 * z5 + l22 * z6;
    const vn = vesselN + l30 * z4 + l31 * z5 + l32 * z6 + l33 * z7;
    let fromX = ax;
    let fromY = ay;
    for (let at = FRAME; at < frames.length; at += FRAME) {
      const t = frames[at] as number;
      const ahead = frames[at + 1] as number;
      const aside = frames[at + 2] as number;
      const s = frames[at + 3] as number;
      const c = frames[at + 4] as number;
      const te = e + oe * t - ve * ahead - vn * aside;
      const tn = n + on * t - vn * ahead + ve * aside;
      const x = te * s + tn * c;
      const y = te * c - tn * s;
      const fraction = passesBy(fromX - cx, fromY - cy, x - cx, y - cy, radius)
        ? -1
        : enterFrac(room, fromX, fromY, x, y);
      if (fraction === 0 && at === FRAME) {
        // Within the room already, only those count that go on towards its middle.
        const se = e + oe * soonT - ve * soonAhead - vn * soonAside;
        const sn = n + on * soonT - vn * soonAhead + ve * soonAside;
        const dx = se * soonSin + sn * soonCos - ax;
        const dy = se * soonCos - sn * soonSin - ay;
        if (dx * (ax - cx) + dy * (ay - cy) < 0) entries++;
        break;
      }
      if (fraction >= 0) {
        const before = frames[at - FRAME] as number;
        entries += Math.exp(-lambda * (before + fraction * (t - before)));
        break;
      }
      fromX = x;
      fromY = y;
    }
  }
  return valid === 0 ? 0 : entries / valid;
}

/** Of the circle about the region: what is outside it needs no look at the edges. */
function isWithin({ cx, cy, radius }: ConvexRegion, x: number, y: number): boolean {
  return (x - cx) ** 2 + (y - cy) ** 2 <= radius * radius;
}
