// Textures of whole numbers. The chart's pixels are exact, so none of them is ever filtered.
import { coveredRect } from "../../../src/chart/shift/frameShift.ts";

export interface IntTexture {
  readonly texture: WebGLTexture;
  readonly width: number;
  readonly height: number;
}

/** Formats by what a texel holds, with how its numbers are handed over. */
const FORMATS = {
  /** Red, green, blue and alpha of a picture. */
  RGBA8UI: { format: "RGBA_INTEGER", type: "UNSIGNED_BYTE", channels: 4 },
  R8UI: { format: "RED_INTEGER", type: "UNSIGNED_BYTE", channels: 1 },
  R16UI: { format: "RED_INTEGER", type: "UNSIGNED_SHORT", channels: 1 },
  R32I: { format: "RED_INTEGER", type: "INT", channels: 1 },
  RG32I: { format: "RG_INTEGER", type: "INT", channels: 2 },
  RGBA32I: { format: "RGBA_INTEGER", type: "INT", channels: 4 },
} as const;

export type IntFormat = keyof typeof FORMATS;

/** One transfer moves no more, so that none holds up a frame's drawing for long. */
const UPLOAD_BYTES = 4 * 2 ** 20;

/** A texture of this size, bound to unit 0: the old one where it fits. An old one that does not is deleted. */
export function intTexture(
  gl: WebGL2RenderingContext,
  old: IntTexture | null,
  width: number,
  height: number,
  format: IntFormat,
): IntTexture {
  gl.activeTexture(gl.TEXTURE0);
  if (old?.width === width && old.height === height) {
    gl.bindTexture(gl.TEXTURE_2D, old.texture);
    return old;
  }
  if (old) gl.deleteTexture(old.texture);
  const texture = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, texture);
  gl.texStorage2D(gl.TEXTURE_2D, 1, gl[format], width, height);
  for (const side of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) gl.texParameteri(gl.TEXTURE_2D, side, gl.NEAREST);
  for (const side of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) gl.texParameteri(gl.TEXTURE_2D, side, gl.CLAMP_TO_EDGE);
  return { texture, width, height };
}

/** Columns and rows of a texture, x right and y down as the picture's rows are sent. */
export interface TextureRect {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/**
 * Fills a rectangle. `texels` hold its rows one after the other, or those of a larger one that is `rowLength` wide and has
 * this one's first texel at `start`.
 */
export function uploadTexels(
  gl: WebGL2RenderingContext,
  { texture }: IntTexture,
  format: IntFormat,
  { x, y, width, height }: TextureRect,
  texels: Uint8Array | Uint8ClampedArray | Int32Array,
  { start = 0, rowLength = width } = {},
): void {
  const { format: order, type, channels } = FORMATS[format];
  const rowBytes = rowLength * channels * texels.BYTES_PER_ELEMENT;
  gl.activeTexture(gl.TEXTURE0);
  gl.bindTexture(gl.TEXTURE_2D, texture);
  gl.pixelStorei(gl.UNPACK_ALIGNMENT, rowBytes % 4 === 0 ? 4 : 1);
  gl.pixelStorei(gl.UNPACK_ROW_LENGTH, rowLength);
  for (const setting of [gl.UNPACK_SKIP_ROWS, gl.UNPACK_SKIP_PIXELS]) gl.pixelStorei(setting, 0);
  gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, false);
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false);
  const rows = Math.max(1, Math.floor(UPLOAD_BYTES / rowBytes));
  for (let row = 0; row < height; row += rows) {
    const count = Math.min(rows, height - row);
    const from = (start + row * rowLength) * channels;
    gl.texSubImage2D(gl.TEXTURE_2D, 0, x, y + row, width, count, gl[order], gl[type], texels, from);
  }
  gl.pixelStorei(gl.UNPACK_ALIGNMENT, 4);
  gl.pixelStorei(gl.UNPACK_ROW_LENGTH, 0);
}

/** The texels of the texture that the framebuffer at hand draws into, four numbers each, its first row first. */
export function readTexels<Numbers extends Int32Array | Uint8ClampedArray>(
  gl: WebGL2RenderingContext,
  { width, height }: Pick<IntTexture, "width" | "height">,
  into: Numbers,
): Numbers {
  // The one way of reading that every driver offers has 32 bits for each number.
  const rows = Math.min(height, Math.max(1, Math.floor(UPLOAD_BYTES / (width * 16))));
  const isSigned = into instanceof Int32Array;
  const part = isSigned ? new Int32Array(rows * width * 4) : new Uint32Array(rows * width * 4);
  for (let row = 0; row < height; row += rows) {
    const count = Math.min(rows, height - row);
    gl.readPixels(0, row, width, count, gl.RGBA_INTEGER, isSigned ? gl.INT : gl.UNSIGNED_INT, part);
    into.set(part.subarray(0, count * width * 4), row * width * 4);
  }
  return into;
}

/** Copies texel (x + dx, y + dy) of one texture to (x, y) of another of the same format, where both exist. */
export function copyMoved(
  gl: WebGL2RenderingContext,
  framebuffer: WebGLFramebuffer,
  from: IntTexture,
  into: IntTexture,
  dx: number,
  dy: number,
): void {
  const { x0, x1, y0, y1 } = coveredRect(into, dx, dy, from);
  if (x0 >= x1 || y0 >= y1) return;
  gl.bindFramebuffer(gl.READ_FRAMEBUFFER, framebuffer);
  gl.framebufferTexture2D(gl.READ_FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, from.texture, 0);
  gl.activeTexture(gl.TEXTURE0);
  gl.bindTexture(gl.TEXTURE_2D, into.texture);
  gl.copyTexSubImage2D(gl.TEXTURE_2D, 0, x0, y0, x0 + dx, y0 + dy, x1 - x0, y1 - y0);
  gl.framebufferTexture2D(gl.READ_FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, null, 0);
  gl.bindFramebuffer(gl.READ_FRAMEBUFFER, null);
}
