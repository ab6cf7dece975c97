// Pictures on the map that are replaced again and again: drawn whatever their size, and freed when they are gone.
import type { Map as MapRenderer } from "maplibre-gl";
import { insideOf } from "../renderer/rendererInside.ts";

interface Texture {
  bind(filter: number, wrap: number): void;
  destroy(): void;
}

interface PictureSource {
  readonly texture?: Texture | null;
  readonly tiles?: Readonly<Record<string, { readonly texture?: Texture | null }>>;
  /** Runs before each frame: it makes the texture of a new picture. */
  prepare?(): void;
}

export class ImageTextures {
  private readonly map: MapRenderer;
  private retired: { readonly texture: Texture; readonly source: PictureSource }[] = [];
  /** Rises when all textures are lost with their context. */
  private losses = 0;

  constructor(map: MapRenderer) {
    this.map = map;
    map.on("render", () => this.free());
  }

  follow(sourceId: string): void {
    const source: PictureSource | undefined = this.map.getSource(sourceId);
    const prepare = source?.prepare;
    if (!source || !prepare) return;
    let last: Texture | null = null;
    let { losses } = this;
    source.prepare = () => {
      prepare.call(source);
      const { texture = null } = source;
      if (texture === last) return;
      if (last && losses === this.losses) this.retired.push({ texture: last, source });
      if (texture) this.makeSmaller(texture);
      last = texture;
      losses = this.losses;
    };
  }

  forget(): void {
    this.losses += 1;
    this.retired = [];
  }

  /**
   * The renderer draws a square picture whose side is a power of two from its smaller copies, and makes none: without
   * them it would be black.
   */
  private makeSmaller(texture: Texture): void {
    const { gl } = insideOf(this.map).painter.context;
    texture.bind(gl.LINEAR, gl.CLAMP_TO_EDGE);
    gl.generateMipmap(gl.TEXTURE_2D);
  }

  /** The renderer only forgets a picture's texture. A tile draws it until it was loaded again. */
  private free(): void {
    this.retired = this.retired.filter(({ texture, source }) => {
      const isInUse = Object.values(source.tiles ?? {}).some((tile) => tile.texture === texture);
      if (!isInUse) texture.destroy();
      return isInUse;
    });
  }
}
