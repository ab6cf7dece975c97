// The two programs that draw vessels: one for pictures, one for lines and rings. All lengths are CSS pixels.

import type { ColourParts } from "../gpu/glColour.ts";
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import type { ScreenPoint } from "../map/chartHost.ts";

/** What is drawn on, and how many of its pixels make a CSS pixel. */
export interface Screen {
  readonly width: number;
  readonly height: number;
  readonly ratio: number;
}

export interface RgbaPicture {
  /** Device pixels. */
  readonly width: number;
  readonly height: number;
  /**
   * Four bytes a pixel, with colours not yet multiplied by their opacity: `upload` has that done.
   */
  readonly data: Uint8ClampedArray;
  /** Device pixels for each CSS pixel. */
  readonly ratio: number;
}

/** A square about a point, turned: each program gets its corners without any buffer. */
const QUAD = `#version 300 es
uniform vec2 uAt;
uniform vec2 uAlong;
uniform vec2 uHalf;
uniform vec2 uScreen;
out vec2 vCorner;
out vec2 vAt;
void main() {
  vCorner = vec2((gl_VertexID & 1) == 0 ? -1.0 : 1.0, gl_VertexID < 2 ? -1.0 : 1.0);
  vec2 off = vCorner * uHalf;
  vAt = uAt + uAlong * off.x + vec2(-uAlong.y, uAlong.x) * off.y;
  gl_Position = vec4(vAt.x / uScreen.x * 2.0 - 1.0, 1.0 - vAt.y / uScreen.y * 2.0, 0.0, 1.0);
}`;

/**
 * Corners from -1 to 1 become texture coordinates from 0 to 1. The picture's colours are already
 * multiplied by their alpha, so fading her scales all four parts alike.
 */
const SPRITE = `#version 300 es
precision highp float;
uniform sampler2D uPicture;
uniform float uOpacity;
in vec2 vCorner;
in vec2 vAt;
out vec4 colour;
void main() {
  colour = texture(uPicture, vCorner * 0.5 + 0.5) * uOpacity;
}`;

/**
 * Finds how much of each pixel is covered from its distance to the shape's edge. `within` takes
 * the room inside the edge: at ratio 2, 0.25 px inside is full, the edge itself half and 0.25 px
 * outside nothing, a ramp of one device pixel. An outer radius above 0 chooses the ring, otherwise
 * it is a line. Dashes count from `uFrom`: with 6 on and 4 off, a point 8 px along has min(8, -2)
 * = -2 and stays empty.
 */
const SHAPE = `#version 300 es
precision highp float;
uniform vec2 uFrom;
uniform vec2 uTo;
uniform float uWide;
uniform bool uRound;
uniform vec2 uDash;
uniform vec2 uRing;
uniform float uRatio;
uniform vec4 uColour;
in vec2 vCorner;
in vec2 vAt;
out vec4 colour;
float within(float room) {
  return clamp(room * uRatio + 0.5, 0.0, 1.0);
}
void main() {
  float cover;
  if (uRing.y > 0.0) {
    float from = distance(vAt, uFrom);
    cover = within(uRing.y - from) * within(from - uRing.x);
  } else {
    vec2 way = uTo - uFrom;
    float far = length(way);
    vec2 along = far > 0.0 ? way / far : vec2(1.0, 0.0);
    vec2 off = vAt - uFrom;
    float on = dot(off, along);
    float side = abs(dot(off, vec2(-along.y, along.x)));
    float beyond = max(-on, on - far);
    cover = uRound ? within(uWide - length(vec2(max(beyond, 0.0), side))) : within(uWide - side) * within(-beyond);
    if (uDash.x > 0.0) {
      float at = mod(on, uDash.x + uDash.y);
      cover *= within(min(at, uDash.x - at));
    }
  }
  colour = vec4(uColour.rgb, 1.0) * uColour.a * cover;
}`;

interface Program {
  readonly program: WebGLProgram;
  readonly u: UniformLookup;
}

/**
 * Without the optional parts a line has square ends and no gaps.
 */
export interface LineLook {
  /** Half of the line's width. */
  readonly half: number;
  readonly colour: ColourParts;
  readonly isRound?: boolean;
  /** On and off. */
  readonly dash?: readonly [on: number, off: number];
}

/**
 * Draws between `begin` and `end`. Pictures need `beginPictures` first, and again after any
 * segment or ring, since those switch to the other program. Later calls paint over earlier ones.
 */
export class AisShapes {
  private readonly gl: WebGL2RenderingContext;
  private readonly sprite: Program;
  private readonly shape: Program;
  private readonly vao: WebGLVertexArrayObject;
  /**
   * Replaced by `begin`. The shaders divide by width and height, so neither may be 0.
   */
  private screen: Screen = { width: 1, height: 1, ratio: 1 };

  /** Throws what the driver says. */
  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
    const made = (fragment: string, name: string): Program => {
      const program = compileProgram(gl, fragment, name, QUAD);
      return { program, u: uniformLookup(gl, program) };
    };
    this.sprite = made(SPRITE, "vessel pictures");
    this.shape = made(SHAPE, "vessel lines");
    // Stays empty: the corners come from the vertex number. Having its own keeps attributes that
    // other code has set on this context out of these draws.
    this.vao = gl.createVertexArray();
  }

  /** A lost context takes all of it along, and the one that comes back knows none of it. */
  get isThere(): boolean {
    return this.gl.isProgram(this.sprite.program);
  }

  /**
   * Textures from `upload` are not among these; whoever holds them gives them to `release`.
   */
  free(): void {
    const { gl } = this;
    gl.deleteProgram(this.sprite.program);
    gl.deleteProgram(this.shape.program);
    gl.deleteVertexArray(this.vao);
  }

  begin(screen: Screen): void {
    const { gl } = this;
    this.screen = screen;
    gl.bindVertexArray(this.vao);
    // The corners run clockwise on the screen, which by default counts as a back side, so culling
    // would drop every square.
    gl.disable(gl.CULL_FACE);
    gl.enable(gl.BLEND);
    // For colours already multiplied by their alpha, as both programs put out. The usual source
    // alpha factor would darken soft edges.
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
  }

  end(): void {
    // Otherwise attributes set by later code would land in this array. Blending and culling stay
    // as `begin` left them.
    this.gl.bindVertexArray(null);
  }

  /**
   * Makes a new texture at each call, which the caller owns.
   */
  upload({ width, height, data }: RgbaPicture): WebGLTexture {
    const { gl } = this;
    const texture = gl.createTexture();
    gl.bindTexture(gl.TEXTURE_2D, texture);
    // This setting belongs to the whole context, so it is put back after the upload; other code's
    // textures would change with it.
    const before: unknown = gl.getParameter(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL);
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, true);
    // A view of the same memory without a copy. Offset and length matter where the picture is only
    // a part of a larger buffer.
    const bytes = new Uint8Array(data.buffer, data.byteOffset, data.byteLength);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, bytes);
    gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, before === true);
    // The default for shrinking needs mipmaps, and without them the texture would be drawn black.
    for (const side of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) gl.texParameteri(gl.TEXTURE_2D, side, gl.LINEAR);
    for (const edge of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) {
      // When repeated, smoothing at one edge would mix in pixels from the opposite one.
      gl.texParameteri(gl.TEXTURE_2D, edge, gl.CLAMP_TO_EDGE);
    }
    return texture;
  }

  release(texture: WebGLTexture): void {
    this.gl.deleteTexture(texture);
  }

  /** Many pictures in a row: their program is chosen once. */
  beginPictures(): void {
    const { gl, sprite, screen } = this;
    gl.useProgram(sprite.program);
    gl.activeTexture(gl.TEXTURE0);
    gl.uniform1i(sprite.u("uPicture"), 0);
    gl.uniform2f(sprite.u("uScreen"), screen.width, screen.height);
  }

  /** In the middle of `at`, turned clockwise. */
  picture(
    texture: WebGLTexture,
    { width, height, ratio }: Pick<RgbaPicture, "width" | "height" | "ratio">,
    at: ScreenPoint,
    turn: number,
    opacity: number,
  ): void {
    const { gl, sprite } = this;
    gl.bindTexture(gl.TEXTURE_2D, texture);
    gl.uniform2f(sprite.u("uAt"), at.x, at.y);
    // The way the picture's right side points. As y runs downwards, a quarter turn gives (0, 1),
    // which is clockwise.
    gl.uniform2f(sprite.u("uAlong"), Math.cos(turn), Math.sin(turn));
    // Half the size in CSS pixels, because corners run from -1 to 1: 44 device pixels at ratio 2
    // give 11.
    gl.uniform2f(sprite.u("uHalf"), width / ratio / 2, height / ratio / 2);
    gl.uniform1f(sprite.u("uOpacity"), opacity);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  }

  /**
   * Lays a square about the middle of the line, turned along it, and lets the shader cut out the
   * shape. From (0, 0) to (30, 40) with half 2 the length is 50, the middle (15, 20) and the
   * square reaches 28.5 along and 3.5 across. The extra 1.5 px leaves room for the soft edge.
   */
  segment(a: ScreenPoint, b: ScreenPoint, { half, colour, isRound = false, dash = [0, 0] }: LineLook): void {
    const { gl } = this;
    const [x, y] = [b.x - a.x, b.y - a.y];
    const far = Math.hypot(x, y);
    const { u } = this.beginShape({ x: a.x + x / 2, y: a.y + y / 2 }, far / 2 + half + 1.5, half + 1.5, colour);
    // A line without length has no direction; any unit vector will do and spares a division by 0.
    gl.uniform2f(u("uAlong"), far > 0 ? x / far : 1, far > 0 ? y / far : 0);
    gl.uniform2f(u("uFrom"), a.x, a.y);
    gl.uniform2f(u("uTo"), b.x, b.y);
    gl.uniform1f(u("uWide"), half);
    gl.uniform1i(u("uRound"), isRound ? 1 : 0);
    gl.uniform2f(u("uDash"), ...dash);
    // A program keeps its uniforms from draw to draw. After a ring, its radii would still be set
    // and this line would come out as a ring.
    gl.uniform2f(u("uRing"), 0, 0);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  }

  /**
   * `outer` must be above 0, or the shader takes this for a line. The line's own uniforms may keep
   * old values, as the ring's branch does not read them.
   */
  ringAt(at: ScreenPoint, inner: number, outer: number, colour: ColourParts): void {
    const { gl } = this;
    const { u } = this.beginShape(at, outer + 1.5, outer + 1.5, colour);
    gl.uniform2f(u("uAlong"), 1, 0);
    gl.uniform2f(u("uFrom"), at.x, at.y);
    gl.uniform2f(u("uRing"), inner, outer);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  }

  /**
   * Sets what lines and rings share. The direction `uAlong` is left to the caller, who must set it
   * before drawing.
   */
  private beginShape(at: ScreenPoint, along: number, across: number, [red, green, blue]: ColourParts): Program {
    const { gl, shape, screen } = this;
    gl.useProgram(shape.program);
    gl.uniform2f(shape.u("uScreen"), screen.width, screen.height);
    gl.uniform1f(shape.u("uRatio"), screen.ratio);
    gl.uniform2f(shape.u("uAt"), at.x, at.y);
    gl.uniform2f(shape.u("uHalf"), along, across);
    gl.uniform4f(shape.u("uColour"), red, green, blue, 1);
    return shape;
  }
}
