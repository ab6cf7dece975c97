// What a finger does on a strip of time: a tap, a drag along it, or a swipe that means the page.

/** A smaller move is a tap. */
const DRAG_PX = 6;

export interface StripGestures {
  /** Pixels from the strip's left edge, and its width. */
  tapped(x: number, width: number): void;
  /** The finger went so far since it was pressed there. */
  dragged(byX: number, x: number, width: number): void;
  /** A finger was put down: what it drags counts from here. */
  pressed(): void;
  stepped(direction: -1 | 1): void;
}

export function wireStrip(strip: HTMLElement, gestures: StripGestures): void {
  let press: { readonly x: number; readonly y: number; readonly id: number; isDrag: boolean } | null = null;
  const along = ({ clientX }: PointerEvent): [x: number, width: number] => {
    const { left, width } = strip.getBoundingClientRect();
    return [clientX - left, Math.max(1, width)];
  };
  strip.addEventListener("pointerdown", (event) => {
    if (!event.isPrimary || event.button !== 0) return;
    strip.setPointerCapture(event.pointerId);
    press = { x: event.clientX, y: event.clientY, id: event.pointerId, isDrag: false };
    gestures.pressed();
  });
  strip.addEventListener("pointermove", (event) => {
    if (press?.id !== event.pointerId) return;
    const [byX, byY] = [event.clientX - press.x, event.clientY - press.y];
    if (!press.isDrag) {
      if (Math.hypot(byX, byY) < DRAG_PX) return;
      if (Math.abs(byY) >= Math.abs(byX)) {
        press = null;
        return;
      }
      press.isDrag = true;
    }
    gestures.dragged(byX, ...along(event));
  });
  strip.addEventListener("pointerup", (event) => {
    if (press?.id === event.pointerId && !press.isDrag) gestures.tapped(...along(event));
    press = null;
  });
  for (const lost of ["pointercancel", "lostpointercapture"] as const) {
    strip.addEventListener(lost, () => {
      press = null;
    });
  }
  strip.addEventListener("keydown", (event) => {
    const direction = event.key === "ArrowLeft" ? -1 : event.key === "ArrowRight" ? 1 : null;
    if (direction === null) return;
    event.preventDefault();
    gestures.stepped(direction);
  });
}
