// Moves labels off marks and soundings, to a free place near what they name.
import type { GeoJsonFeature } from "../../data/features/feature.ts";
import type { Position } from "../../data/geojson.ts";
import { DEG } from "../../geo.ts";
import type { LabelCandidate } from "../markTiles/labelCandidate.ts";
import { fromWorldPixels, type PixelBox, toWorldPixels } from "../shapes/worldPixels.ts";
import { boxCounter, type CountBoxes } from "./boxCounter.ts";
import { LABEL_AIR_PX, MOST_MOVED_PX, MOST_YIELDED_PX, WIDEST_PX } from "./labelRoom.ts";

/** In widths and heights of the label. */
export type LabelShift = readonly [across: number, down: number];

/** First where it is, then a little up or down, then beside. */
const NEAR: readonly LabelShift[] = [
  [0, 0],
  [0, -0.5],
  [0, 0.5],
  [-0.25, 0],
  [0.25, 0],
  [0, -1],
  [0, 1],
  [0.5, 0],
  [-0.5, 0],
];

/** Off a line a name moves along itself, as one that follows its water must, and to either side: the nearest first. */
const STEP_PX = 8;
const SLIDES = Array.from({ length: 21 * 15 }, (_, i) => ({
  along: STEP_PX * ((i % 21) - 10),
  aside: STEP_PX * (Math.floor(i / 21) - 7),
})).sort((a, b) => Math.hypot(a.along, a.aside) - Math.hypot(b.along, b.aside));
const LEAST_ASIDE = 24;
/** Of a name's width: a gulf is as wide as its name, and higher than that. */
const MOST_ASIDE = 0.2;

function slides({ width, height, feature }: LabelCandidate): readonly LabelShift[] {
  const angle = Number(feature.properties.rot ?? 0) * DEG;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const most = Math.max(LEAST_ASIDE, MOST_ASIDE * width);
  return SLIDES.filter(({ aside }) => Math.abs(aside) <= most).map(
    ({ along, aside }): LabelShift => [(along * cos - aside * sin) / width, (along * sin + aside * cos) / height],
  );
}

const STEPS = [-1, -0.75, -0.5, -0.25, 0, 0.25, 0.5, 0.75, 1];
const AROUND: readonly LabelShift[] = STEPS.flatMap((down) =>
  STEPS.map((across): LabelShift => [across * 0.75, down * 1.75]),
);

const LATTICE_PX = 8;

/** How well a label stands: the smaller goes first. */
const NEAR_TIER = 0;
const AROUND_TIER = 1;
const LATTICE_TIER = 2;
/** On water, though its kind belongs on land, or the other way round. */
const AGAINST_TIER = 3;
/** The item of a priority that tells how far a label was moved. */
const DISTANCE_SLOT = 2;

interface Found {
  readonly x: number;
  readonly y: number;
  readonly tier: number;
  readonly isOnLine?: boolean;
}

/** Where labels look first, and what becomes of a feature whose label moved. */
export interface LabelManner {
  readonly near: (label: LabelCandidate) => readonly LabelShift[];
  readonly move: (feature: GeoJsonFeature, to: Position) => GeoJsonFeature;
  /** Where else it looks when a line runs through it. Without it, it stays as near as it can. */
  readonly offLines?: (label: LabelCandidate) => readonly LabelShift[];
}

/** It follows its water. */
const isTurned = ({ feature }: LabelCandidate): boolean => feature.properties.rot !== undefined;

const NAMES: LabelManner = {
  near: (label) => (isTurned(label) ? [[0, 0]] : NEAR),
  offLines: slides,
  move: (feature, coordinates) => ({ ...feature, geometry: { type: "Point", coordinates } }),
};

export interface LabelObstacles {
  /** Never covered. */
  readonly fixed: readonly PixelBox[];
  /** Not covered by letters, and by the air around them where it can be. */
  readonly soft: readonly PixelBox[];
  /** Lines that run through a label only where each place near by has more of them. */
  readonly lines?: readonly PixelBox[];
  /** Not covered by letters where there is any other place for them. */
  readonly signs?: readonly PixelBox[];
}

/** Those that found a place, each where it stands now. */
export function displaceLabels(
  candidates: readonly LabelCandidate[],
  { fixed, soft, lines = [], signs = [] }: LabelObstacles,
  zoom: number,
  manner: LabelManner = NAMES,
): LabelCandidate[] {
  const counters = {
    fixed: boxCounter(fixed, zoom),
    soft: boxCounter(soft, zoom),
    lines: boxCounter(lines, zoom),
    signs: boxCounter(signs, zoom),
  };
  return candidates.flatMap((candidate) => {
    const [x, y] = toWorldPixels(candidate.point[0], candidate.point[1], zoom);
    const search = new PlaceSearch(candidate, x, y, manner, counters);
    const { ground } = candidate;
    const ruled = search.run(ground?.stands);
    const mayCross = ground !== undefined && ground.otherwise !== "none";
    const astray = () => (ground?.offCoast && search.run(ground.offCoast, true)) ?? (mayCross ? search.run() : null);
    const found = ruled ?? astray();
    if (!found) return [];
    const priority = [...candidate.priority];
    if (ground && ground.otherwise !== "keep") {
      priority[DISTANCE_SLOT] = Math.round(Math.hypot(found.x - x, found.y - y));
    }
    const tier = ground?.otherwise === "keep" ? NEAR_TIER : ruled ? found.tier : AGAINST_TIER;
    const stands = { ...candidate, priority: [tier, ...priority] };
    if (found.x === x && found.y === y) return [stands];
    const point = fromWorldPixels(found.x, found.y, zoom);
    return [{ ...stands, point, feature: manner.move(candidate.feature, point) }];
  });
}

class PlaceSearch {
  private readonly width: number;
  private readonly height: number;
  private readonly isKept: boolean;
  private readonly isAfloat: boolean;
  private readonly x: number;
  private readonly y: number;
  private readonly label: LabelCandidate;
  private readonly manner: LabelManner;
  private readonly counters: Readonly<Record<keyof LabelObstacles, CountBoxes>>;
  /** It makes room for signs. */
  private isYielding = false;
  private isWide = false;

  constructor(candidate: LabelCandidate, x: number, y: number, manner: LabelManner, counters: PlaceSearch["counters"]) {
    this.width = candidate.width;
    this.height = candidate.height;
    this.isKept = candidate.ground?.otherwise === "keep";
    this.isAfloat = candidate.ground?.otherwise === "behind";
    this.x = x;
    this.y = y;
    this.label = candidate;
    this.manner = manner;
    this.counters = counters;
  }

  run(stands?: (box: PixelBox) => boolean, isWide = false): Found | null {
    this.isWide = isWide;
    const reach = { x: this.x, y: this.y, hw: this.width / 2 + WIDEST_PX, hh: this.height / 2 + WIDEST_PX };
    this.isYielding = this.counters.signs(reach, 1) > 0;
    const found = this.search(stands);
    if (found || !this.isYielding) return found;
    this.isYielding = false;
    return this.search(stands);
  }

  private search(stands?: (box: PixelBox) => boolean): Found | null {
    const { near: nearOf, offLines } = this.manner;
    const near = this.bestOf(nearOf(this.label), NEAR_TIER, stands);
    if (near && !(near.isOnLine && offLines)) return near;
    const moved = offLines && (near || isTurned(this.label)) && this.firstFree(offLines(this.label), stands);
    if (moved) return moved;
    const offsets = AROUND.filter((offset) => this.isNear(offset)).sort((a, b) => this.distance(a) - this.distance(b));
    const around = this.bestOf(offsets, AROUND_TIER, stands);
    if (!near) return around ?? this.anywhere(stands);
    return around && !around.isOnLine ? { ...around, tier: near.tier } : near;
  }

  private distance([across, down]: LabelShift): number {
    return Math.hypot(across * this.width, down * this.height);
  }

  private isNear(shift: LabelShift): boolean {
    return this.gap(shift) <= this.farthest;
  }

  /** Between the label's edge and what it names. */
  private gap([across, down]: LabelShift): number {
    const gapX = Math.max(0, Math.abs(across) * this.width - this.width / 2 + LABEL_AIR_PX);
    const gapY = Math.max(0, Math.abs(down) * this.height - this.height / 2 + LABEL_AIR_PX);
    return Math.hypot(gapX, gapY);
  }

  private get farthest(): number {
    return this.isYielding ? MOST_YIELDED_PX : MOST_MOVED_PX;
  }

  private boxAt(x: number, y: number, less = 0): PixelBox {
    return { x, y, hw: Math.max(0, this.width / 2 - less), hh: Math.max(0, this.height / 2 - less) };
  }

  /** The first that covers nothing, air included, or else the one whose air covers least. */
  private bestOf(offsets: readonly LabelShift[], tier: number, stands?: (box: PixelBox) => boolean): Found | null {
    let best: Found | null = null;
    let fewest = Number.POSITIVE_INFINITY;
    for (const [across, down] of offsets) {
      const [x, y] = [this.x + across * this.width, this.y + down * this.height];
      const inked = this.boxAt(x, y, LABEL_AIR_PX);
      const full = this.boxAt(x, y);
      if (this.counters.fixed(full, 1) > 0 || this.counters.soft(inked, 1) > 0 || this.isOnSign(inked)) continue;
      const { soft, signs } = this.counters;
      const lines = this.counters.lines(full, fewest);
      const covered = soft(full, fewest) + lines + signs(inked, fewest);
      if (covered >= fewest || (stands && !stands(inked))) continue;
      best = { x, y, tier, isOnLine: lines > 0 };
      fewest = covered;
      if (covered === 0) break;
    }
    return best;
  }

  /** The first place that neither a line nor anything else runs through. */
  private firstFree(offsets: readonly LabelShift[], stands?: (box: PixelBox) => boolean): Found | null {
    const { lines, fixed, soft } = this.counters;
    for (const [across, down] of offsets) {
      const [x, y] = [this.x + across * this.width, this.y + down * this.height];
      const full = this.boxAt(x, y);
      if (lines(full, 1) > 0 || fixed(full, 1) > 0 || soft(full, 1) > 0 || this.isOnSign(full)) continue;
      if (!stands || stands(this.boxAt(x, y, LABEL_AIR_PX))) return { x, y, tier: NEAR_TIER };
    }
    return null;
  }

  private isOnSign(box: PixelBox): boolean {
    return this.isYielding && this.counters.signs(box, 1) > 0;
  }

  private anywhere(stands?: (box: PixelBox) => boolean): Found | null {
    // A bay is larger than the circle of a boat at anchor in it.
    const isWide =
      stands !== undefined &&
      (this.isWide || this.isKept || (this.isAfloat && this.isOnSign(this.boxAt(this.x, this.y))));
    const across = isWide ? WIDEST_PX : Math.min(WIDEST_PX, this.width, this.width / 2 + this.farthest - LABEL_AIR_PX);
    const down = isWide ? WIDEST_PX : Math.min(WIDEST_PX, stands ? this.height / 2 + this.farthest : 1.5 * this.height);
    let onLine: { readonly found: Found; readonly gap: number; readonly farthest: number } | null = null;
    for (const [dx, dy] of lattice()) {
      if (onLine && Math.hypot(dx, dy) > onLine.farthest) break;
      if (Math.abs(dx) > across || Math.abs(dy) > down) continue;
      const gap = this.gap([dx / this.width, dy / this.height]);
      if (onLine ? gap > onLine.gap : !isWide && gap > this.farthest) continue;
      const [x, y] = [this.x + dx, this.y + dy];
      const full = this.boxAt(x, y);
      // Rather close beside a mark than under a sign.
      const apart = this.isYielding ? this.boxAt(x, y, LABEL_AIR_PX) : full;
      if (this.counters.fixed(full, 1) > 0 || this.counters.soft(apart, 1) > 0 || this.isOnSign(full)) continue;
      if (stands && !stands(this.boxAt(x, y, LABEL_AIR_PX))) continue;
      if (this.counters.lines(full, 1) === 0) return { x, y, tier: LATTICE_TIER };
      // Off the line it may stand elsewhere, but no farther from what it names.
      const found = { x, y, tier: LATTICE_TIER, isOnLine: true };
      onLine ??= { found, gap: gap + LATTICE_PX, farthest: Math.hypot(dx, dy) + MOST_MOVED_PX };
    }
    return onLine?.found ?? null;
  }
}

let latticePoints: readonly LabelShift[] | undefined;

/** All steps up to the farthest, the nearest first. */
function lattice(): readonly LabelShift[] {
  if (!latticePoints) {
    const steps = WIDEST_PX / LATTICE_PX;
    const side = Array.from({ length: 2 * steps + 1 }, (_, i) => (i - steps) * LATTICE_PX);
    latticePoints = side
      .flatMap((dy) => side.map((dx): LabelShift => [dx, dy]))
      .sort((a, b) => Math.hypot(...a) - Math.hypot(...b) || a[1] - b[1] || a[0] - b[0]);
  }
  return latticePoints;
}
