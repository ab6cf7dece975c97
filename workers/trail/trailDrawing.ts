// The line through thinned pieces of recorded positions.
import { BREAK_MS, besideLon, type TrailPiece } from "../../src/track/thinTrail.ts";
import type { TrailDrawing } from "../../storage/tracks/trailClient.ts";

/** Joins thinned pieces, in the order of their times, into one line. */
export function drawTrail(pieces: readonly TrailPiece[], isCut = false): TrailDrawing {
  const xyt = new Float64Array(pieces.reduce((sum, piece) => sum + piece.xyt.length, 0));
  const breaks: number[] = [];
  let end = 0;
  let [lastLon, lastT] = [0, Number.NEGATIVE_INFINITY];
  for (const piece of pieces) {
    let nextBreak = 0;
    for (let i = 0; i < piece.xyt.length; i += 3) {
      const [given, lat, t] = [piece.xyt[i] as number, piece.xyt[i + 1] as number, piece.xyt[i + 2] as number];
      const lon = lastT === Number.NEGATIVE_INFINITY ? given : besideLon(given, lastLon);
      const isMarked = piece.breaks[nextBreak] === i / 3;
      if (isMarked) nextBreak += 1;
      // A stretch may go on from one piece into the next.
      if (end === 0 || (isMarked && (i > 0 || t - lastT > BREAK_MS))) breaks.push(end / 3);
      xyt.set([lon, lat, t], end);
      end += 3;
      [lastLon, lastT] = [lon, t];
    }
  }
  return { xyt, breaks: Uint32Array.from(breaks), isCut };
}
