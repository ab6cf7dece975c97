// The strip of charted depths along the boat's course, beyond her window.
import type { EncFrame } from "../../chart/frame/framePlan.ts";
import { courseCovered, planStrip, stripLengthM } from "../../compute/depthWindow/stripAhead.ts";
import { BOAT_RECENTER_FRAC, type LaidGrid } from "../../compute/depthWindow/windowGrid.ts";
import type { DepthNeed, StripSegment } from "../../compute/depthWindowFact.ts";
import { alarmLookaheadDistanceM } from "../../compute/stopping.ts";
import type { BathyRegistry } from "../../data/bathymetry/registry.ts";
import type { MapGrid } from "../../geo.ts";
import type { DepthLayers } from "./depthLayers.ts";

/** A strip longer than this many times what is now needed is laid again. */
const STRIP_OVERSIZE = 2;
/** No boat stops within less than she needs at 85 m/s: a wild speed must not ask for the charts of an ocean. */
const MAX_LOOK_AHEAD_M = 12_000;

interface LaidStrip {
  readonly toM: number;
  readonly grids: readonly MapGrid[];
}

export interface StripRead {
  /** "none": nothing beyond the window is needed. */
  readonly state: "none" | "pending" | "failed" | "read";
  readonly segs: readonly StripSegment[];
  /** Changes with what the segments show. */
  readonly key: string;
}

const NO_STRIP: StripRead = { state: "none", segs: [], key: "" };

export class CourseStrip {
  #strip: LaidStrip | undefined;

  drop(): void {
    this.#strip = undefined;
  }

  read(
    registry: BathyRegistry,
    { fix, groundAlarmSec }: DepthNeed,
    window: LaidGrid,
    layers: DepthLayers,
    encFrame: EncFrame,
  ): StripRead {
    const { heading, speed } = fix;
    const lookAheadM = Math.min(MAX_LOOK_AHEAD_M, alarmLookaheadDistanceM(speed, groundAlarmSec));
    if (heading === null || !(lookAheadM > (1 - BOAT_RECENTER_FRAC) * window.halfM)) {
      this.drop();
      return NO_STRIP;
    }
    const { grids } = this.#laid(registry, fix, heading, lookAheadM, window);
    const segs: StripSegment[] = [];
    const numbers: number[] = [];
    for (const grid of grids) {
      const layer = layers.read(registry, grid, "depth", encFrame);
      if (!layer || layer.failed) return { state: layer ? "failed" : "pending", segs: [], key: "" };
      segs.push({ grid, sampler: layer.hasData ? layer.sampler : null });
      numbers.push(layer.number);
    }
    return { state: "read", segs, key: numbers.join(",") };
  }

  #laid(
    registry: BathyRegistry,
    fix: DepthNeed["fix"],
    heading: number,
    lookAheadM: number,
    { grid }: LaidGrid,
  ): LaidStrip {
    const toM = stripLengthM(lookAheadM);
    const strip = this.#strip;
    if (strip && strip.toM <= STRIP_OVERSIZE * toM && courseCovered([grid, ...strip.grids], fix, heading, lookAheadM)) {
      return strip;
    }
    this.#strip = { toM, grids: planStrip(registry, fix, heading, lookAheadM) };
    return this.#strip;
  }
}
