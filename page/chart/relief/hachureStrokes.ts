// Draws pencil strokes into textures: one texture for each relief tile, however many strokes it has.

import { PACKED_NUMBERS, PLATE_CELLS } from "../../../src/chart/hachure/packPlate.ts";
import { GRAIN_SALT, HACHURE } from "../../../src/chart/hachure/pencil.ts";
import { PLATE_PX } from "../../../src/chart/hachure/plate.ts";
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";

/**
 * A plate's strokes on the graphics processor, with the index that finds them there.
 * HachureStrokes.plate makes it; drop frees the texture alone, as the index is an ordinary array.
 */
export interface PlateStrokes {
  /** Two texels to a stroke. */
  readonly texture: WebGLTexture;
  /**
   * Where each cell's strokes begin, cell by cell along a row and then row by row, so a cell ends
   * where the next begins. Two entries follow the PLATE_CELLS ** 2 cells: the beginning and the
   * end of the strokes that belong to no cell.
   */
  readonly cells: Uint32Array;
}

/** Some strokes of a plate that follow each other. */
type StrokeRange = readonly [first: number, count: number];

/**
 * What drawnPlate works out for one plate and one texture, ready for HachureStrokes.draw. It
 * refers to the strokes without copying them, so they must not be dropped before the drawing.
 */
export interface DrawnPlate {
  readonly strokes: PlateStrokes;
  readonly placement: StrokePlacement;
  readonly ranges: readonly StrokeRange[];
}

/** Where a plate lies in a tile's texture, and how large. */
export interface StrokePlacement {
  /** Texture pixels to a plate pixel. */
  readonly scale: number;
  /** The plate's corner. */
  readonly x: number;
  readonly y: number;
  /** How much wider than on the plate strokes are drawn, in each channel. */
  readonly widths: readonly [number, number];
  /** The least half width, in texture pixels. */
  readonly thinnest: number;
}

/** How many strokes stand in a row of a plate's texture. */
const ROW_STROKES = 1024;
/**
 * The vertex shader divides gl_VertexID by this to find its stroke, and takes the remainder as the
 * corner. Vertex 9002 is corner 2 of stroke 1500, whose texels begin at column 1500 % 1024 * 2 =
 * 952 of row 1.
 */
const STROKE_VERTICES = 6;

/** Two triangles to a stroke. Instances of so few vertices would take many times as long without a graphics processor. */
const VERTEX = `#version 300 es
uniform highp sampler2D uStrokes;
uniform float uScale, uSide, uThinnest;
uniform vec2 uCorner, uWidths;
flat out vec2 vFrom, vAlong, vHalf;
flat out float vInk, vLength;
flat out uint vSeed;
flat out int vGrains;
out vec2 vPixel;
const int CORNERS[${STROKE_VERTICES}] = int[](0, 1, 2, 2, 1, 3);
void main() {
  int stroke = gl_VertexID / ${STROKE_VERTICES};
  ivec2 at = ivec2(stroke % ${ROW_STROKES} * 2, stroke / ${ROW_STROKES});
  vec4 ends = texelFetch(uStrokes, at, 0);
  vec4 pencil = texelFetch(uStrokes, at + ivec2(1, 0), 0);
  vFrom = ends.xy * uScale + uCorner;
  vAlong = (ends.zw - ends.xy) * uScale;
  vHalf = pencil.x * uScale * uWidths;
  vInk = pencil.y;
  vSeed = uint(pencil.z);
  float pixels = length(vAlong);
  vLength = pixels / uScale;
  // Grains smaller than a pixel cannot be told from each other.
  vGrains = pencil.w == 0.0 ? 0 : max(1, min(int(pencil.w), int(pixels / 0.8 + 0.5)));
  vec2 way = pixels > 0.0 ? vAlong / pixels : vec2(1.0, 0.0);
  float reach = max(max(vHalf.x, vHalf.y), uThinnest) + ${(2.5 * HACHURE.AA).toFixed(3)};
  int place = CORNERS[gl_VertexID % ${STROKE_VERTICES}];
  vec2 corner = vec2(float(place & 1), float(place >> 1)) * 2.0 - 1.0;
  vPixel = vFrom + vAlong * (corner.x * 0.5 + 0.5) + reach * (way * corner.x + vec2(-way.y, way.x) * corner.y);
  gl_Position = vec4(vPixel / uSide * 2.0 - 1.0, 0.0, 1.0);
}`;

/** How much a stroke covers of a pixel, for each of its two widths. The grains' hash is the tracer's. */
export const hachureCoverage = `#version 300 es
precision highp float;
precision highp int;
uniform float uThinnest;
flat in vec2 vFrom, vAlong, vHalf;
flat in float vInk, vLength;
flat in uint vSeed;
flat in int vGrains;
in vec2 vPixel;
out vec4 oCoverage;
const float AA = ${HACHURE.AA.toFixed(3)};
const float REACH = 2.5 * AA;

float grain(uint a, uint b, uint c) {
  uint h = ((a ^ 0x9E3779B9u) * 0x85EBCA6Bu) ^ ((b + 0x632BE5ABu) * 0xC2B2AE35u) ^ ((c ^ 0x27D4EB2Fu) * 0x165667B1u);
  h ^= h >> 15; h *= 0x2C1B3C6Du;
  h ^= h >> 12; h *= 0x297A2D39u;
  h ^= h >> 15;
  return float(h >> 8) / 16777216.0;
}

// The part of a soft edge that lies below x.
vec2 below(vec2 x) {
  vec2 z = abs(x) * 0.70710678;
  vec2 t = 1.0 / (1.0 + 0.3275911 * z);
  vec2 erf = 1.0 - ((((1.061405429 * t - 1.453152027) * t + 1.421413741) * t - 0.284496736) * t + 0.254829592) * t * exp(-z * z);
  return 0.5 + 0.5 * sign(x) * erf;
}

void main() {
  float squared = dot(vAlong, vAlong);
  if (squared == 0.0) discard;
  float size = sqrt(squared);
  vec2 off = vPixel - vFrom;
  float across = abs(off.x * vAlong.y - off.y * vAlong.x) / size;
  float most = max(max(vHalf.x, vHalf.y), uThinnest) + REACH;
  if (across > most) discard;
  float u = dot(off, vAlong) / squared;
  // A solid line has no grains.
  bool isSolid = vGrains == 0;
  float count = max(1.0, float(vGrains));
  int first = max(0, int(floor((u - most / size) * count)));
  int last = min(int(count) - 1, int(floor((u + most / size) * count)));
  vec2 found = vec2(0.0);
  for (int q = first; q <= last; q += 1) {
    if (!isSolid && grain(vSeed, uint(q), ${GRAIN_SALT.gap}u) < ${HACHURE.GAP.toFixed(3)}) continue;
    float part = isSolid ? 1.0 : 1.0 - ${HACHURE.JITTER.toFixed(3)} * grain(vSeed, uint(q), ${GRAIN_SALT.jitter}u);
    vec2 half_ = max(vec2(uThinnest), vHalf * part);
    float beyond = (u - clamp(u, float(q) / count, float(q + 1) / count)) * size;
    float away = sqrt(across * across + beyond * beyond);
    if (away > max(half_.x, half_.y) + REACH) continue;
    float s = (float(q) + 0.5) * vLength / count / ${HACHURE.TOOTH_CELL.toFixed(3)};
    float cell = floor(s);
    float f = s - cell;
    f = f * f * (3.0 - 2.0 * f);
    float tooth = mix(grain(vSeed, uint(cell), ${GRAIN_SALT.tooth}u), grain(vSeed, uint(cell) + 1u, ${GRAIN_SALT.tooth}u), f);
    float strength = pow(vInk * (isSolid ? 1.0 : 1.0 - ${HACHURE.TOOTH.toFixed(3)} * tooth), ${(1 / HACHURE.GAMMA).toFixed(6)});
    found = max(found, (below((half_ - away) / AA) - below((-half_ - away) / AA)) * strength);
  }
  if (max(found.x, found.y) <= 0.0) discard;
  oCoverage = vec4(pow(clamp(found, 0.0, 1.0), vec2(${HACHURE.GAMMA.toFixed(3)})), 0.0, 1.0);
}`;

/** Plate pixels that a stroke may reach beyond its beginning. */
const REACH_PX = 4;

/** Those strokes of a plate that may reach into a texture of that side. */
export function drawnPlate(strokes: PlateStrokes, placement: StrokePlacement, side: number): DrawnPlate {
  const cellPx = PLATE_PX / PLATE_CELLS;
  // The texture's near edge in plate pixels, less the reach, as a cell. With cells of 32 plate
  // pixels, a corner at -100 and a scale of 2, that is 100 / 2 - 4 = 46, so cell 1.
  const first = (corner: number) => Math.max(0, Math.floor((-corner / placement.scale - REACH_PX) / cellPx));
  // The same for the far edge: a side of 256 gives 356 / 2 + 4 = 182, so cell 5. It falls below 0
  // where the plate begins well past the texture, and then no cell is taken.
  const last = (corner: number) =>
    Math.min(PLATE_CELLS - 1, Math.floor(((side - corner) / placement.scale + REACH_PX) / cellPx));
  const ranges: StrokeRange[] = [];
  const [west, east] = [first(placement.x), last(placement.x)];
  for (let row = first(placement.y); row <= last(placement.y) && west <= east; row += 1) {
    // Cells of a row follow each other in the index, so a single range holds all from west to
    // east.
    const from = strokes.cells[row * PLATE_CELLS + west] as number;
    // For the last cell of a row, entry east + 1 is the first cell of the next row; for the very
    // last cell it is where the strokes without a cell begin. Both are the right end.
    const count = (strokes.cells[row * PLATE_CELLS + east + 1] as number) - from;
    if (count > 0) ranges.push([from, count]);
  }
  // Strokes without a cell cannot be ruled out by place, so they are added whatever the placement.
  const solid = strokes.cells[PLATE_CELLS ** 2] as number;
  const end = strokes.cells[PLATE_CELLS ** 2 + 1] as number;
  if (end > solid) ranges.push([solid, end - solid]);
  return { strokes, placement, ranges };
}

/**
 * Uploads plates, makes tile textures and draws the one into the other. Drawing changes only the
 * largest level of a texture, so mips has to follow the last draw before the tile is shown
 * smaller. All methods share one framebuffer and leave texture unit 0 and other state changed.
 */
export class HachureStrokes {
  private readonly gl: WebGL2RenderingContext;
  private readonly program: WebGLProgram;
  private readonly at: UniformLookup;
  /**
   * Holds no attributes: the shader fetches everything from the plate's texture by vertex number.
   */
  private readonly vao: WebGLVertexArrayObject | null;
  private readonly framebuffer: WebGLFramebuffer | null;

  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
    this.program = compileProgram(gl, hachureCoverage, "hachure strokes", VERTEX);
    this.at = uniformLookup(gl, this.program);
    this.vao = gl.createVertexArray();
    this.framebuffer = gl.createFramebuffer();
  }

  /**
   * Each stroke fills two RGBA texels, hence eight floats: both ends, then half width, ink, seed
   * and number of grains. PACKED_NUMBERS must agree with that. The cells are kept as the same
   * array, so the caller must not change them later.
   */
  plate(segs: Float32Array, cells: Uint32Array): PlateStrokes {
    const { gl } = this;
    const count = segs.length / PACKED_NUMBERS;
    const rows = Math.ceil(count / ROW_STROKES);
    const texture = gl.createTexture();
    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, texture);
    // Storage of size zero is an error, so an empty plate still gets 2 by 1 texels. 300 strokes
    // get 600 by 1, and 1500 get 2048 by 2.
    const width = 2 * Math.max(1, Math.min(count, ROW_STROKES));
    gl.texStorage2D(gl.TEXTURE_2D, 1, gl.RGBA32F, width, Math.max(1, rows));
    // Textures of 32-bit floats cannot be filtered without an extension; with the default filters
    // this one would be incomplete, and texelFetch would not return the numbers.
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.NEAREST);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.NEAREST);
    this.asTheyAre();
    for (let row = 0; row < rows; row += 1) {
      const first = row * ROW_STROKES;
      // The last row may be shorter: of 1500 strokes, row 1 takes 476, or 952 texels. Asking for a
      // full row would read past the end of segs.
      const texels = 2 * Math.min(ROW_STROKES, count - first);
      // The last argument counts floats, not bytes.
      gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, row, texels, 1, gl.RGBA, gl.FLOAT, segs, first * PACKED_NUMBERS);
    }
    return { texture, cells };
  }

  drop({ texture }: PlateStrokes): void {
    this.gl.deleteTexture(texture);
  }

  /** Numbers go up as they stand, not as pictures of the page. */
  private asTheyAre(): void {
    const { gl } = this;
    // These settings belong to the whole context, so they are set before each upload, whatever was
    // left there.
    gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, false);
    // Otherwise a stroke's first three numbers would be multiplied by its fourth, the y of its
    // end.
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false);
  }

  /** Coverage that was painted elsewhere, row by row from the north. */
  levelTexture(side: number, coverage: Uint8Array): WebGLTexture {
    const { gl } = this;
    const texture = this.emptyTexture(gl.R8, side);
    // Rows of single bytes lie close together. At the usual alignment of 4, a row of 2 bytes would
    // be read as if 4 long.
    gl.pixelStorei(gl.UNPACK_ALIGNMENT, 1);
    this.asTheyAre();
    gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, side, side, gl.RED, gl.UNSIGNED_BYTE, coverage);
    gl.pixelStorei(gl.UNPACK_ALIGNMENT, 4);
    gl.generateMipmap(gl.TEXTURE_2D);
    return texture;
  }

  /** Without a stroke. */
  tileTexture(side: number): WebGLTexture {
    const { gl } = this;
    const texture = this.emptyTexture(gl.RG8, side);
    // The draws that follow keep the larger value, so a tile has to start from zero.
    this.into(texture, side, () => {
      gl.clearColor(0, 0, 0, 0);
      gl.clear(gl.COLOR_BUFFER_BIT);
    });
    return texture;
  }

  private emptyTexture(format: number, side: number): WebGLTexture {
    const { gl } = this;
    const texture = gl.createTexture();
    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, texture);
    // Room for all levels down to one pixel: a side of 512 gives 9 + 1 = 10.
    gl.texStorage2D(gl.TEXTURE_2D, Math.floor(Math.log2(side)) + 1, format, side, side);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR_MIPMAP_LINEAR);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.LINEAR);
    // Without this, filtering at a tile's border would mix in the opposite edge.
    for (const way of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) gl.texParameteri(gl.TEXTURE_2D, way, gl.CLAMP_TO_EDGE);
    return texture;
  }

  /** Adds strokes to what the texture holds: where several meet, the darkest counts. */
  draw(texture: WebGLTexture, side: number, plates: readonly DrawnPlate[]): void {
    const { gl, at, vao } = this;
    this.into(texture, side, () => {
      gl.useProgram(this.program);
      gl.bindVertexArray(vao);
      gl.enable(gl.BLEND);
      // MAX takes no notice of blend factors, and a stroke drawn twice leaves the same coverage as
      // once.
      gl.blendEquation(gl.MAX);
      gl.activeTexture(gl.TEXTURE0);
      gl.uniform1i(at("uStrokes"), 0);
      gl.uniform1f(at("uSide"), side);
      for (const { strokes, placement, ranges } of plates) {
        const { scale, x, y, widths, thinnest } = placement;
        gl.bindTexture(gl.TEXTURE_2D, strokes.texture);
        gl.uniform1f(at("uScale"), scale);
        gl.uniform2f(at("uCorner"), x, y);
        gl.uniform2f(at("uWidths"), ...widths);
        gl.uniform1f(at("uThinnest"), thinnest);
        for (const [first, count] of ranges) {
          // gl_VertexID starts at the first vertex given here, so the range [1500, 2] runs from
          // vertex 9000 to 9011 and reads strokes 1500 and 1501.
          gl.drawArrays(gl.TRIANGLES, first * STROKE_VERTICES, count * STROKE_VERTICES);
        }
      }
      // ReliefComposite sets its blend factors but not the equation, and relies on addition.
      gl.blendEquation(gl.FUNC_ADD);
      gl.bindVertexArray(null);
    });
  }

  /**
   * Fills the smaller levels from the largest, which is all that draw and tileTexture write.
   */
  mips(texture: WebGLTexture): void {
    const { gl } = this;
    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, texture);
    gl.generateMipmap(gl.TEXTURE_2D);
  }

  /** Both channels, row by row from the north. */
  read(texture: WebGLTexture, side: number): readonly [Uint8Array, Uint8Array] {
    const { gl } = this;
    const pixels = new Uint8Array(4 * side * side);
    this.into(texture, side, () => gl.readPixels(0, 0, side, side, gl.RGBA, gl.UNSIGNED_BYTE, pixels));
    // Picks bytes by their position, not their value, so zeros stay and each result has side *
    // side entries.
    return [pixels.filter((_, i) => i % 4 === 0), pixels.filter((_, i) => i % 4 === 1)];
  }

  /** The map's own framebuffer is bound again afterwards by the map, which counts all state as changed. */
  private into(texture: WebGLTexture, side: number, draw: () => void): void {
    const { gl } = this;
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.framebuffer);
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0);
    gl.viewport(0, 0, side, side);
    // A scissor left on would cut off clearing as well as drawing, and so would a colour mask.
    for (const test of [gl.SCISSOR_TEST, gl.DEPTH_TEST, gl.STENCIL_TEST, gl.CULL_FACE]) gl.disable(test);
    gl.colorMask(true, true, true, true);
    draw();
    // While attached, a texture deleted elsewhere would still keep its memory.
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, null, 0);
    gl.bindFramebuffer(gl.FRAMEBUFFER, null);
  }

  /**
   * Textures handed out by plate, levelTexture and tileTexture are not freed here: they belong to
   * the caller.
   */
  dispose(): void {
    const { gl } = this;
    gl.deleteProgram(this.program);
    gl.deleteVertexArray(this.vao);
    gl.deleteFramebuffer(this.framebuffer);
  }
}
