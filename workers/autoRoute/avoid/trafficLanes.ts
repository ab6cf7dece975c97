// Traffic schemes: a way goes with the traffic of a lane, or straight across, and never along the zone between two.
import { collectShapes } from "../../../src/compute/anchoring/areaObstacles.ts";
import type { ChartFeature } from "../../../src/data/features/feature.ts";
import { DEG, deltaLon, type LatLon } from "../../../src/geo.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { type Point, type Polygon, polysHold, type Ring } from "../../../src/rings.ts";
import type { CellScale } from "../search/cellScale.ts";

export interface TrafficArea {
  /** Outer ring, of longitudes and latitudes. */
  readonly ring: Ring;
  readonly kind: "lane" | "separation";
  /** Where the lane's traffic goes, degrees; a zone has that of the lane beside it. */
  readonly ori: number;
}

const latLonOf = ([lon, lat]: Point): LatLon => ({ lat, lon });

/** A zone without a lane is left out: nobody knows which way is across. */
export function trafficAreas(features: readonly ChartFeature[]): readonly TrafficArea[] {
  const lanes: TrafficArea[] = [];
  const zones: Ring[] = [];
  for (const { properties, geometry } of features) {
    const { cls, cat, ori } = properties;
    const isLane = cls === "tss_lane" && isFiniteNumber(ori);
    if (!isLane && !(cls === "tss_zone" && cat === "separation")) continue;
    const rings = collectShapes(geometry).rings.filter(({ length }) => length >= 3);
    if (isLane) lanes.push(...rings.map((ring): TrafficArea => ({ ring, kind: "lane", ori })));
    else zones.push(...rings);
  }
  const separations = zones.flatMap((ring): TrafficArea[] => {
    let beside: TrafficArea | null = null;
    let least = Number.POSITIVE_INFINITY;
    // Rings run to hundreds of corners: they are compared on the scale of the zone's own latitude.
    const perLon = Math.cos((ring[0]?.[1] ?? 0) * DEG);
    for (const lane of lanes) {
      for (const [lon, lat] of lane.ring) {
        for (const [ownLon, ownLat] of ring) {
          const [east, north] = [deltaLon(ownLon, lon) * perLon, lat - ownLat];
          const apart = east * east + north * north;
          if (apart < least) [beside, least] = [lane, apart];
        }
      }
    }
    return beside ? [{ ring, kind: "separation", ori: beside.ori }] : [];
  });
  return [...lanes, ...separations];
}

/** What it costs beyond open water to go against a lane's traffic, or along a zone. */
const AGAINST = 9;
/** And to cross a lane aslant. */
const ASLANT = 1;
/** Cells to a block's side. */
const SIDE = 64;

interface PlacedArea {
  readonly polygon: readonly [Polygon];
  readonly isLane: boolean;
  /** Of its traffic, in cells: rows grow to the south. */
  readonly east: number;
  readonly south: number;
  readonly west: number;
  readonly north: number;
  readonly right: number;
  readonly foot: number;
}

/** The price of going one way through the cells of one zoom. */
export class TrafficPrices {
  private readonly areas: readonly PlacedArea[];
  /** For each cell the number of its area, from 1 on; null for a block without any. */
  private readonly blocks = new Map<number, Uint16Array | null>();
  private lastKey = Number.NaN;
  private last: Uint16Array | null = null;

  constructor(areas: readonly TrafficArea[], scale: CellScale) {
    this.areas = areas.map(({ ring, kind, ori }) => {
      const cells = ring.map((point): Point => {
        const { x, y } = scale.cellOf(latLonOf(point));
        return [x, y];
      });
      const [xs, ys] = [cells.map(([x]) => x), cells.map(([, y]) => y)];
      return {
        ...{ polygon: [[cells]], isLane: kind === "lane", east: Math.sin(ori * DEG), south: -Math.cos(ori * DEG) },
        ...{ west: Math.min(...xs), north: Math.min(...ys), right: Math.max(...xs), foot: Math.max(...ys) },
      };
    });
  }

  /** 1 in open water, with the traffic and straight across it. */
  at(column: number, row: number, dx: number, dy: number): number {
    const x = Math.floor(column / SIDE);
    const y = Math.floor(row / SIDE);
    const key = y * 2 ** 26 + x;
    if (key !== this.lastKey) {
      let block = this.blocks.get(key);
      if (block === undefined) {
        block = this.build(x * SIDE, y * SIDE);
        this.blocks.set(key, block);
      }
      this.last = block;
      this.lastKey = key;
    }
    const area = this.last && this.areas[(this.last[(row - y * SIDE) * SIDE + column - x * SIDE] as number) - 1];
    const length2 = dx * dx + dy * dy;
    if (!area || length2 === 0) return 1;
    const along = (dx * area.east + dy * area.south) / Math.sqrt(length2);
    const along2 = along * along;
    if (!area.isLane) return 1 + AGAINST * along2;
    return 1 + (along < 0 ? AGAINST * along2 : 4 * ASLANT * along2 * (1 - along2));
  }

  private build(left: number, top: number): Uint16Array | null {
    const isHere = ({ west, north, right, foot }: PlacedArea) =>
      west < left + SIDE && right > left && north < top + SIDE && foot > top;
    if (!this.areas.some(isHere)) return null;
    const block = new Uint16Array(SIDE * SIDE);
    for (const [i, area] of this.areas.entries()) {
      if (!isHere(area)) continue;
      for (let at = 0; at < block.length; at++) {
        if (block[at] !== 0) continue;
        const [x, y] = [left + (at % SIDE) + 0.5, top + Math.floor(at / SIDE) + 0.5];
        if (polysHold(area.polygon, x, y)) block[at] = i + 1;
      }
    }
    return block;
  }
}
