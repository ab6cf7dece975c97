// One planned frame's depth mosaics on the graphics processor, and what tells where each serves.
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import { type FrameGeometry, marginOf } from "../../../src/chart/frame/frameGeometry.ts";
import type { PlannedFrame } from "../../../src/chart/frame/framePlan.ts";
import type { Mosaic } from "../../../src/chart/frame/plannedFrame.ts";
import { areaMask } from "../../../src/chart/masks/areaMask.ts";
import { type DataShift, type MosaicShift, SHIFT_BLOCK } from "../../../src/chart/shift/shiftRecord.ts";
import type { ChartPasses } from "./chartPasses.ts";
import { type IntTexture, intTexture, uploadTexels } from "./intTexture.ts";
import type { Uniforms } from "./passProgram.ts";

/**
 * `set` takes in a new plan, and `levelAt` brings its shores to the water level before painting;
 * `coast`, `tables` and `areasFor` then hand out what the programs read. The textures belong to
 * this object and are held until they are replaced, dropped or cleared.
 */
export class ChartDataSet {
  /** The plan that the mosaics were built from. */
  data: PlannedFrame | null = null;
  /** The depth mosaics, then those of the contour lines where they are drawn from others. */
  private coasts: IntTexture[] = [];
  /** The water's level that the shores in them were told for. */
  private shift = 0;
  /**
   * The number of the record that the textures stand at; null when they came without one, and then
   * the next mosaics are uploaded whole.
   */
  private shiftSeq: number | null = null;
  private index: IntTexture | null = null;
  private cores: IntTexture | null = null;
  private holes: IntTexture | null = null;
  private areas: IntTexture | null = null;
  /**
   * Compared by identity: an equal geometry in another object has its mask made anew.
   */
  private areasOf: FrameGeometry | null = null;
  private readonly passes: ChartPasses;

  constructor(passes: ChartPasses) {
    this.passes = passes;
  }

  /** With a record that builds on what is here only changed blocks are uploaded. */
  set(data: PlannedFrame, mosaics: readonly Mosaic[], record: DataShift | null): void {
    const { gl, maxTex } = this.passes;
    // Checked before anything is changed, so a plan that is too large throws and leaves the former
    // one in place.
    for (const { w, h } of data.mosaics) {
      if (w > maxTex || h > maxTex) throw new Error(`chart mosaic ${w}×${h} exceeds the GPU's ${maxTex}`);
    }
    // Takes the surplus out of the list and frees it: from six mosaics to four, the last two go.
    for (const spare of this.coasts.splice(mosaics.length)) gl.deleteTexture(spare.texture);
    // Moving what is here works only if the record starts from exactly this state: with 7 held,
    // its `base` must be 7. Without the null check, the count alone would not tell that the
    // textures have no number.
    const isNext = record?.base === this.shiftSeq && this.shiftSeq !== null && this.coasts.length === mosaics.length;
    this.shiftSeq = record?.seq ?? null;
    mosaics.forEach((texels, k) => {
      // The contour lines' mosaics follow the depth mosaics and share their layouts: with three
      // layouts, mosaic 3 takes layout 0 again.
      const layout = data.mosaics[k % data.mosaics.length];
      if (!layout) return;
      const { w, h } = layout;
      const raw = this.passes.rawFor(w, h);
      const old = this.coasts[k];
      const moved = isNext ? record.mosaics[k] : null;
      if (old && moved) {
        // The old depths are copied to their new place first, then the changed blocks are written
        // over them; the other way round, the copy would overwrite the new blocks.
        this.passes.copyRaw(old, raw, moved.dx, moved.dy);
        uploadBlocks(gl, raw, texels, moved);
      } else {
        uploadTexels(gl, raw, "R32I", { x: 0, y: 0, width: w, height: h }, texels);
      }
      this.coasts[k] = this.passes.makeCoast(raw, old ?? null, this.shift);
    });
    this.passes.letGoRaw();
    this.setTables(data);
    this.data = data;
  }

  private setTables(data: PlannedFrame): void {
    const { gl } = this.passes;
    const { ftw: width, fth: height } = data;
    this.index = intTexture(gl, this.index, width, height, "R32I");
    uploadTexels(gl, this.index, "R32I", { x: 0, y: 0, width, height }, data.tileMosaic);
    this.cores = rectTexture(gl, this.cores, data.cores);
    // Loading rectangles lie before failed ones, and `tables` tells them apart by the counts
    // alone, so both must keep this order.
    this.holes = rectTexture(gl, this.holes, Int32Array.of(...(data.loading ?? []), ...(data.failed ?? [])));
    this.forgetAreas();
  }

  /** To be called before a frame is painted: shores lie elsewhere at another water level. */
  levelAt(shift: number): void {
    if (shift === this.shift) return;
    this.shift = shift;
    // The depths are read back out of each coast texture, so a new level needs no upload from the
    // mosaics.
    this.coasts = this.coasts.map((coast) => {
      const raw = this.passes.rawFor(coast.width, coast.height);
      this.passes.copyRaw(coast, raw, 0, 0);
      return this.passes.makeCoast(raw, coast, shift);
    });
    this.passes.letGoRaw();
  }

  get hasLines(): boolean {
    return this.coasts.length > (this.data?.mosaics.length ?? 0);
  }

  /**
   * Line mosaics start after the plan's own: with three of those, line mosaic 1 is entry 4. Ask
   * `hasLines` before asking for one, as a missing entry throws.
   */
  coast(k: number, line: boolean): IntTexture {
    const coast = this.coasts[line ? k + (this.data?.mosaics.length ?? 0) : k];
    if (!coast) throw new Error(`chart data without its mosaic ${k}`);
    return coast;
  }

  /** What the field's program asks of a place. */
  tables(): Uniforms {
    const { index, cores, holes, data } = this;
    if (!index || !cores || !holes || !data) throw new Error("chart data not set on the GPU");
    // A rectangle is four integers. `uNHoles` holds two ends, not two counts: two loading and one
    // failed give [2, 3]. The counts also keep the single texel of an empty table from being taken
    // for a rectangle.
    const loading = (data.loading?.length ?? 0) / 4;
    return {
      uIdx: index,
      uCores: cores,
      uNCores: data.cores.length / 4,
      uHoles: holes,
      uNHoles: [loading, loading + (data.failed?.length ?? 0) / 4],
    };
  }

  /** The mask of official charts and cleared areas, for each pixel of a frame and its margin. */
  areasFor({ geo, data }: ChartFrame): Uniforms {
    const { gl, nothing } = this.passes;
    if (data.clears.length + data.official.length === 0) return { uAreas: nothing, uAreasOn: false };
    // The mask depends on the plan as well as the geometry; `set` drops it, so here only the
    // geometry has to be compared.
    if (!this.areas || this.areasOf !== geo) {
      const width = geo.width + 2 * marginOf(geo);
      const height = geo.height + 2 * marginOf(geo);
      this.areas = intTexture(gl, this.areas, width, height, "R8UI");
      uploadTexels(gl, this.areas, "R8UI", { x: 0, y: 0, width, height }, areaMask(data, geo));
      this.areasOf = geo;
    }
    return { uAreas: this.areas, uAreasOn: true };
  }

  private forgetAreas(): void {
    if (this.areas) this.passes.gl.deleteTexture(this.areas.texture);
    this.areas = null;
    this.areasOf = null;
  }

  get textures(): number {
    return this.coasts.length + [this.index, this.cores, this.holes, this.areas].filter((held) => held !== null).length;
  }

  get bytes(): number {
    if (!this.data) return 0;
    const { ftw, fth, cores } = this.data;
    const coasts = this.coasts.reduce((sum, { width, height }) => sum + width * height * 4, 0);
    return coasts + ftw * fth * 4 + 4 * Math.max(4, cores.length) + this.areaBytes;
  }

  get areaBytes(): number {
    return this.areas ? this.areas.width * this.areas.height : 0;
  }

  /**
   * The water level is kept, so the next `set` makes its shores for it. With `shiftSeq` null that
   * one uploads everything.
   */
  clear(): void {
    const { gl } = this.passes;
    for (const held of [...this.coasts, this.index, this.cores, this.holes]) if (held) gl.deleteTexture(held.texture);
    this.forgetAreas();
    this.coasts = [];
    this.index = null;
    this.cores = null;
    this.holes = null;
    this.shiftSeq = null;
    this.data = null;
  }
}

/**
 * Blocks are numbered row by row: with 5 columns, block 7 lies in column 2 of row 1. Those at the
 * right and lower edges are cut to the texture's size. `start` and `rowLength` let the upload read
 * a block straight out of the whole mosaic, without a copy.
 */
function uploadBlocks(gl: WebGL2RenderingContext, raw: IntTexture, texels: Mosaic, { blocks }: MosaicShift): void {
  const cols = Math.ceil(raw.width / SHIFT_BLOCK);
  for (const block of blocks) {
    const x = (block % cols) * SHIFT_BLOCK;
    const y = Math.floor(block / cols) * SHIFT_BLOCK;
    const width = Math.min(SHIFT_BLOCK, raw.width - x);
    const height = Math.min(SHIFT_BLOCK, raw.height - y);
    const place = { start: y * raw.width + x, rowLength: raw.width };
    uploadTexels(gl, raw, "R32I", { x, y, width, height }, texels, place);
  }
}

/** One rectangle a texel; at least one, for a texture cannot be empty. */
function rectTexture(gl: WebGL2RenderingContext, old: IntTexture | null, rects: Int32Array): IntTexture {
  // With no rectangles the one texel is left unwritten, so a reader has to go by the count.
  const width = Math.max(1, rects.length / 4);
  const texture = intTexture(gl, old, width, 1, "RGBA32I");
  if (rects.length > 0) uploadTexels(gl, texture, "RGBA32I", { x: 0, y: 0, width, height: 1 }, rects);
  return texture;
}
