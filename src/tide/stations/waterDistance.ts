// How far a tide station is by water: the straight distance, and more where land lies between.
import { MinHeap } from "../../data/minHeap.ts";
import { DEG } from "../../geo.ts";
import { keepRecent } from "../../keepRecent.ts";
import { clamp } from "../../numbers.ts";
import { cell } from "./landMask.ts";

const CELL_DEG = 0.01;
/** The length of a cell from south to north. */
const CELL_KM = 1.11;
const RADIUS_KM = 60;
/** Cells from the station to the edge of its field, and along the field's side. */
const R = Math.ceil(RADIUS_KM / CELL_KM);
const N = 2 * R + 1;
/** A way around land that is no longer than this costs nothing. */
const GRACE_KM = 7;
/** Land is dear, not closed: a station up a river that the mask does not know is still reached. */
const LAND_COST = 12;

/** Fields by their station, the least recently used first. */
const fields = new Map<string, Float32Array>();
let fieldsKept = 128;

const keyOf = (lon: number, lat: number): string => `${lon},${lat}`;
const scaleAt = (lat: number): number => Math.max(0.2, Math.cos(lat * DEG));

/** How many fields stay in memory, for every user in this process. */
export function keepFields(count: number): void {
  fieldsKept = count;
}

/** Whether the station's field is in memory, so that `waterKm` costs next to nothing. */
export const fieldHeld = (lon: number, lat: number): boolean => fields.has(keyOf(lon, lat));

/**
 * The effective distance from a station to the place that lies so many degrees east and north of it, `km` away in a
 * straight line.
 */
export function waterKm(lon: number, lat: number, dLon: number, dLat: number, km: number): number {
  const cosLat = scaleAt(lat);
  const field = excessField(lon, lat, cosLat);
  const x = clamp((dLon * cosLat) / CELL_DEG, -R, R) + R;
  const y = clamp(dLat / CELL_DEG, -R, R) + R;
  const i = Math.min(N - 2, Math.floor(x));
  const j = Math.min(N - 2, Math.floor(y));
  const at = j * N + i;
  const south = mix(field[at], field[at + 1], x - i);
  const north = mix(field[at + N], field[at + N + 1], x - i);
  return km + mix(south, north, y - j) * Math.min(1, km / CELL_KM);
}

const mix = (a = 0, b = 0, part: number): number => (1 - part) * a + part * b;

/**
 * How many kilometres longer than the straight way the way by water is, to each point of a grid about the station: rows
 * from the south, each from the west.
 */
export function excessField(lon: number, lat: number, cosLat = scaleAt(lat)): Float32Array {
  const key = keyOf(lon, lat);
  const field = fields.get(key) ?? excessOf(waysFrom(lon, lat, cosLat));
  keepRecent(fields, key, field, fieldsKept);
  return field;
}

/** The grid of the search has one point more on each side, too dear to enter: no step needs to look for the edge. */
const SIDE = N + 2;
const CENTRE = (R + 1) * SIDE + R + 1;
const STEPS = [-SIDE - 1, -SIDE, -SIDE + 1, -1, 1, SIDE - 1, SIDE, SIDE + 1];
/** Half the length of each step: it is paid at the cost of both its ends. */
const HALVES = STEPS.map((step) => (CELL_KM * (Math.abs(step) === 1 || Math.abs(step) === SIDE ? 1 : Math.SQRT2)) / 2);

function costsAbout(lon: number, lat: number, cosLat: number): Float64Array {
  const costs = new Float64Array(SIDE * SIDE).fill(Number.POSITIVE_INFINITY);
  for (let j = -R; j <= R; j += 1) {
    const cj = Math.floor((lat + j * CELL_DEG) * 100);
    for (let i = -R; i <= R; i += 1) {
      const ci = Math.floor((lon + (i * CELL_DEG) / cosLat) * 100);
      costs[CENTRE + j * SIDE + i] = 1 + (LAND_COST - 1) * cell(ci, cj);
    }
  }
  return costs;
}

/** The cheapest way from the station to every point. */
function waysFrom(lon: number, lat: number, cosLat: number): Float64Array {
  const costs = costsAbout(lon, lat, cosLat);
  const ways = new Float64Array(SIDE * SIDE).fill(Number.POSITIVE_INFINITY);
  const heap = new MinHeap();
  ways[CENTRE] = 0;
  heap.push(0, CENTRE);
  while (heap.length > 0) {
    const [way, at] = heap.pop();
    if (way > (ways[at] as number)) continue;
    const cost = costs[at] as number;
    for (let k = 0; k < 8; k += 1) {
      const next = at + (STEPS[k] as number);
      const offer = way + (HALVES[k] as number) * (cost + (costs[next] as number));
      if (offer < (ways[next] as number)) {
        ways[next] = offer;
        heap.push(offer, next);
      }
    }
  }
  return ways;
}

function excessOf(ways: Float64Array): Float32Array {
  const field = new Float32Array(N * N);
  for (let j = -R; j <= R; j += 1) {
    for (let i = -R; i <= R; i += 1) {
      const a = Math.abs(i);
      const b = Math.abs(j);
      const straight = CELL_KM * (a + b + (Math.SQRT2 - 2) * Math.min(a, b));
      field[(j + R) * N + i + R] = Math.max(0, (ways[CENTRE + j * SIDE + i] as number) - GRACE_KM - straight);
    }
  }
  return field;
}
