// The line through thinned pieces of recorded positions, between two times.
import { BREAK_MS, besideLon, type TrailPiece } from "../../src/track/thinTrail.ts";
import type { TrailDrawing } from "../../storage/tracks/trailClient.ts";

/** Joins thinned pieces, in the order of their times, into one line between two times. */
export function drawTrail(pieces: readonly TrailPiece[], from: number, to: number, isCut = false): TrailDrawing {
  // Beside the points of the pieces, one where the line enters the time and one where it leaves.
  const xyt = new Float64Array(pieces.reduce((sum, piece) => sum + piece.xyt.length, 6));
  const breaks: number[] = [];
  let end = 0;
  const put = (lon: number, lat: number, t: number, isStart: boolean) => {
    if (isStart || end === 0) breaks.push(end / 3);
    xyt.set([lon, lat, t], end);
    end += 3;
  };
  let [lastLon, lastLat, lastT] = [0, 0, Number.NEGATIVE_INFINITY];
  for (const piece of pieces) {
    let nextBreak = 0;
    for (let i = 0; i < piece.xyt.length; i += 3) {
      const [given, lat, t] = [piece.xyt[i] as number, piece.xyt[i + 1] as number, piece.xyt[i + 2] as number];
      const lon = lastT === Number.NEGATIVE_INFINITY ? given : besideLon(given, lastLon);
      const isMarked = piece.breaks[nextBreak] === i / 3;
      if (isMarked) nextBreak += 1;
      // A stretch may go on from one piece into the next.
      const isStart = isMarked && (i > 0 || t - lastT > BREAK_MS);
      for (const edge of [from, to]) {
        if (isStart || !(lastT < edge && t > edge)) continue;
        const share = (edge - lastT) / (t - lastT);
        put(lastLon + share * (lon - lastLon), lastLat + share * (lat - lastLat), edge, false);
      }
      if (t >= from && t <= to) put(lon, lat, t, isStart);
      [lastLon, lastLat, lastT] = [lon, lat, t];
    }
  }
  return { xyt: xyt.slice(0, end), breaks: Uint32Array.from(breaks), isCut };
}
