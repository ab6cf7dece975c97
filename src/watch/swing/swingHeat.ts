// Adds up where the boat lay while her anchor is set, by each GPS of this device.

import { b64url } from "../../bytes.ts";
import { type LatLon, metresFrom } from "../../geo.ts";
import { isFiniteNumber, round } from "../../numbers.ts";
import type { SharedAnchor } from "../anchor/sharedAnchor.ts";
import { type HexTime, hexCentre, hexKey, hexOf, hexOfKey, packHexes, unpackGrid } from "./hexGrid.ts";
import {
  parseSwingGrids,
  SWING_GRID_BYTES,
  SWING_HEX_M,
  SWING_SOURCES,
  type SwingGrid,
  type SwingSource,
} from "./swingGrids.ts";

export interface SwingFix extends LatLon {
  /** When it was observed, wall ms. */
  readonly t: number;
  /** Metres. */
  readonly acc: number | null;
}

/** The most time that one position stands for; a longer gap ends a run. */
const SWING_HEX_GAP_MS = 30_000;
/** Positions count within this many radii of the anchor. */
const SWING_HEAT_REACH = 3;
const SWING_PUBLISH_MS = 60_000;

/** One source's heat. Each position stands for the time until the next. */
class SourceHeat {
  private readonly origin: LatLon;
  private m = SWING_HEX_M;
  private cells = new Map<number, number>();
  private cov = 0;
  private long = 0;
  private run = 0;
  private accSum = 0;
  private accWeight = 0;
  private last = 0;
  private end: readonly [lat: number, lon: number] | null = null;
  /** The newest position, whose time is not yet known. */
  private pending: SwingFix | null = null;
  private newest = Number.NEGATIVE_INFINITY;

  constructor(origin: LatLon, saved?: SwingGrid) {
    this.origin = origin;
    if (!saved) return;
    this.m = saved.m;
    this.add(unpackGrid(saved.h) ?? []);
    this.cov = saved.cov;
    this.long = saved.long;
    this.run = saved.run;
    if (saved.acc !== null) {
      this.accSum = saved.acc * saved.cov;
      this.accWeight = saved.cov;
    }
    this.last = saved.last;
    this.end = saved.end;
    this.pending = { t: saved.last, lat: saved.end[0], lon: saved.end[1], acc: null };
    this.newest = saved.last;
  }

  /** Answers whether the heat changed. */
  take(fix: SwingFix, isInReach: boolean): boolean {
    if (fix.t <= this.newest) return false;
    this.newest = fix.t;
    const isCredited = this.pending !== null && this.credit(this.pending, fix.t - this.pending.t);
    if (!isInReach) {
      const isChanged = isCredited || this.run > 0;
      this.run = 0;
      this.pending = null;
      return isChanged;
    }
    this.pending = fix;
    this.last = fix.t;
    this.end = [round(fix.lat, 7), round(fix.lon, 7)];
    return true;
  }

  private credit(fix: SwingFix, gapMs: number): boolean {
    const ms = Math.round(Math.min(SWING_HEX_GAP_MS, gapMs));
    const [east, north] = metresFrom(this.origin, fix);
    const key = ms > 0 ? hexKey(hexOf(east, north, this.m)) : undefined;
    if (key !== undefined) {
      this.cells.set(key, (this.cells.get(key) ?? 0) + ms);
      this.cov += ms;
      this.run += ms;
      this.long = Math.max(this.long, this.run);
      this.accSum += (fix.acc ?? 0) * ms;
      if (fix.acc !== null) this.accWeight += ms;
    }
    if (gapMs > SWING_HEX_GAP_MS) this.run = 0;
    return key !== undefined;
  }

  /** Nothing until a position came inside the reach. */
  grid(src: SwingSource, set: number): SwingGrid | undefined {
    const { origin, cov, long, run, accSum, accWeight, last, end } = this;
    if (end === null) return undefined;
    let packed = packHexes(this.hexes());
    while (packed.length > SWING_GRID_BYTES) {
      this.coarsen();
      packed = packHexes(this.hexes());
    }
    const acc = accWeight > 0 ? round(accSum / accWeight, 1) : null;
    const place = { lat: round(origin.lat, 7), lon: round(origin.lon, 7) };
    return { src, set, ...place, m: this.m, cov, long, run, acc, last, end, h: b64url(packed) };
  }

  private hexes(): HexTime[] {
    return Array.from(this.cells, ([key, ms]) => ({ ...hexOfKey(key), ms }));
  }

  private coarsen(): void {
    const finer = this.hexes();
    const { m } = this;
    this.m = 2 * m;
    this.cells = new Map();
    this.add(
      finer.map((hex) => {
        const { x, y } = hexCentre(hex, m);
        return { ...hexOf(x, y, this.m), ms: hex.ms };
      }),
    );
  }

  private add(hexes: readonly HexTime[]): void {
    for (const hex of hexes) {
      const key = hexKey(hex);
      if (key !== undefined) this.cells.set(key, (this.cells.get(key) ?? 0) + hex.ms);
    }
  }
}

/** The heat of one device for the anchor that is set. */
export class SwingHeat {
  /** As last said: the same list until it is said again. */
  grids: readonly SwingGrid[] = [];
  private anchor: SharedAnchor | null = null;
  private readonly heats = new Map<SwingSource, SourceHeat>();
  private saidM = Number.NEGATIVE_INFINITY;
  private dirty = false;
  /** What was stored, until the first anchor says whether it still counts. */
  private restored: readonly SwingGrid[];
  private origin: LatLon | null = null;

  constructor(saved?: unknown) {
    this.restored = parseSwingGrids(saved) ?? [];
  }

  setAnchor(anchor: SharedAnchor | null): void {
    const before = this.anchor;
    this.anchor = anchor;
    // A re-set anchor keeps the heat, and the heat its origin.
    if (anchor?.setAt === before?.setAt) return;
    const taken = this.restored.filter(({ set }) => set === anchor?.setAt);
    this.restored = [];
    this.origin = taken[0] ?? anchor;
    this.heats.clear();
    for (const grid of taken) this.heats.set(grid.src, new SourceHeat(grid, grid));
    this.grids = taken;
    this.dirty = taken.length === 0;
    if (this.dirty) this.saidM = Number.NEGATIVE_INFINITY;
  }

  fix(src: SwingSource, fix: SwingFix): void {
    const { anchor, origin } = this;
    if (!anchor || !origin || !(fix.t >= anchor.setAt)) return;
    if (!isFiniteNumber(fix.lat) || !isFiniteNumber(fix.lon)) return;
    const isInReach = Math.hypot(...metresFrom(anchor, fix)) <= SWING_HEAT_REACH * anchor.radiusM;
    const heat = this.heats.get(src) ?? (isInReach ? new SourceHeat({ lat: origin.lat, lon: origin.lon }) : undefined);
    if (!heat) return;
    this.heats.set(src, heat);
    if (heat.take(fix, isInReach)) this.dirty = true;
  }

  /** The grids, when they changed and it is time to say so, or `now`. */
  take(m: number, now = false): readonly SwingGrid[] | undefined {
    if (!this.dirty || (!now && m - this.saidM < SWING_PUBLISH_MS)) return undefined;
    const { anchor } = this;
    this.grids = anchor ? SWING_SOURCES.flatMap((src) => this.heats.get(src)?.grid(src, anchor.setAt) ?? []) : [];
    if (this.grids.length > 0) this.saidM = m;
    this.dirty = false;
    return this.grids;
  }
}
