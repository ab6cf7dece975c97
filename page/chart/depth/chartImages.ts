// Draws the chart's pictures on the map, each where it belongs under the camera, and the ground where there is none.
import type { SourceMosaic } from "../../../src/chart/depth/officialOverlay.ts";
import type { ChartFrame } from "../../../src/chart/field/chartFrame.ts";
import type { Mosaic } from "../../../src/chart/frame/plannedFrame.ts";
import type { ChartCamera, ChartStyle } from "../../../src/chart/style/chartStyle.ts";
import type { Rgba } from "../../../src/chart/style/palettes.ts";
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import { type IntTexture, intTexture } from "../gpu/intTexture.ts";
import { type CameraImage, type ImageRows, imageHeight, imageRows, imageWidth } from "./imagePlacement.ts";

/** One picture of the chart: of the view, or of its surroundings. */
export interface ChartImage extends CameraImage {
  /** In straight alpha. */
  readonly tex: IntTexture;
  /** 255 where land is; in the engraved look. */
  readonly land: IntTexture | null;
  readonly style: ChartStyle;
  /** Of the data release. */
  readonly version: string;
  readonly frame: ChartFrame;
  readonly mosaics: readonly Mosaic[];
  readonly sourceMosaics: readonly SourceMosaic[];
  /** Tiles that were still being read when it was made, and those that could not be. */
  readonly pending: number;
  readonly failed: number;
  /** Something that it shows was still to come. */
  readonly isPartial: boolean;
  /** The page painted it, not a worker. */
  readonly isOwnPaint: boolean;
}

/** How the ground is filled where no picture lies. */
export type EmptyGround =
  | { readonly colour: readonly number[] }
  | { readonly base: Rgba; readonly stripe: Rgba; readonly pitch: number; readonly width: number };

/** A place in an image from a pixel of the screen, whose rows count from the top. */
const PLACED = `#version 300 es
precision highp float;
precision highp int;
precision highp usampler2D;
uniform float uScreenH;
vec3 here() {
  return vec3(gl_FragCoord.x, uScreenH - gl_FragCoord.y, 1.0);
}
ivec2 placed(vec3 rowX, vec3 rowY) {
  vec3 at = here();
  return ivec2(floor(dot(rowX, at)), floor(dot(rowY, at)));
}
bool within(ivec2 at, ivec2 size) {
  return at.x >= 0 && at.y >= 0 && at.x < size.x && at.y < size.y;
}
`;

const DISPLAY = `${PLACED}
uniform usampler2D uImg;
uniform ivec2 uSize, uHoleSize;
uniform vec3 uR0, uR1, uHole0, uHole1;
uniform bool uHoleOn;
out vec4 colour;
vec4 texel(ivec2 at) {
  vec4 straight = vec4(texelFetch(uImg, clamp(at, ivec2(0), uSize - 1), 0)) / 255.0;
  return vec4(straight.rgb * straight.a, straight.a);
}
/** While the chart is zoomed or turned: until the next picture comes, its pixels may be large blocks. */
vec4 between(vec2 at) {
  ivec2 first = ivec2(floor(at));
  vec2 part = fract(at);
  vec4 above = mix(texel(first), texel(first + ivec2(1, 0)), part.x);
  vec4 below = mix(texel(first + ivec2(0, 1)), texel(first + 1), part.x);
  return mix(above, below, part.y);
}
void main() {
  ivec2 at = placed(uR0, uR1);
  if (!within(at, uSize)) discard;
  if (uHoleOn && within(placed(uHole0, uHole1), uHoleSize)) discard;
  bool isPixelForPixel = uR0.xy == vec2(1.0, 0.0) && uR1.xy == vec2(0.0, 1.0);
  colour = isPixelForPixel ? texel(at) : between(vec2(dot(uR0, here()), dot(uR1, here())) - 0.5);
}`;

const GROUND = `${PLACED}
uniform ivec2 uShownSize, uSurroundSize;
uniform vec3 uShown0, uShown1, uSurround0, uSurround1;
uniform bool uShownOn, uSurroundOn;
uniform vec4 uBase, uStripe;
uniform int uPitch, uWidth;
out vec4 colour;
void main() {
  if (uShownOn && within(placed(uShown0, uShown1), uShownSize)) discard;
  if (uSurroundOn && within(placed(uSurround0, uSurround1), uSurroundSize)) discard;
  ivec2 at = ivec2(here().xy);
  vec4 chosen = (at.x - at.y + uPitch * 65536) % uPitch < uWidth ? uStripe : uBase;
  colour = vec4(chosen.rgb * chosen.a, chosen.a);
}`;

interface Program {
  readonly program: WebGLProgram;
  readonly at: UniformLookup;
}

export class ImagePainter {
  /** Holds 0: what a program that asks for land reads where there is no mask. */
  readonly noLand: IntTexture;
  private readonly gl: WebGL2RenderingContext;
  private readonly display: Program;
  private readonly ground: Program;
  private readonly vao: WebGLVertexArrayObject;

  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
    this.display = programOf(gl, DISPLAY, "chart display");
    this.ground = programOf(gl, GROUND, "chart nothing yet");
    this.vao = gl.createVertexArray();
    this.noLand = intTexture(gl, null, 1, 1, "R8UI");
  }

  /** To be called before the first drawing of a frame. */
  begin(): void {
    const { gl } = this;
    gl.bindVertexArray(this.vao);
    gl.disable(gl.CULL_FACE);
    gl.enable(gl.BLEND);
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
  }

  end(): void {
    this.gl.bindVertexArray(null);
  }

  /** Nothing is drawn where the `hole` lies. */
  drawImage(image: ChartImage, screen: ChartCamera, hole: ChartImage | null = null): void {
    const { gl, display } = this;
    gl.useProgram(display.program);
    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, image.tex.texture);
    gl.uniform1i(display.at("uImg"), 0);
    gl.uniform1f(display.at("uScreenH"), gl.drawingBufferHeight);
    setPlace(gl, display.at, image, screen, ["uR0", "uR1", "uSize"]);
    gl.uniform1i(display.at("uHoleOn"), hole ? 1 : 0);
    if (hole) setPlace(gl, display.at, hole, screen, ["uHole0", "uHole1", "uHoleSize"]);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }

  /** Fills the screen but for the pictures. */
  drawGround(ground: EmptyGround, screen: ChartCamera, shown: ChartImage | null, surround: ChartImage | null): void {
    const { gl } = this;
    const { program, at } = this.ground;
    gl.useProgram(program);
    gl.uniform1f(at("uScreenH"), gl.drawingBufferHeight);
    gl.uniform1i(at("uShownOn"), shown ? 1 : 0);
    gl.uniform1i(at("uSurroundOn"), surround ? 1 : 0);
    if (shown) setPlace(gl, at, shown, screen, ["uShown0", "uShown1", "uShownSize"]);
    if (surround) setPlace(gl, at, surround, screen, ["uSurround0", "uSurround1", "uSurroundSize"]);
    const [base, stripe] = "colour" in ground ? [ground.colour, ground.colour] : [ground.base, ground.stripe];
    gl.uniform4f(at("uBase"), ...channels(base));
    gl.uniform4f(at("uStripe"), ...channels(stripe));
    gl.uniform1i(at("uPitch"), "pitch" in ground ? ground.pitch : 1);
    gl.uniform1i(at("uWidth"), "pitch" in ground ? ground.width : 0);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }

  dispose(): void {
    const { gl } = this;
    for (const { program } of [this.display, this.ground]) gl.deleteProgram(program);
    gl.deleteVertexArray(this.vao);
    gl.deleteTexture(this.noLand.texture);
  }
}

function programOf(gl: WebGL2RenderingContext, fragment: string, name: string): Program {
  const program = compileProgram(gl, fragment, name);
  return { program, at: uniformLookup(gl, program) };
}

const channels = ([red = 0, green = 0, blue = 0, alpha = 255]: readonly number[]): [number, number, number, number] => [
  red / 255,
  green / 255,
  blue / 255,
  alpha / 255,
];

function setPlace(
  gl: WebGL2RenderingContext,
  at: UniformLookup,
  image: CameraImage,
  screen: ChartCamera,
  [rowX, rowY, size]: readonly [rowX: string, rowY: string, size: string],
): void {
  const rows: ImageRows = imageRows(image, screen);
  gl.uniform3f(at(rowX), ...rows[0]);
  gl.uniform3f(at(rowY), ...rows[1]);
  gl.uniform2i(at(size), imageWidth(image), imageHeight(image));
}
