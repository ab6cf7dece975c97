// The stretch of time that plots show, and the gestures that move, stretch and read it.
import { clamp } from "../../../src/numbers.ts";
import { isDoubleTap, type Tap } from "../../elements/doubleTap.ts";
import type { TimeRange } from "../../model/tide/timelineData.ts";

/**
 * Keeps one visible time range for the plots and turns pointer and wheel input into changes of it.
 * PlotSpan stores null while everything is shown, otherwise a range fitted into what full()
 * answers at that moment. The gestures turn pixels into times and pass the wished range to set(),
 * zoomAbout() or reset(), which store it and then call `changed`. start() and refresh() change the
 * range without that call.
 */
const LEAST_MS = 10 * 60_000;
/** So near both ends the whole is meant. */
const WHOLE_MS = 1;

const widthOf = ({ from, to }: TimeRange): number => to - from;

export class PlotSpan {
  private readonly full: () => TimeRange;
  private readonly changed: () => void;
  private shown: TimeRange | null = null;

  constructor(full: () => TimeRange, changed: () => void) {
    this.full = full;
    this.changed = changed;
  }

  /** Null follows the whole, however it grows. */
  start(view: TimeRange | null = null): void {
    // Stored as given, neither fitted into the whole nor announced; refresh() would fit it.
    this.shown = view;
  }

  get isWhole(): boolean {
    return this.shown === null;
  }

  get view(): TimeRange {
    return this.shown ?? this.full();
  }

  /** The whole became another one: the view stays within it. */
  refresh(): void {
    if (this.shown) this.shown = this.within(this.shown);
  }

  set(view: TimeRange): void {
    // A range beyond an end is moved, not cut: -5 h to 3 h becomes 0 h to 8 h.
    this.shown = this.within(view);
    this.changed();
  }

  reset(): void {
    this.shown = null;
    this.changed();
  }

  /** The time stays where it is: `part` of the view lies before it. */
  zoomAbout(at: number, part: number, widthMs: number): void {
    // Fitted before the ends are worked out. Were it left to within(), the width would change from
    // the left end only and `at` would slip from under the finger.
    const width = this.widthFor(widthMs);
    this.set({ from: at - part * width, to: at + (1 - part) * width });
  }

  private widthFor(widthMs: number): number {
    const most = widthOf(this.full());
    // A whole of four minutes makes both bounds four minutes, so the least never exceeds the most.
    return clamp(widthMs, Math.min(LEAST_MS, most), most);
  }

  private within(view: TimeRange): TimeRange | null {
    const full = this.full();
    const width = this.widthFor(widthOf(view));
    const from = clamp(view.from, full.from, full.to - width);
    // Null rather than a range equal to the whole, so that the view grows with it again.
    const isWhole = from - full.from <= WHOLE_MS && full.to - (from + width) <= WHOLE_MS;
    return isWhole ? null : { from, to: from + width };
  }
}

export interface PlotGestures {
  /** Shows the reading there, in pixels of the window. */
  readonly read: (clientX: number) => void;
  readonly clear: () => void;
  /** The plots' inner width in the window: times lie along it. */
  readonly inner: () => { readonly left: number; readonly width: number };
  /** The page itself scrolls: the wheel zooms with Ctrl alone. */
  readonly needsCtrl?: boolean;
}

const DRAG_PX = 5;
/**
 * With exp, equal turns up and down cancel out: a deltaY of 100 gives about 1.16 times the width,
 * -100 about 0.86 times.
 */
const WHEEL_RATE = 0.0015;

/**
 * The state when the second finger landed. Each move is reckoned from it, so rounding doesn't add
 * up.
 */
interface Pinch {
  readonly apartPx: number;
  readonly at: number;
  readonly widthMs: number;
}

/** Answers how to forget what fingers were doing. */
export function bindPlotGestures(element: HTMLElement, span: PlotSpan, gestures: PlotGestures): () => void {
  const { read, clear, inner } = gestures;
  // The last x of each pressed pointer, by its id; pointers not in here only hover.
  const fingers = new Map<number, number>();
  let drag: { readonly x: number; readonly view: TimeRange } | null = null;
  let pinch: Pinch | null = null;
  let hasMoved = false;
  let lastTap: Tap | null = null;
  let isDouble = false;

  const partOf = (x: number) => {
    const { left, width } = inner();
    return (x - left) / Math.max(1, width);
  };
  const timeAt = (x: number) => span.view.from + partOf(x) * widthOf(span.view);
  const middle = () => {
    const [a = 0, b = a] = fingers.values();
    return { x: (a + b) / 2, apartPx: Math.max(1, Math.abs(a - b)) };
  };

  element.addEventListener("pointerdown", (event) => {
    if (event.button !== 0 || (event.target instanceof Element && event.target.closest("button"))) return;
    element.setPointerCapture(event.pointerId);
    fingers.set(event.pointerId, event.clientX);
    if (fingers.size === 1) {
      drag = { x: event.clientX, view: span.view };
      hasMoved = false;
      isDouble = isDoubleTap(lastTap, event);
    } else if (fingers.size === 2) {
      const { x, apartPx } = middle();
      pinch = { apartPx, at: timeAt(x), widthMs: widthOf(span.view) };
      // Lifting the fingers after a pinch must not count as a tap.
      hasMoved = true;
      clear();
    }
  });
  element.addEventListener("pointermove", ({ pointerId, clientX, pointerType, buttons }) => {
    if (!fingers.has(pointerId)) {
      if (pointerType === "mouse" && buttons === 0) read(clientX);
      return;
    }
    fingers.set(pointerId, clientX);
    if (pinch && fingers.size === 2) {
      const { x, apartPx } = middle();
      // Fingers 100 px apart over 8 h and then 200 px apart show 4 h. The middle is taken anew, so
      // moving both fingers also shifts the view.
      span.zoomAbout(pinch.at, partOf(x), (pinch.widthMs * pinch.apartPx) / apartPx);
      return;
    }
    if (!drag || (!hasMoved && Math.abs(clientX - drag.x) < DRAG_PX)) return;
    if (!hasMoved) clear();
    hasMoved = true;
    // Dragging 100 px to the right on 1000 px of 24 h shifts the view 2.4 h earlier.
    const shift = ((drag.x - clientX) / Math.max(1, inner().width)) * widthOf(drag.view);
    span.set({ from: drag.view.from + shift, to: drag.view.to + shift });
  });
  const released = ({ pointerId, clientX, clientY, type, timeStamp }: PointerEvent) => {
    if (!fingers.delete(pointerId)) return;
    pinch = null;
    const [other] = fingers.values();
    if (other !== undefined) {
      // The finger that remains drags on from the present view, without a jump.
      drag = { x: other, view: span.view };
      return;
    }
    drag = null;
    if (type !== "pointerup" || hasMoved) return;
    lastTap = isDouble ? null : { x: clientX, y: clientY, releasedMs: timeStamp };
    if (isDouble) {
      span.reset();
      clear();
    } else read(clientX);
  };
  element.addEventListener("pointerup", released);
  element.addEventListener("pointercancel", released);
  element.addEventListener("pointerleave", ({ pointerType }) => {
    if (pointerType === "mouse" && fingers.size === 0) clear();
  });
  element.addEventListener(
    "wheel",
    (event) => {
      if (gestures.needsCtrl && !event.ctrlKey) return;
      event.preventDefault();
      const { clientX, deltaY } = event;
      span.zoomAbout(timeAt(clientX), partOf(clientX), widthOf(span.view) * Math.exp(WHEEL_RATE * deltaY));
    },
    { passive: false },
  );
  return () => {
    // The listeners stay; a pointer still down is ignored until its next press.
    fingers.clear();
    [drag, pinch, hasMoved] = [null, null, false];
  };
}
