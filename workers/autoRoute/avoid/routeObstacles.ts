// What a leg must keep clear of, and the channels of the official charts about it.
import { type AreaObstacle, collectShapes, structuresAndLanes } from "../../../src/compute/anchoring/areaObstacles.ts";
import type { ReadClass } from "../../../src/data/blocks/blockChannel.ts";
import { type ChartedHazard, noticeHazardPoints } from "../../../src/data/features/chartedHazards.ts";
import { type Bbox, bboxCovers, padBbox } from "../../../src/geo.ts";
import { hazardNoticeClearanceM, hazardNoticeRadiusM } from "../../../src/hazards/hazardClearance.ts";
import { hazardMattersForBoat } from "../../../src/hazards/hazardRelevance.ts";
import type { RouteParams } from "../../../src/route/autoRouteMessages.ts";
import type { HazardSweep } from "../../hazards/chartHazards.ts";
import { type Channels, channelsOf } from "./channels.ts";
import { type TrafficArea, trafficAreas } from "./trafficLanes.ts";

export interface RouteObstacle extends AreaObstacle {
  /** Of a hazard: how far to keep from it. */
  readonly hazardClearanceM?: number;
}

export interface RouteObstacles {
  readonly obstacles: readonly RouteObstacle[];
  readonly channels: Channels | null;
  /** Of any chart: those that the screen shows. */
  readonly traffic: readonly TrafficArea[];
  /** None of the charted hazards is missing. */
  readonly isWhole: boolean;
}

/** A lock's gate opens. */
const isClosed = ({ cls, cat }: AreaObstacle): boolean => cls === "structure" && cat !== "gate";

export const NO_OBSTACLES: RouteObstacles = { obstacles: [], channels: null, traffic: [], isWhole: false };

export type SweepHazards = (
  box: Bbox,
  options: { readonly signal: AbortSignal; readonly cls: ReadClass },
) => Promise<HazardSweep>;

/** Those of the hazards that can touch this boat. */
export function hazardObstacles(hazards: readonly ChartedHazard[], params: RouteParams): RouteObstacle[] {
  const { draft, alarmUkc, waterLevel, beam } = params;
  const halfBeamM = beam / 2;
  const boat = { draft, alarmUkc, tideNowM: waterLevel, tideDatum: null, groundAlarmSec: 0, halfBeamM };
  return hazards.flatMap((hazard) => {
    if (!hazardMattersForBoat(hazard, boat)) return [];
    const { lon, lat, kind, cat, geometry = { type: "Point" as const, coordinates: [lon, lat] as const } } = hazard;
    const shapes = collectShapes(geometry);
    if (shapes.rings.length + shapes.lines.length === 0) return [];
    const hazardClearanceM = hazardNoticeClearanceM(hazard, hazardNoticeRadiusM(hazard, boat, null));
    return [{ ...shapes, bufferM: 0, cls: kind, label: kind, ...(cat && { cat }), hazardClearanceM }];
  });
}

const KEPT_MAX = 8;
/** Beyond what a leg needs: a stop that is dragged soon needs a little more. */
const SPARE_M = 3000;

/** Keeps what was read last, for a stop that is dragged asks for nearly the same area again and again. */
export class HazardSweeps {
  private readonly sweep: SweepHazards;
  private kept: readonly { readonly box: Bbox; readonly read: HazardSweep }[] = [];

  constructor(sweep: SweepHazards) {
    this.sweep = sweep;
  }

  forget(): void {
    this.kept = [];
  }

  async of(box: Bbox, signal: AbortSignal): Promise<HazardSweep> {
    const held = this.kept.find((one) => bboxCovers(one.box, box));
    if (held) return held.read;
    const wide = padBbox(box, SPARE_M);
    const read = await this.sweep(wide, { signal, cls: "view" });
    if (read.covered) this.kept = [...this.kept, { box: wide, read }].slice(-KEPT_MAX);
    return read;
  }

  /** Whether none of the charted hazards in the box is missing. */
  async isWhole(box: Bbox, signal: AbortSignal): Promise<boolean> {
    try {
      return (await this.sweep(box, { signal, cls: "view" })).covered;
    } catch {
      signal.throwIfAborted();
      return false;
    }
  }
}

const traffic = new WeakMap<HazardSweep, readonly TrafficArea[]>();

/** Once for each reading: a stop that is dragged asks again and again. */
function trafficOf(sweep: HazardSweep): readonly TrafficArea[] {
  const known = traffic.get(sweep) ?? trafficAreas([...sweep.official, ...sweep.osm]);
  traffic.set(sweep, known);
  return known;
}

/** Without them a way is found by depth alone, and says so. */
export async function routeObstacles(
  box: Bbox,
  params: RouteParams,
  signal: AbortSignal,
  sweeps: HazardSweeps,
): Promise<RouteObstacles> {
  try {
    const sweep = await sweeps.of(box, signal);
    const hazards = hazardObstacles(noticeHazardPoints(sweep, box), params);
    const structures = structuresAndLanes(sweep).filter(isClosed);
    return {
      obstacles: [...structures, ...hazards],
      channels: channelsOf(sweep.official),
      traffic: trafficOf(sweep),
      isWhole: sweep.covered,
    };
  } catch (error) {
    signal.throwIfAborted();
    console.warn("Auto route: the chart's hazards and structures could not be read; routing on depth alone", error);
    return NO_OBSTACLES;
  }
}
