// Blocks that will probably be asked for next: round what the chart shows, a step closer in, and what every boat needs.

import type { BlockEntry } from "../../src/data/blocks/indexFile.ts";
import { type Bbox, distanceM, type LatLon, latOfMercY, lonOfMercX } from "../../src/geo.ts";
import type { HeldRelease } from "../../storage/blocks/heldRelease.ts";

/** Blocks read lately tell which kinds of data are at work. */
const RECENT = 64;
/** Of one view. */
const AHEAD_BYTES = 12 * 2 ** 20;

export class ReadAhead {
  view: Bbox | undefined;
  private drawn: LatLon | undefined;
  private zooms: { readonly z: number; readonly mapZoom: number } | undefined;
  private readonly focuses = new Map<string, LatLon>();
  private readonly boats = new Map<string, readonly string[]>();
  private boatBlocks: ReadonlySet<string> = new Set();
  private readonly recent = new Set<string>();
  /** What one view has cost so far. */
  private spentBytes = 0;

  setView(bbox: Bbox): void {
    if (this.view?.join() === bbox.join()) return;
    this.view = bbox;
    this.spentBytes = 0;
  }

  setDrawn(at: LatLon): void {
    this.drawn = at;
  }

  setZooms(z: number, mapZoom: number): void {
    this.zooms = { z, mapZoom };
  }

  setFocus(who: string, at: LatLon): void {
    this.focuses.set(who, at);
  }

  setBoat(who: string, ids: readonly string[] | null): void {
    if (ids) this.boats.set(who, ids);
    else this.boats.delete(who);
    if (!ids) this.focuses.delete(who);
    this.boatBlocks = new Set([...this.boats.values()].flat());
  }

  isBoats(id: string): boolean {
    return this.boatBlocks.has(id);
  }

  used(ids: readonly string[]): void {
    for (const id of ids) {
      this.recent.delete(id);
      this.recent.add(id);
    }
    for (const id of this.recent) {
      if (this.recent.size <= RECENT) break;
      this.recent.delete(id);
    }
  }

  /** The next block worth its bytes, if any. */
  next({ manifest, index }: HeldRelease, isAtHand: (id: string) => boolean): BlockEntry | undefined {
    const entryOf = (id: string): BlockEntry[] => {
      const entry = index.fetchable(id);
      return entry && "band" in entry && !isAtHand(id) ? [entry] : [];
    };
    const certain = [...this.boatBlocks, ...manifest.overview].flatMap(entryOf);
    if (certain[0]) return certain[0];
    const near = this.nearest(this.around({ manifest, index }).filter(({ id }) => !isAtHand(id)));
    if (!near || this.spentBytes + near.bytes > AHEAD_BYTES) return undefined;
    this.spentBytes += near.bytes;
    return near;
  }

  /** Blocks of the kinds at work: beside the view, and one band finer inside it once the map is nearly that close. */
  private around({ index }: HeldRelease): BlockEntry[] {
    const { view, zooms } = this;
    if (!view) return [];
    const kinds = new Map<string, BlockEntry>();
    for (const id of this.recent) {
      const entry = index.fetchable(id);
      if (entry && "band" in entry) kinds.set(`${entry.cadence} ${entry.subject} ${entry.band}`, entry);
    }
    const beside = grown(view);
    return [...kinds.values()].flatMap((entry) => {
      const { cadence, subject, band } = entry;
      const { finer } = index.bandsBeside(entry);
      const isNear = finer && zooms && finer[0] <= Math.max(zooms.z, zooms.mapZoom) + 1;
      return [
        ...index.blocksIn(cadence, subject, band, beside),
        ...(isNear ? index.blocksIn(cadence, subject, finer, view) : []),
      ];
    });
  }

  private nearest(entries: readonly BlockEntry[]): BlockEntry | undefined {
    const centres = [this.drawn, ...this.focuses.values()].filter((at) => at !== undefined);
    let best: BlockEntry | undefined;
    let bestM = Number.POSITIVE_INFINITY;
    for (const entry of entries) {
      const [z, x, y] = entry.tile;
      const middle = { lon: lonOfMercX((x + 0.5) / 2 ** z), lat: latOfMercY((y + 0.5) / 2 ** z) };
      const away = Math.min(...centres.map((centre) => distanceM(centre, middle)));
      if (best && away >= bestM) continue;
      best = entry;
      bestM = away;
    }
    return best;
  }
}

/** By half its size on every side. */
function grown([west, south, east, north]: Bbox): Bbox {
  const width = east < west ? east + 360 - west : east - west;
  const [x, y] = [width / 2, (north - south) / 2];
  return width * 2 >= 360 ? [-180, south - y, 180, north + y] : [west - x, south - y, east + x, north + y];
}
