// The last whole pictures of the view and of its surroundings. After a pan they are moved, and only what came into view is
// painted.
import type { ChartPicture } from "../../../src/chart/chartMessages.ts";
import { letArraysGo, usedInt32 } from "../../../src/chart/depth/spareArrays.ts";
import { subFrame } from "../../../src/chart/field/cameraGeometry.ts";
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import type { FrameGeometry } from "../../../src/chart/frame/frameGeometry.ts";
import type { PaintedFrame } from "../../../src/chart/paint/bandPainter.ts";
import {
  movePixels,
  type PicturePlace,
  putPixels,
  reuseKey,
  shiftOnto,
  uncoveredStrips,
} from "../../../src/chart/shift/frameShift.ts";
import type { PictureStrip } from "../../../src/chart/shift/shiftRecord.ts";

export type KeptKind = "image" | "surround";

interface KeptFrame extends PicturePlace {
  readonly key: string;
  readonly rgba: Uint8ClampedArray<ArrayBuffer>;
  readonly land: Uint8Array<ArrayBuffer> | undefined;
  readonly seq: number;
}

/** Null where it failed or nobody wants it any more. */
export type PaintPart = (frame: ChartFrame) => Promise<PaintedFrame | null>;

export interface FramePicture {
  readonly picture: ChartPicture;
  readonly geo: FrameGeometry;
  readonly seq?: number;
  readonly cpuMs: number;
  /** Nothing where the picture was moved. */
  readonly painted?: PaintedFrame;
}

/** Where a worker's sequence numbers begin, so that no other worker's are taken for its own. `random`: 0 to 1. */
export const firstSeq = (random: number): number => Math.floor(random * 2 ** 30) * 2 ** 20;

function copied(rgba: Uint8ClampedArray): Uint8ClampedArray<ArrayBuffer> {
  const copy = new Uint8ClampedArray(usedInt32(rgba.length / 4).buffer, 0, rgba.length);
  copy.set(rgba);
  return copy;
}

export class KeptFrames {
  private readonly kept = new Map<KeptKind, KeptFrame>();
  /** What the page holds. */
  private readonly sent = new Map<KeptKind, number>();
  private seq: number;

  constructor(seq: number) {
    this.seq = seq;
  }

  forget(): void {
    this.kept.clear();
    this.sent.clear();
  }

  /** The next answer is whole. */
  resync(kind: KeptKind): void {
    this.sent.delete(kind);
  }

  /** The picture went out to the page. */
  noteSent(kind: KeptKind, seq: number | undefined): void {
    if (seq === undefined) this.sent.delete(kind);
    else this.sent.set(kind, seq);
  }

  /** `keep`: the frame is whole, and may be made from the last one and kept for the next. */
  async draw(kind: KeptKind, frame: ChartFrame, keep: boolean, paint: PaintPart): Promise<FramePicture | null> {
    const key = keep ? reuseKey(frame) : "";
    for (let last = this.kept.get(kind); last?.key === key; last = this.kept.get(kind)) {
      const shift = shiftOnto(last, frame);
      if (!shift) break;
      const moved = { ...frame, geo: shift.geo };
      const drawn = await this.paintStrips(moved, shift.dx, shift.dy, paint);
      if (!drawn) return null;
      if (this.kept.get(kind) === last) return this.move(kind, last, moved, shift.dx, shift.dy, drawn);
    }

    const painted = await paint(frame);
    if (!painted) return null;
    const { rgba, land, cpuMs } = painted;
    const picture = { rgba, ...(land && { land }) };
    if (!keep) return { picture, geo: frame.geo, cpuMs, painted };
    const seq = this.nextSeq();
    const { vx, vy } = frame.data;
    const last = this.kept.get(kind);
    letArraysGo([last?.rgba, last?.land]);
    this.kept.set(kind, { key, geo: frame.geo, vx, vy, rgba: copied(rgba), land: land?.slice(), seq });
    return { picture, geo: frame.geo, seq, cpuMs, painted };
  }

  private async paintStrips(frame: ChartFrame, dx: number, dy: number, paint: PaintPart) {
    // A part may be a pixel wider than what was asked for.
    const parts = uncoveredStrips(frame.geo, dx, dy).map(({ x0, x1, y0, y1 }) => subFrame(frame, x0, x1, y0, y1));
    const painted = await Promise.all(parts.map((part) => paint(part.frame)));
    let cpuMs = 0;
    const strips: PictureStrip[] = [];
    for (const [i, { x, y, frame: part }] of parts.entries()) {
      const own = painted[i];
      if (!own) return null;
      strips.push({ x, y, w: part.geo.width, rgba: own.rgba, ...(own.land && { land: own.land }) });
      cpuMs += own.cpuMs;
    }
    return { strips, cpuMs };
  }

  private move(
    kind: KeptKind,
    last: KeptFrame,
    { geo, data: { vx, vy } }: ChartFrame,
    dx: number,
    dy: number,
    { strips, cpuMs }: { readonly strips: readonly PictureStrip[]; readonly cpuMs: number },
  ): FramePicture {
    const { rgba, land, key } = last;
    const { width, height } = geo;
    movePixels(rgba, 4, width, height, dx, dy);
    if (land) movePixels(land, 1, width, height, dx, dy);
    for (const strip of strips) {
      putPixels(rgba, 4, width, strip.rgba, strip.w, strip.x, strip.y);
      if (land && strip.land) putPixels(land, 1, width, strip.land, strip.w, strip.x, strip.y);
    }
    const seq = this.nextSeq();
    this.kept.set(kind, { key, geo, vx, vy, rgba, land, seq });
    const picture: ChartPicture =
      this.sent.get(kind) === last.seq
        ? { delta: { base: last.seq, dx, dy, land: land !== undefined, strips } }
        : { rgba: rgba.slice(), ...(land && { land: land.slice() }) };
    return { picture, geo, seq, cpuMs };
  }

  private nextSeq(): number {
    this.seq += 1;
    return this.seq;
  }
}
