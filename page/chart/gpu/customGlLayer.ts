// The base of the map's layers that draw with programs of their own, and come back after a lost context.
import type { CustomLayerInterface, Map as MapRenderer } from "maplibre-gl";

export abstract class CustomGlLayer implements CustomLayerInterface {
  readonly type = "custom";
  readonly renderingMode: "2d" | "3d" = "2d";
  abstract readonly id: string;
  /** What messages call it. */
  protected abstract readonly glName: string;
  protected map: MapRenderer | null = null;
  protected gl: WebGL2RenderingContext | null = null;

  /** Makes what it draws with. What lay in an earlier context is gone. */
  protected abstract build(gl: WebGL2RenderingContext): void;
  /** Deletes it. */
  protected abstract free(gl: WebGL2RenderingContext): void;

  /** Called again when a lost context came back. A layer that cannot be built draws nothing; the others go on. */
  onAdd(map: MapRenderer, context: WebGLRenderingContext | WebGL2RenderingContext): void {
    const isBack = this.map !== null;
    this.map = map;
    this.gl = context as WebGL2RenderingContext;
    try {
      this.build(this.gl);
    } catch (error) {
      const what = isBack ? "rebuild after the WebGL context was restored" : "build";
      console.error(`${this.glName}: could not ${what}`, error);
    }
  }

  onRemove(): void {
    if (this.gl) this.free(this.gl);
    this.map = null;
    this.gl = null;
  }

  abstract render(context: WebGLRenderingContext | WebGL2RenderingContext): void;
}
