// The heat map's picture, laid over the box that it was worked out for: a wash that has one colour on any water, and leaves
// the ink under it as dark as it is.
import { ENG_PALETTE, type Rgb, STANDARD } from "../../../src/chart/style/palettes.ts";
import { type Bbox, mercX, mercY } from "../../../src/geo.ts";
import { mapCamera } from "../depth/mapCamera.ts";
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import { GroundGlLayer } from "../gpu/groundGlLayer.ts";
import { type ScreenTexture, screenTexture } from "../gpu/screenTexture.ts";
import { placeBox, TILE_VERTEX } from "../gpu/tileQuad.ts";
import { drawnStrip } from "../renderer/partialFrames.ts";
import type { ChartGroup, ChartHost, ChartLook } from "./chartHost.ts";

/**
 * By day the wash multiplies: white ground under a verdict of 0.5 becomes 0.58 + 0.21 = 0.79, and
 * black ink stays 0. By night it adds to what is left up to white: 0.1 becomes 0.1 + 0.21 × 0.9 =
 * 0.289, and white stays 1. Where the picture is transparent the chart is left untouched.
 */
const FRAGMENT = `#version 300 es
precision highp float;
uniform sampler2D uVerdicts, uBeneath;
uniform vec3 uDeep, uBlue, uTell;
uniform float uStrength;
uniform bool uNight;
in vec2 vAt;
out vec4 oColour;
void main() {
  vec4 verdict = texture(uVerdicts, vAt);
  if (verdict.a == 0.0) discard;
  vec3 beneath = texelFetch(uBeneath, ivec2(gl_FragCoord.xy), 0).rgb;
  // On the blue of shallow water the colour would look like a better one.
  beneath -= uBlue * clamp(dot(uTell, beneath - uDeep), 0.0, 1.0);
  vec3 colour = uStrength * verdict.rgb;
  oColour = vec4(uNight ? beneath + colour * (1.0 - beneath) : beneath * (1.0 - uStrength + colour), 1.0);
}`;

/** Of its colours. */
const STRENGTH = 0.42;

/**
 * The box is west, south, east, north in degrees. The bitmap belongs to the layer from `show` on
 * and is closed there when another takes its place.
 */
interface Picture {
  readonly bbox: Bbox;
  readonly bitmap: ImageBitmap;
}

interface Drawing {
  readonly program: WebGLProgram;
  readonly at: UniformLookup;
  readonly vao: WebGLVertexArrayObject | null;
  readonly verdicts: WebGLTexture | null;
}

/**
 * A PNG is decoded in `updateHeat`, taken over by `show`, and uploaded by the first `render` after
 * that. The bitmap is kept after the upload, so that a new context can be filled from it again.
 */
export class HeatRaster extends GroundGlLayer implements ChartGroup {
  readonly id = "heat";
  readonly name = "heat map";
  protected readonly glName = "heat map";
  private drawing: Drawing | null = null;
  private beneath: ScreenTexture | null = null;
  private isNight = false;
  private water = waterOf({ theme: "day", traditional: false });
  private picture: Picture | null = null;
  /** The picture that the texture holds. */
  private held: Picture | null = null;
  /**
   * Number of the latest request; a decoding that ends under an older number is dropped.
   */
  private turn = 0;

  addLayers(host: ChartHost): void {
    host.addLayer(this);
  }

  recolour(look: ChartLook): void {
    this.isNight = look.theme === "night";
    this.water = waterOf(look);
    this.repaint();
  }

  /** `image`: a PNG. */
  updateHeat(bbox: Bbox, image: Uint8Array<ArrayBuffer>): void {
    // Decodings may end out of order: if request 1 ends after request 2 was made, 1 is not 2, and
    // its bitmap is closed instead of covering the newer one. If decoding fails, the picture
    // before it stays.
    this.turn += 1;
    const { turn } = this;
    createImageBitmap(new Blob([image], { type: "image/png" })).then(
      (bitmap) => {
        if (turn === this.turn) this.show({ bbox, bitmap });
        else bitmap.close();
      },
      (error: unknown) => console.error("heat map:", error),
    );
  }

  clear(): void {
    // Counts as a request too, so a picture still being decoded cannot appear after the clearing.
    this.turn += 1;
    if (this.picture) this.show(null);
  }

  private show(picture: Picture | null): void {
    this.picture?.bitmap.close();
    this.picture = picture;
    this.repaint();
  }

  protected build(gl: WebGL2RenderingContext): void {
    this.drawing = null;
    this.beneath = null;
    // The new texture is empty: forgetting what was held makes the next `render` upload the
    // current picture again.
    this.held = null;
    const program = compileProgram(gl, FRAGMENT, this.glName, TILE_VERTEX);
    const verdicts = gl.createTexture();
    this.drawing = { program, at: uniformLookup(gl, program), vao: gl.createVertexArray(), verdicts };
  }

  protected free(gl: WebGL2RenderingContext): void {
    gl.deleteProgram(this.drawing?.program ?? null);
    gl.deleteVertexArray(this.drawing?.vao ?? null);
    gl.deleteTexture(this.drawing?.verdicts ?? null);
    gl.deleteTexture(this.beneath?.texture ?? null);
    this.drawing = null;
    this.beneath = null;
  }

  render(): void {
    const { map, gl, drawing, picture, water } = this;
    if (!map || !gl || !drawing || !picture || gl.isContextLost()) return;
    const { program, at, vao, verdicts } = drawing;
    const size = { width: gl.drawingBufferWidth, height: gl.drawingBufferHeight };
    // The copy below goes into the texture bound on the active unit, and the shader reads it from
    // unit 0, so `screenTexture` has to leave it bound there.
    this.beneath = screenTexture(gl, this.beneath, size);
    const [x, y, width, height] = drawnStrip(map) ?? [0, 0, size.width, size.height];
    // Source and target offsets are the same, so the shader finds what lies beneath a pixel at
    // that pixel's own coordinates.
    gl.copyTexSubImage2D(gl.TEXTURE_2D, 0, x, y, x, y, width, height);
    gl.activeTexture(gl.TEXTURE1);
    gl.bindTexture(gl.TEXTURE_2D, verdicts);
    // `fill` writes to the bound texture, so this must follow the binding of `verdicts`.
    if (picture !== this.held) this.fill(gl, picture);
    gl.useProgram(program);
    gl.bindVertexArray(vao);
    // The shader has already mixed in what lies beneath and writes opaque pixels; blending would
    // mix it a second time.
    for (const test of [gl.DEPTH_TEST, gl.STENCIL_TEST, gl.CULL_FACE, gl.BLEND]) gl.disable(test);
    gl.uniform1i(at("uBeneath"), 0);
    gl.uniform1i(at("uVerdicts"), 1);
    gl.uniform4f(at("uPart"), 0, 0, 1, 1);
    gl.uniform1f(at("uStrength"), STRENGTH);
    gl.uniform1i(at("uNight"), this.isNight ? 1 : 0);
    gl.uniform3f(at("uDeep"), ...water.deep);
    gl.uniform3f(at("uBlue"), ...water.blue);
    gl.uniform3f(at("uTell"), ...water.tell);
    const cam = mapCamera(map);
    const [west, south, east, north] = picture.bbox;
    const [left, right] = [mercX(west), mercX(east)];
    // In the copy of the world that the camera is in.
    const turns = Math.round(mercX(cam.lon) - (left + right) / 2);
    // A box from 0.98 to 1 with the camera at 0.02 gives round(0.02 − 0.99) = −1, and is drawn
    // from −0.02 to 0, next to the camera.
    placeBox(gl, at, cam, { left: left + turns, right: right + turns, top: mercY(north), bottom: mercY(south) });
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
    gl.bindVertexArray(null);
  }

  private fill(gl: WebGL2RenderingContext, picture: Picture): void {
    gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, false);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, gl.RGBA, gl.UNSIGNED_BYTE, picture.bitmap);
    // Each cell has a verdict of its own: between two there is none.
    for (const name of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
      gl.texParameteri(gl.TEXTURE_2D, name, gl.NEAREST);
    for (const name of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) {
      gl.texParameteri(gl.TEXTURE_2D, name, gl.CLAMP_TO_EDGE);
    }
    this.held = picture;
  }
}

/** Colours 0 to 1. */
interface Water {
  readonly deep: Rgb;
  /** What shallow water has more than that. */
  readonly blue: Rgb;
  /** Tells from a colour less `deep` how much of the blue is in it, whatever ink lies over it. */
  readonly tell: Rgb;
}

/**
 * `tell` is at right angles to the way from ground to ink and gives 1 for the full blue. Ink that
 * half covers shallow water thus gives 0.5, and the shader takes away half of the blue. The blue
 * must not point the same way as the ink, or the last division is by zero.
 */
function waterOf({ theme, traditional }: Pick<ChartLook, "theme" | "traditional">): Water {
  const { paper, washShallow, ink } = ENG_PALETTE[theme];
  const { deep, shallow, deepSounding } = STANDARD[theme];
  const [ground, blueGround, text] = traditional ? [paper, washShallow, ink] : [deep, shallow, deepSounding];
  const blue = less(blueGround, ground);
  const towardsInk = less(text, ground);
  // Takes from the blue its part along the ink. With blue (−60, −30, 0) and ink (−200, −200, −200)
  // that share is 18000 / 120000 = 0.15, which leaves (−30, 0, 30).
  const across = less(blue, times(towardsInk, dot(blue, towardsInk) / dot(towardsInk, towardsInk)));
  return { deep: times(ground, 1 / 255), blue: times(blue, 1 / 255), tell: times(across, 255 / dot(across, blue)) };
}

const less = ([a, b, c]: Rgb, [x, y, z]: Rgb): Rgb => [a - x, b - y, c - z];
const times = ([a, b, c]: Rgb, by: number): Rgb => [a * by, b * by, c * by];
const dot = ([a, b, c]: Rgb, [x, y, z]: Rgb): number => a * x + b * y + c * z;
