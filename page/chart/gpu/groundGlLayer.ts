// The base of layers that belong to the chart's ground: they tell when their picture changes, so that a copy can stand in.
import { CustomGlLayer } from "./customGlLayer.ts";

export abstract class GroundGlLayer extends CustomGlLayer {
  private changes = 0;

  /** The next frame shows something else. */
  protected repaint(): void {
    this.changes += 1;
    this.map?.triggerRepaint();
  }

  pictureState(): readonly unknown[] {
    return [this.changes];
  }
}
