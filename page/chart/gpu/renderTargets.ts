// The textures that the steps of painting hand on to each other. They are made when first needed, and grow.
import { type IntFormat, type IntTexture, intTexture } from "./intTexture.ts";

const FORMATS = {
  /** A mosaic on its way, and the water and land about its texels. */
  raw: "R32I",
  sums: "R16UI",
  /** The depth fields of a band, for the colours and for the contour lines. */
  field: "R32I",
  lineField: "R32I",
  /** The least and the greatest depth about each pixel of them. */
  rows: "RG32I",
  lineRows: "RG32I",
} as const satisfies Record<string, IntFormat>;

const TEXEL_BYTES = { R16UI: 2, R32I: 4, RG32I: 8 } as const;

type TargetName = keyof typeof FORMATS;

export class RenderTargets {
  private readonly gl: WebGL2RenderingContext;
  private readonly held = new Map<TargetName, IntTexture>();

  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
  }

  /** At least of this size. */
  fit(name: TargetName, width: number, height: number): IntTexture {
    const old = this.held.get(name) ?? null;
    if (old && old.width >= width && old.height >= height) return old;
    const size = [Math.max(width, old?.width ?? 0), Math.max(height, old?.height ?? 0)] as const;
    const target = intTexture(this.gl, old, ...size, FORMATS[name]);
    this.held.set(name, target);
    return target;
  }

  get(name: TargetName): IntTexture | null {
    return this.held.get(name) ?? null;
  }

  bytes(name: TargetName): number {
    const { width = 0, height = 0 } = this.held.get(name) ?? {};
    return width * height * TEXEL_BYTES[FORMATS[name]];
  }

  get textures(): number {
    return this.held.size;
  }

  get allBytes(): number {
    return [...this.held.keys()].reduce((sum, name) => sum + this.bytes(name), 0);
  }

  letGo(...names: TargetName[]): void {
    for (const name of names.length > 0 ? names : [...this.held.keys()]) {
      const target = this.held.get(name);
      if (target) this.gl.deleteTexture(target.texture);
      this.held.delete(name);
    }
  }
}
