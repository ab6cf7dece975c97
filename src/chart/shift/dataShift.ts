// Tells how the depth mosaics of one answer differ from those of the one before, so that only what changed is uploaded.
import type { BuiltTiles, MemoFrom } from "../depth/buildMemo.ts";
import type { SourceMosaic } from "../depth/officialOverlay.ts";
import { emptyUint16, letArraysGo, usedInt32 } from "../depth/spareArrays.ts";
import type { TileTest } from "../depth/tilePart.ts";
import { mosaicOrigin } from "../depthSample.ts";
import type { Mosaic, SampledFrame } from "../frame/plannedFrame.ts";
import { type DataShift, type MosaicShift, SHIFT_BLOCK } from "./shiftRecord.ts";

const TILE = 256;

/** A mosaic, its first texel counted from the world's north-west corner. */
export interface PlacedMosaic {
  readonly zs: number;
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
  readonly texels: Mosaic;
}

/** `sameTile`: whether the tile with this column and row in the world was taken unchanged. */
export function diffMosaic(
  now: PlacedMosaic,
  before: PlacedMosaic,
  sameTile: (tx: number, ty: number) => boolean = () => false,
): MosaicShift {
  const dx = now.x - before.x;
  const dy = now.y - before.y;
  const blocks: number[] = [];
  const cols = Math.ceil(now.w / SHIFT_BLOCK);
  for (let y0 = 0; y0 < now.h; y0 += SHIFT_BLOCK) {
    const y1 = Math.min(now.h, y0 + SHIFT_BLOCK);
    for (let x0 = 0; x0 < now.w; x0 += SHIFT_BLOCK) {
      const x1 = Math.min(now.w, x0 + SHIFT_BLOCK);
      const isHeld = x0 + dx >= 0 && x1 + dx <= before.w && y0 + dy >= 0 && y1 + dy <= before.h;
      const isSame =
        isHeld &&
        (sameTile(Math.floor((now.x + x0) / TILE), Math.floor((now.y + y0) / TILE)) ||
          equalBlock(now, before, x0, x1, y0, y1));
      if (!isSame) blocks.push((y0 / SHIFT_BLOCK) * cols + x0 / SHIFT_BLOCK);
    }
  }
  return { dx, dy, blocks };
}

function equalBlock(now: PlacedMosaic, before: PlacedMosaic, x0: number, x1: number, y0: number, y1: number): boolean {
  const [dx, dy] = [now.x - before.x, now.y - before.y];
  const [a, b] = [now.texels, before.texels];
  for (let y = y0; y < y1; y += 1) {
    const row = y * now.w;
    const offset = (y + dy) * before.w + dx - row;
    for (let at = row + x0; at < row + x1; at += 1) if (a[at] !== b[at + offset]) return false;
  }
  return true;
}

/** The parts of a build that the next one may use. */
interface ShiftedBuild {
  readonly mosaics: readonly Mosaic[];
  readonly sourceMosaics?: readonly SourceMosaic[] | null;
  readonly built?: BuiltTiles;
  readonly sameAsLast?: TileTest;
}

export class DataShiftMemo {
  private held: readonly PlacedMosaic[] = [];
  private sources: readonly SourceMosaic[] | null = null;
  private built: BuiltTiles | undefined;
  private readonly lent = new Set<MemoFrom>();
  private generation = 0;
  private seq: number;
  private hasAnswered = false;

  /** `firstSeq`: what no other worker of the page begins with. */
  constructor(firstSeq: number) {
    this.seq = firstSeq;
  }

  /** What the next build may take tiles from. Until it is given back nothing is written over it. */
  lend(): MemoFrom | null {
    const { built, generation } = this;
    if (!built) return null;
    const mosaics = this.held.map(({ texels }) => texels);
    const from = { built, mosaics, sources: this.sources, current: () => this.generation === generation };
    this.lent.add(from);
    return from;
  }

  giveBack(from: MemoFrom | null): void {
    if (from) this.lent.delete(from);
  }

  /** Compares a build with the last one, and keeps a copy for the next. `from`: what the build could take tiles from. */
  next(frame: SampledFrame, build: ShiftedBuild, from: MemoFrom | null): DataShift {
    const { mosaics, sameAsLast } = build;
    const base = this.hasAnswered ? this.seq : null;
    this.seq += 1;
    this.hasAnswered = true;
    const placed = placedMosaics(frame, mosaics);
    const sameTile = from?.current() && placed.length === this.held.length ? sameAsLast : undefined;
    const shifts = placed.map((now, k): MosaicShift | null => {
      const before = this.held[k];
      if (before?.zs !== now.zs || before.texels.length !== before.w * before.h) return null;
      const plan = k % frame.mosaics.length;
      return diffMosaic(now, before, sameTile && ((tx, ty) => sameTile(plan, tx, ty)));
    });
    this.giveBack(from);
    const isMoved = shifts.some(
      (shift) => shift === null || shift.dx !== 0 || shift.dy !== 0 || shift.blocks.length > 0,
    );
    this.keep(placed, build, isMoved || placed.some(({ w, h }, k) => this.held[k]?.w !== w || this.held[k]?.h !== h));
    return { base, seq: this.seq, mosaics: shifts };
  }

  /** Keeps a copy for the next build alone. */
  remember(frame: SampledFrame, build: ShiftedBuild, from: MemoFrom | null): void {
    this.giveBack(from);
    this.keep(placedMosaics(frame, build.mosaics), build, true);
  }

  /** The page holds nothing that the next answer could build on. */
  reset(): void {
    this.generation += 1;
    if (this.lent.size === 0) letArraysGo([...this.held.map(({ texels }) => texels), ...(this.sources ?? [])]);
    this.held = [];
    this.sources = null;
    this.built = undefined;
    this.hasAnswered = false;
  }

  /** `isNew`: the texels are others than those that are held. */
  private keep(
    placed: readonly PlacedMosaic[],
    { built, sourceMosaics }: Pick<ShiftedBuild, "built" | "sourceMosaics">,
    isNew: boolean,
  ): void {
    this.generation += 1;
    this.built = built;
    const isLent = [...this.lent].some(({ mosaics }) => mosaics[0] === this.held[0]?.texels);
    if (!isLent) letArraysGo(this.sources ?? []);
    this.sources = built && sourceMosaics ? sourceMosaics.map((texels) => copied(texels, emptyUint16)) : null;
    if (!isNew) return;
    if (!isLent) letArraysGo(this.held.map(({ texels }) => texels));
    this.held = placed.map((mosaic) => ({ ...mosaic, texels: copied(mosaic.texels, usedInt32) }));
  }
}

function copied<Texels extends Mosaic | SourceMosaic>(texels: Texels, memory: (length: number) => Texels): Texels {
  const own = memory(texels.length);
  own.set(texels);
  return own;
}

function placedMosaics(frame: SampledFrame, mosaics: readonly Mosaic[]): PlacedMosaic[] {
  return mosaics.flatMap((texels, k) => {
    const layout = frame.mosaics[k % frame.mosaics.length];
    if (!layout) return [];
    const { gx0, gy0 } = mosaicOrigin(frame, layout);
    return [{ zs: layout.zs, x: gx0, y: gy0, w: layout.w, h: layout.h, texels }];
  });
}
