// A picture that a worker painted, kept in textures. A picture that only moved is made of the one before.
import type { PictureDelta, PictureStrip } from "../../../src/chart/shift/shiftRecord.ts";
import { copyMoved, type IntFormat, type IntTexture, intTexture, uploadTexels } from "./intTexture.ts";

/** What decides whether the next picture can be made of this one. */
interface HeldPicture {
  /** The worker's number for it. */
  readonly seq: number;
  readonly width: number;
  readonly height: number;
  readonly land: boolean;
}

export class ChartImageHolder {
  img: IntTexture | null = null;
  private landMask: IntTexture | null = null;
  private landOn = false;
  /** Set when a picture is taken, before it lies in the textures. */
  state: HeldPicture | null = null;
  private spareImg: IntTexture | null = null;
  private spareLand: IntTexture | null = null;
  private framebuffer: WebGLFramebuffer | null = null;

  get land(): IntTexture | null {
    return this.landOn ? this.landMask : null;
  }

  accepts({ base, land }: PictureDelta, width: number, height: number): boolean {
    const { state } = this;
    return state?.seq === base && state.width === width && state.height === height && state.land === land;
  }

  put(
    gl: WebGL2RenderingContext,
    rgba: Uint8ClampedArray,
    land: Uint8Array | undefined,
    width: number,
    height: number,
  ): void {
    const all = { x: 0, y: 0, width, height };
    this.img = intTexture(gl, this.img, width, height, "RGBA8UI");
    uploadTexels(gl, this.img, "RGBA8UI", all, rgba);
    this.landOn = land !== undefined;
    if (!land) return;
    this.landMask = intTexture(gl, this.landMask, width, height, "R8UI");
    uploadTexels(gl, this.landMask, "R8UI", all, land);
  }

  apply(gl: WebGL2RenderingContext, delta: PictureDelta): void {
    if (!this.img) throw new Error("a moved chart picture without the one before");
    const moved = this.move(gl, this.img, this.spareImg, "RGBA8UI", delta, ({ rgba }) => rgba);
    [this.img, this.spareImg] = [moved, this.img];
    if (!this.landOn || !this.landMask) return;
    const land = this.move(gl, this.landMask, this.spareLand, "R8UI", delta, (strip) => strip.land);
    [this.landMask, this.spareLand] = [land, this.landMask];
  }

  private move(
    gl: WebGL2RenderingContext,
    from: IntTexture,
    spare: IntTexture | null,
    format: IntFormat,
    { dx, dy, strips }: PictureDelta,
    texelsOf: (strip: PictureStrip) => Uint8Array | Uint8ClampedArray | undefined,
  ): IntTexture {
    const into = intTexture(gl, spare, from.width, from.height, format);
    this.framebuffer ??= gl.createFramebuffer();
    copyMoved(gl, this.framebuffer, from, into, dx, dy);
    for (const strip of strips) {
      const texels = texelsOf(strip);
      const height = strip.rgba.length / 4 / strip.w;
      if (texels) uploadTexels(gl, into, format, { x: strip.x, y: strip.y, width: strip.w, height }, texels);
    }
    return into;
  }

  /** Bytes of the picture's textures, the spare one counted. */
  get bytes(): number {
    return this.img ? this.img.width * this.img.height * 4 * 2 : 0;
  }

  dispose(gl: WebGL2RenderingContext): void {
    for (const held of [this.img, this.landMask, this.spareImg, this.spareLand])
      if (held) gl.deleteTexture(held.texture);
    gl.deleteFramebuffer(this.framebuffer);
    this.forget();
  }

  /** After a lost context: its textures are gone. */
  forget(): void {
    this.img = null;
    this.landMask = null;
    this.landOn = false;
    this.spareImg = null;
    this.spareLand = null;
    this.framebuffer = null;
    this.state = null;
  }
}
