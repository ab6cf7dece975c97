// What the last depth builds took, for diagnostics. Every answer takes along what was not sent yet.
import type { BuildRecord, ChartFrameRequest } from "../../../src/chart/chartMessages.ts";
import { type DepthBuild, stageMs } from "../../../src/chart/depth/depthBuild.ts";
import { mosaicOrigin } from "../../../src/chart/depthSample.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import type { FieldTileMemo } from "../../land/coastTileMemo.ts";

/**
 * Reached only when no answer takes the records for a long while.
 */
const MOST = 64;
const MIB = 2 ** 20;

/**
 * Keeps the records of ended builds until an answer takes them. Each record is handed out once.
 */
export class BuildLog {
  private readonly memo: FieldTileMemo;
  private records: BuildRecord[] = [];

  constructor(memo: FieldTileMemo) {
    this.memo = memo;
  }

  /** Gives a function that is told how the build ended: null when nobody wanted it any more. */
  begin({ id, want }: ChartFrameRequest, frame: PlannedFrame): (build: DepthBuild | null) => void {
    // The monotonic clock measures the duration; the wall clock below dates the record.
    const startedAt = performance.now();
    const at = Date.now();
    // The memo's counters only make sense as differences: 10 made at the start and 13 at the end
    // give `freeMade` 3. Work that other builds did on the same memo meanwhile is counted in.
    const { made, stale, let: gone } = this.memo;
    return (build) => {
      const { reuse } = build ?? {};
      const { memo } = this;
      this.records.push({
        id,
        want,
        at,
        ms: Math.round(performance.now() - startedAt),
        ...stageMs,
        done: build !== null,
        ...(reuse && { took: reuse.taken, tookLines: reuse.bandTaken, made: reuse.made }),
        freeMade: memo.made - made,
        freeStale: memo.stale - stale,
        freeLet: memo.let - gone,
        freeKeptMB: Math.round((memo.stats()["fields.bytes"] ?? 0) / MIB),
        ...(memo.made > made && { freeBy: memo.summary() }),
        z: frame.z,
        mz: frame.mosaics
          .map((mosaic) => {
            const { gx0, gy0 } = mosaicOrigin(frame, mosaic);
            // Zoom, origin and size in one word pair, as in "13:4,7 512x256".
            return `${mosaic.zs}:${gx0},${gy0} ${mosaic.w}x${mosaic.h}`;
          })
          .join(" "),
      });
      // The 65th record pushes out the oldest.
      if (this.records.length > MOST) this.records.shift();
    };
  }

  take(): readonly BuildRecord[] {
    const taken = this.records;
    // A new array takes over, so later builds do not change the one handed out.
    this.records = [];
    return taken;
  }
}
