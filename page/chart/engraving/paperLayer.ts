// The paper under an engraved chart: felt in the flat tones, seen nowhere, and cut out where there is no chart.
import { ENG_PALETTE } from "../../../src/chart/style/palettes.ts";
import { wrap } from "../../../src/geo.ts";
import type { Theme } from "../../../src/settings/themeRecord.ts";
import { mapCamera } from "../depth/mapCamera.ts";
import { compileProgram, type UniformLookup, uniformLookup } from "../gpu/glProgram.ts";
import { GroundGlLayer } from "../gpu/groundGlLayer.ts";
import { placeTile, TILE_VERTEX, type WorldTile, worldBoxOf } from "../gpu/tileQuad.ts";
import { insideOf } from "../renderer/rendererInside.ts";
import { paperSheet, SHEET_SIDE } from "./paperSheet.ts";

/**
 * Lays a repeating paper texture over the map, tile by tile, and leaves out the pixels that a
 * tile's mask marks as unknown. Each render works out the tiles in view and, only while the view
 * lacks data somewhere, asks for the masks it doesn't have; a mask that arrives is uploaded and
 * calls for another frame. Until then the tile is drawn whole. GPU objects live in one record
 * between build and free, while the pending requests are kept beside it so that they can be
 * aborted at any time.
 */
const FRAGMENT = `#version 300 es
precision highp float;
uniform sampler2D uSheet, uKnown;
uniform vec3 uInk;
uniform float uRepeats;
in vec2 vAt;
out vec4 oColour;
void main() {
  // A mask holds 0 and 1.
  if (texture(uKnown, vAt).r == 0.0) discard;
  float alpha = texture(uSheet, vAt * uRepeats).r;
  oColour = vec4(uInk * alpha, alpha);
}`;

const TILE_PX = 512;
const MASK_SIDE = 512;
/** Pixels of the sheet for one of the map's. */
const SHEET_RATIO = 2;
/**
 * Above this the tiles of zoom 17 go on being used, and paper and masks are enlarged with them.
 */
const HIGHEST_ZOOM = 17;
const KEPT_MASKS = 48;

/** 1 for each pixel of a tile, row by row, where there is a chart. */
export type KnownPixels = Uint8Array<ArrayBuffer>;

interface PaperParts {
  /** Whether the view shows places without a chart: only then masks are asked for. */
  readonly lacksData: () => boolean;
  readonly known: (tile: WorldTile, signal: AbortSignal) => Promise<KnownPixels>;
}

interface Drawing {
  readonly program: WebGLProgram;
  readonly at: UniformLookup;
  readonly vao: WebGLVertexArrayObject | null;
  /** Each from when it is first seen. */
  readonly sheets: Map<Theme, WebGLTexture>;
  /** Of a tile that is known all over. */
  readonly whole: WebGLTexture;
  /** By tile, the one used longest ago first. */
  readonly masks: Map<string, WebGLTexture>;
}

export class PaperLayer extends GroundGlLayer {
  readonly id = "paper";
  protected readonly glName = "paper";
  private readonly parts: PaperParts;
  private drawing: Drawing | null = null;
  private isOn = false;
  private theme: Theme = "day";
  /**
   * Requests by tile key. A failed one keeps its entry, so it is not repeated with every frame;
   * the entry goes when the tile leaves the view while masks are asked for, or when all is
   * forgotten.
   */
  private readonly asked = new Map<string, AbortController>();

  constructor(parts: PaperParts) {
    super();
    this.parts = parts;
  }

  setLook(isOn: boolean, theme: Theme): void {
    this.isOn = isOn;
    this.theme = theme;
    // Only masks and requests go. The sheets stay on the GPU, so switching on again needs no new
    // paper.
    if (!isOn) this.forget();
    this.repaint();
  }

  /** What is known may be another now. */
  forget(): void {
    // Aborting matters as much as clearing: an answer already on its way would otherwise be stored
    // as a mask of the new state.
    for (const control of this.asked.values()) control.abort();
    this.asked.clear();
    for (const mask of this.drawing?.masks.values() ?? []) this.gl?.deleteTexture(mask);
    this.drawing?.masks.clear();
  }

  protected build(gl: WebGL2RenderingContext): void {
    // Cleared before forget, so that forget only aborts requests and does not hand textures of an
    // earlier context to the new one.
    this.drawing = null;
    this.forget();
    const program = compileProgram(gl, FRAGMENT, "paper", TILE_VERTEX);
    this.drawing = {
      program,
      at: uniformLookup(gl, program),
      vao: gl.createVertexArray(),
      sheets: new Map(),
      whole: textureOf(gl, Uint8Array.of(1), 1),
      masks: new Map(),
    };
  }

  protected free(gl: WebGL2RenderingContext): void {
    const { drawing } = this;
    // Here forget comes while the record is still in place, as it finds the masks to delete
    // through it.
    this.forget();
    this.drawing = null;
    if (!drawing) return;
    for (const texture of [...drawing.sheets.values(), drawing.whole]) gl.deleteTexture(texture);
    gl.deleteProgram(drawing.program);
    gl.deleteVertexArray(drawing.vao);
  }

  render(): void {
    const { map, gl, drawing, theme } = this;
    if (!map || !gl || !drawing || gl.isContextLost() || !this.isOn) return;
    const { program, at, vao, whole, sheets } = drawing;
    // Made at the first frame of a theme and then reused. It has to repeat, because the shader
    // reads beyond 1 across a tile.
    const sheet = sheets.get(theme) ?? textureOf(gl, paperSheet(theme), SHEET_SIDE, gl.LINEAR, gl.REPEAT);
    sheets.set(theme, sheet);
    const cam = mapCamera(map);
    const tiles = tilesOver(worldBoxOf(cam), Math.min(HIGHEST_ZOOM, Math.max(0, Math.round(cam.zoom))));
    const isCut = this.parts.lacksData();
    if (isCut) this.ask(tiles);
    gl.useProgram(program);
    gl.bindVertexArray(vao);
    for (const test of [gl.DEPTH_TEST, gl.STENCIL_TEST, gl.CULL_FACE]) gl.disable(test);
    gl.enable(gl.BLEND);
    // The shader gives out colour already multiplied by alpha, hence ONE for the source; SRC_ALPHA
    // would apply alpha twice and make the paper too faint.
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
    const [red, green, blue] = ENG_PALETTE[theme].ink;
    gl.uniform3f(at("uInk"), red / 255, green / 255, blue / 255);
    // 512 * 2 / 512 = 2 sheets across a tile. Keep this a whole number, or the fibres break off at
    // the borders between tiles.
    gl.uniform1f(at("uRepeats"), (TILE_PX * SHEET_RATIO) / SHEET_SIDE);
    gl.uniform4f(at("uPart"), 0, 0, 1, 1);
    gl.uniform1i(at("uSheet"), 0);
    gl.uniform1i(at("uKnown"), 1);
    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, sheet);
    gl.activeTexture(gl.TEXTURE1);
    for (const tile of tiles) {
      // A mask that has not come yet falls back to the whole one, and so do all tiles while
      // nothing is lacking, even if masks are still kept.
      gl.bindTexture(gl.TEXTURE_2D, (isCut && drawing.masks.get(keyOf(tile))) || whole);
      placeTile(gl, at, cam, tile);
      gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
    }
    gl.bindVertexArray(null);
  }

  /** For the masks of the tiles in view, and for no others any more. */
  private ask(tiles: readonly WorldTile[]): void {
    const wanted = new Set(tiles.map(keyOf));
    // Deleting from a Map while going through it is allowed, and no entry is skipped by it.
    for (const [key, control] of this.asked) {
      if (wanted.has(key)) continue;
      control.abort();
      this.asked.delete(key);
    }
    for (const tile of tiles) {
      const key = keyOf(tile);
      if (this.asked.has(key) || this.drawing?.masks.has(key)) continue;
      const control = new AbortController();
      this.asked.set(key, control);
      const { z, x, y } = tile;
      // The request names the column within the world, while the tile keeps its own x, which
      // places it in the right copy of the world.
      void this.parts.known({ z, x: wrap(x, 2 ** z), y }, control.signal).then(
        (known) => this.take(key, known, control.signal),
        (error: unknown) => {
          // Asked again with the next view; until then there is paper.
          if (!control.signal.aborted) console.warn(`paper ${key}:`, error);
        },
      );
    }
  }

  private take(key: string, known: KnownPixels, { aborted }: AbortSignal): void {
    const { map, gl, drawing } = this;
    // The promise may still resolve after an abort, or after the layer has been taken down; then
    // there is nothing to store the mask in.
    if (aborted || !map || !gl || !drawing) return;
    this.asked.delete(key);
    drawing.masks.set(key, textureOf(gl, known, MASK_SIDE));
    // A Map goes through its keys in the order of insertion, so the mask that arrived first is
    // dropped first: the 49th pushes out one.
    for (const [oldest, mask] of drawing.masks) {
      if (drawing.masks.size <= KEPT_MASKS) break;
      drawing.masks.delete(oldest);
      gl.deleteTexture(mask);
    }
    // Between two frames: the map believes that all is as it left it.
    insideOf(map).painter.context.setDirty?.();
    this.repaint();
  }
}

/**
 * Copies of the world side by side share a key, and with it one mask and one request.
 */
const keyOf = ({ z, x, y }: WorldTile): string => `${z}/${wrap(x, 2 ** z)}/${y}`;

function tilesOver({ left, right, top, bottom }: ReturnType<typeof worldBoxOf>, z: number): WorldTile[] {
  const count = 2 ** z;
  const tiles: WorldTile[] = [];
  // Rows stop at the world's edges, but columns may run past them, as the world repeats sideways.
  // At zoom 2, left -0.1 and right 0.3 give columns -1, 0 and 1.
  for (let y = Math.max(0, Math.floor(top * count)); y <= Math.min(count - 1, Math.floor(bottom * count)); y += 1) {
    for (let x = Math.floor(left * count); x <= Math.floor(right * count); x += 1) tiles.push({ z, x, y });
  }
  return tiles;
}

/** One channel. */
function textureOf(
  gl: WebGL2RenderingContext,
  pixels: Uint8Array,
  side: number,
  filter: number = gl.NEAREST,
  edge: number = gl.CLAMP_TO_EDGE,
): WebGLTexture {
  const texture = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, texture);
  // Rows are packed byte to byte; the default alignment of 4 would misread a side that isn't a
  // multiple of it. All three settings belong to the context, so they are set anew for each
  // upload.
  gl.pixelStorei(gl.UNPACK_ALIGNMENT, 1);
  gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, false);
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false);
  gl.texImage2D(gl.TEXTURE_2D, 0, gl.R8, side, side, 0, gl.RED, gl.UNSIGNED_BYTE, pixels);
  // Masks need NEAREST: a byte of 1 is read as 1/255, and mixing it with neighbours would blur the
  // shader's exact test for 0. Setting the filter also matters because the default one expects
  // mipmaps, and none are made.
  for (const name of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) gl.texParameteri(gl.TEXTURE_2D, name, filter);
  for (const name of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) gl.texParameteri(gl.TEXTURE_2D, name, edge);
  return texture;
}
