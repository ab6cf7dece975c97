// A single tap acts only once it is clear that no second one follows: a double tap zooms.
import type { Map as MapRenderer } from "maplibre-gl";
import { isDoubleTap, PAIR_MS, type Tap } from "../../elements/doubleTap.ts";
import { tapDragZoomOf } from "./rendererInside.ts";

interface Point {
  readonly clientX: number;
  readonly clientY: number;
}

export class DoubleTapGuard {
  private readonly map: MapRenderer;
  private isOff = false;
  private releasedMs = 0;
  private tap: Tap | null = null;
  private isSecond = false;
  private pending: { readonly timer: ReturnType<typeof setTimeout>; readonly action: () => void } | null = null;

  constructor(map: MapRenderer) {
    this.map = map;
    const element = map.getCanvasContainer();
    // Before whoever else hears of the press.
    element.addEventListener("pointerdown", (event) => this.press(event), true);
    element.addEventListener("pointerup", ({ timeStamp }) => {
      this.releasedMs = timeStamp;
    });
    map.on("click", ({ originalEvent }) => {
      if (!this.isSecond) this.note(originalEvent);
    });
    // Whoever presses something beside the chart has gone on: what they tapped would open over it. To act now would move
    // what they press from under their finger.
    const pressed = ({ target }: Event) => {
      if (target instanceof Node && !element.contains(target)) this.drop();
    };
    window.addEventListener("pointerdown", pressed, true);
    map.on("remove", () => {
      this.drop();
      window.removeEventListener("pointerdown", pressed, true);
    });
  }

  /** While work on the map takes each tap for itself, two quick ones are two, and zoom nothing. */
  setOff(isOff: boolean): void {
    if (isOff === this.isOff) return;
    this.isOff = isOff;
    const { doubleClickZoom } = this.map;
    const tapDragZoom = tapDragZoomOf(this.map);
    if (isOff) {
      doubleClickZoom.disable();
      tapDragZoom?.disable();
    } else {
      doubleClickZoom.enable();
      tapDragZoom?.enable();
    }
  }

  /** Runs a tap's action unless it becomes a double tap. */
  after(event: Point, action: () => void): void {
    if (this.isOff) {
      action();
      return;
    }
    if (this.isSecond) return;
    this.note(event);
    this.flush();
    const run = () => {
      this.pending = null;
      action();
    };
    this.pending = { timer: setTimeout(run, PAIR_MS), action };
  }

  note({ clientX, clientY }: Point): void {
    this.tap = { x: clientX, y: clientY, releasedMs: this.releasedMs };
  }

  press(event: Point & { readonly timeStamp: number }): void {
    this.isSecond = isDoubleTap(this.tap, event);
    if (!this.isSecond) {
      this.flush();
      return;
    }
    this.tap = null;
    this.drop();
  }

  private drop(): void {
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
