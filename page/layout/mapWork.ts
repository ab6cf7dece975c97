// The bar that stands in place of the task while the user works on the map itself: placing a mark, drawing a route.
import type { LayoutParts } from "./layoutParts.ts";

export class MapWork {
  private readonly parts: LayoutParts;
  private readonly changed: () => void;
  private current: { readonly bar: HTMLElement; readonly ended: () => void } | null = null;

  constructor(parts: LayoutParts, changed: () => void) {
    this.parts = parts;
    this.changed = changed;
  }

  get active(): boolean {
    return this.current !== null;
  }

  /** `ended` is called when something else takes the map. */
  start(bar: HTMLElement, ended: () => void): void {
    if (this.current?.bar === bar) return;
    this.stop();
    this.current = { bar, ended };
    this.parts.mapbar.replaceChildren(bar);
    this.changed();
  }

  /** Ended by its owner. */
  end(bar: HTMLElement): void {
    if (this.current?.bar !== bar) return;
    this.current = null;
    this.parts.mapbar.replaceChildren();
    this.changed();
  }

  stop(): void {
    const { current } = this;
    if (!current) return;
    this.end(current.bar);
    current.ended();
  }
}
