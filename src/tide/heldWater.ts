// Waters that locks or a dam hold at a level of their own, though the models of the sea's tide answer there.
import { type Bbox, bboxIntersects, haversine, padBbox, wrapLon } from "../geo.ts";
import { type PolygonSet, polysHold, type Ring } from "../rings.ts";

/**
 * The ring lists longitude before latitude, and its last corner does not repeat the first. POLYS
 * takes only the ring, so the name has no say in what heldWaterAt answers.
 */
interface HeldWaterArea {
  readonly name: string;
  readonly ring: Ring;
}

/**
 * An edge needs care where it crosses water at a lock or dam; elsewhere it may run wide over land,
 * which then counts as held too. The Hudson's ring is a plain box: its southern edge at 42.752
 * parts Waterford at 42.787, held, from Albany at 42.65, not held. Moving such an edge changes
 * heldWaterAt and, through it, which models modelReaches accepts. The longitudes are negative in
 * the west, the form in which heldWaterAt looks them up.
 */
export const HELD_WATER: readonly HeldWaterArea[] = [
  {
    name: "Dismal Swamp Canal with Lake Drummond, from lock to lock",
    ring: [
      [-76.5, 36.744],
      [-76.344, 36.744],
      [-76.3428, 36.7455],
      [-76.341, 36.7466],
      [-76.3402102, 36.7460588],
      [-76.3402019, 36.7460554],
      [-76.3401097, 36.7460214],
      [-76.3400808, 36.745969],
      [-76.340075, 36.7459586],
      [-76.3395, 36.7455],
      [-76.336, 36.744],
      [-76.37, 36.6],
      [-76.37, 36.575],
      [-76.335, 36.495],
      [-76.315, 36.45],
      [-76.315, 36.442],
      [-76.3243095, 36.4400424],
      [-76.32441, 36.4400398],
      [-76.3244781, 36.4399918],
      [-76.325113, 36.4402639],
      [-76.3251091, 36.4403085],
      [-76.3250929, 36.4404904],
      [-76.3250929, 36.4408],
      [-76.5, 36.4408],
    ],
  },
  {
    name: "Lake Okeechobee with the Okeechobee Waterway, from lock to lock",
    ring: [
      [-81.6933027, 26.6],
      [-81.6933027, 26.7209769],
      [-81.6932023, 26.7215533],
      [-81.6931615, 26.7217646],
      [-81.6928759, 26.7234272],
      [-81.6928759, 27.3],
      [-80.7, 27.3],
      [-80.3, 27.12482],
      [-80.2856931, 27.1120895],
      [-80.2856807, 27.1120792],
      [-80.2855007, 27.1119295],
      [-80.2854775, 27.1119102],
      [-80.2853194, 27.1117631],
      [-80.2851571, 27.1116122],
      [-80.27, 27.09812],
      [-80.27, 26.6],
    ],
  },
  {
    name: "Chickahominy Lake, above its dam",
    ring: [
      [-76.942, 37.40458],
      [-76.939501, 37.4058746],
      [-76.9376545, 37.4068342],
      [-76.9376096, 37.4068576],
      [-76.9370977, 37.4071236],
      [-76.934, 37.40873],
      [-76.934, 37.47],
      [-77.08, 37.47],
      [-77.08, 37.43],
    ],
  },
  {
    name: "Lake Washington with Lake Union and the ship canal, above the Ballard locks",
    ring: [
      [-122.397, 47.662],
      [-122.385, 47.65],
      [-122.36, 47.64],
      [-122.345, 47.624],
      [-122.325, 47.62],
      [-122.3, 47.6],
      [-122.285, 47.56],
      [-122.265, 47.53],
      [-122.245, 47.505],
      [-122.22, 47.49],
      [-122.17, 47.49],
      [-122.17, 47.77],
      [-122.3, 47.77],
      [-122.31, 47.7],
      [-122.345, 47.665],
      [-122.397, 47.67],
    ],
  },
  {
    name: "The Charles River, above its dam in Boston",
    ring: [
      [-71.0617, 42.3672],
      [-71.0617, 42.3705],
      [-71.075, 42.3735],
      [-71.12, 42.38],
      [-71.19, 42.375],
      [-71.19, 42.35],
      [-71.075, 42.348],
      [-71.065, 42.36],
    ],
  },
  {
    name: "Gatun Lake with Miraflores Lake, between the locks of the Panama Canal",
    ring: [
      [-79.905, 9.27],
      [-79.93, 9.27],
      [-79.94, 9.261],
      [-79.97, 9.24],
      [-80.05, 9.2],
      [-80.12, 9.1],
      [-80.1, 8.9],
      [-79.85, 8.95],
      [-79.7, 9],
      [-79.604, 8.992],
      [-79.593, 8.999],
      [-79.58, 9.02],
      [-79.55, 9.15],
      [-79.5, 9.3],
      [-79.75, 9.29],
      [-79.88, 9.29],
    ],
  },
  {
    name: "The Hudson and the Mohawk, above the dam at Troy",
    ring: [
      [-75.5, 42.752],
      [-73.2, 42.752],
      [-73.2, 44],
      [-75.5, 44],
    ],
  },
  {
    name: "The Columbia, above the Bonneville Dam",
    ring: [
      [-121.94, 45.4],
      [-119, 45.4],
      [-119, 46.4],
      [-121.94, 46.4],
    ],
  },
  {
    name: "Lake Winnipesaukee",
    ring: [
      [-71.65, 43.45],
      [-71.15, 43.45],
      [-71.15, 43.8],
      [-71.65, 43.8],
    ],
  },
];

/**
 * Each area becomes a polygon of a single ring, without holes, so an island in a lake is held like
 * the water about it. The set is built once, when the module loads.
 */
const POLYS: PolygonSet = HELD_WATER.map(({ ring }) => [ring]);

/**
 * In metres. The check of a place and the check of a view share it, so a change here moves both.
 */
const MODEL_REACH_M = 2000;

/**
 * Goes by position alone and answers false outside the rings. The longitude is wrapped first,
 * since a place one turn further, such as 283.55 for -76.45, would otherwise miss its ring.
 */
export function heldWaterAt(lon: number, lat: number): boolean {
  return polysHold(POLYS, wrapLon(lon), lat);
}

/** Whether a tide model made for one place answers for another: near enough, and on the same side of every lock. */
export function modelReaches(made: { readonly lon: number; readonly lat: number }, lon: number, lat: number): boolean {
  // The distance comes first, so the two polygon lookups run only for places close by. Comparing
  // two yes-or-no answers does not tell one held water from another, but the rings lie much
  // farther apart than 2 km, so two places that pass the distance cannot be in different ones.
  return (
    haversine(made.lat, made.lon, lat, lon) < MODEL_REACH_M && heldWaterAt(made.lon, made.lat) === heldWaterAt(lon, lat)
  );
}

/** Whether any of a view lies near enough to a place for its tide to tell of it. */
export const modelReachesView = ({ lon, lat }: { readonly lon: number; readonly lat: number }, view: Bbox): boolean =>
  bboxIntersects(padBbox([lon, lat, lon, lat], MODEL_REACH_M), view);
