// A boat's outline seen from above: the bow, the two sides and the two corners of the stern.
import type { Map as MapRenderer } from "maplibre-gl";
import { DEG, type LatLon, metresPerPx, offsetMetres } from "../../../src/geo.ts";
import { hullBeamM } from "../../../src/hullBeam.ts";
import { ASSUMED_LOA_M } from "../../../src/settings/boatParams.ts";
import { project } from "../map/project.ts";

/** Metres. `fromBow`: where the boat's position is taken, back from the bow. */
export interface Hull {
  readonly loa: number;
  readonly beam: number;
  readonly fromBow: number;
}

export interface PlacedBoat extends LatLon {
  /** Degrees true. */
  readonly heading: number;
  readonly hull?: Hull | undefined;
}

export type OutlinePoint = readonly [x: number, y: number];

/** To starboard in half beams, and back from the bow in lengths. */
const SHAPE = [
  [0, 0],
  [1, 0.42],
  [0.78, 1],
  [-0.78, 1],
  [-1, 0.42],
] as const;

/** A boat keeps this length on the screen, however far out the chart is. */
const LEAST_PX = 26;
/** Of a boat whose size nobody told. */
export const ASSUMED_HULL: Hull = {
  loa: ASSUMED_LOA_M,
  beam: hullBeamM(ASSUMED_LOA_M),
  fromBow: ASSUMED_LOA_M / 2,
};

/** Points to starboard and forward of the boat's position, metres. */
function bodyPoints({ loa, beam, fromBow }: Hull): OutlinePoint[] {
  return SHAPE.map(([side, back]) => [(side * beam) / 2, fromBow - back * loa]);
}

/**
 * Pixels about her position on the screen: they hold while the map keeps its zoom and its bearing. A boat too small to see
 * is drawn larger.
 */
export function hullShape(map: MapRenderer, { lat, heading, hull = ASSUMED_HULL }: PlacedBoat): OutlinePoint[] {
  const scale = Math.max(1 / metresPerPx(lat, map.getZoom()), LEAST_PX / hull.loa);
  const angle = (heading - map.getBearing()) * DEG;
  const [sin, cos] = [Math.sin(angle), Math.cos(angle)];
  return bodyPoints(hull).map(([side, ahead]) => [
    scale * (side * cos + ahead * sin),
    scale * (side * sin - ahead * cos),
  ]);
}

/** Pixels of the map's container. */
export function hullOutline(map: MapRenderer, boat: PlacedBoat): OutlinePoint[] {
  const at = project(map, boat.lon, boat.lat);
  return hullShape(map, boat).map(([x, y]) => [at.x + x, at.y + y]);
}

/** The places of the outline's corners, from the boat's middle. */
export function hullCorners(middle: LatLon, heading: number, loa: number): LatLon[] {
  const [sin, cos] = [Math.sin(heading * DEG), Math.cos(heading * DEG)];
  return bodyPoints({ loa, beam: hullBeamM(loa), fromBow: loa / 2 }).map(([side, ahead]) =>
    offsetMetres(middle, side * cos + ahead * sin, ahead * cos - side * sin),
  );
}

/** How far a point lies from a closed outline; 0 inside. */
export function outlineDistance(outline: readonly OutlinePoint[], x: number, y: number): number {
  let isInside = false;
  let least = Number.POSITIVE_INFINITY;
  let before = outline.at(-1);
  for (const point of outline) {
    if (before) {
      const [ax, ay] = before;
      const [bx, by] = point;
      if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) isInside = !isInside;
      const length2 = (bx - ax) ** 2 + (by - ay) ** 2;
      const part = length2 > 0 ? Math.min(1, Math.max(0, ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / length2)) : 0;
      least = Math.min(least, Math.hypot(ax + part * (bx - ax) - x, ay + part * (by - ay) - y));
    }
    before = point;
  }
  return isInside ? 0 : least;
}
