// To and fro along a way at a steady pace, for everything made up that moves.
import { bearing, distanceM, type LatLon, localDestination } from "../../src/geo.ts";

export type SampleWay = readonly (readonly [lon: number, lat: number])[];

/** `cog`: degrees true; null for who lies still. */
export interface OnWay extends LatLon {
  readonly cog: number | null;
}

const pointOf = ([lon, lat]: readonly [number, number]): LatLon => ({ lon, lat });

/** From each point to the next, and from the last to the first. Who has one alone lies there. */
export function placeOnWay(way: SampleWay, speedMps: number, seconds: number): OnWay {
  const legs = way.map((from, i) => {
    const [a, b] = [pointOf(from), pointOf(way[(i + 1) % way.length] ?? from)];
    return { a, b, lengthM: distanceM(a, b) };
  });
  const roundM = legs.reduce((sum, { lengthM }) => sum + lengthM, 0);
  let leftM = roundM === 0 ? 0 : (seconds * speedMps) % roundM;
  for (const { a, b, lengthM } of legs) {
    if (lengthM > 0 && leftM <= lengthM) {
      const cog = bearing(a.lat, a.lon, b.lat, b.lon);
      return { ...localDestination(a.lat, a.lon, leftM, cog), cog };
    }
    leftM -= lengthM;
  }
  return { ...pointOf(way[0] ?? [0, 0]), cog: null };
}
