// Keeps the marks of vessels still until they visibly move, so that a chart at rest is not drawn anew.
import { type AisTarget, aisStaleS } from "../../../src/data/ais/aisTarget.ts";
import { deadReckonAis, type ReckonedVessel } from "../../../src/data/ais/closingVessel.ts";
import { distanceM, signedDeg } from "../../../src/geo.ts";

const TURNED_DEG = 3;

interface Drawn {
  readonly report: AisTarget;
  readonly place: ReckonedVessel;
  readonly isStale: boolean;
}

const REPORTED = ["t", "lat", "lon", "sog", "cog", "hdg", "rot"] as const;

export class AisMarkerPlacer {
  private readonly movePx: number;
  private readonly drawn = new Map<number, Drawn>();
  private readonly seen = new Set<number>();
  private isDirty = false;

  constructor(movePx = 1) {
    this.movePx = movePx;
  }

  begin(): void {
    this.seen.clear();
  }

  /** Where to draw her: where she was drawn, as long as nobody would see the difference. */
  place(target: AisTarget, ageS: number, metresPerPx: number): ReckonedVessel {
    this.seen.add(target.mmsi);
    const place = deadReckonAis(target, ageS);
    const isStale = ageS >= aisStaleS(target);
    const before = this.drawn.get(target.mmsi);
    const stands =
      before !== undefined &&
      before.isStale === isStale &&
      REPORTED.every((field) => before.report[field] === target[field]) &&
      distanceM(before.place, place) < this.movePx * metresPerPx &&
      !hasTurned(before.place.dir, place.dir);
    if (stands) return before.place;
    this.drawn.set(target.mmsi, { report: target, place, isStale });
    this.isDirty = true;
    return place;
  }

  at(mmsi: number): ReckonedVessel | null {
    return this.drawn.get(mmsi)?.place ?? null;
  }

  /** Forgets who was not placed since `begin`. Answers whether anything looks otherwise than before. */
  end(): boolean {
    for (const mmsi of this.drawn.keys()) {
      if (this.seen.has(mmsi)) continue;
      this.drawn.delete(mmsi);
      this.isDirty = true;
    }
    const wasDirty = this.isDirty;
    this.isDirty = false;
    return wasDirty;
  }
}

const hasTurned = (a: number | null, b: number | null): boolean =>
  a === null || b === null ? a !== b : Math.abs(signedDeg(a - b)) >= TURNED_DEG;
