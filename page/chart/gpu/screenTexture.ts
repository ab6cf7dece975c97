// A texture for what the screen shows, or for a part of it.

export interface ScreenTexture {
  readonly texture: WebGLTexture;
  readonly width: number;
  readonly height: number;
}

/** Bound to unit 0: the old one where it fits. One that does not is deleted, for the room of a texture is set once. */
export function screenTexture(
  gl: WebGL2RenderingContext,
  old: ScreenTexture | null,
  { width, height }: { readonly width: number; readonly height: number },
): ScreenTexture {
  gl.activeTexture(gl.TEXTURE0);
  if (old?.width === width && old.height === height) {
    gl.bindTexture(gl.TEXTURE_2D, old.texture);
    return old;
  }
  gl.deleteTexture(old?.texture ?? null);
  const texture = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, texture);
  gl.texStorage2D(gl.TEXTURE_2D, 1, gl.RGBA8, width, height);
  for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
    gl.texParameteri(gl.TEXTURE_2D, filter, gl.NEAREST);
  return { texture, width, height };
}
