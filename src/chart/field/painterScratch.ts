// What one paint of one frame keeps: its mosaics with what was found out about their texels, and its tiles' cores.
import { FREE_E0, FREE_LAND, Q, UNKNOWN } from "../depthCodes.ts";
import type { Mosaic, MosaicLayout, SampledFrame } from "../frame/plannedFrame.ts";
import { fieldLevels } from "../style/contourLevels.ts";
import { type ChartFrame, lineMosaics } from "./chartFrame.ts";
import { CUBIC_HOLD, LINE_HOLD, NOT_SIGNED } from "./sharedNumbers.ts";

/** What a block of texels holds. */
export const HAS_WATER = 1;
export const HAS_LAND = 2;
/** A texel that is no plain elevation. */
export const HAS_CODE = 4;

/** One mosaic of a frame as the samplers read it. What is found out about its texels is kept for the paint. */
export class MosaicEntry {
  readonly texels: Mosaic;
  readonly x0: number;
  readonly y0: number;
  readonly w: number;
  readonly h: number;
  /** How many zooms it lies above the frame's. */
  readonly dz: number;
  /** How far a high point is held, in quanta of this mosaic's texels. */
  readonly hold: number;
  readonly cubic: boolean;
  readonly smoothLines: boolean;
  /** Flags of each cell, the square between a texel and the next ones; 0 where nothing is known yet. */
  readonly cells: Uint16Array;
  readonly #shift: number;
  #signs: Int16Array | undefined;
  #blocks: Uint8Array | undefined;

  constructor(texels: Mosaic, { zs, x0, y0, w, h }: MosaicLayout, z: number, hold: number, shift: number) {
    this.texels = texels;
    this.x0 = x0;
    this.y0 = y0;
    this.w = w;
    this.h = h;
    this.dz = z - zs;
    this.hold = (hold + 2 ** this.dz - 1) >> this.dz;
    this.cubic = this.hold <= CUBIC_HOLD;
    this.smoothLines = this.hold <= LINE_HOLD;
    this.cells = new Uint16Array(this.w * this.h);
    this.#shift = shift;
  }

  get signs(): Int16Array {
    this.#signs ??= new Int16Array(this.w * this.h).fill(NOT_SIGNED);
    return this.#signs;
  }

  /** For each block of 4 by 4 texels what it and its neighbours hold: one before, two after it, each way. */
  get blocks(): Uint8Array {
    this.#blocks ??= blocksAround(this.texels, this.w, this.h, this.#shift);
    return this.#blocks;
  }
}

export const blocksAcross = (texels: number): number => (texels + 3) >> 2;

function blocksAround(texels: Mosaic, w: number, h: number, shift: number): Uint8Array {
  const bw = blocksAcross(w);
  const bh = blocksAcross(h);
  const own = new Uint8Array(bw * bh);
  for (let j = 0; j < h; j += 1) {
    const row = (j >> 2) * bw;
    for (let i = 0; i < w; i += 1) {
      const value = texels[j * w + i] as number;
      const at = row + (i >> 2);
      let held = own[at] as number;
      if (value !== UNKNOWN) held |= value < shift ? HAS_WATER : HAS_LAND;
      if (value <= FREE_E0 || value >= FREE_LAND) held |= HAS_CODE;
      own[at] = held;
    }
  }
  return spread(spread(own, bw, bh, 1, bw), bh, bw, bw, 1);
}

/** Joins each block with the one before and the two after it, along lines of `length` blocks. */
function spread(from: Uint8Array, length: number, lines: number, step: number, next: number): Uint8Array {
  const to = new Uint8Array(from.length);
  for (let line = 0; line < lines; line += 1) {
    const start = line * next;
    const end = start + (length - 1) * step;
    for (let at = start; at <= end; at += step) {
      let held = from[at] as number;
      if (at > start) held |= from[at - step] as number;
      if (at + step <= end) held |= from[at + step] as number;
      if (at + 2 * step <= end) held |= from[at + 2 * step] as number;
      to[at] = held;
    }
  }
  return to;
}

export function mosaicEntries({ data, geo, paint }: ChartFrame, texels: readonly Mosaic[]): MosaicEntry[] {
  return data.mosaics.map((layout, k) => {
    const mosaic = texels[k];
    if (!mosaic || mosaic.length !== layout.w * layout.h) throw new Error(`chart frame without its mosaic ${k}`);
    return new MosaicEntry(mosaic, layout, data.z, geo.hold, paint.shift);
  });
}

/** Served data is complete nowhere in a frame tile, everywhere in it, or to be asked point by point. */
export const CORE_NOWHERE = 0;
export const CORE_EVERYWHERE = 1;
export const CORE_SOMEWHERE = 2;

const TILE_QUANTA = 256 * Q;

export function tileCoreClass({ cores, official }: SampledFrame, tx: number, ty: number): number {
  const left = tx * TILE_QUANTA;
  const right = left + TILE_QUANTA - 1;
  const top = ty * TILE_QUANTA;
  const bottom = top + TILE_QUANTA - 1;
  let found = official.length > 0 ? CORE_SOMEWHERE : CORE_NOWHERE;
  for (let r = 0; r + 3 < cores.length; r += 4) {
    const x0 = cores[r] as number;
    const x1 = cores[r + 1] as number;
    const y0 = cores[r + 2] as number;
    const y1 = cores[r + 3] as number;
    if (left >= x0 && right < x1 && top > y0 && bottom <= y1) return CORE_EVERYWHERE;
    if (right >= x0 && left < x1 && bottom > y0 && top <= y1) found = CORE_SOMEWHERE;
  }
  return found;
}

export class PainterScratch {
  readonly frame: ChartFrame;
  /** Whether contour lines are read, not the depths themselves. */
  readonly line: boolean;
  readonly shift: number;
  readonly entries: readonly MosaicEntry[];
  readonly levels: Int32Array;
  readonly tileCores: Uint8Array;
  /** Whether areas are loading, failed or left to official charts. */
  readonly hasHoles: boolean;
  /** 1 when the last value read is that of a high point held against interpolation. */
  held = 0;

  constructor(frame: ChartFrame, texels: readonly Mosaic[], line = false) {
    const { data, paint } = frame;
    this.frame = frame;
    this.line = line;
    this.shift = paint.shift;
    this.entries = mosaicEntries(frame, line ? lineMosaics(data, texels) : texels);
    this.levels = fieldLevels(paint);
    this.tileCores = Uint8Array.from({ length: data.ftw * data.fth }, (_, t) =>
      tileCoreClass(data, data.ftx0 + (t % data.ftw), data.fty0 + Math.floor(t / data.ftw)),
    );
    this.hasHoles = data.clears.length + (data.loading?.length ?? 0) + (data.failed?.length ?? 0) > 0;
  }
}
