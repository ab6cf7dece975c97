// What one paint of one frame keeps: its mosaics with what was found out about their texels, and its tiles' cores.
import { emptyUint16, letArraysGo } from "../depth/spareArrays.ts";
import { holdIn, TILE_QUANTA } from "../frame/framePlaces.ts";
import type { Mosaic, MosaicLayout, SampledFrame } from "../frame/plannedFrame.ts";
import { fieldLevels } from "../style/paintRecord.ts";
import { type ChartFrame, lineMosaics } from "./chartFrame.ts";
import { CUBIC_HOLD, NOT_SIGNED } from "./sharedNumbers.ts";
import { NO_BLOCKS, type TexelBlocks, texelBlocks } from "./texelBlocks.ts";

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
  /** Whether its depths may be interpolated in curves. */
  readonly cubic: boolean;
  /** Flags of each cell; 0 where nobody has asked. */
  cells = new Uint16Array();
  /** Shore signs of each texel. */
  signs = new Int16Array();
  blocks: TexelBlocks = NO_BLOCKS;
  /** Whether a shore passes near a block; 0 where nobody has asked. */
  shores = new Uint8Array();

  constructor(texels: Mosaic, { zs, x0, y0, w, h }: MosaicLayout, { geo, data }: ChartFrame, line: boolean) {
    this.texels = texels;
    this.x0 = x0 | 0;
    this.y0 = y0 | 0;
    this.w = w;
    this.h = h;
    this.dz = data.z - zs;
    this.hold = holdIn(this.dz, geo);
    this.cubic = !line && this.hold <= CUBIC_HOLD;
  }

  /** Takes memory for what will be found out. */
  open(): this {
    if (this.cells.length > 0) return this;
    const texels = this.w * this.h;
    this.cells = emptyUint16(texels);
    this.signs = new Int16Array(emptyUint16(texels).buffer, 0, texels).fill(NOT_SIGNED);
    this.blocks = texelBlocks(this.texels, this.w, this.h);
    this.shores = new Uint8Array(this.blocks.low.length);
    return this;
  }

  /** Leaves its memory to others. */
  close(): void {
    letArraysGo([this.cells, this.signs, this.blocks.low, this.blocks.high]);
  }
}

export function mosaicEntries(frame: ChartFrame, texels: readonly Mosaic[], line = false): MosaicEntry[] {
  return frame.data.mosaics.map((layout, k) => {
    const mosaic = texels[k];
    if (mosaic?.length !== layout.w * layout.h) throw new Error(`chart frame without its mosaic ${k}`);
    return new MosaicEntry(mosaic, layout, frame, line);
  });
}

/** Served data is complete nowhere in a frame tile, everywhere in it, or to be asked point by point. */
export const CORE_NOWHERE = 0;
export const CORE_EVERYWHERE = 1;
export const CORE_SOMEWHERE = 2;

function tileCoreClass({ cores, official }: SampledFrame, tx: number, ty: number): number {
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

export const rockElevation = ({ shift, vs }: Pick<ChartFrame["paint"], "shift" | "vs">): number =>
  shift - Math.max(vs - 1, 0);

export class PainterScratch {
  readonly frame: ChartFrame;
  /** Whether contour lines are read, not the depths themselves. */
  readonly line: boolean;
  readonly shift: number;
  /** From this elevation on a high point is a rock: dry, or with very shallow water over it. */
  readonly rock: number;
  readonly entries: readonly MosaicEntry[];
  readonly levels: Int32Array;
  readonly tileCores: Uint8Array;
  /** Whether areas are loading, failed or left to official charts. */
  readonly hasHoles: boolean;
  /** 1 when the last value read is that of a high point held against interpolation. */
  held = 0;
  /** False once a run met a place without a surveyed depth: this run, and any. */
  isPlain = true;
  isSurveyed = true;
  /** Four elevations on their way into the interpolation. */
  readonly corners = new Int32Array(4);

  constructor(frame: ChartFrame, texels: readonly Mosaic[], line = false) {
    const { data, paint } = frame;
    this.frame = frame;
    this.line = line;
    this.shift = paint.shift;
    this.rock = rockElevation(paint);
    this.entries = mosaicEntries(frame, line ? lineMosaics(data, texels) : texels, line);
    this.levels = fieldLevels(paint);
    this.tileCores = Uint8Array.from({ length: data.ftw * data.fth }, (_, t) =>
      tileCoreClass(data, data.ftx0 + (t % data.ftw), data.fty0 + Math.floor(t / data.ftw)),
    );
    this.hasHoles = data.clears.length + (data.loading?.length ?? 0) + (data.failed?.length ?? 0) > 0;
  }

  /** Nothing can be read any more: its memory is left to others. */
  close(): void {
    for (const entry of this.entries) entry.close();
  }
}
