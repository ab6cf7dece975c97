// The steps by which the graphics processor paints the chart, each into a texture that the next one reads.
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import { UNKNOWN } from "../../../src/chart/field/fieldCodes.ts";
import { marginOf } from "../../../src/chart/frame/frameGeometry.ts";
import { coveredRect } from "../../../src/chart/shift/frameShift.ts";
import { type IntFormat, type IntTexture, intTexture, type TextureRect, uploadTexels } from "./intTexture.ts";
import { PassProgram, type Uniforms } from "./passProgram.ts";
import { RenderTargets } from "./renderTargets.ts";
import { COAST, RAW, SUMS } from "./shaders/coastPass.ts";
import { bindEngraved, ENGRAVED, LAND } from "./shaders/engravedPass.ts";
import { bindField, bindMosaic, FIELD, fieldTables, servedRect } from "./shaders/fieldPass.ts";
import { bindColour, COLOUR, ROWS } from "./shaders/standardPass.ts";

/** The depth mosaics that a frame is painted from. */
interface DepthTextures {
  /** Lines are drawn from mosaics of their own. */
  readonly hasLines: boolean;
  coast(k: number, line: boolean): IntTexture;
  tables(): Uniforms;
}

/** A picture in straight alpha, its top row first. */
export interface GpuPicture {
  readonly tex: IntTexture;
  /** 255 where land is; in the engraved look. */
  readonly land: IntTexture | null;
}

/** What the steps draw into. */
const DRAWN: readonly IntFormat[] = ["R16UI", "R32I", "RG32I", "RGBA8UI", "R8UI"];

const wholeOf = ({ width, height }: Pick<IntTexture, "width" | "height">): TextureRect => ({
  x: 0,
  y: 0,
  width,
  height,
});

export class ChartPasses {
  readonly gl: WebGL2RenderingContext;
  readonly maxTex: number;
  readonly targets: RenderTargets;
  /** Holds 0: what a program that asks for a mask reads where there is none. */
  readonly nothing: IntTexture;
  private readonly tables: IntTexture;
  private readonly vao: WebGLVertexArrayObject;
  private readonly framebuffer: WebGLFramebuffer;
  private readonly programs: Readonly<
    Record<"sums" | "coast" | "raw" | "field" | "rows" | "colour" | "engraved" | "land", PassProgram>
  >;
  private readonly keepsRaw: boolean;

  /** `keepsRaw`: the largest target stays between uploads, for speed. */
  constructor(gl: WebGL2RenderingContext, keepsRaw: boolean) {
    this.gl = gl;
    this.keepsRaw = keepsRaw;
    this.maxTex = gl.getParameter(gl.MAX_TEXTURE_SIZE);
    const program = (fragment: string) => new PassProgram(gl, fragment);
    this.programs = {
      sums: program(SUMS),
      coast: program(COAST),
      raw: program(RAW),
      field: program(FIELD),
      rows: program(ROWS),
      colour: program(COLOUR),
      engraved: program(ENGRAVED),
      land: program(LAND),
    };
    this.targets = new RenderTargets(gl);
    this.vao = gl.createVertexArray();
    this.framebuffer = gl.createFramebuffer();
    this.nothing = intTexture(gl, null, 1, 1, "R8UI");
    const { width, height, texels } = fieldTables();
    this.tables = intTexture(gl, null, width, height, "RGBA32I");
    uploadTexels(gl, this.tables, "RGBA32I", { x: 0, y: 0, width, height }, texels);
  }

  /** Whether the device draws whole numbers of every kind that is needed. */
  canDraw(): boolean {
    const { gl } = this;
    return DRAWN.every((format) => {
      const target = intTexture(gl, null, 1, 1, format);
      this.attach(target);
      const isWhole = gl.checkFramebufferStatus(gl.FRAMEBUFFER) === gl.FRAMEBUFFER_COMPLETE;
      gl.deleteTexture(target.texture);
      return isWhole;
    });
  }

  /** To be called first, for the map leaves its own settings. */
  begin(): void {
    const { gl } = this;
    gl.bindVertexArray(this.vao);
    for (const test of [gl.BLEND, gl.DEPTH_TEST, gl.STENCIL_TEST, gl.SCISSOR_TEST, gl.CULL_FACE]) gl.disable(test);
    gl.colorMask(true, true, true, true);
  }

  end(): void {
    const { gl } = this;
    gl.bindFramebuffer(gl.FRAMEBUFFER, null);
    gl.bindVertexArray(null);
  }

  /** What is drawn or read from now on. */
  attach(into: IntTexture): void {
    const { gl } = this;
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.framebuffer);
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, into.texture, 0);
  }

  private run(name: keyof ChartPasses["programs"], into: IntTexture, rect: TextureRect, uniforms: Uniforms): void {
    this.attach(into);
    this.programs[name].run(uniforms, rect);
  }

  // Mosaics ----------------------------------------------------------------------------------------------------------

  /** A target for one mosaic: a part of a texture that may be larger. */
  rawFor(width: number, height: number): IntTexture {
    return { texture: this.targets.fit("raw", width, height).texture, width, height };
  }

  /** Gives back what was uploaded for a mosaic: texel (x, y) was (x + dx, y + dy). */
  copyRaw(coast: IntTexture, raw: IntTexture, dx: number, dy: number): void {
    const { x0, x1, y0, y1 } = coveredRect(raw, dx, dy, coast);
    if (x0 >= x1 || y0 >= y1) return;
    this.run("raw", raw, { x: x0, y: y0, width: x1 - x0, height: y1 - y0 }, { uSrc: coast, uOff: [dx, dy] });
  }

  /** `old` is used again where its size is the same, and else deleted. */
  makeCoast(raw: IntTexture, old: IntTexture | null, shift: number): IntTexture {
    const sums = this.targets.fit("sums", raw.width, raw.height);
    const uniforms = { uRaw: raw, uSize: [raw.width, raw.height] };
    this.run("sums", sums, wholeOf(raw), { ...uniforms, uShift: shift });
    const coast = intTexture(this.gl, old, raw.width, raw.height, "R32I");
    this.run("coast", coast, wholeOf(raw), { ...uniforms, uSums: sums });
    return coast;
  }

  letGoRaw(): void {
    if (!this.keepsRaw) this.targets.letGo("raw", "sums");
  }

  // Pictures ---------------------------------------------------------------------------------------------------------

  /** Paints a frame into a part of a picture. `areas`: the mask of official charts, by its row of the frame's first one. */
  paint(frame: ChartFrame, set: DepthTextures, areas: Uniforms, into: GpuPicture, x: number, y: number): void {
    const { targets } = this;
    const { width, height } = frame.geo;
    const across = width + 2 * marginOf(frame.geo);
    const down = height + 2 * marginOf(frame.geo);
    const field = targets.fit("field", across, down);
    this.paintField(frame, set, areas, field, false);
    const lineField = set.hasLines ? targets.fit("lineField", across, down) : field;
    if (set.hasLines) this.paintField(frame, set, areas, lineField, true);

    const rect = { x, y, width, height };
    const fields = { ...areas, uField: field, uLineField: lineField, uOrigin: [x, y] };
    if (frame.paint.eng) {
      this.run("engraved", into.tex, rect, { ...bindEngraved(frame), ...fields });
      if (into.land) this.run("land", into.land, rect, { ...fields, uMargin: marginOf(frame.geo) });
      return;
    }
    const rows = this.findRanges(frame, field, targets.fit("rows", width, down));
    const lineRows = set.hasLines ? this.findRanges(frame, lineField, targets.fit("lineRows", width, down)) : rows;
    this.run("colour", into.tex, rect, { ...bindColour(frame), ...fields, uR0: rows, uR1: lineRows });
  }

  private paintField(frame: ChartFrame, set: DepthTextures, areas: Uniforms, into: IntTexture, line: boolean): void {
    const { gl } = this;
    const { base, tileMosaic, noBase } = frame.data;
    this.attach(into);
    gl.clearBufferiv(gl.COLOR, 0, [UNKNOWN, 0, 0, 0]);
    const same = { ...bindField(frame), ...areas, ...set.tables(), uTables: this.tables };
    // The base layer first: the others leave it where they have nothing.
    const finer = [...new Set(tileMosaic)].filter((k) => k !== base);
    for (const k of noBase ? finer : [base, ...finer]) {
      const rect = servedRect(frame, k);
      const mosaic = { ...bindMosaic(frame, k, line), uMosaic: set.coast(k, line) };
      if (rect) this.run("field", into, rect, { ...same, ...mosaic });
    }
  }

  private findRanges({ geo, paint }: ChartFrame, field: IntTexture, into: IntTexture): IntTexture {
    const rect = { x: 0, y: 0, width: geo.width, height: geo.height + 2 * marginOf(geo) };
    this.run("rows", into, rect, { uField: field, uRadius: paint.isoR, uMargin: marginOf(geo) });
    return into;
  }

  /** Textures of its own besides the targets. */
  readonly ownTextures = 2;

  dispose(): void {
    const { gl } = this;
    this.targets.letGo();
    for (const held of [this.nothing, this.tables]) gl.deleteTexture(held.texture);
    for (const program of Object.values(this.programs)) program.dispose();
    gl.deleteFramebuffer(this.framebuffer);
    gl.deleteVertexArray(this.vao);
  }
}
