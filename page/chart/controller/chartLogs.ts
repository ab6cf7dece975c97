// How long the chart took, for whoever looks into it: bounded rows of what was asked, answered and made sharp.
import type { ChartFrameAnswer, ChartStageMs, ChartWant } from "../../../src/chart/chartMessages.ts";
import type { ChartCamera } from "../../../src/chart/style/chartStyle.ts";

/** What a request was made for. */
export type RequestCause = "attach" | "resize" | "moveend" | "style" | "layer" | "engine" | "release" | "app";

interface Row {
  /** Monotonic milliseconds. */
  readonly at: number;
}

interface RequestRow extends Row {
  readonly id: number;
  readonly want: ChartWant;
  readonly cam: ChartCamera;
  readonly readAhead: boolean;
  readonly cause: RequestCause;
}

interface FrameRow extends Row {
  readonly id: number;
  readonly want: ChartWant;
  readonly pending: number;
  readonly own: number;
  readonly readMs: number | undefined;
  readonly drawMs: number | undefined;
  /** `posted`: milliseconds on the way to the page. */
  readonly stages: ChartStageMs | undefined;
  readonly failed: number;
  readonly centre: readonly number[] | null;
  readonly readAhead: boolean;
  readonly cpuMs: number | undefined;
}

/** How long the chart was not sharp after the zoom had changed. */
export interface ZoomSharpRow extends Row {
  readonly fromZoom: number;
  readonly toZoom: number;
  readonly msToSharp: number;
  readonly readMs: number;
  readonly computeMs: number;
  readonly tilesRead: number;
  readonly fromCache: boolean;
  readonly behindMs: number;
  readonly drawMs: number;
  readonly otherMs: number;
  readonly rivals: number;
  readonly steps: number;
}

const ROWS_MAX = 400;
const ROWS_DROPPED = 200;
const SHARP_MAX = 20;

function append<R>(rows: R[], row: R): void {
  rows.push(row);
  if (rows.length > ROWS_MAX) rows.splice(0, ROWS_DROPPED);
}

export class ChartLogs {
  readonly requests: RequestRow[] = [];
  readonly frames: FrameRow[] = [];
  readonly sharpRows: ZoomSharpRow[] = [];
  readonly events: (Row & { readonly event: string })[] = [];

  mark(event: string): void {
    append(this.events, { at: performance.now(), event });
  }

  request(row: Omit<RequestRow, "at">): void {
    append(this.requests, { at: performance.now(), ...row });
  }

  frame(answer: ChartFrameAnswer, centre: readonly number[] | null): void {
    const { id, want, pending, pendingOwn: own, readMs, drawMs, stages, failed, readAhead = false, cpuMs } = answer;
    const posted = stages?.posted;
    const timed = posted === undefined ? stages : { ...stages, posted: Date.now() - posted };
    const facts = { id, want, pending, own, readMs, drawMs, stages: timed, failed, centre, readAhead, cpuMs };
    append(this.frames, { at: performance.now(), ...facts });
  }

  sharp(row: Omit<ZoomSharpRow, "at">): ZoomSharpRow {
    const timed = { at: performance.now(), ...row };
    this.sharpRows.push(timed);
    if (this.sharpRows.length > SHARP_MAX) this.sharpRows.shift();
    return timed;
  }
}

/** Short text by which two releases' records can be compared. */
export function releaseDigest(value: unknown): string {
  let digest = 5381;
  for (const character of JSON.stringify(value ?? null)) {
    digest = (Math.imul(digest, 33) ^ character.charCodeAt(0)) >>> 0;
  }
  return digest.toString(36);
}

/** The colour in the middle of a painted frame. */
export function centreColour(rgba: Uint8ClampedArray, { width, height }: ChartCamera, ext: number): readonly number[] {
  const at = 4 * ((ext + Math.floor(height / 2)) * (width + 2 * ext) + ext + Math.floor(width / 2));
  return [...rgba.subarray(at, at + 4)];
}
