// Hulls in metres, and the room that a ship needs about hers.

import type { AisTarget } from "../../../data/ais/aisTarget.ts";
import { DEG } from "../../../geo.ts";
import { halfHullBeamM } from "../../../hullBeam.ts";
import type { AisDimensions } from "../../../nmea/aisRecord.ts";
import type { Points } from "./convexRegion.ts";
import { decadeOf } from "./vesselKind.ts";

const BY_DECADE = new Map<number, readonly [lengthM: number, beamM: number]>([
  [7, [150, 25]],
  [8, [180, 30]],
  [6, [120, 20]],
  [4, [40, 10]],
]);
const BY_TYPE = new Map<number, readonly [lengthM: number, beamM: number]>([
  [31, [30, 10]],
  [32, [30, 10]],
  [52, [30, 10]],
  [30, [25, 7]],
  [33, [80, 15]],
  [35, [100, 15]],
]);

/** What a vessel of that type usually measures. */
export function defaultHull({ cls, type }: Pick<AisTarget, "cls" | "type">): readonly [lengthM: number, beamM: number] {
  if (cls !== "A") return [12, 4];
  return BY_DECADE.get(decadeOf(type ?? 0)) ?? BY_TYPE.get(type ?? 0) ?? [50, 10];
}

/** From the reported position to the bow, the stern, port and starboard. */
export function hullOf(target: Pick<AisTarget, "cls" | "type" | "dim">): AisDimensions {
  const { dim } = target;
  if (dim && dim[0] + dim[1] > 0) {
    if (dim[2] + dim[3] > 0) return dim;
    const half = halfHullBeamM(dim[0] + dim[1]);
    return [dim[0], dim[1], half, half];
  }
  const [length, beam] = defaultHull(target);
  return [length / 2, length / 2, beam / 2, beam / 2];
}

export interface ShipDomain {
  readonly fore: number;
  readonly aft: number;
  readonly stbd: number;
  readonly port: number;
}

/** The quaternion ship domain: four radii that grow with the length and the speed. */
export function shipDomain(lengthM: number, speedKn: number): ShipDomain {
  const lg = Math.log10(Math.max(speedKn, 1e-6));
  const advance = 10 ** (0.3591 * lg + 0.0952);
  const tactical = 10 ** (0.5441 * lg - 0.0795);
  const r = Math.sqrt(advance ** 2 + (tactical / 2) ** 2);
  return {
    fore: (1 + 1.34 * r) * lengthM,
    aft: (1 + 0.67 * r) * lengthM,
    stbd: (0.2 + tactical) * lengthM,
    port: (0.2 + 0.75 * tactical) * lengthM,
  };
}

const STOP_DECEL = (0.04 * 9.81) / 30;

/** How far a ship runs before she lies still. */
export function stoppingReachM(speedMps: number): number {
  return speedMps ** 2 / (2 * STOP_DECEL);
}

/** The own hull about her position, in the frame of a vessel whose heading the own course is `relDeg` off. */
export function ownHull(lengthM: number, beamM: number, relDeg: number | null): Points {
  // Without a course she may point any way.
  if (relDeg === null) return ringPoints(8, lengthM / 2);
  const ux = Math.cos(relDeg * DEG) / 2;
  const uy = Math.sin(relDeg * DEG) / 2;
  const [lx, ly, bx, by] = [ux * lengthM, uy * lengthM, -uy * beamM, ux * beamM];
  return Float64Array.of(lx + bx, ly + by, -lx + bx, -ly + by, -lx - bx, -ly - by, lx - bx, ly - by);
}

/** A regular polygon drawn about a circle, never within it. */
export function ringPoints(count: number, radius: number, cx = 0, cy = 0): Points {
  const points = new Float64Array(2 * count);
  const corner = radius / Math.cos(Math.PI / count);
  for (let k = 0; k < count; k++) {
    const angle = ((2 * k + 1) * Math.PI) / count;
    points[2 * k] = cx + corner * Math.cos(angle);
    points[2 * k + 1] = cy + corner * Math.sin(angle);
  }
  return points;
}
