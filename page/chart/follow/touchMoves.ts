// Tells fingers that pull the chart along from those that only turn or zoom it.

/** So far all fingers on the chart must go the same way. */
const PULL_PX = 12;

type Spot = Pick<Touch, "clientX" | "clientY">;

export class TouchMoves {
  private readonly from = new Map<number, Spot>();
  private readonly pulled: () => void;

  constructor(element: Pick<HTMLElement, "addEventListener">, pulled: () => void) {
    this.pulled = pulled;
    const begin = ({ touches }: TouchEvent) => this.begin(touches);
    for (const name of ["touchstart", "touchend", "touchcancel"] as const) {
      element.addEventListener(name, begin, { passive: true });
    }
    element.addEventListener("touchmove", ({ touches }) => this.move(touches), { passive: true });
  }

  /** A finger more or less begins anew. */
  private begin(touches: TouchList): void {
    this.from.clear();
    for (const { identifier, clientX, clientY } of touches) this.from.set(identifier, { clientX, clientY });
  }

  private move(touches: TouchList): void {
    // One finger alone is the map's own drag.
    if (touches.length < 2) return;
    let [x, y] = [0, 0];
    for (const { identifier, clientX, clientY } of touches) {
      const from = this.from.get(identifier);
      if (!from) return;
      x += (clientX - from.clientX) / touches.length;
      y += (clientY - from.clientY) / touches.length;
    }
    if (Math.hypot(x, y) > PULL_PX) this.pulled();
  }
}
