// A single tap acts only once it is clear that no second one follows: a double tap zooms.
import type { Map as MapRenderer } from "maplibre-gl";

const WINDOW_MS = 300;
const NEAR_PX = 30;

interface Tap {
  readonly x: number;
  readonly y: number;
  readonly releasedMs: number;
}

interface Point {
  readonly clientX: number;
  readonly clientY: number;
}

export class DoubleTapGuard {
  private releasedMs = 0;
  private tap: Tap | null = null;
  private isSecond = false;
  private pending: { readonly timer: ReturnType<typeof setTimeout>; readonly action: () => void } | null = null;

  constructor(map: MapRenderer) {
    const element = map.getCanvasContainer();
    // Before whoever else hears of the press.
    element.addEventListener("pointerdown", (event) => this.press(event), true);
    element.addEventListener("pointerup", ({ timeStamp }) => {
      this.releasedMs = timeStamp;
    });
    map.on("click", ({ originalEvent }) => {
      if (!this.isSecond) this.note(originalEvent);
    });
  }

  /** Runs a tap's action unless it becomes a double tap. */
  after(event: Point, action: () => void): void {
    if (this.isSecond) return;
    this.note(event);
    this.flush();
    const run = () => {
      this.pending = null;
      action();
    };
    this.pending = { timer: setTimeout(run, WINDOW_MS), action };
  }

  note({ clientX, clientY }: Point): void {
    this.tap = { x: clientX, y: clientY, releasedMs: this.releasedMs };
  }

  press({ clientX, clientY, timeStamp }: Point & { readonly timeStamp: number }): void {
    const { tap } = this;
    this.isSecond =
      tap !== null && timeStamp - tap.releasedMs < WINDOW_MS && Math.hypot(clientX - tap.x, clientY - tap.y) < NEAR_PX;
    if (!this.isSecond) {
      this.flush();
      return;
    }
    this.tap = null;
    if (this.pending) clearTimeout(this.pending.timer);
    this.pending = null;
  }

  /** Runs what waits, now. */
  flush(): void {
    const { pending } = this;
    if (!pending) return;
    clearTimeout(pending.timer);
    this.pending = null;
    pending.action();
  }
}
