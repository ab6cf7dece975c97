// What a list tells of a track: how long its way was, and a sketch of it.
import { distanceM } from "../geo.ts";
import { type TrailPiece, thinTrail } from "./thinTrail.ts";
import type { SketchPoint } from "./tripRecord.ts";

const SKETCH_POINTS = 200;
const FIRST_TOLERANCE_M = 20;

interface Place {
  readonly t: number;
  readonly lat: number;
  readonly lon: number;
}

/** The stretches of a line whose points are longitude, latitude and time by turns. */
export function stretchesOf(xyt: ArrayLike<number>, breaks: ArrayLike<number>): readonly (readonly Place[])[] {
  const stretches: Place[][] = [];
  let next = 0;
  for (let i = 0; i < xyt.length; i += 3) {
    if (stretches.length === 0 || breaks[next] === i / 3) stretches.push([]);
    if (breaks[next] === i / 3) next += 1;
    stretches.at(-1)?.push({ lon: xyt[i] ?? 0, lat: xyt[i + 1] ?? 0, t: xyt[i + 2] ?? 0 });
  }
  return stretches;
}

export function metresAlong(stretches: readonly (readonly Place[])[]): number {
  let metres = 0;
  for (const places of stretches) {
    for (let i = 1; i < places.length; i += 1) metres += distanceM(places[i - 1] as Place, places[i] as Place);
  }
  return Math.round(metres);
}

/** As coarse as it must be to have few points. */
export function sketchOf(stretches: readonly (readonly Place[])[]): readonly SketchPoint[] {
  for (let toleranceM = FIRST_TOLERANCE_M; ; toleranceM *= 2) {
    // Points that were thinned already lie far apart in time, and belong together.
    const timeless = (places: readonly Place[]) => places.map(({ lat, lon }) => ({ lat, lon, t: 0 }));
    const pieces = stretches.map((places): TrailPiece => thinTrail(timeless(places), toleranceM));
    const count = pieces.reduce((sum, { xyt }) => sum + xyt.length / 3, 0);
    if (count > SKETCH_POINTS && toleranceM < 1e6) continue;
    const degree = (value = 0) => Math.round(value * 1e5) / 1e5;
    return pieces.flatMap(({ xyt }, stretch) =>
      Array.from({ length: xyt.length / 3 }, (_, i): SketchPoint => {
        const [lon, lat] = [degree(xyt[3 * i]), degree(xyt[3 * i + 1])];
        return stretch > 0 && i === 0 ? [lon, lat, 1] : [lon, lat];
      }),
    );
  }
}
