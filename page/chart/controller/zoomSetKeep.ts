// The depths of zooms that were just left: zooming back shows them at once.
import type { SourceMosaic } from "../../../src/chart/depth/officialOverlay.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import type { Mosaic } from "../../../src/chart/frame/plannedFrame.ts";
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";
import type { NoDataMask } from "../depth/noDataMask.ts";

export interface KeptDepths {
  readonly data: PlannedFrame;
  readonly mosaics: readonly Mosaic[];
  readonly sourceMosaics: readonly SourceMosaic[];
  readonly cam: ChartCamera;
  readonly noData: NoDataMask | null;
  readonly bytes: number;
}

export interface ZoomSetBudget {
  readonly sets: number;
  readonly bytes: number;
}

const MIB = 2 ** 20;

/** `memoryGiB`: what the device tells of its memory. */
export function zoomSetBudget(memoryGiB: number): ZoomSetBudget {
  // A budget of 0 sets turns keeping off altogether, since keep then returns at once.
  if (memoryGiB < 3) return { sets: 0, bytes: 0 };
  return memoryGiB < 6 ? { sets: 1, bytes: 96 * MIB } : { sets: 2, bytes: 192 * MIB };
}

export class ZoomSetKeep {
  private readonly budget: ZoomSetBudget;
  /** By the depths' zoom, the newest last. */
  private readonly held = new Map<number, KeptDepths>();

  constructor(budget: ZoomSetBudget) {
    this.budget = budget;
  }

  /** The set just left always stays. */
  keep(set: KeptDepths): void {
    if (this.budget.sets === 0) return;
    // Setting a key that a Map already has leaves it in its old place, so the zoom is deleted
    // first to become the newest.
    this.held.delete(set.data.z);
    this.held.set(set.data.z, set);
    this.trim(set.data.z);
  }

  /**
   * A set of another version is dropped for good, while one that merely fails `fits` stays for a
   * later view. A set that is handed out also remains held and becomes the newest.
   */
  take(z: number, version: string | null, fits: (set: KeptDepths) => boolean): KeptDepths | null {
    const set = this.held.get(z);
    if (!set) return null;
    if (set.data.version !== version) {
      this.held.delete(z);
      return null;
    }
    if (!fits(set)) return null;
    this.held.delete(z);
    this.held.set(z, set);
    return set;
  }

  sets(): Iterable<KeptDepths> {
    return this.held.values();
  }

  clear(): void {
    this.held.clear();
  }

  private trim(spared: number): void {
    let sets = 0;
    let bytes = 0;
    for (const [z, set] of [...this.held].reverse()) {
      // The spared set counts toward neither limit, so a budget of 2 sets can leave 3 held.
      if (z === spared) continue;
      // One that is too large does not end the search. With 192 MiB, others of 100, 110 and 80
      // MiB, newest first, leave the 100 and the 80.
      if (sets < this.budget.sets && bytes + set.bytes <= this.budget.bytes) {
        sets += 1;
        bytes += set.bytes;
      } else {
        this.held.delete(z);
      }
    }
  }
}
